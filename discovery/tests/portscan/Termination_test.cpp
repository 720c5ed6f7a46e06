// CTest runs this file on a simulated host: --scenario small_host.scn --net portscan-end=10.55.0.1 --clock-speed 10
// ./test.sh tsan also runs this file, to find data races.
// docs/testing.md explains the lines above. The clock is fast because the tests wait for long time limits.
#include "discovery/tests/portscan/PortscanTest.h"
#include "simulation/testing/LivingThreads.h"

namespace {

class Termination : public PortscanTest {
protected:
    static constexpr uint32_t INTERVAL = 5;  // seconds between two cycles

    Termination() : PortscanTest("portscan-end=10.55.0") {}

    // Waits until this process has at most this number of threads.
    static void waitForEndOfOtherThreads(size_t remainingThreads)
    {
        while (countLivingThreads() > remainingThreads)
            std::this_thread::sleep_for(1s);
    }

    // Waits until the agent has received a request. Older requests do not count: replyNormally() clears the list of
    // received requests.
    void waitForRequest()
    {
        while (agent.receivedRequests().empty())
            std::this_thread::sleep_for(100ms);
    }

    // Starts discovery, and waits until all ports are found. On a slow machine, the remote host may reply too late for
    // a cycle. Returns false if 10 cycles are not enough.
    bool discoverAllPorts()
    {
        constexpr int PORTS = 3;  // two local ports and one remote port
        forgetReasons();
        EXPECT_EQ(HBADisc_StartupEx(ON_REQUEST, ON_REQUEST, ALL_HOSTS), ACCEPTED);
        for (int cycle = 0; cycle < 10; ++cycle) {
            uint32_t reason = waitForReason();
            while (reason != 0 && reason != REQUESTED_CYCLE_WITH_CHANGE)
                reason = waitForReason();
            if (reason == 0)
                return false;  // waitForReason() has reached its time limit
            if (countPorts() == PORTS)
                return true;
            while (!HBADisc_StartDiscoveryCycle())
                std::this_thread::sleep_for(100ms);
        }
        return false;
    }
};

void startCycleAndTerminate()
{
    HBADisc_StartDiscoveryCycle();
    HBADisc_PauseDiscovery();
    EXPECT_EQ(HBADisc_InDiscoveryCycle(), 0);
    HBADisc_Terminate();
}

}  // namespace

TEST_F(Termination, DoesNotWaitForAHostThatDoesNotReply)
{
    constexpr auto REQUEST_TIMEOUT = 10s;
    const size_t threadsBefore = countLivingThreads();

    // Discovery ends while it waits for a silent host. If HBADisc_Terminate() waited for the request, each attempt
    // would be slow. Only the quickest attempt counts, because a busy machine also causes slow ones.
    auto quickest = std::chrono::steady_clock::duration::max();
    for (int attempt = 0; attempt < 15 && quickest >= REQUEST_TIMEOUT; ++attempt) {
        waitForEndOfOtherThreads(threadsBefore);
        agent.replyNormally();
        agent.carryOutWithoutReply(opcodes::PORT_LIST);
        const auto start = std::chrono::steady_clock::now();
        ASSERT_EQ(HBADisc_StartupEx(INTERVAL, INTERVAL, ALL_HOSTS), ACCEPTED);
        waitForRequest();
        startCycleAndTerminate();
        quickest = std::min(quickest, std::chrono::steady_clock::now() - start);
    }
    EXPECT_LT(quickest, REQUEST_TIMEOUT);

    // Discovery can start again at once, although threads of earlier runs are still ending.
    for (int round = 0; round < 50; ++round) {
        ASSERT_EQ(HBADisc_StartupEx(INTERVAL, INTERVAL, ALL_HOSTS), ACCEPTED);
        startCycleAndTerminate();
    }
    waitForEndOfOtherThreads(threadsBefore);
    agent.replyNormally();
    EXPECT_TRUE(discoverAllPorts()) << "discovery does not work after many starts";
}

TEST_F(Termination, NoCallbackComesAfterwards)
{
    ASSERT_TRUE(discoverAllPorts()) << "not all ports were found";
    const HBA_NAME port = findRemotePort();

    // Discovery ends while it is reading a remote port, whose agent replies after 5 seconds.
    agent.replyNormally();  // clears the list of received requests, which waitForRequest() reads
    agent.delayReplies(opcodes::DISCOVERY_ATTRIBUTES, 5000);
    EXPECT_EQ(HBADisc_DirectedDiscoveryUpdate(port, DISC_UPDATE_ATTRIBUTES), ACCEPTED);
    waitForRequest();
    HBADisc_Terminate();
    forgetReasons();
    std::this_thread::sleep_for(10s);
    EXPECT_FALSE(hasReason()) << "the callback was called after HBADisc_Terminate()";
}

TEST_F(Termination, WaitsForARunningCallback)
{
    // Discovery is ended while a callback of 10 seconds is running. This takes only one second, because the clock of
    // the simulated host is faster.
    static std::atomic<bool> callbackEntered, callbackReturned;
    const auto slowCallback = [](uint32_t, void*) {
        callbackEntered = true;
        std::this_thread::sleep_for(10s);
        callbackReturned = true;
    };
    HBADisc_RegisterCallBack(slowCallback, DISC_REASON_EVERY, nullptr);
    ASSERT_EQ(HBADisc_StartupEx(ON_REQUEST, DISC_NO_OUT_OF_BAND, LOCAL_ONLY), ACCEPTED);
    while (!callbackEntered)
        std::this_thread::sleep_for(100ms);
    HBADisc_Terminate();
    EXPECT_TRUE(callbackReturned) << "HBADisc_Terminate() has not waited for the callback";
}
