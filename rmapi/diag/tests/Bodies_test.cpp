// run: simhost --scenario diagnostics.scn --speed 50
#include "rmapi/diag/Bodies.h"
#include "common/AttributeList.h"
#include "platform/adapters/Adapter.h"
#include "platform/testing/Sweep.h"
#include "rmapi/diag/BodyFrame.h"
#include "rmapi/diag/tests/DiagTest.h"

namespace {

class Bodies : public DiagTest {
protected:
    // A port whose trunk has the adapter's links 2 and 3.
    static sim::Port& trunked()
    {
        sim::Port& port = AdapterTest::port(0xF400, 1);
        sim::sharedStateOf(port).trunkMode = sim::sharedStateOf(port).activeTrunkMode = 1;
        return port;
    }
    static uint32_t startOnLane(const sim::Port& port, uint8_t lane, uint32_t cycles)
    {
        uint32_t handle = 0;
        EXPECT_EQ(RM_DiagTrunkedLoopBackTest(HERE, nameOf(port), 1, lane, cycles, 1, &handle, 0, nullptr), 0u);
        return handle;
    }
    static uint32_t startPost(const sim::Port& port)
    {
        uint32_t handle = 0;
        EXPECT_EQ(RM_DiagRunPOST(HERE, nameOf(port), &handle), 0u);
        return handle;
    }
    rm_diag_results echo(HBA_NAME destination, uint8_t stop = 0)
    {
        uint32_t handle = 0;
        EXPECT_EQ(RM_DiagEchoTestV2(HERE, nameOf(newer), destination, 5, stop, &handle, 0, "abc"), 0u);
        return waitFor(newer, handle);
    }
    static std::vector<uint32_t> outcome(const rm_diag_results& results)
    {
        return {results.DiagStatus, results.ComplCycles, results.CycleErrors, results.XmitErrors, results.RecvErrors};
    }
    using Outcome = std::vector<uint32_t>;  // status, cycles, and errors of cycles, of sending and of receiving

    sim::Port& older = port(0xF100);
    sim::Port& newer = port(0xE300);
};

}  // namespace

TEST_F(Bodies, TheDriversAnswersToALoopbackOfFiveCycles)
{
    const struct {
        const char* call;
        uint32_t skip, times;
        int answer;
        uint8_t stop;
        Outcome outcome;
    } rows[] = {
        {"KDL_RunLoopbackTest", 5, 1, 1, 0, {0, 5, 0, 0, 0}},
        {"KDL_RunLoopbackTest", 0, 2, 1, 1, {0, 5, 0, 0, 0}},  // not ready: waited for, then entered anew
        {"KDL_RunLoopbackTest", 0, 3, 1, 0, {1, 5, 1, 0, 0}},
        {"KDL_RunLoopbackTest", 1, 1, 1, 1, {1, 2, 1, 0, 0}},
        {"KDL_RunLoopbackTest", 1, 1, 2, 0, {2, 2, 1, 0, 0}},
        {"KDL_RunLoopbackTest", 1, 1, 3, 0, {12, 5, 1, 0, 0}},
        {"KDL_RunLoopbackTest", 1, 1, 4, 1, {13, 2, 1, 0, 0}},
        {"KDL_RunLoopbackTest", 1, 2, 5, 0, {14, 5, 2, 0, 0}},
        {"KDL_RunLoopbackTest", 1, 2, 6, 0, {5, 5, 2, 2, 0}},
        {"KDL_RunLoopbackTest", 1, 1, 7, 0, {15, 5, 1, 0, 0}},
        {"KDL_RunLoopbackTest", 1, 1, 8, 0, {16, 5, 1, 0, 0}},
        {"KDL_RunLoopbackTest", 1, 3, 9, 1, {0, 5, 0, 0, 0}},
        {"KDL_RunLoopbackTest", 1, 4, 9, 0, {17, 5, 1, 0, 0}},
        {"KDL_RunLoopbackTest", 1, 1, 0, 0, {6, 5, 1, 0, 1}},  // nothing came back
        {"KDL_ConfigLoopback", 0, 2, 1, 0, {0, 5, 0, 0, 0}},
        {"KDL_ConfigLoopback", 0, 3, 1, 0, {1, 0, 0, 0, 0}},
        {"KDL_ConfigLoopback", 0, 3, 2, 0, {4, 0, 0, 0, 0}},
        {"KDL_ConfigLoopback", 0, 1, 5, 0, {1, 0, 0, 0, 0}},
        {"KDL_EndLoopback", 0, 1, 1, 0, {0, 5, 0, 0, 0}},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << row.call << " answers " << row.answer << ", " << row.times << " times");
        const bool takesEffect = row.call == std::string("KDL_ConfigLoopback");
        sim::inject(
            {.call = row.call, .skip = row.skip, .times = row.times, .result = row.answer, .execute = takesEffect});
        EXPECT_EQ(outcome(waitFor(newer, startLoopback(newer, 5, row.stop))), row.outcome);
        EXPECT_TRUE(isInService(newer));
        sim::withdrawAll();
    }
}

