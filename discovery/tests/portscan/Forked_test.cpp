// run: simhost --scenario small_host.scn --net portscan-forked=10.79.0.1
#include <latch>
#include <semaphore>

#include "discovery/tests/portscan/PortscanTest.h"
#include "discovery/tests/portscan/WholeList.h"
#include "simulation/adapters/HeldCall.h"
#include "simulation/testing/ForkedChild.h"

namespace {

class ForkedDiscovery : public PortscanTest {
protected:
    static constexpr int PORTS = 3;  // two here and one there

    ForkedDiscovery() : PortscanTest("portscan-forked=10.79.0")
    {
        EXPECT_EQ(HBADisc_StartupEx(ON_REQUEST, ON_REQUEST, 0), 1);
        while (waitForCycleEnd(), countPorts() != PORTS)  // the other host may answer too late for a cycle
            HBADisc_StartDiscoveryCycle();
        found = readWholeList();
        EXPECT_EQ(countPorts(), PORTS) << "an iteration, which goes on";
    }

    bool readsOn() const
    {
        return HBADisc_GetNextHba(nullptr) == 0 && readWholeList() == found && !HBADisc_InDiscoveryCycle() &&
               !HBADisc_StartDiscoveryCycle();
    }
    static bool discovers()
    {
        std::counting_semaphore<> cycles(0);
        const auto count = [](uint32_t, void* cycles) { static_cast<std::counting_semaphore<>*>(cycles)->release(); };
        HBADisc_RegisterCallBack(count, DISC_REASON_FORCED, &cycles);
        if (HBADisc_StartupEx(ON_REQUEST, ON_REQUEST, 0) != 1)
            return false;
        while (cycles.acquire(), countPorts() != PORTS)
            HBADisc_StartDiscoveryCycle();
        HBADisc_Terminate();
        return countPorts() == 0;
    }
    void expectChildToBeginAnew() const
    {
        EXPECT_TRUE(
            runInChild([this] { return readsOn() && runInChild([this] { return readsOn(); }) && discovers(); }));
        EXPECT_TRUE(runInChild([] {
            HBADisc_Terminate();
            return countPorts() == 0;
        }));
    }

    std::string found;
};

}  // namespace

TEST_F(ForkedDiscovery, BeginsAnewDuringACycle)
{
    sim::HeldCall reading({.call = "KDL_VPGetList"});
    EXPECT_EQ(HBADisc_StartDiscoveryCycle(), 1);
    reading.waitUntilMade();
    expectChildToBeginAnew();
    EXPECT_EQ(HBADisc_InDiscoveryCycle(), 1);
    reading.release();
    EXPECT_TRUE(waitForCycleEnd() & DISC_REASON_FORCED);
}

TEST_F(ForkedDiscovery, BeginsAnewDuringACallback)
{
    static std::counting_semaphore<> called(0);
    static std::latch released(1);
    const auto takeTime = [](uint32_t, void*) {
        called.release();
        released.wait();
    };
    HBADisc_RegisterCallBack(takeTime, DISC_REASON_EVERY, nullptr);
    EXPECT_EQ(HBADisc_StartDiscoveryCycle(), 1);
    called.acquire();
    expectChildToBeginAnew();
    released.count_down();
    EXPECT_EQ(HBADisc_StartDiscoveryCycle(), 1);
    called.acquire();
}
