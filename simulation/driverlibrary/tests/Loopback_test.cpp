// CTest runs this file on a simulated host.
//
// During a loopback, a port receives the frames that it sends, and no other frames.
#include <functional>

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
    // A loopback test sends a pattern, and can only run while a loopback is active.
    EXPECT_EQ(runLoopbackTest(), KDL_NOT_READY) << "no loopback was started";

    // Another process starts the loopback, and ends. The loopback continues, so the port finds no targets, and receives
    // the data that it sends.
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
    // Either the program or a reset ends the loopback.
    const auto endLoopback = [&] { return KDL_EndLoopback(board); };
    const auto resetPort = [&] { return KDL_ResetAdapter(board, KDL_RESET_PORT); };
    const struct {
        const char* title;
        LinkState linkBefore;
        std::function<int()> end;
    } rows[] = {
        {"link up, ended by the program", LinkState::Up, endLoopback},
        {"link up, ended by a reset", LinkState::Up, resetPort},
        {"cable unplugged, ended by the program", LinkState::Unplugged, endLoopback},
        {"cable unplugged, ended by a reset", LinkState::Unplugged, resetPort},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.title);
        sim::setLink(loopbackPort, row.linkBefore);
        ASSERT_EQ(KDL_ConfigLoopback(board, KDL_LOOPBACK_INTERNAL, TIMEOUT), KDL_OK);
        EXPECT_EQ(row.end(), KDL_OK);
        EXPECT_EQ(loopbackPort->link, row.linkBefore);
        EXPECT_EQ(runLoopbackTest(), KDL_NOT_READY) << "the loopback must have ended";
    }
}

TEST_F(Loopback, ExternalLoopbackNeedsPlug)
{
    // An external loopback also tests the transceiver. It needs a plug that connects the output of the transceiver with
    // its input. At first, the port has no such plug.
    ASSERT_EQ(KDL_ConfigLoopback(board, KDL_LOOPBACK_EXTERNAL, TIMEOUT), KDL_OK);
    EXPECT_EQ(runLoopbackTest(), KDL_NO_LINK);

    // With the plug, the test succeeds.
    loopbackPort.changeSetting("loopback-plug", "1");
    ASSERT_EQ(KDL_ConfigLoopback(board, KDL_LOOPBACK_EXTERNAL, TIMEOUT), KDL_OK);
    EXPECT_EQ(runLoopbackTest(), KDL_OK);
}
