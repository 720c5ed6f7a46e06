// The fixture of tests that run diagnostics, through the public calls.
#pragma once

#include <chrono>
#include <thread>

#include "RmDiag.h"
#include "platform/adapters/FcPort.h"
#include "platform/adapters/LinkTests.h"
#include "platform/testing/LocalAdapters.h"
#include "rmapi/diag/Diagnostics.h"

inline constexpr HBA_NAME HERE{};

// False when it does not come true, however busy the machine is. The time is counted in looks: the clock may run fast.
template <typename Condition>
bool eventually(Condition condition)
{
    for (int look = 0; look < 200'000 && !condition(); ++look)
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    return condition();
}

class DiagTest : public StartedAdapterTest {
protected:
    ~DiagTest() override
    {
        sim::withdrawAll();
        stopDiagnostics();
    }

    static uint32_t startLoopback(const sim::Port& port, uint32_t cycles, uint8_t stop = 0)
    {
        uint32_t handle = 0;
        EXPECT_EQ(RM_DiagLoopBackTest(HERE, nameOf(port), 1, cycles, stop, &handle), 0u);
        return handle;
    }
    // It has made its first cycle.
    static uint32_t endlessLoopback(const sim::Port& port)
    {
        const uint32_t handle = startLoopback(port, RM_DIAG_UNTIL_CANCELED);
        EXPECT_TRUE(eventually([&] { return resultsOf(port, handle).ComplCycles > 0; }));
        return handle;
    }
    // So that endless tests leave the processors to others.
    static void slowCycles()
    {
        sim::inject({.call = "KDL_RunLoopbackTest", .times = 0, .delayMs = 2, .execute = true});
    }

    static rm_diag_results resultsOf(const sim::Port& port, uint32_t handle)
    {
        rm_diag_results results{};
        RM_DiagGetResults(HERE, nameOf(port), handle, &results);
        return results;
    }
    static rm_diag_results waitFor(const sim::Port& port, uint32_t handle)
    {
        EXPECT_TRUE(eventually([&] {
            const uint32_t state = resultsOf(port, handle).DiagState;
            return state == 0 || state >= RM_DIAG_STATE_CANCELED;
        }));
        return resultsOf(port, handle);
    }
    static RM_STATUS cancel(const sim::Port& port, uint32_t handle)
    {
        return RM_DiagCancelDiagnostic(HERE, nameOf(port), handle);
    }

    static bool isInService(const sim::Port& port)
    {
        std::lock_guard lock(port);
        return sim::isOnline(port) && !sim::linkTestsOf(port).isHeld;
    }
    static bool isUnderDPortTest(const sim::Port& port)
    {
        std::lock_guard lock(port);
        return sim::linkTestsOf(port).dport.running;
    }
    static HBA_NAME targetOf(sim::Port& port, size_t place)
    {
        std::lock_guard lock(port);
        return loadLe<HBA_NAME>(sim::targets(port)[place].wwpn);
    }
};
