// CTest runs this file on a simulated host: --scenario small_host.scn
// ./test.sh tsan also runs this file, to find data races.
//
// These tests stop the real daemon program while its discovery calls the driver library.
#include <semaphore.h>
#include <unistd.h>

#include <chrono>

#include "daemon/tests/DaemonTest.h"
#include "simulation/testing/AdapterTest.h"

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

namespace {

class ProgramEnd : public AdapterTest {
protected:
    void SetUp() override
    {
        m_daemon.emplace(execDaemonInForeground);
        ASSERT_TRUE(m_daemon->waitUntilServing());
        requestDiscoveryCycleAndWait();
    }

    // Stops the daemon during a call to the driver library that takes callDuration. Returns the time from the first
    // request to the end of the daemon.
    //
    // sendRequest() must cause this call. It is repeated, because a request has no effect while an earlier one is
    // running.
    Clock::duration measureStopDuringCall(std::chrono::milliseconds callDuration,
                                          const std::function<void()>& sendRequest)
    {
        constexpr char CALL[] = "GetFcpBindList";
        sim::resetCallCounts();
        // This fault lets the call succeed, but only after the delay.
        sim::injectFault(
            {.board = BOARD, .call = CALL, .delayMs = uint32_t(callDuration.count()), .callTakesEffect = true});
        constexpr int ATTEMPTS = 500;
        const auto start = Clock::now();
        for (int attempt = 0; attempt < ATTEMPTS && !sim::callCount(BOARD, CALL); ++attempt) {
            sendRequest();
            usleep(50'000);
        }
        EXPECT_GT(sim::callCount(BOARD, CALL), 0u) << "discovery must make this call";
        EXPECT_EQ(m_daemon->stop(), 0);
        return Clock::now() - start;
    }

    static constexpr int BOARD = 0;
    std::optional<RunningDaemon> m_daemon;
};

TEST_F(ProgramEnd, WaitsUntilACycleHasFinishedItsCallToTheDriver)
{
    // The daemon is stopped during a cycle, in a call that takes two seconds. It must wait for the end of this call.
    EXPECT_GE(measureStopDuringCall(2s, requestDiscoveryCycle), 2s);

    // The daemon must have released the semaphore of the port. The value of a semaphore that is still held is 0.
    sem_t* semaphore = sem_open("/RizHbaSem_000", 0);
    int value = 0;
    sem_getvalue(semaphore, &value);
    sem_close(semaphore);
    EXPECT_EQ(value, 1);
}

TEST_F(ProgramEnd, WaitsUntilAnUpdateOfTargetsHasFinishedItsCallToTheDriver)
{
    // The daemon is stopped while it reads the targets of a port for a client. It must wait for the end of this call.
    const HBA_NAME port = wwpnOf(*simulatedAdapters().findPortByBoard(BOARD));
    EXPECT_GE(measureStopDuringCall(2s, [=] { requestTargetUpdate(port); }), 2s);
}

TEST_F(ProgramEnd, GivesUpOnAnAdapterThatDoesNotReply)
{
    // The daemon is stopped during a cycle, in a call to the driver that takes a minute.
    EXPECT_LT(measureStopDuringCall(60s, requestDiscoveryCycle), 20s)
        << "the daemon must not wait for the end of this call";
}

}  // namespace
