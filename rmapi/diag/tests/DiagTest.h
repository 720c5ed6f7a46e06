// The fixture for tests that run diagnostics through the public functions.
#pragma once

#include <chrono>
#include <thread>

#include "RmDiag.h"
#include "rmapi/diag/Diagnostics.h"
#include "simulation/adapters/FcPort.h"
#include "simulation/adapters/LinkTests.h"
#include "simulation/testing/LocalAdapters.h"

inline constexpr HBA_NAME LOCAL_HOST{};

// Waits until the condition is true, and returns whether it is. The limit is a number of checks and not a time, because
// the clock of a simulated host may run fast.
template <typename Condition>
bool waitUntil(Condition condition)
{
    constexpr int MAX_CHECKS = 200'000;
    for (int check = 0; check < MAX_CHECKS && !condition(); ++check)
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    return condition();
}

class DiagTest : public StartedAdapterTest {
protected:
    // Arguments of the functions that start a diagnostic test.
    enum ErrorHandling : uint8_t { CONTINUE_ON_ERROR = 0, STOP_ON_ERROR = 1 };
    enum Duration : uint8_t { FINITE = 0, INFINITE = 1 };
    static constexpr const char* DEFAULT_PATTERN = nullptr;
    static constexpr uint32_t ONE_CYCLE = 1;
    static constexpr uint32_t UNUSED = 0;  // for an argument of RM_DiagDPortTest() that has no effect

    // Configuration commands, as sim::Fault and sim::callCount() identify them: subsystem << 8 | opcode.
    enum ConfigCommand : int {
        COMMON_GET_BEACON = 0x146,
        COMMON_READ_OBJECT = 0x1AB,
        FCOE_SET_LINK_DIAG_STATE = 0xC22,
        FCOE_SET_DPORT_MODE = 0xC27,
        FCOE_GET_DPORT_RESULTS = 0xC28,
    };
    static constexpr uint32_t CONFIG_COMMAND_FAILED = 1;    // mailbox status; the response status contains the reason
    static constexpr uint32_t DPORT_TEST_IS_RUNNING = 126;  // response status

    ~DiagTest() override
    {
        sim::removeAllFaults();
        stopDiagnostics();
    }

    // Starts an internal loopback and returns its handle.
    static uint32_t startLoopback(const sim::Port& port, uint32_t cycles, uint8_t stopOnError = CONTINUE_ON_ERROR)
    {
        uint32_t handle = 0;
        EXPECT_EQ(RM_DiagLoopBackTest(LOCAL_HOST, wwpnOf(port), RM_DIAG_LB_INTERNAL, cycles, stopOnError, &handle),
                  RM_STATUS_OK);
        return handle;
    }
    // Starts an internal loopback that runs until it is canceled. Returns its handle after the first cycle.
    static uint32_t startEndlessLoopback(const sim::Port& port)
    {
        const uint32_t handle = startLoopback(port, RM_DIAG_UNTIL_CANCELED);
        EXPECT_TRUE(waitUntil([&] { return readResults(port, handle).ComplCycles > 0; }));
        return handle;
    }
    // Makes each loopback cycle take 2 ms, so that endless loopbacks do not use all processor time.
    static void slowDownLoopbacks()
    {
        sim::injectFault(
            {.call = "KDL_RunLoopbackTest", .times = sim::ALL_CALLS, .delayMs = 2, .callTakesEffect = true});
    }

    static rm_diag_results readResults(const sim::Port& port, uint32_t handle)
    {
        rm_diag_results results{};
        RM_DiagGetResults(LOCAL_HOST, wwpnOf(port), handle, &results);
        return results;
    }
    // Waits until the worker thread has run the diagnostic test, and returns the results. A D_Port test may then still
    // be running on the adapter.
    static rm_diag_results waitForResults(const sim::Port& port, uint32_t handle)
    {
        EXPECT_TRUE(waitUntil([&] {
            const uint32_t state = readResults(port, handle).DiagState;
            const bool isUnknownTest = state == 0;  // readResults() returns zeros for an unknown test
            return isUnknownTest || state >= RM_DIAG_STATE_CANCELED;
        }));
        return readResults(port, handle);
    }
    static RM_STATUS cancelTest(const sim::Port& port, uint32_t handle)
    {
        return RM_DiagCancelDiagnostic(LOCAL_HOST, wwpnOf(port), handle);
    }

    // Returns whether the port is online and neither in loopback nor in a D_Port test.
    static bool isInService(const sim::Port& port)
    {
        std::lock_guard lock(port);
        return sim::isOnline(port) && !sim::getLinkTests(port).isRunning;
    }
    static bool isInDPortTest(const sim::Port& port)
    {
        std::lock_guard lock(port);
        return sim::getLinkTests(port).dport.running;
    }
    static HBA_NAME getTargetWwpn(sim::Port& port, size_t index)
    {
        std::lock_guard lock(port);
        return loadLe<HBA_NAME>(sim::targets(port)[index].wwpn);
    }
};