TEST_F(Bodies, APortThatStaysInLoopbackIsTold)
{
    for (const auto& [answer, status] : {std::pair{1, 1u}, {2, 18u}, {3, 19u}}) {
        sim::inject({.call = "KDL_EndLoopback", .result = 1});
        sim::inject({.call = "KDL_ResetAdapter", .result = answer});
        EXPECT_EQ(waitFor(newer, startLoopback(newer, 1)).DiagStatus, status);
    }
}

TEST_F(Bodies, AWrongLastByteIsFound)
{
    const char unended[8] = {'p', 'a', 't', 't', 'e', 'r', 'n', 's'};
    sim::Port& port = trunked();
    port.changeSetting("spoiled-byte", "4095");
    uint32_t handle = 0;
    ASSERT_EQ(RM_DiagLoopBackTestV3(HERE, nameOf(port), RM_DIAG_LB_INTERNAL, 3, 0, &handle, 0, unended), 0u);
    EXPECT_EQ(outcome(waitFor(port, handle)), (Outcome{6, 3, 3, 0, 3}));

    sim::inject({.call = "KDL_ConfigLoopbackV2", .skip = 1, .result = 1});
    const rm_diag_results results = waitFor(port, startOnLane(port, 1, 3));
    EXPECT_EQ(outcome(results), (Outcome{6, 1, 1, 0, 1})) << "the first failure stays";
    EXPECT_EQ(results.TrunkLink, 2u);
    EXPECT_EQ(sim::callCount(port->board, "KDL_ConfigLoopbackV2"), 2u);
    EXPECT_TRUE(isInService(port));
}

TEST_F(Bodies, TheFirstLinkOfATrunkIsEnteredAnewAsALink)
{
    trunked();
    sim::Port& port = this->port(0xF400, 0);
    EXPECT_EQ(IsTrunkingEnabled(port->board), 1);
    EXPECT_EQ(IsTrunkingEnabled(newer->board), 0);
    sim::inject({.call = "KDL_RunLoopbackTest", .times = 2, .result = 1});
    EXPECT_EQ(outcome(waitFor(port, startOnLane(port, 1, 2))), (Outcome{0, 2, 0, 0, 0}));
    EXPECT_EQ(sim::callCount(port->board, "KDL_ConfigLoopback"), 0u);
    EXPECT_EQ(waitFor(port, startOnLane(port, 3, 2)).DiagStatus, 4u) << "a link of the other port";
}

TEST_F(Bodies, NoLinkOfTheNeighbouringTrunkIsTestedWhileAPortsOwnCannotBeRead)
{
    sim::Port& port = trunked();
    uint32_t handle = 0;
    sim::inject({.call = "KDL_GetTrunkInfo", .result = KDL_FAILED});
    EXPECT_EQ(RM_DiagTrunkedLoopBackTest(HERE, nameOf(port), 1, 0, 1, 1, &handle, 0, nullptr), 1u);
    EXPECT_EQ(sim::callCount(port->board, "KDL_ConfigLoopbackV2"), 0u);
    sim::inject({.call = "KDL_GetTrunkInfo", .result = KDL_NOT_SUPPORTED});
    EXPECT_EQ(resultsOf(port, startOnLane(port, 0, 1)).TrunkLink, 0u) << "a driver that knows no trunks";
}

TEST_F(Bodies, WhicheverCallFailsThePortComesBackAndTheTestTells)
{
    constexpr uint32_t REFUSED = ~0u;
    const struct {
        std::function<sim::Port&()> port;
        std::function<uint32_t(const sim::Port&)> start;
    } tests[] = {
        {[&]() -> sim::Port& { return older; }, startPost},
        {[&]() -> sim::Port& { return newer; }, [](const sim::Port& port) { return startLoopback(port, 2); }},
        {trunked,
         [](const sim::Port& port) {
             uint32_t handle = REFUSED;
             RM_DiagTrunkedLoopBackTest(HERE, nameOf(port), 1, 2, 2, 1, &handle, 0, nullptr);
             return handle;
         }},
    };
    for (const auto& test : tests) {
        sim::sweep({
            .prepare = [&] { store().reset(); },
            .operation =
                [&] {
                    const sim::Port& port = test.port();
                    const uint32_t handle = test.start(port);
                    return handle == REFUSED ? 1 : waitFor(port, handle).DiagStatus;
                },
            .check =
                [&](const sim::Outcome& outcome) {
                    EXPECT_TRUE(isInService(test.port()));
                    // A reset does what the end could not, and a port whose name cannot be read is still there.
                    if (outcome.failed.name != "KDL_EndLoopback" && outcome.failed.name != "KDL_GetDrvInfo") {
                        EXPECT_NE(outcome.status, 0u);
                    }
                },
            .lasting = true,
        });
    }
}

