// CTest runs this file with: simhost
//
// During a loopback, a port receives the frames that it sends, and no other frames.
#include "rmapi/adapters/commands/Kdl.h"
#include "simulation/adapters/Targets.h"
#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/Processes.h"

using sim::LinkState;

namespace {

class Loopback : public AdapterTest {
protected:
    // Sends the pattern through the loopback, and returns the result of the call.
    int runLoopbackTest()
    {
        KdlLoopbackRequest request{.length = sizeof sent, .transmit = sent, .receive = received};
        return KDL_RunLoopbackTest(board, &request);
    }

    static constexpr uint32_t TIMEOUT = 15;  // in seconds

    sim::Port& loopbackPort = port(DIREZOV_G6);
    const int board = loopbackPort->board;
    char sent[8] = "pattern", received[8] = "";
};

}  // namespace

TEST_F(Loopback, StaysAfterEndOfProcessAndHidesTargets)
{
    EXPECT_EQ(runLoopbackTest(), KDL_NOT_READY) << "no loopback was started";

    // Another process starts the loopback, and ends.
    ASSERT_TRUE(runInOtherProcess([&] { return KDL_ConfigLoopback(board, KDL_LOOPBACK_INTERNAL, TIMEOUT) == KDL_OK; }));
    EXPECT_EQ(loopbackPort->link, LinkState::Loopback);
    EXPECT_TRUE(sim::targets(loopbackPort).empty());
    EXPECT_EQ(runLoopbackTest(), KDL_OK);
    EXPECT_STREQ(received, sent);

    // The port finds its targets again after the loopback.
    EXPECT_EQ(KDL_EndLoopback(board), KDL_OK);
    EXPECT_FALSE(sim::targets(loopbackPort).empty());
}

TEST_F(Loopback, RestoresLinkAfterEndOrReset)
{
    for (const LinkState before : {LinkState::Up, LinkState::Unplugged}) {
        for (const bool byReset : {false, true}) {
            SCOPED_TRACE(testing::Message() << (before == LinkState::Up ? "link up" : "cable unplugged")
                                            << ", ended by " << (byReset ? "a reset" : "KDL_EndLoopback()"));
            sim::setLink(loopbackPort, before);

            // After the loopback, the link must have its former state, and the port must refuse a loopback test.
            ASSERT_EQ(KDL_ConfigLoopback(board, KDL_LOOPBACK_INTERNAL, TIMEOUT), KDL_OK);
            EXPECT_EQ(byReset ? KDL_ResetAdapter(board, KDL_RESET_PORT) : KDL_EndLoopback(board), KDL_OK);
            EXPECT_EQ(loopbackPort->link, before);
            EXPECT_EQ(runLoopbackTest(), KDL_NOT_READY);
        }
    }
}

TEST_F(Loopback, ExternalLoopbackNeedsPlug)
{
    // An external loopback also tests the transceiver. A plug connects its output with its input.
    ASSERT_EQ(KDL_ConfigLoopback(board, KDL_LOOPBACK_EXTERNAL, TIMEOUT), KDL_OK);
    EXPECT_EQ(runLoopbackTest(), KDL_NO_LINK);

    loopbackPort.changeSetting("loopback-plug", "1");
    ASSERT_EQ(KDL_ConfigLoopback(board, KDL_LOOPBACK_EXTERNAL, TIMEOUT), KDL_OK);
    EXPECT_EQ(runLoopbackTest(), KDL_OK);
}
