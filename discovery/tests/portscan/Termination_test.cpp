// run: simhost --scenario small_host.scn --net portscan-termination=10.55.0.1 --speed 10
// run: threads
#include "discovery/tests/portscan/PortscanTest.h"
#include "simulation/testing/LivingThreads.h"

namespace {
class Termination : public PortscanTest {
protected:
    Termination() : PortscanTest("portscan-termination=10.55.0") {}

    static void waitForThreads(size_t count)
    {
        while (countLivingThreads() > count)
            std::this_thread::sleep_for(1s);
    }

    void waitForRequest()
    {
        while (agent.receivedRequests().empty())
            std::this_thread::sleep_for(100ms);
    }
    void forgetReasons()
    {
        while (hasReason())
            waitForReason();
    }

    // Starts discovery, and waits until all ports are found. On a slow machine, the remote host may reply too late for
    // a cycle, and intermediate updates can come first.
    bool discoverAllPorts()
    {
        constexpr int PORTS = 3;  // two local ports and one remote port
        forgetReasons();
        EXPECT_EQ(HBADisc_StartupEx(ON_REQUEST, ON_REQUEST, ALL_HOSTS), ACCEPTED);
        for (int cycle = 0; cycle < 10; ++cycle) {
            for (uint32_t reason; (reason = waitForReason()) != REQUESTED_CYCLE_WITH_CHANGE;)
                if (!reason)
                    return false;
            if (countPorts() == PORTS)
                return true;
            while (!HBADisc_StartDiscoveryCycle())
                std::this_thread::sleep_for(100ms);
        }
        return false;
    }
};
}  // namespace

TEST_F(Termination, DoesNotWaitForAHostThatDoesNotReply)
{
    constexpr char NO_PORTS[] = "silent 182";  // the agent does not reply to the request for its ports
    constexpr auto REQUEST_LIMIT = 10s;
    const size_t threadsBefore = countLivingThreads();
    const auto startAndTerminate = [] {
        HBADisc_StartDiscoveryCycle();
        HBADisc_PauseDiscovery();
        EXPECT_EQ(HBADisc_InDiscoveryCycle(), 0);
        HBADisc_Terminate();
    };

    // If Terminate() waited for the request, each attempt would be slow. On a busy machine, some attempts are slow,
    // too. So the quickest attempt counts.
    auto quickest = std::chrono::steady_clock::duration::max();
    for (int attempt = 0; attempt < 15 && quickest >= REQUEST_LIMIT; ++attempt) {
        waitForThreads(threadsBefore);
        agent.sendOrder("normal");
        agent.sendOrder(NO_PORTS);
        const auto start = std::chrono::steady_clock::now();
        ASSERT_EQ(HBADisc_StartupEx(5, 5, ALL_HOSTS), ACCEPTED);
        waitForRequest();
        startAndTerminate();
        quickest = std::min(quickest, std::chrono::steady_clock::now() - start);
    }
    EXPECT_LT(quickest, REQUEST_LIMIT);

    for (int round = 0; round < 50; ++round) {  // threads of earlier runs are still ending
        ASSERT_EQ(HBADisc_StartupEx(5, 5, ALL_HOSTS), ACCEPTED);
        startAndTerminate();
    }
    waitForThreads(threadsBefore);
    agent.sendOrder("normal");
    EXPECT_TRUE(discoverAllPorts());
}

TEST_F(Termination, NoCallbackComesAfterwards)
{
    ASSERT_TRUE(discoverAllPorts());
    const HBA_NAME port = findRemotePort();
    constexpr char ATTRIBUTES_AFTER_5_S[] = "late 1b6 5000";
    agent.sendOrder("normal");
    agent.sendOrder(ATTRIBUTES_AFTER_5_S);
    EXPECT_EQ(HBADisc_DirectedDiscoveryUpdate(port, DISC_UPDATE_ATTRIBUTES), ACCEPTED);
    waitForRequest();
    HBADisc_Terminate();
    forgetReasons();
    std::this_thread::sleep_for(10s);
    EXPECT_FALSE(hasReason());
}

TEST_F(Termination, WaitsForARunningCallback)
{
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
    EXPECT_TRUE(callbackReturned);
}
