// CTest runs this file on a simulated host: --scenario small_host.scn
// The host of this scenario has two ports (see docs/testing.md).
#include "discovery/Discover.h"
#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/ForkedChild.h"

using ForkedDiscover = AdapterTest;

// Returns true if both ports of this host are found, and their details can be read. With a locked mutex of HbaList.h,
// the function would wait forever.
static bool canReadAllPorts(CHbaDiscover& discovery)
{
    const auto ports = discovery.GetCurrentHbaList();
    uint32_t details = 0;
    for (const auto& [name, port] : *ports)
        details += port.GetTargetCount() + port.GetVPortCount() + port.GetVFCount();
    return ports->GetCount() == 2 && details != 0;
}

TEST_F(ForkedDiscover, ChildCanReadPortsWhileAThreadOfItsParentHoldsALock)
{
    // The global mutexes of HbaList.h are held while entries are copied or changed. A child would wait forever for such
    // a mutex if another thread of its parent held it during the fork.
    constexpr uint32_t ON_REQUEST = 0;  // an interval of 0: cycles run only on request
    constexpr bool LOCAL_ONLY = true;
    CHbaDiscover discovery;
    ASSERT_TRUE(discovery.Startup(ON_REQUEST, DISC_NO_OUT_OF_BAND, LOCAL_ONLY));
    while (!canReadAllPorts(discovery))
        usleep(1000);

    // For each mutex, the test forks while a thread holds this mutex for 0.3 seconds.
    const struct {
        const char* name;
        std::mutex& mutex;
    } rows[] = {{"g_TargetLock", g_TargetLock}, {"g_VPortLock", g_VPortLock}, {"g_VFListLock", g_VFListLock}};
    for (const auto& row : rows) {
        SCOPED_TRACE(row.name);
        std::atomic<bool> isHeld = false;
        std::thread holder([&] {
            const std::lock_guard held(row.mutex);
            isHeld = true;
            usleep(300'000);
        });
        while (!isHeld)
            usleep(1000);
        EXPECT_TRUE(runInChild([&] { return canReadAllPorts(discovery); })) << "the child cannot read the ports";
        holder.join();
    }
}
