// run: simhost --scenario many_ports.scn
//
// The program itself, with a list that is longer than a socket holds. Time does not run faster here: a client that
// does not read must not be dropped before the others were served.
#include "daemon/tests/DaemonTest.h"

namespace {

TEST(ProgramLargeHost, ServesOthersWhileAPushIsStuck)
{
    RunningDaemon daemon([] { return execDaemon("-debug"); });
    ASSERT_TRUE(daemon.waitUntilServing());
    {
        RegisteredClient client;
        Client(DISC_REQ_ON_DEMAND).receive<int32_t>();
        while (!(client.receiveReason() & DISC_REASON_FORCED)) {  // until all ports are known
        }
    }
    const auto list = Client(DISC_REQ_GET_LIST).receivePush();
    ASSERT_TRUE(list && list->ports.size() == 64);

    RegisteredClient deaf, first, second;
    for (int round = 0; round < 2; ++round) {
        do {  // a request that meets the end of the last one is not taken
            Client update(DISC_REQ_DIRECTED_DISCOVERY);
            update.send(list->ports[0].info.info.wwpn);
            update.send(int32_t(DISC_UPDATE_TARGETS));
        } while (!first.hasInput(500));
        ASSERT_TRUE(deaf.hasInput(10000));
        ASSERT_TRUE(first.receivePush());
        ASSERT_TRUE(second.receivePush());
    }
    EXPECT_FALSE(deaf.isClosedByDaemon(0)) << "the others did not have to wait until it was dropped";
    EXPECT_EQ(daemon.stop(), 0);
    EXPECT_FALSE(deaf.receivePush()) << "its first push was stuck all the time";
}

}  // namespace
