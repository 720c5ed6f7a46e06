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
    static constexpr int PORTS = 3;  // two local ports and one remote port

    ForkedDiscovery() : PortscanTest("portscan-forked=10.79.0")
    {
        EXPECT_EQ(HBADisc_StartupEx(ON_REQUEST, ON_REQUEST, ALL_HOSTS), ACCEPTED);
        // Repeated, because the remote host may reply too late for a cycle.
        while (waitForCycleEnd(), countPorts() != PORTS)
            HBADisc_StartDiscoveryCycle();
        parentsPorts = readWholeList();
        EXPECT_EQ(countPorts(), PORTS) << "leaves an unfinished iteration, which the child must not continue";
    }

    // In a forked child: returns true if the child can read the ports of its parent, but is not running discovery.
    bool canReadParentsPorts() const
    {
        return HBADisc_GetNextHba(nullptr) == 0 && readWholeList() == parentsPorts && !HBADisc_InDiscoveryCycle() &&
               !HBADisc_StartDiscoveryCycle();
    }
    // In a forked child: returns true if the child can start discovery, find all ports, and end discovery.
    static bool canStartDiscovery()
    {
        std::counting_semaphore<> cycles(0);
        const auto count = [](uint32_t, void* cycles) { static_cast<std::counting_semaphore<>*>(cycles)->release(); };
        HBADisc_RegisterCallBack(count, DISC_REASON_FORCED, &cycles);
        if (HBADisc_StartupEx(ON_REQUEST, ON_REQUEST, ALL_HOSTS) != ACCEPTED)
            return false;
        while (cycles.acquire(), countPorts() != PORTS)
            HBADisc_StartDiscoveryCycle();
        HBADisc_Terminate();
        return countPorts() == 0;
    }
    void expectChildCanReadAndStart() const
    {
        EXPECT_TRUE(runInChild([this] {
            return canReadParentsPorts() && runInChild([this] { return canReadParentsPorts(); }) && canStartDiscovery();
        }));
        EXPECT_TRUE(runInChild([] {
            HBADisc_Terminate();
            return countPorts() == 0;
        }));
    }

    std::string parentsPorts;
};

}  // namespace

TEST_F(ForkedDiscovery, ChildReadsPortsAndStartsDiscoveryDuringACycleOfItsParent)
{
    sim::HeldCall reading({.call = "KDL_VPGetList"});
    EXPECT_EQ(HBADisc_StartDiscoveryCycle(), ACCEPTED);
    reading.waitUntilMade();
    expectChildCanReadAndStart();
    EXPECT_EQ(HBADisc_InDiscoveryCycle(), 1);
    reading.release();
    EXPECT_TRUE(waitForCycleEnd() & DISC_REASON_FORCED);
}

TEST_F(ForkedDiscovery, ChildReadsPortsAndStartsDiscoveryDuringACallbackOfItsParent)
{
    static std::counting_semaphore<> callbackEntered(0);
    static std::latch callbackMayReturn(1);
    const auto slowCallback = [](uint32_t, void*) {
        callbackEntered.release();
        callbackMayReturn.wait();
    };
    HBADisc_RegisterCallBack(slowCallback, DISC_REASON_EVERY, nullptr);
    EXPECT_EQ(HBADisc_StartDiscoveryCycle(), ACCEPTED);
    callbackEntered.acquire();
    expectChildCanReadAndStart();
    callbackMayReturn.count_down();
    EXPECT_EQ(HBADisc_StartDiscoveryCycle(), ACCEPTED);
    callbackEntered.acquire();
}
