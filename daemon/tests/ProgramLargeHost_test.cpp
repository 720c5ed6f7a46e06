// run: simhost --scenario many_ports.scn
//
// This test uses the real daemon program. The scenario has so many ports that a push does not fit into the buffer of a
// socket. The test runs without --speed, so that the daemon does not close the connection of the client that does not
// read before the other clients have received their pushes.
#include "daemon/tests/DaemonTest.h"

namespace {

TEST(ProgramLargeHost, ServesOtherClientsIfOneDoesNotRead)
{
    RunningDaemon daemon([] { return execDaemon("-debug"); });
    ASSERT_TRUE(daemon.waitUntilServing());
    {
        RegisteredClient client;
        Client(DISC_REQ_ON_DEMAND).receive<int32_t>();
        while (!(client.receiveReason() & DISC_REASON_FORCED)) {  // waits until discovery has found all ports
        }
    }
    constexpr size_t PORTS_IN_SCENARIO = 64;
    const auto list = Client(DISC_REQ_GET_LIST).receivePush();
    ASSERT_TRUE(list && list->ports.size() == PORTS_IN_SCENARIO);

    RegisteredClient notReading, first, second;
    for (int round = 0; round < 2; ++round) {
        do {  // repeated, because discovery can ignore a request at the end of an earlier one
            Client update(DISC_REQ_DIRECTED_DISCOVERY);
            update.send(list->ports[0].info.info.wwpn);
            update.send(int32_t(DISC_UPDATE_TARGETS));
        } while (!first.hasInput(500));
        ASSERT_TRUE(notReading.hasInput(10000));
        ASSERT_TRUE(first.receivePush());
        ASSERT_TRUE(second.receivePush());
    }
    EXPECT_FALSE(notReading.isClosedByDaemon(0)) << "the other clients must not wait until this connection is closed";
    EXPECT_EQ(daemon.stop(), 0);
    EXPECT_FALSE(notReading.receivePush()) << "the first push to this client must be incomplete";
}

}  // namespace
