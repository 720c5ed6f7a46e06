// run: simhost
#include "rmapi/adapters/commands/Kdl.h"
#include "simulation/adapters/Targets.h"
#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/Processes.h"

using sim::LinkState;

namespace {

class Loopback : public AdapterTest {
protected:
    int cycle()
    {
        KdlLoopbackRequest request{.length = sizeof sent, .transmit = sent, .receive = received};
        return KDL_RunLoopbackTest(board, &request);
    }

    sim::Port& own = port(0xE300);
    const int board = own->board;
    char sent[8] = "pattern", received[8] = "";
};

}  // namespace

TEST_F(Loopback, OutlivesItsProcessAndHidesTheTargets)
{
    EXPECT_EQ(cycle(), KDL_NOT_READY);
    ASSERT_TRUE(runInOtherProcess([&] { return KDL_ConfigLoopback(board, KDL_LOOPBACK_INTERNAL, 15) == KDL_OK; }));
    EXPECT_EQ(own->link, LinkState::Loopback);
    EXPECT_TRUE(sim::targets(own).empty());
    EXPECT_EQ(cycle(), KDL_OK);
    EXPECT_STREQ(received, sent);
    EXPECT_EQ(KDL_EndLoopback(board), KDL_OK);
    EXPECT_FALSE(sim::targets(own).empty());
}

TEST_F(Loopback, EndsWithTheLinkAsItWas)
{
    for (const LinkState before : {LinkState::Up, LinkState::Unplugged}) {
        for (const bool byReset : {false, true}) {
            sim::setLink(own, before);
            ASSERT_EQ(KDL_ConfigLoopback(board, KDL_LOOPBACK_INTERNAL, 15), KDL_OK);
            EXPECT_EQ(byReset ? KDL_ResetAdapter(board, KDL_RESET_PORT) : KDL_EndLoopback(board), KDL_OK);
            EXPECT_EQ(own->link, before);
            EXPECT_EQ(cycle(), KDL_NOT_READY);
        }
    }
}

TEST_F(Loopback, ExternalNeedsAPlug)
{
    ASSERT_EQ(KDL_ConfigLoopback(board, KDL_LOOPBACK_EXTERNAL, 15), KDL_OK);
    EXPECT_EQ(cycle(), KDL_NO_LINK);
    own.changeSetting("loopback-plug", "1");
    ASSERT_EQ(KDL_ConfigLoopback(board, KDL_LOOPBACK_EXTERNAL, 15), KDL_OK);
    EXPECT_EQ(cycle(), KDL_OK);
}
