// run: simhost --scenario small_host.scn --net portscan-termination=10.55.0.1 --speed 20
#include "discovery/tests/portscan/PortscanTest.h"

namespace {
class Termination : public PortscanTest {
protected:
    Termination() : PortscanTest("portscan-termination=10.55.0") {}

    static long threads() { return std::distance(std::filesystem::directory_iterator("/proc/self/task"), {}); }
};
}  // namespace

TEST_F(Termination, DoesNotWaitForAHostThatDoesNotAnswer)
{
    constexpr char NO_PORTS[] = "silent 182";
    agent.tell(NO_PORTS);
    const long before = threads();
    int slowRounds = 0;
    for (int round = 0; round < 50; ++round) {
        const auto start = std::chrono::steady_clock::now();
        ASSERT_EQ(HBADisc_StartupEx(5, 5, 0), 1);
        if (round % 2)
            while (agent.received().empty())
                std::this_thread::sleep_for(100ms);
        HBADisc_StartDiscoveryCycle();
        HBADisc_PauseDiscovery();
        EXPECT_EQ(HBADisc_InDiscoveryCycle(), 0);
        HBADisc_Terminate();
        slowRounds += std::chrono::steady_clock::now() - start >= 10s;  // the request alone lasts as long
    }
    EXPECT_LT(slowRounds, 15) << "of 25 or more with a request under way; a busy machine slows down a few";
    while (threads() > before)
        std::this_thread::sleep_for(1s);
    agent.tell("normal");
    ASSERT_EQ(HBADisc_StartupEx(5, 5, 0), 1);
    EXPECT_EQ(nextReasonBut(3), 7u);
    EXPECT_EQ(countPorts(), 3) << "two here and one there";
}

TEST_F(Termination, IsTheEndOfCallbacks)
{
    ASSERT_EQ(HBADisc_StartupEx(ON_REQUEST, ON_REQUEST, 0), 1);
    EXPECT_EQ(nextReason(), 7u);
    const HBA_NAME port = remotePort();
    constexpr char ATTRIBUTES_AFTER_5_S[] = "late 1b6 5000";
    agent.tell("normal");
    agent.tell(ATTRIBUTES_AFTER_5_S);
    EXPECT_EQ(HBADisc_DirectedDiscoveryUpdate(port, DISC_UPDATE_ATTRIBUTES), 1);
    while (agent.received().empty())
        std::this_thread::sleep_for(100ms);
    HBADisc_Terminate();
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
