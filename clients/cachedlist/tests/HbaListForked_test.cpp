// run: simhost
#include <gtest/gtest.h>

#include <latch>
#include <semaphore>

#include "RmLibrary.h"
#include "clients/discoveryclient/tests/ScriptedDaemon.h"
#include "hbalist.h"
#include "simulation/testing/ForkedChild.h"

// Counts the ports that are told as added.
static void count(uint32_t type, hbalist_entry_info*, void* ports)
{
    if (type == HBALIST_ADDED)
        static_cast<std::counting_semaphore<>*>(ports)->release();
}

TEST(ForkedList, BeginsAnew)
{
    static std::counting_semaphore<> told(0);
    static std::latch released(1);
    const auto takeTime = [](uint32_t type, hbalist_entry_info* entry, void* ports) {
        count(type, entry, ports);
        released.wait();
    };
    const ScriptedDaemon daemon({portBytes(1), portBytes(2)});
    ASSERT_EQ(RM_InitLib(), 0u);
    HBAList_EnumHbas(takeTime, &told);
    told.acquire();
    EXPECT_TRUE(runInChild([] {
        HBAList_TerminateEnum();
        std::counting_semaphore<> ports(0);
        for (int round = 0; round < 2; ++round) {
            HBAList_EnumHbas(count, &ports);
            ports.acquire();
            ports.acquire();
            HBAList_TerminateEnum();
        }
        return true;
    }));
    released.count_down();
    told.acquire();
    HBAList_TerminateEnum();
    RM_ExitLib();
}
