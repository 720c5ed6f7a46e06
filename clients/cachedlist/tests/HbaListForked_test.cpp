// CTest runs this file on a simulated host.
#include <gtest/gtest.h>

#include <latch>
#include <semaphore>

#include "RmLibrary.h"
#include "clients/discoveryclient/tests/ScriptedDaemon.h"
#include "hbalist.h"
#include "simulation/testing/ForkedChild.h"

// A callback that releases the semaphore once for each added port.
static void countAddedPort(uint32_t type, hbalist_entry_info*, void* ports)
{
    if (type == HBALIST_ADDED)
        static_cast<std::counting_semaphore<>*>(ports)->release();
}

// This function runs in a child. It calls HBAList_EnumHbas() and HBAList_TerminateEnum() twice. Each time, the callback
// must receive both ports. If a port is missing, the child waits until it is killed.
static bool canReceivePortsTwice()
{
    std::counting_semaphore<> ports(0);
    for (int round = 0; round < 2; ++round) {
        HBAList_EnumHbas(countAddedPort, &ports);
        ports.acquire();
        ports.acquire();
        HBAList_TerminateEnum();
    }
    return true;
}

TEST(ForkedList, IsCreatedAgainInChild)
{
    // A forked child must get a new list, because another thread of its parent may have locked the old one.
    static std::counting_semaphore<> reportedPorts(0);
    static std::latch callbackMayReturn(1);
    const auto countAndWait = [](uint32_t type, hbalist_entry_info* entry, void* ports) {
        countAddedPort(type, entry, ports);
        callbackMayReturn.wait();
    };
    const ScriptedDaemon daemon({portBytes(1), portBytes(2)});
    ASSERT_EQ(RM_InitLib(), RM_STATUS_OK);

    // The parent forks while its callback is running, and so while its list is locked. The callback releases
    // `reportedPorts` once for each added port.
    HBAList_EnumHbas(countAndWait, &reportedPorts);
    reportedPorts.acquire();  // waits until the callback has received the first port
    EXPECT_TRUE(runInChild([] {
        HBAList_TerminateEnum();  // would wait forever if the child used the locked list of its parent
        return canReceivePortsTwice();
    })) << "the list of the child does not work";

    // Until now, the callback of the parent has received only the first port. It must also receive the second port.
    callbackMayReturn.count_down();
    reportedPorts.acquire();
    HBAList_TerminateEnum();
    RM_ExitLib();
}
