// CTest runs this file on a simulated host: --scenario small_host.scn --net portscan-forked=10.79.0.1
// The network "portscan-forked" connects this host with the remote host of the tests (see docs/testing.md).
#include <latch>
#include <semaphore>

#include "discovery/tests/portscan/PortscanTest.h"
#include "discovery/tests/portscan/WholeList.h"
#include "simulation/adapters/HeldCall.h"
#include "simulation/testing/ForkedChild.h"

namespace {

// The parent has run a discovery cycle, and has begun an iteration over its ports. A child must not continue this
// iteration.
class ForkedDiscovery : public PortscanTest {
protected:
    static constexpr int PORTS = 3;  // two local ports and one remote port

    ForkedDiscovery() : PortscanTest("portscan-forked=10.79.0")
    {
        EXPECT_EQ(HBADisc_StartupEx(ON_REQUEST, ON_REQUEST, ALL_HOSTS), ACCEPTED);
        waitForCycleEnd();
        while (countPorts() != PORTS) {  // the remote host may reply too late for a cycle
            HBADisc_StartDiscoveryCycle();
            waitForCycleEnd();
        }
        parentsPorts = readWholeList();
        EXPECT_EQ(countPorts(), PORTS) << "this call begins an iteration";
    }

    // Call this function in a forked child. Returns true if the child can read the ports of its parent, but is not
    // running discovery.
    bool canReadParentsPorts() const
    {
        return HBADisc_GetNextHba(nullptr) == END_OF_ITERATION && readWholeList() == parentsPorts &&
               !HBADisc_InDiscoveryCycle() && !HBADisc_StartDiscoveryCycle();
    }
    // Call this function in a forked child. Returns true if the child can start discovery, find all ports, and end
    // discovery.
    static bool canStartDiscovery()
    {
        std::counting_semaphore<> cycles(0);
        const auto count = [](uint32_t, void* cycles) { static_cast<std::counting_semaphore<>*>(cycles)->release(); };
        HBADisc_RegisterCallBack(count, DISC_REASON_FORCED, &cycles);
        if (HBADisc_StartupEx(ON_REQUEST, ON_REQUEST, ALL_HOSTS) != ACCEPTED)
            return false;
        cycles.acquire();
        while (countPorts() != PORTS) {
            HBADisc_StartDiscoveryCycle();
            cycles.acquire();
        }
        HBADisc_Terminate();
        return countPorts() == 0;
    }

    void expectThatChildrenCanReadPortsAndStartDiscovery() const
    {
        // The first child also forks a child of its own, which must be able to read the same ports.
        EXPECT_TRUE(runInChild([this] {
            return canReadParentsPorts() && runInChild([this] { return canReadParentsPorts(); }) && canStartDiscovery();
        })) << "a child cannot read the ports of its parent, or cannot run discovery itself";
        EXPECT_TRUE(runInChild([] {
            HBADisc_Terminate();
            return countPorts() == 0;
        })) << "a child still has ports after HBADisc_Terminate()";
    }

    std::string parentsPorts;
};

}  // namespace

TEST_F(ForkedDiscovery, ChildReadsPortsAndStartsDiscoveryDuringACycleOfItsParent)
{
    // The fixture has started discovery in the parent, and has found all ports. The cycle of the parent waits for a
    // driver call.
    sim::HeldCall reading({.call = "KDL_VPGetList"});
    EXPECT_EQ(HBADisc_StartDiscoveryCycle(), ACCEPTED);
    reading.waitUntilCallIsMade();
    expectThatChildrenCanReadPortsAndStartDiscovery();

    // The parent is not affected: its cycle is still running, and ends normally.
    EXPECT_EQ(HBADisc_InDiscoveryCycle(), 1);
    reading.release();
    EXPECT_TRUE(waitForCycleEnd() & DISC_REASON_FORCED) << "the end of the requested cycle has not been reported";
}

TEST_F(ForkedDiscovery, ChildReadsPortsAndStartsDiscoveryDuringACallbackOfItsParent)
{
    // The fixture has started discovery in the parent, and has found all ports. A callback of the parent is called, and
    // does not return until the test allows it.
    static std::counting_semaphore<> callbackEntered(0);
    static std::latch callbackMayReturn(1);
    const auto slowCallback = [](uint32_t, void*) {
        callbackEntered.release();
        callbackMayReturn.wait();
    };
    HBADisc_RegisterCallBack(slowCallback, DISC_REASON_EVERY, nullptr);
    EXPECT_EQ(HBADisc_StartDiscoveryCycle(), ACCEPTED);
    callbackEntered.acquire();
    expectThatChildrenCanReadPortsAndStartDiscovery();

    // The parent is not affected: its callback receives the next cycle.
    callbackMayReturn.count_down();
    EXPECT_EQ(HBADisc_StartDiscoveryCycle(), ACCEPTED);
    callbackEntered.acquire();
}
