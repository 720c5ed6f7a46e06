// run: simhost --scenario small_host.scn
// run: threads
//
// These tests stop the daemon while its discovery calls the driver library. They use the real daemon program.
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
        // If an adapter does not reply, the daemon ends without joining its threads. The thread sanitizer must not
        // report this.
        setenv("TSAN_OPTIONS", "halt_on_error=1 report_thread_leaks=0", true);
        m_daemon.emplace([] { return execDaemon("-debug"); });
        ASSERT_TRUE(m_daemon->waitUntilServing());
        RegisteredClient client;
        Client(DISC_REQ_ON_DEMAND).receive<int32_t>();
        while (!(client.receiveReason() & DISC_REASON_FORCED)) {
        }
    }

    // Delays a call to the driver library by callDuration, and sends requests until discovery makes this call. Then
    // stops the daemon. Returns the time from the first request to the end of the daemon.
    Clock::duration measureStopDuringCall(std::chrono::milliseconds callDuration, const std::function<void()>& request)
    {
        constexpr char CALL[] = "GetFcpBindList";
        sim::resetCallCounts();
        sim::injectFault({.board = 0, .call = CALL, .delayMs = uint32_t(callDuration.count()), .takesEffect = true});
        const auto start = Clock::now();
        for (int attempt = 0; attempt < 500 && !sim::callCount(0, CALL); ++attempt) {
            request();  // has no effect while an earlier request is running, so it must be repeated
            usleep(50'000);
        }
        EXPECT_GT(sim::callCount(0, CALL), 0u);
        EXPECT_EQ(m_daemon->stop(), 0);
        return Clock::now() - start;
    }
    static void requestCycle() { Client(DISC_REQ_ON_DEMAND).receive<int32_t>(); }

    std::optional<RunningDaemon> m_daemon;
};

TEST_F(ProgramEnd, WaitsForTheRunningCallOfACycle)
{
    EXPECT_GE(measureStopDuringCall(2s, requestCycle), 2s);
    // The semaphore of the port must be free.
    sem_t* semaphore = sem_open("/RizHbaSem_000", 0);
    int value = 0;
    sem_getvalue(semaphore, &value);
    sem_close(semaphore);
    EXPECT_EQ(value, 1);
}

TEST_F(ProgramEnd, WaitsForTheRunningCallOfADirectedUpdate)
{
    const auto requestUpdate = [this] {
        Client client(DISC_REQ_DIRECTED_DISCOVERY);
        client.send(wwpnOf(*store().findPortByBoard(0)));
        client.send(uint32_t(DISC_UPDATE_TARGETS));
    };
    EXPECT_GE(measureStopDuringCall(2s, requestUpdate), 2s);
}

TEST_F(ProgramEnd, GivesUpOnAnAdapterThatDoesNotReply)
{
    EXPECT_LT(measureStopDuringCall(60s, requestCycle), 20s);
}

}  // namespace
