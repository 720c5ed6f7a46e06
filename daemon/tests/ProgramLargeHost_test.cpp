// CTest runs this file on a simulated host: --scenario many_ports.scn
//
// This test uses the real daemon program. The scenario has so many ports that a push does not fit into the buffer of a
// socket. So a push to a client that does not read cannot be finished, and the daemon closes the connection after a
// time limit. The test runs without --clock-speed, so that the other clients receive their pushes before this limit.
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

    // Three clients receive two pushes each, but one of them does not read. With 64 ports, a push does not fit into the
    // buffer of a socket. So the daemon can only send the beginning of the first push to this client.
    RegisteredClient notReading, first, second;
    for (int round = 0; round < 2; ++round) {
        // The test requests an update of a port, because the daemon sends a push after each update. Discovery can
        // ignore a request while an earlier update is still running. So the test repeats the request until the push
        // arrives.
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
