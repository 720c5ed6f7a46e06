// CTest runs this file on a simulated host: --scenario many_ports.scn
//
// A push with all ports of this scenario does not fit into the buffer of a socket. If a client does not read, the
// daemon closes the connection after a time limit. Without --clock-speed, the other clients receive their pushes before
// this limit.
#include "daemon/tests/DaemonTest.h"

using namespace std::chrono_literals;

namespace {

TEST(ProgramLargeHost, ServesOtherClientsIfOneDoesNotRead)
{
    // After the first cycle, discovery has found all ports.
    RunningDaemon daemon(execDaemonInForeground);
    ASSERT_TRUE(daemon.waitUntilServing());
    requestDiscoveryCycleAndWait();
    constexpr size_t PORTS_IN_SCENARIO = 64;
    const auto list = Client(DISC_REQ_GET_LIST).receivePush();
    ASSERT_TRUE(list);
    ASSERT_EQ(list->ports.size(), PORTS_IN_SCENARIO);

    // Three clients receive two pushes each, but one of them does not read, and only gets the beginning of the first
    // push.
    RegisteredClient notReading, first, second;
    for (int round = 0; round < 2; ++round) {
        // The daemon sends a push after each update of a port. The request is repeated, because discovery can ignore it
        // while an earlier update is running.
        do
            requestTargetUpdate(list->ports[0].info.info.wwpn);
        while (!first.hasInput(500ms));
        ASSERT_TRUE(notReading.hasInput(10s));
        ASSERT_TRUE(first.receivePush());
        ASSERT_TRUE(second.receivePush());
    }

    // The connection of the client that does not read is still open. So the other clients have received their pushes
    // without waiting for the time limit of this client.
    EXPECT_FALSE(notReading.isClosedByDaemon(0s));
    EXPECT_EQ(daemon.stop(), 0);
    EXPECT_FALSE(notReading.receivePush()) << "the first push to this client must be incomplete";
}

}  // namespace
