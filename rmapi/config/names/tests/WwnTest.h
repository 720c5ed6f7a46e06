// The fixture of tests of the manager of names. A process has one manager for life, so each start is a new process.
#pragma once

#include <filesystem>
#include <thread>

#include "RmNames.h"
#include "common/HexText.h"
#include "rmapi/adapters/inventory/FeatureLog.h"
#include "rmapi/config/names/WwnRecord.h"
#include "simulation/adapters/Names.h"
#include "simulation/testing/LocalAdapters.h"
#include "simulation/testing/Processes.h"

inline void PrintTo(const WwnPair& names, std::ostream* out)
{
    *out << hexText(&names, sizeof names);
}

class WwnTest : public AdapterTest {
protected:
    static constexpr HBA_NAME LOCAL_HOST = {};
    static constexpr WwnPair NEW_NAMES = {{{0x10, 0, 1, 2, 3, 4, 5, 6}}, {{0x20, 0, 1, 2, 3, 4, 5, 6}}};
    static constexpr WwnPair OTHER_NAMES = {{{0x50, 9, 8, 7, 6, 5, 4, 3}}, {{0x51, 9, 8, 7, 6, 5, 4, 3}}};

    using StatusPair = std::pair<RM_STATUS, RM_WWN_STATUS>;
    using NamesAndStatus = std::pair<WwnPair, RM_WWN_STATUS>;

    WwnTest() { std::filesystem::remove(dataFile()); }
    static std::string dataFile() { return getLogDirectory() + "/wwnmgmt.dat"; }

    // Runs the steps in a process that has just started the library. Its expectations count.
    template <typename Steps>
    static void runInNewProcess(Steps steps)
    {
        startLocalAdapters();
        runInForkedProcess(steps);
    }
    template <typename Steps>
    static void runInForkedProcess(Steps steps)
    {
        const auto failures = [] {
            return testing::UnitTest::GetInstance()->current_test_info()->result()->total_part_count();
        };
        fflush(stdout);
        EXPECT_TRUE(runInOtherProcess([&, before = failures()] {
            steps();
            fflush(stdout);
            return failures() == before;
        }));
    }

    template <typename Call>
    static StatusPair retryUntilDone(Call call)
    {
        StatusPair answer;
        while ((answer.first = call(&answer.second)) == 97)
            std::this_thread::sleep_for(std::chrono::milliseconds(25));
        return answer;
    }
    static StatusPair changeNames(const sim::Port& port, const WwnPair& to, uint32_t kind)
    {
        return retryUntilDone(
            [&](auto* status) { return RM_ChangeWWN(LOCAL_HOST, wwpnOf(port), to.wwpn, to.wwnn, kind, status); });
    }
    static StatusPair restoreNames(const sim::Port& port, uint32_t kind)
    {
        return retryUntilDone([&](auto* status) { return RM_RestoreWWN(LOCAL_HOST, wwpnOf(port), kind, status); });
    }
    static NamesAndStatus read(const sim::Port& port, uint32_t kind)
    {
        NamesAndStatus names;
        EXPECT_EQ(RM_ReadWWN(LOCAL_HOST, wwpnOf(port), kind, &names.first.wwpn, &names.first.wwnn, &names.second), 0u);
        return names;
    }

    // What the simulated adapter itself holds.
    static WwnPair getRunningNames(const sim::Port& port) { return {wwpnOf(port), loadLe<HBA_NAME>(port->wwnn)}; }
    static WwnPair convertNames(const sim::NvParameters& held)
    {
        return {loadLe<HBA_NAME>(held.wwpn), loadLe<HBA_NAME>(held.wwnn)};
    }
    static WwnPair getFlashNames(const sim::Port& port)
    {
        const std::lock_guard lock(port);
        return convertNames(sim::flashNames(port));
    }
    static WwnPair getNamesAfterReboot(const sim::Port& port)
    {
        const std::lock_guard lock(port);
        return convertNames(sim::nextNames(port));
    }
};