TEST_F(Bodies, CancelledTestsLeaveThePortInService)
{
    sim::Port& trunk = trunked();
    const std::pair<sim::Port&, uint32_t> tests[] = {
        {newer, startLoopback(newer, RM_DIAG_UNTIL_CANCELED)},
        {trunk, startOnLane(trunk, 1, RM_DIAG_UNTIL_CANCELED)},
    };
    for (const auto& [port, handle] : tests) {
        ASSERT_TRUE(eventually([&] { return !isInService(port); }));
        EXPECT_EQ(cancel(port, handle), 0u);
        EXPECT_EQ(waitFor(port, handle).DiagState, 5u);
        EXPECT_TRUE(isInService(port));
    }

    std::unique_lock frozen(older);  // the self test cannot end before its cancel
    uint32_t post = 0;
    ASSERT_EQ(_IntDiagAvailable(nameOf(older), &post), 0u);
    post = startPost(older);
    ASSERT_TRUE(eventually([&] { return resultsOf(older, post).DiagState == 2; }));
    EXPECT_EQ(cancel(older, post), 0u);
    frozen.unlock();
    EXPECT_EQ(waitFor(older, post).DiagState, 5u);
    EXPECT_TRUE(isInService(older));
}

TEST_F(Bodies, TheSelfTestIsRepeatedWhileBusyAndLeavesAHotAdapterStopped)
{
    constexpr int RESTART = 0x1A;
    for (const auto& [times, status] : {std::pair{3u, 0u}, {4u, 1u}}) {
        sim::resetCallCounts();
        sim::inject({.command = RESTART, .times = times, .result = 0xFD, .status = 0xFD});
        EXPECT_EQ(waitFor(older, startPost(older)).DiagStatus, status);
        EXPECT_EQ(sim::callCount(older->board, "", RESTART), 4u);
        EXPECT_TRUE(isInService(older));
    }
    sim::resetCallCounts();
    sim::setTemperature(older, 110, true);
    EXPECT_EQ(waitFor(older, startPost(older)).DiagStatus, 11u);
    EXPECT_EQ(sim::callCount(older->board, "KDL_ResetAdapter"), 0u);
    EXPECT_FALSE(isInService(older));
}

TEST_F(Bodies, ASlowAdapterIsResetOnlyAfterItsSelfTest)
{
    const sim::Port& slow = port(0xF180);
    sim::inject({.call = "ReadCtlReg", .times = 30, .result = 1});
    EXPECT_EQ(waitFor(slow, startPost(slow)).DiagStatus, 0u);
    EXPECT_GT(sim::callCount(slow->board, "ReadCtlReg"), 30u);
    EXPECT_TRUE(isInService(slow));
}

TEST_F(Bodies, ThePciLoopbackTellsWhatItsMailboxSaid)
{
    const struct {
        int result;
        uint32_t mailbox;
        uint8_t stop;
        Outcome outcome;
    } rows[] = {
        {0, 0, 1, {0, 4, 0, 0, 0}},     {2, 1, 0, {7, 4, 1, 0, 0}},     {0xFE, 0xFE, 1, {4, 2, 1, 0, 0}},
        {2, 0xFA, 0, {11, 4, 1, 0, 0}}, {3, 0xFA, 0, {11, 1, 0, 0, 0}},
    };
    for (const sim::Port* port : {&older, &newer}) {
        for (const auto& row : rows) {
            sim::inject({.command = 0x84, .skip = 1, .result = row.result, .status = row.mailbox});
            uint32_t handle = 0;
            ASSERT_EQ(RM_DiagPciLoopBackTest(HERE, nameOf(*port), 4, row.stop, &handle), 0u);
            EXPECT_EQ(outcome(waitFor(*port, handle)), row.outcome) << row.result;
        }
    }
}

