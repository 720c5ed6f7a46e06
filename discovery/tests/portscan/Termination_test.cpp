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

    // On a busy machine the other host may answer too late for a cycle, and callbacks come in between.
    bool discoverAllPorts()
    {
        constexpr uint32_t END_OF_REQUESTED_CYCLE = 7;
        constexpr int PORTS = 3;  // two here and one there
        forgetReasons();
        EXPECT_EQ(HBADisc_StartupEx(ON_REQUEST, ON_REQUEST, 0), 1);
        for (int cycle = 0; cycle < 10; ++cycle) {
            for (uint32_t reason; (reason = waitForReason()) != END_OF_REQUESTED_CYCLE;)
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

TEST_F(Termination, DoesNotWaitForAHostThatDoesNotAnswer)
{
    constexpr char NO_PORTS[] = "silent 182";
    constexpr auto REQUEST_LIMIT = 10s;
    const size_t before = countLivingThreads();
    const auto interrupt = [] {
        HBADisc_StartDiscoveryCycle();
        HBADisc_PauseDiscovery();
        EXPECT_EQ(HBADisc_InDiscoveryCycle(), 0);
        HBADisc_Terminate();
    };

    // Who waits for the request is slow every time; a busy machine is not.
    auto quickest = std::chrono::steady_clock::duration::max();
    for (int attempt = 0; attempt < 15 && quickest >= REQUEST_LIMIT; ++attempt) {
        waitForThreads(before);
        agent.sendOrder("normal");
        agent.sendOrder(NO_PORTS);
        const auto start = std::chrono::steady_clock::now();
        ASSERT_EQ(HBADisc_StartupEx(5, 5, 0), 1);
        waitForRequest();
        interrupt();
        quickest = std::min(quickest, std::chrono::steady_clock::now() - start);
    }
    EXPECT_LT(quickest, REQUEST_LIMIT);

    for (int round = 0; round < 50; ++round) {  // beside what is left of earlier runs
        ASSERT_EQ(HBADisc_StartupEx(5, 5, 0), 1);
        interrupt();
    }
    waitForThreads(before);
    agent.sendOrder("normal");
    EXPECT_TRUE(discoverAllPorts());
}

TEST_F(Termination, IsTheEndOfCallbacks)
{
    ASSERT_TRUE(discoverAllPorts());
    const HBA_NAME port = findRemotePort();
    constexpr char ATTRIBUTES_AFTER_5_S[] = "late 1b6 5000";
    agent.sendOrder("normal");
    agent.sendOrder(ATTRIBUTES_AFTER_5_S);
    EXPECT_EQ(HBADisc_DirectedDiscoveryUpdate(port, DISC_UPDATE_ATTRIBUTES), 1);
    waitForRequest();
    HBADisc_Terminate();
    forgetReasons();
    std::this_thread::sleep_for(10s);
    EXPECT_FALSE(hasReason());
}

TEST_F(Termination, WaitsForACallbackThatRuns)
{
    static std::atomic<bool> begun, returned;
    const auto takeTime = [](uint32_t, void*) {
        begun = true;
        std::this_thread::sleep_for(10s);
        returned = true;
    };
    HBADisc_RegisterCallBack(takeTime, DISC_REASON_EVERY, nullptr);
    ASSERT_EQ(HBADisc_StartupEx(ON_REQUEST, DISC_NO_OUT_OF_BAND, 1), 1);
    while (!begun)
        std::this_thread::sleep_for(100ms);
    HBADisc_Terminate();
    EXPECT_TRUE(returned);
}
