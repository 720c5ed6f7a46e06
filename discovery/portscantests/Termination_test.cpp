// run: simhost --scenario small_host.scn --net portscan-termination=10.55.0.1 --speed 20
#include "discovery/portscantests/PortscanTest.h"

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
        EXPECT_LT(std::chrono::steady_clock::now() - start, 10s) << "the request alone lasts as long";
    }
    while (threads() > before)
        std::this_thread::sleep_for(1s);
    agent.tell("normal");
    ASSERT_EQ(HBADisc_StartupEx(5, 5, 0), 1);
    EXPECT_EQ(nextReasonBut(3), 7u);
    hba_discovery_info info;
    EXPECT_EQ(HBADisc_GetFirstHba(&info), 3) << "two here and one there";
    while (HBADisc_GetNextHba(&info)) {
    }
}
