// The fixture of tests of the manager of names. A process has one manager for life, so each start is a new process.
#pragma once

#include <filesystem>
#include <thread>

#include "RmNames.h"
#include "common/HexText.h"
#include "platform/adapters/Names.h"
#include "platform/testing/LocalAdapters.h"
#include "platform/testing/Processes.h"
#include "rmapi/adapters/inventory/FeatureLog.h"
#include "rmapi/config/names/WwnRecord.h"

inline void PrintTo(const NamePair& names, std::ostream* out)
{
    *out << hexText(&names, sizeof names);
}

class WwnTest : public AdapterTest {
protected:
    static constexpr HBA_NAME HERE = {};
    static constexpr NamePair NEW = {{{0x10, 0, 1, 2, 3, 4, 5, 6}}, {{0x20, 0, 1, 2, 3, 4, 5, 6}}};
    static constexpr NamePair OTHER = {{{0x50, 9, 8, 7, 6, 5, 4, 3}}, {{0x51, 9, 8, 7, 6, 5, 4, 3}}};

    using Answer = std::pair<RM_STATUS, RM_WWN_STATUS>;
    using Names = std::pair<NamePair, RM_WWN_STATUS>;

    WwnTest() { std::filesystem::remove(dataFile()); }
    static std::string dataFile() { return logsDirectory() + "/wwnmgmt.dat"; }

    // Runs the steps in a process that has just started the library. Its expectations count.
    template <typename Steps>
    static void inNewProcess(Steps steps)
    {
        startLocalAdapters();
        inForkedProcess(steps);
    }
    template <typename Steps>
    static void inForkedProcess(Steps steps)
    {
        const auto failures = [] {
            return testing::UnitTest::GetInstance()->current_test_info()->result()->total_part_count();
        };
        fflush(stdout);
        EXPECT_TRUE(inOtherProcess([&, before = failures()] {
            steps();
            fflush(stdout);
            return failures() == before;
        }));
    }

    template <typename Call>
    static Answer untilDone(Call call)
    {
        Answer answer;
        while ((answer.first = call(&answer.second)) == 97)
            std::this_thread::sleep_for(std::chrono::milliseconds(25));
        return answer;
    }
    static Answer change(const sim::Port& port, const NamePair& to, uint32_t kind)
    {
        return untilDone(
            [&](auto* status) { return RM_ChangeWWN(HERE, nameOf(port), to.wwpn, to.wwnn, kind, status); });
    }
    static Answer restore(const sim::Port& port, uint32_t kind)
    {
        return untilDone([&](auto* status) { return RM_RestoreWWN(HERE, nameOf(port), kind, status); });
    }
    static Names read(const sim::Port& port, uint32_t kind)
    {
        Names names;
        EXPECT_EQ(RM_ReadWWN(HERE, nameOf(port), kind, &names.first.wwpn, &names.first.wwnn, &names.second), 0u);
        return names;
    }

    // What the simulated adapter itself holds.
    static NamePair running(const sim::Port& port) { return {nameOf(port), loadLe<HBA_NAME>(port->wwnn)}; }
    static NamePair namesIn(const sim::NvParameters& held)
    {
        return {loadLe<HBA_NAME>(held.wwpn), loadLe<HBA_NAME>(held.wwnn)};
    }
    static NamePair inFlash(const sim::Port& port)
    {
        const std::lock_guard lock(port);
        return namesIn(sim::flashNames(port));
    }
    static NamePair afterReboot(const sim::Port& port)
    {
        const std::lock_guard lock(port);
        return namesIn(sim::nextNames(port));
    }
};
