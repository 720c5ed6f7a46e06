// run: simhost --scenario diagnostics.scn --speed 20
// run: threads
#include "rmapi/diag/DPort.h"

#include "RmPortControl.h"
#include "platform/testing/Sweep.h"
#include "rmapi/adapters/commands/SliConfig.h"
#include "rmapi/diag/Bodies.h"
#include "rmapi/diag/tests/DiagTest.h"

namespace {

constexpr int LINK_STATE = 12 << 8 | 0x22, MODE = 12 << 8 | 0x27, RESULTS = 12 << 8 | 0x28;

class DPort : public DiagTest {
protected:
    uint32_t start()
    {
        uint32_t handle = 0;
        EXPECT_EQ(_IntDiagRunDPort(name, &handle), 0u);
        return handle;
    }
    RM_STATUS poll(uint32_t handle) { return RM_DiagGetResultsDPort(HERE, name, handle, &record); }
    RM_STATUS finalStatus(uint32_t handle)
    {
        RM_STATUS status = 60;
        eventually([&] { return status != 60 || (status = poll(handle)) != 60; });
        return status;
    }
    void expectQuietAndInService(uint32_t handle, RM_STATUS status)
    {
        EXPECT_TRUE(isInService(own));
        EXPECT_FALSE(IsSameTestRunning(own->board, RM_DIAG_TEST_DPORT));
        // Without the questions for its name, which may come at any time.
        const auto calls = [&] { return sim::callCount(own->board) - sim::callCount(own->board, "KDL_GetDrvInfo"); };
        const uint32_t before = calls();
        EXPECT_EQ(cancel(own, handle), 0u);
        EXPECT_EQ(poll(handle), status);
        EXPECT_EQ(calls(), before) << "after the final answer";
    }

    sim::Port& own = port(0xE300);
    const HBA_NAME name = nameOf(own);
    _RM_DIAG_RESULTS_DPORT record{};
};

}  // namespace

TEST_F(DPort, RunsOnTheAdapterUntilItsResultsAreFetched)
{
    uint32_t handle = 0;
    ASSERT_EQ(RM_DiagDPortTest(HERE, name, 0, &handle), 0u);
    waitFor(own, handle);
    EXPECT_EQ(poll(handle), 60u);
    EXPECT_FALSE(isInService(own));
    EXPECT_EQ(finalStatus(start()), 64u) << "a second one";
    for (int i = 0; i < 40; ++i) {
        uint32_t other = 0;
        ASSERT_EQ(RM_DiagPciLoopBackTest(HERE, name, 1, 0, &other), 0u);
        ASSERT_NE(other, handle) << "its slot stays taken";
        waitFor(own, other);
        EXPECT_EQ(poll(other), 61u);
    }

    ASSERT_EQ(finalStatus(handle), 0u);
    EXPECT_EQ(record.OverallTestResult, 1);
    EXPECT_EQ(record.NumPhases, 4);
    EXPECT_EQ(record.LinkDistance, 20u);
    EXPECT_EQ(record.phases[3].RemDetErrs, 3u);
    EXPECT_EQ(sim::callCount(own->board, "KDL_ResetAdapter"), 0u);
    record = {};
    expectQuietAndInService(handle, 0);
    EXPECT_EQ(record.NumPhases, 4);
}

TEST_F(DPort, WhicheverCallFailsThePortComesBack)
{
    uint32_t handle = 0;
    for (const bool lasting : {false, true}) {
        sim::sweep({
            .operation =
                [&] {
                    record = {};
                    return finalStatus(handle = start());
                },
            .check =
                [&](const sim::Outcome& outcome) {
                    if (outcome.status == 0 && record.OverallTestResult == 0) {
                        EXPECT_EQ(sim::callCount(own->board, "KDL_ResetAdapter"), 1u) << "it ended without results";
                    }
                    expectQuietAndInService(handle, outcome.status);
                },
            .lasting = lasting,
        });
    }
}

TEST_F(DPort, TellsWhyItDidNotRun)
{
    const struct {
        sim::Fault fault;
        RM_STATUS status;
        uint32_t resets;
    } rows[] = {
        {{.command = LINK_STATE, .times = 0, .result = 2, .status = 1, .response = 2, .additional = 30}, 28, 0},
        {{.command = LINK_STATE, .result = 0xFE, .status = 0xFE, .execute = true}, 28, 0},
        {{.command = MODE, .skip = 1, .result = 2, .status = 1, .response = 126}, 28, 0},
        {{.command = RESULTS, .result = 2, .status = 1, .response = 1, .additional = 28}, 204, 1},
        {{.command = RESULTS, .result = 2, .status = 1, .response = 1, .additional = 167}, 15, 1},
        {{.command = RESULTS, .result = 2, .status = 1, .response = 3}, 248, 1},
    };
    for (const auto& row : rows) {
        sim::resetCallCounts();
        sim::inject(row.fault);
        const uint32_t handle = start();
        EXPECT_EQ(finalStatus(handle), row.status);
        EXPECT_EQ(sim::callCount(own->board, "KDL_ResetAdapter"), row.resets) << row.status;
        sim::withdrawAll();
        expectQuietAndInService(handle, row.status);
    }

    own->speed = 4;
    EXPECT_EQ(finalStatus(start()), 16u) << "a transceiver that is not certified";
    own.changeSetting("transceiver", "none");
    EXPECT_EQ(finalStatus(start()), 13u);
    uint8_t dynamic = 1;
    ASSERT_EQ(SC_Perform_FcoeSetDPortMode(own->board, 1, 1, nullptr, &dynamic), 0u);
    uint32_t handle = 0;
    EXPECT_EQ(_IntDiagRunDPort(name, &handle), 205u);
}