TEST_F(Bodies, EchoTellsWhatTheRemotePortDid)
{
    const HBA_NAME target = targetOf(newer, 0);
    EXPECT_EQ(outcome(echo(target)), (Outcome{0, 5, 0, 0, 0}));
    EXPECT_EQ(outcome(echo(targetOf(newer, 1))), (Outcome{8, 1, 1, 0, 0}));
    EXPECT_EQ(outcome(echo(nameOf(older))), (Outcome{10, 1, 1, 0, 0}));
    sim::inject({.call = "KDL_SendELSCmd", .result = 7});
    EXPECT_EQ(outcome(echo(target)), (Outcome{9, 5, 1, 0, 0})) << "good cycles do not clear it";
    sim::inject({.call = "KDL_SendELSCmd", .times = 2, .result = 7});
    EXPECT_EQ(outcome(echo(target)), (Outcome{9, 2, 2, 0, 0}));
    newer.changeSetting("spoiled-byte", "99");
    EXPECT_EQ(outcome(echo(target)), (Outcome{24, 1, 0, 0, 0}));
    sim::setLink(newer, sim::LinkState::Unplugged);
    EXPECT_EQ(outcome(echo(target)), (Outcome{2, 1, 1, 0, 0}));
}

TEST_F(Bodies, ALoopbackCountsItsOwnFrames)
{
    sim::portStatistics(newer).TxWords = -1;
    uint32_t handle = 0, block[128], size = sizeof block;
    RM_LOOPBACK_PARAMS params{.type = RM_DIAG_LB_INTERNAL, .NumCycles = 10, .handle = &handle};
    const auto counter = [&](uint32_t mode, uint16_t tag) {
        params.statisticsMode = mode;
        size = sizeof block;
        EXPECT_EQ(RM_DiagLoopBackTestV4(HERE, nameOf(newer), &params), 0u);
        waitFor(newer, handle);
        EXPECT_EQ(RM_GetDiagLBPortStats(HERE, nameOf(newer), handle, block, &size), 0u);
        Attribute entry{};
        return AttributeReader(block, size).find(tag, entry) ? loadLe<int64_t>(entry.value) : INT64_MIN;
    };
    EXPECT_EQ(counter(RM_DIAG_STATS_NONE, RxFrames), 0);
    EXPECT_EQ(counter(RM_DIAG_STATS_DIFFERENCE, RxFrames), 20);
    EXPECT_EQ(counter(RM_DIAG_STATS_DIFFERENCE, RxKBCount), 40);
    EXPECT_EQ(counter(RM_DIAG_STATS_DIFFERENCE, TxKBCount), -1);
    EXPECT_EQ(counter(RM_DIAG_STATS_DIFFERENCE, ExCountOrig), 0);
    EXPECT_GT(counter(RM_DIAG_STATS_DIFFERENCE, LinkStatusCount84), 0);
    EXPECT_EQ(counter(RM_DIAG_STATS_CLEARED, LinkStatusCount84), 0);
    EXPECT_EQ(block[0], 31u);
    EXPECT_EQ(size, 4u + 31 * 12);
    size = 100;
    EXPECT_EQ(RM_GetDiagLBPortStats(HERE, nameOf(newer), handle, block, &size), 191u);
}

TEST_F(Bodies, WhatCannotRunDoesNotPass)
{
    ASSERT_TRUE(SetInUse(newer->board, RM_DIAG_TEST_ECHO));
    EXPECT_EQ(echo(targetOf(newer, 0)).DiagStatus, 1u);
    EXPECT_TRUE(IsSameTestRunning(newer->board, RM_DIAG_TEST_ECHO));
    ClearInUse(newer->board, RM_DIAG_TEST_ECHO);

    const sim::Port& converged = port(0x0714);
    uint32_t handle = 0;
    ASSERT_EQ(RM_DiagLoopBackTestV3(HERE, nameOf(converged), RM_DIAG_LB_EXTERNAL, 1, 0, &handle, 0, nullptr), 0u);
    EXPECT_EQ(waitFor(converged, handle).DiagStatus, 1u) << "its model is not there";
    EXPECT_EQ(resultsOf(converged, handle).DiagTest, 11u);
}

TEST_F(Bodies, AnEndlessTestOutlastsItsCounters)
{
    rm_diag_results results{.ComplCycles = UINT32_MAX - 2};
    uint32_t made = 0, highest = 0;
    runCycles({RM_DIAG_UNTIL_CANCELED, false, true}, results, [&](uint32_t index) {
        highest = std::max(highest, index);
        ++results.ComplCycles;
        return ++made == CYCLES_IN_BLOCK + 5 ? CycleEnd::Last : CycleEnd::Passed;
    });
    EXPECT_EQ(highest, 99'999u);
    EXPECT_EQ(results.ComplCycles, 100'003u);
}
