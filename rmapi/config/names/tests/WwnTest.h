// The fixture for tests of CRizWWNMgmt. Each step runs in a new process, because a process keeps what it has read.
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

// Lets a process wait for another process. Create the object before the processes start.
class ProcessSignal {
public:
    ProcessSignal() { EXPECT_EQ(pipe(m_pipe), 0); }
    ProcessSignal(const ProcessSignal&) = delete;
    ProcessSignal& operator=(const ProcessSignal&) = delete;
    ~ProcessSignal() { std::ranges::for_each(m_pipe, close); }

    void send(char message = 0) const { EXPECT_EQ(write(m_pipe[1], &message, 1), 1); }
    // Returns the message of the sender.
    char wait() const
    {
        char message = 0;
        EXPECT_EQ(read(m_pipe[0], &message, 1), 1);
        return message;
    }

private:
    int m_pipe[2];
};

class WwnTest : public AdapterTest {
protected:
    static constexpr HBA_NAME LOCAL_HOST = {};
    static constexpr WwnPair NEW_NAMES = {{{0x10, 0, 1, 2, 3, 4, 5, 6}}, {{0x20, 0, 1, 2, 3, 4, 5, 6}}};
    static constexpr WwnPair OTHER_NAMES = {{{0x50, 9, 8, 7, 6, 5, 4, 3}}, {{0x51, 9, 8, 7, 6, 5, 4, 3}}};

    // Kinds of changes that are made without checking whether another port has the same WWPN
    static constexpr uint32_t NON_VOLATILE_EVEN_IF_DUPLICATE = WWN_CHANGE_NON_VOLATILE | WWN_UNCHECKED;
    static constexpr uint32_t VOLATILE_EVEN_IF_DUPLICATE = WWN_CHANGE_VOLATILE | WWN_UNCHECKED;

    // Mailbox commands that write names
    static constexpr int WRITE_NON_VOLATILE = 0x03, WRITE_VOLATILE = 0x32;

    static constexpr uint32_t ALL_CALLS = 0;  // for Fault::times
    static constexpr uint32_t FAILED = 1;     // for Fault::status, the status of a command to the adapter

    // For sim::reboot(). An adapter without power loses its volatile names.
    static constexpr bool POWER_OFF = true, POWER_STAYS_ON = false;

    // Size of a port's record in the data file, and the offset of the old non-volatile names in it
    static constexpr size_t RECORD_SIZE = 96, OLD_NAMES_OFFSET = 36;

    using StatusPair = std::pair<RM_STATUS, RM_WWN_STATUS>;
    using NamesAndStatus = std::pair<WwnPair, RM_WWN_STATUS>;

    // Frequent results of changing names. The first two are successful changes: the port will use the new names after
    // the next reboot.
    static constexpr StatusPair NON_VOLATILE_CHANGED{RM_STATUS_OK, RM_WWN_STATUS_NON_VOLATILE_AFTER_REBOOT};
    static constexpr StatusPair VOLATILE_CHANGED{RM_STATUS_OK, RM_WWN_STATUS_VOLATILE_AFTER_REBOOT};
    static constexpr StatusPair DUPLICATE_WWPN{RM_STATUS_ERROR_WWN_DUPLICATE, RM_WWN_STATUS_DUPLICATE};
    // The result of reading names if the port has none of the requested kind
    static constexpr NamesAndStatus NO_NAMES{{}, RM_WWN_STATUS_NO_SUCH_NAMES};

    WwnTest() { std::filesystem::remove(dataFile()); }
    static std::string dataFile() { return getLogDirectory() + "/wwnmgmt.dat"; }

    // Calls initializeLocalAdapters(), and runs the steps in a new process. If a check fails in this process, the test
    // fails.
    template <typename Steps>
    static void runInNewProcess(Steps steps)
    {
        initializeLocalAdapters();
        runInNewProcessWithoutInit(steps);
    }
    // Like runInNewProcess(), but does not call initializeLocalAdapters(), because the test has already called it.
    template <typename Steps>
    static void runInNewProcessWithoutInit(Steps steps)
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

    // Repeats the call while it reports a running change, and returns the result of the change.
    template <typename Call>
    static StatusPair retryUntilDone(Call call)
    {
        StatusPair result;
        while ((result.first = call(&result.second)) == RM_STATUS_ERROR_WWN_MGMT_IN_PROGRESS)
            std::this_thread::sleep_for(std::chrono::milliseconds(25));
        return result;
    }
    // Calls RM_ChangeWWN() only once. This starts the change, and usually returns before the change has finished.
    static RM_STATUS requestChange(const sim::Port& port, const WwnPair& to, uint32_t kind,
                                   RM_WWN_STATUS* details = nullptr)
    {
        RM_WWN_STATUS unused = 0;
        return RM_ChangeWWN(LOCAL_HOST, wwpnOf(port), to.wwpn, to.wwnn, kind, details ? details : &unused);
    }
    // Changes the names, and waits until the change has finished.
    static StatusPair changeNames(const sim::Port& port, const WwnPair& to, uint32_t kind)
    {
        return retryUntilDone([&](auto* details) { return requestChange(port, to, kind, details); });
    }
    // Waits until a change from requestChange() has finished, and returns its result. The library returns the result
    // when the same process requests the same change again.
    static StatusPair waitForResult(const sim::Port& port, const WwnPair& to, uint32_t kind)
    {
        return changeNames(port, to, kind);
    }
    static StatusPair restoreNames(const sim::Port& port, uint32_t kind)
    {
        return retryUntilDone([&](auto* status) { return RM_RestoreWWN(LOCAL_HOST, wwpnOf(port), kind, status); });
    }
    static NamesAndStatus readNames(const sim::Port& port, uint32_t kind)
    {
        NamesAndStatus names;
        EXPECT_EQ(RM_ReadWWN(LOCAL_HOST, wwpnOf(port), kind, &names.first.wwpn, &names.first.wwnn, &names.second),
                  RM_STATUS_OK);
        return names;
    }

    // Returns how often a command was sent to the port since sim::resetCallCounts().
    static uint32_t countCommands(const sim::Port& port, int command)
    {
        constexpr char BY_ANY_FUNCTION[] = "";  // an empty name counts the calls of all functions
        return sim::callCount(port->board, BY_ANY_FUNCTION, command);
    }

    // These functions make reads of the adapter's flash fail: only the next read, or all further reads.
    static void failNextFlashRead(const sim::Port& port) { failFlashReads(port, 1); }
    static void failAllFlashReads(const sim::Port& port) { failFlashReads(port, ALL_CALLS); }

    // These functions read names from the simulated adapter: the names that the port is using, the names in its flash,
    // and the names that the port will use after a reboot.
    static WwnPair getRunningNames(const sim::Port& port) { return {wwpnOf(port), loadLe<HBA_NAME>(port->wwnn)}; }
    static WwnPair convertNames(const sim::NvParameters& parameters)
    {
        return {loadLe<HBA_NAME>(parameters.wwpn), loadLe<HBA_NAME>(parameters.wwnn)};
    }
    static WwnPair getFlashNames(const sim::Port& port)
    {
        const std::lock_guard lock(port);
        return convertNames(sim::readNvParametersFromFlash(port));
    }
    static WwnPair getNamesAfterReboot(const sim::Port& port)
    {
        const std::lock_guard lock(port);
        return convertNames(sim::getNamesForNextDriverLoad(port));
    }

private:
    static void failFlashReads(const sim::Port& port, uint32_t times)
    {
        sim::injectFault({.board = port->board, .call = "KDL_IssueDumpMBox", .times = times, .result = KDL_FAILED});
    }
};
