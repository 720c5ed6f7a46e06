// run: simhost --scenario small_host.scn
#include "discovery/Discover.h"
#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/ForkedChild.h"

using ForkedDiscover = AdapterTest;

// The global mutexes of HbaList.h are held while entries are copied or changed. A child would wait forever for such a
// mutex if another thread of its parent held it during the fork.
TEST_F(ForkedDiscover, ChildCanReadPortsWhileAThreadOfItsParentHoldsALock)
{
    CHbaDiscover discovery;
    const auto canReadAllPorts = [&] {
        const auto ports = discovery.GetCurrentHbaList();
        uint32_t targets = 0;
        for (const auto& [name, port] : *ports)
            targets += port.GetTargetCount() + port.GetVPortCount() + port.GetVFCount();
        return ports->GetCount() == 2 && targets;
    };
    ASSERT_TRUE(discovery.Startup(0, DISC_NO_OUT_OF_BAND, true));
    while (!canReadAllPorts())
        usleep(1000);
    for (std::mutex* const lock : {&g_TargetLock, &g_VPortLock, &g_VFListLock}) {
        std::atomic<bool> isHeld = false;
        std::thread holder([&] {
            const std::lock_guard held(*lock);
            isHeld = true;
            usleep(300'000);
        });
        while (!isHeld)
            usleep(1000);
        EXPECT_TRUE(runInChild(canReadAllPorts));
        holder.join();
    }
}
