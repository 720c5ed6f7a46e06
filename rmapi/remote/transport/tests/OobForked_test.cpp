// CTest runs this file on a simulated host.
#include <atomic>
#include <thread>

#include "rmapi/remote/transport/AddressTable.h"
#include "rmapi/remote/transport/tests/OobTest.h"
#include "simulation/testing/Processes.h"

static uint32_t open()
{
    uint32_t handle = 0;
    EXPECT_EQ(OOB_RizOBTcpSockOpenRemoteHost(&handle, ANY_LOCAL_PORT, DO_NOT_REOPEN, localHost()), OOB_OK);
    return handle;
}

// Returns whether the client can still send a request on this connection.
static bool isOpen(uint32_t handle)
{
    return Exchange(handle, "?").sendStatus == OOB_QUEUED;
}

// This test must be the first one in the file, because its process must not have used the address table before.
TEST(OobForked, ForkDuringFirstUseOfAddressTableDoesNotBlockChild)
{
    // IsProxyLocalhost() uses the address table. A thread of a new process uses the table for the first time while the
    // process forks a child. The child must also be able to use the table.
    const HBA_NAME unknown = {{HOST_OUT_OF_BAND, HOST_IN_TABLE}};
    for (int i = 0; i < 100 && !HasFailure(); ++i)
        EXPECT_TRUE(runInOtherProcess([=] {
            std::atomic<bool> hasStarted = false;
            std::jthread other([&] {
                hasStarted = true;
                IsProxyLocalhost(unknown);
            });
            while (!hasStarted)
                continue;
            // Fork immediately, with fork(). Without this argument, runInOtherProcess() would first wait until the
            // other thread sleeps.
            return runInOtherProcess(
                [=] {
                    alarm(60);  // ends the child if it waits for a lock
                    return !IsProxyLocalhost(unknown);
                },
                fork);
        })) << "the child could not use the address table";
}

TEST(OobForked, ChildCanUseTheTransportWhileThreadsOfItsParentUseIt)
{
    // The parent has an open connection, and an entry in the address table.
    const PlainListener listener;
    ASSERT_EQ(OOB_RizOBTcpSockInit(), OOB_OK);
    const uint32_t used = open();
    HBA_NAME host;
    IPAddrTbl_AddIpAddress(&host, localHost());

    // Three threads of the parent repeat one call each until the end of the test. They use the client, the address
    // table and a connection.
    std::atomic<bool> mustStop = false;
    const auto repeat = [&mustStop](auto call) {
        return std::jthread([&mustStop, call] {
            while (!mustStop)
                call();
        });
    };
    std::jthread others[] = {repeat([] { RizOBTcpSockCloseRemoteHost(0); }), repeat([host] { IsProxyLocalhost(host); }),
                             repeat([used] { isOpen(used); })};

    // Each child uses the address table, opens a connection of its own, and stops its client.
    for (int i = 0; i < 20 && !HasFailure(); ++i)
        EXPECT_TRUE(runInOtherProcess([host] {
            alarm(60);  // ends the child if it waits for a lock
            return IsProxyLocalhost(host) && isOpen(open()) && OOB_RizOBTcpSockUninit() == OOB_OK;
        })) << "the child could not use the transport";
    mustStop = true;
    for (std::jthread& other : others)
        other.join();
    OOB_RizOBTcpSockUninit();
}
