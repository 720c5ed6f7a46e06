// run: simhost
#include <atomic>
#include <thread>

#include "rmapi/remote/transport/AddressTable.h"
#include "rmapi/remote/transport/tests/OobTest.h"
#include "simulation/testing/Processes.h"

static uint32_t open()
{
    uint32_t handle = 0;
    EXPECT_EQ(OOB_RizOBTcpSockOpenRemoteHost(&handle, 0, 0, localHost()), OOB_OK);
    return handle;
}

static bool isOpen(uint32_t handle)
{
    return Exchange(handle, "?").sendStatus == OOB_QUEUED;
}

// Comes first, as this process must not have used the table yet.
TEST(OobForked, AChildDoesNotWaitForAFirstUseOfItsParent)
{
    const HBA_NAME unknown = {{HOST_OUT_OF_BAND, HOST_IN_TABLE}};
    for (int i = 0; i < 100 && !HasFailure(); ++i)
        EXPECT_TRUE(runInOtherProcess([=] {
            std::atomic<bool> begins = false;
            std::jthread other([&] {
                begins = true;
                IsProxyLocalhost(unknown);
            });
            while (!begins)
                continue;
            return runInOtherProcess(
                [=] {
                    alarm(60);
                    return !IsProxyLocalhost(unknown);
                },
                fork);  // at once, while the thread is at work
        }));
}

TEST(OobForked, AChildWaitsForNothingThatThreadsOfItsParentHeld)
{
    const PlainListener listener;
    ASSERT_EQ(OOB_RizOBTcpSockInit(), OOB_OK);
    const uint32_t used = open();
    HBA_NAME host;
    IPAddrTbl_AddIpAddress(&host, localHost());

    std::atomic<bool> ends = false;
    const auto repeat = [&ends](auto call) {
        return std::jthread([&ends, call] {
            while (!ends)
                call();
        });
    };
    std::jthread others[] = {repeat([] { RizOBTcpSockCloseRemoteHost(0); }), repeat([host] { IsProxyLocalhost(host); }),
                             repeat([used] { isOpen(used); })};
    for (int i = 0; i < 20 && !HasFailure(); ++i)
        EXPECT_TRUE(runInOtherProcess([host] {
            alarm(60);
            return IsProxyLocalhost(host) && isOpen(open()) && OOB_RizOBTcpSockUninit() == OOB_OK;
        }));
    ends = true;
    for (std::jthread& other : others)
        other.join();
    OOB_RizOBTcpSockUninit();
}