TEST_F(DPort, IsCancelledWhileItWaits)
{
    std::optional<AdapterLock> held(own->board);
    const uint32_t handle = start();
    EXPECT_EQ(poll(handle), 60u);
    EXPECT_EQ(cancel(own, handle), 0u);
    EXPECT_EQ(poll(handle), 0u);
    EXPECT_EQ(record.results.DiagState, 5u);
    held.reset();
    expectQuietAndInService(handle, 0);
    EXPECT_EQ(sim::callCount(own->board, "", LINK_STATE), 0u);
}

TEST_F(DPort, IsCancelledWhileItStartsOrRuns)
{
    own.changeSetting("dport-questions", "1000000");
    for (const bool isStarting : {true, false}) {
        sim::resetCallCounts();
        sim::inject({.command = LINK_STATE, .delayMs = isStarting ? 3000u : 0u, .execute = true});
        const uint32_t handle = start();
        if (isStarting)
            ASSERT_TRUE(eventually([&] { return sim::callCount(own->board, "", LINK_STATE) > 0; }));
        else
            waitFor(own, handle);
        EXPECT_EQ(cancel(own, handle), 0u);
        waitFor(own, handle);
        EXPECT_FALSE(isUnderDPortTest(own));
        EXPECT_EQ(poll(handle), 0u);
        EXPECT_EQ(record.results.DiagState, 5u);
        EXPECT_EQ(sim::callCount(own->board, "KDL_ResetAdapter"), 1u);
        expectQuietAndInService(handle, 0);
    }
}

TEST_F(DPort, EndsWhenSomebodyResetsThePort)
{
    own.changeSetting("dport-questions", "1000000");
    for (const bool isCanceled : {false, true}) {
        const uint32_t handle = start();
        waitFor(own, handle);
        EXPECT_EQ(isCanceled ? cancel(own, handle) : 0u, 0u);
        ASSERT_EQ(RM_ResetHBA(HERE, name), 0u);
        sim::resetCallCounts();
        const RM_STATUS status = isCanceled ? 0 : 28;
        EXPECT_EQ(_IntDPortGetResults(name, handle, &record), status);
        EXPECT_EQ(record.results.DiagState, isCanceled ? 5u : 2u);
        EXPECT_EQ(record.results.DiagStatus, isCanceled ? 0u : 1u);
        for (const int command : {LINK_STATE, MODE})
            EXPECT_EQ(sim::callCount(own->board, "", command), 0u);
        EXPECT_EQ(sim::callCount(own->board, "KDL_ResetAdapter"), 0u);
        expectQuietAndInService(handle, status);
    }
}

TEST_F(DPort, CallersWhoPollAtOnceEndItOnce)
{
    const uint32_t handle = start();
    const auto ask = [&] {
        _RM_DIAG_RESULTS_DPORT own{};
        eventually([&] { return RM_DiagGetResultsDPort(HERE, name, handle, &own) != 60; });
        EXPECT_EQ(own.NumPhases, 4);
    };
    {
        std::jthread callers[] = {std::jthread(ask), std::jthread(ask), std::jthread(ask)};
    }
    EXPECT_EQ(sim::callCount(own->board, "", LINK_STATE), 2u);
}

TEST_F(DPort, OnlyCertifiedTransceiversTakeIt)
{
    const std::pair<TransceiverLabel, bool> rows[] = {
        {{"DOVOVE OPTICS   ", "DO-16G-LR  ", "B1"}, true},
        {{"DOVOVE OPTICS   ", "DO-16G-LR  ", "C"}, true},
        {{"DOVOVE OPTICS   ", "DO-16G-LR  ", "A9"}, false},
        {{"DOVOVE OPTICS   ", "DO-16G-LR  ", ""}, false},
        {{"OTHER", "DO-16G-LR", "B"}, false},
        {{"VELTRUNE", "VT-1600S", "C1", "", 0x0C}, true},  // only the first character counts; by the second row
        {{"VELTRUNE", "VT-1600S", "C2", "", 0x0B}, false},
        {{"OTHER", "ZQ-32S-7", "A", "DOVOVE.CERTIFIED"}, true},
        {{"OTHER", "ZQ-32S-7", "A", "DOVOVE CERTIFIE "}, false},
        {{"OTHER", "ZQ-8S", "A", "DOVOVE CERTIFIED"}, false},
    };
    for (const auto& [label, isCertified] : rows)
        EXPECT_EQ(isCertifiedForDPort(label), isCertified) << label.part << " " << label.revision;
}
