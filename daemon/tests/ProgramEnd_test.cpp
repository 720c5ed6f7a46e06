// run: simhost --scenario small_host.scn
// run: threads
//
// The program itself, asked to end while discovery talks to the adapters of this host.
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
        // A daemon that gives up on an adapter does not join its threads.
        setenv("TSAN_OPTIONS", "halt_on_error=1 report_thread_leaks=0", true);
        m_daemon.emplace([] { return execDaemon("-debug"); });
        ASSERT_TRUE(m_daemon->waitUntilServing());
        RegisteredClient client;
        Client(DISC_REQ_ON_DEMAND).receive<int32_t>();
        while (!(client.receiveReason() & DISC_REASON_FORCED)) {
        }
    }

    // How long the daemon takes to end when it is asked to during a call of this length.
    Clock::duration endDuringACall(std::chrono::milliseconds length, const std::function<void()>& request)
    {
        constexpr char CALL[] = "GetFcpBindList";
        sim::resetCallCounts();
        sim::injectFault({.board = 0, .call = CALL, .delayMs = uint32_t(length.count()), .takesEffect = true});
        const auto start = Clock::now();
        for (int attempt = 0; attempt < 500 && !sim::callCount(0, CALL); ++attempt) {
            request();  // refused while another is answered
            usleep(50000);
        }
        EXPECT_GT(sim::callCount(0, CALL), 0u);
        EXPECT_EQ(m_daemon->stop(), 0);
        return Clock::now() - start;
    }
    static void requestCycle() { Client(DISC_REQ_ON_DEMAND).receive<int32_t>(); }

    std::optional<RunningDaemon> m_daemon;
};

TEST_F(ProgramEnd, WaitsForACallOfACycle)
{
    EXPECT_GE(endDuringACall(2s, requestCycle), 2s);
    sem_t* semaphore = sem_open("/RizHbaSem_000", 0);
    int value = 0;
    sem_getvalue(semaphore, &value);
    sem_close(semaphore);
    EXPECT_EQ(value, 1);
}

TEST_F(ProgramEnd, WaitsForACallOfADirectedUpdate)
{
    const auto requestUpdate = [this] {
        Client client(DISC_REQ_DIRECTED_DISCOVERY);
        client.send(wwpnOf(*store().findPortByBoard(0)));
        client.send(uint32_t(DISC_UPDATE_TARGETS));
    };
    EXPECT_GE(endDuringACall(2s, requestUpdate), 2s);
}

TEST_F(ProgramEnd, DoesNotWaitLongForAnAdapterThatHangs)
{
    EXPECT_LT(endDuringACall(60s, requestCycle), 20s);
}

}  // namespace
