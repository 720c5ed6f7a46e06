// run: simhost --scenario diagnostics.scn --speed 50
#include "rmapi/diag/Runs.h"
#include "common/AttributeList.h"
#include "rmapi/diag/RunFrame.h"
#include "rmapi/diag/tests/DiagTest.h"
#include "simulation/adapters/Adapter.h"
#include "simulation/testing/Sweep.h"

namespace {

// How a diagnostic test went: the fields of rm_diag_results with these meanings.
struct Outcome {
    uint32_t status = RM_DIAG_STATUS_OK;
    uint32_t cycles = 0;  // completed, with or without errors
    uint32_t cycleErrors = 0;
    uint32_t transmitErrors = 0;
    uint32_t receiveErrors = 0;

    bool operator==(const Outcome&) const = default;
};

void PrintTo(const Outcome& outcome, std::ostream* out)
{
    *out << "status " << outcome.status << ", " << outcome.cycles << " cycles; errors: " << outcome.cycleErrors
         << " cycle, " << outcome.transmitErrors << " transmit, " << outcome.receiveErrors << " receive";
}

Outcome outcomeOf(const rm_diag_results& results)
{
    return {.status = results.DiagStatus,
            .cycles = results.ComplCycles,
            .cycleErrors = results.CycleErrors,
            .transmitErrors = results.XmitErrors,
            .receiveErrors = results.RecvErrors};
}

class DiagTestRuns : public DiagTest {
protected:
    // Returns the second port of an adapter with two trunks. Its trunk consists of the adapter's links 2 and 3, counted
    // from 0.
    static sim::Port& trunkedPort()
    {
        constexpr uint8_t TRUNKS_OF_TWO_LINKS = 1;
        sim::Port& port = AdapterTest::port(0xF400, 1);
        sim::sharedStateOf(port).trunkMode = TRUNKS_OF_TWO_LINKS;
        sim::sharedStateOf(port).activeTrunkMode = TRUNKS_OF_TWO_LINKS;
        return port;
    }

    // Starts a loopback on one link of the port's trunk. The lane is the number of the link in the trunk, counted
    // from 1.
    static RM_STATUS startTrunkLoopback(const sim::Port& port, uint8_t lane, uint32_t cycles, uint32_t* handle)
    {
        return RM_DiagTrunkedLoopBackTest(LOCAL_HOST, wwpnOf(port), RM_DIAG_LB_INTERNAL, lane, cycles, STOP_ON_ERROR,
                                          handle, FINITE, DEFAULT_PATTERN);
    }
    static uint32_t startTrunkLoopback(const sim::Port& port, uint8_t lane, uint32_t cycles)
    {
        uint32_t handle = 0;
        EXPECT_EQ(startTrunkLoopback(port, lane, cycles, &handle), RM_STATUS_OK);
        return handle;
    }
    static uint32_t startSelfTest(const sim::Port& port)
    {
        uint32_t handle = 0;
        EXPECT_EQ(RM_DiagRunPOST(LOCAL_HOST, wwpnOf(port), &handle), RM_STATUS_OK);
        return handle;
    }
    // Runs an ECHO test of five cycles from the SLI-4 port to the destination.
    rm_diag_results runEcho(HBA_NAME destination)
    {
        uint32_t handle = 0;
        EXPECT_EQ(
            RM_DiagEchoTestV2(LOCAL_HOST, wwpnOf(sli4Port), destination, 5, CONTINUE_ON_ERROR, &handle, FINITE, "abc"),
            RM_STATUS_OK);
        return waitForResults(sli4Port, handle);
    }

    sim::Port& sli3Port = port(0xF100);
    sim::Port& sli4Port = port(0xE300);
};

}  // namespace

TEST_F(DiagTestRuns, LoopbackReportsWhichDriverCallFailed)
{
    // Results of the driver calls. Only some of the errors of a cycle have a known meaning.
    constexpr int CONFIG_FAILED = 1, CONFIG_TIMED_OUT = 2, CONFIG_UNKNOWN_ERROR = 5;
    constexpr int CYCLE_ERROR_3 = 3, CYCLE_ERROR_4 = 4, CYCLE_ERROR_5 = 5, CYCLE_TRANSMIT_ERROR = 6, CYCLE_ERROR_7 = 7,
                  CYCLE_ERROR_8 = 8, CYCLE_RETURNS_NO_DATA = KDL_OK;
    const char* const RUN = "KDL_RunLoopbackTest";
    const char* const CONFIG = "KDL_ConfigLoopback";
    const char* const END = "KDL_EndLoopback";

    const struct {
        sim::Fault fault;
        ErrorHandling errorHandling;
        Outcome expected;
    } rows[] = {
        // Five cycles make five calls, so a failure of the sixth call never happens.
        {.fault = {.call = RUN, .skip = 5, .result = KDL_NOT_READY},
         .errorHandling = CONTINUE_ON_ERROR,
         .expected = {.status = RM_DIAG_STATUS_OK, .cycles = 5}},

        // If the port is not ready for the first cycle, the loopback waits once, and then is configured again.
        {.fault = {.call = RUN, .times = 2, .result = KDL_NOT_READY},
         .errorHandling = STOP_ON_ERROR,
         .expected = {.status = RM_DIAG_STATUS_OK, .cycles = 5}},
        {.fault = {.call = RUN, .times = 3, .result = KDL_NOT_READY},
         .errorHandling = CONTINUE_ON_ERROR,
         .expected = {.status = RM_DIAG_STATUS_ERROR, .cycles = 5, .cycleErrors = 1}},
        {.fault = {.call = RUN, .skip = 1, .result = KDL_NOT_READY},
         .errorHandling = STOP_ON_ERROR,
         .expected = {.status = RM_DIAG_STATUS_ERROR, .cycles = 2, .cycleErrors = 1}},

        {.fault = {.call = RUN, .skip = 1, .result = KDL_NO_LINK},
         .errorHandling = CONTINUE_ON_ERROR,
         .expected = {.status = RM_DIAG_STATUS_ERROR_LINK_DOWN, .cycles = 2, .cycleErrors = 1}},
        {.fault = {.call = RUN, .skip = 1, .result = CYCLE_ERROR_3},
         .errorHandling = CONTINUE_ON_ERROR,
         .expected = {.status = RM_DIAG_STATUS_ERROR_CYCLE_3, .cycles = 5, .cycleErrors = 1}},
        {.fault = {.call = RUN, .skip = 1, .result = CYCLE_ERROR_4},
         .errorHandling = STOP_ON_ERROR,
         .expected = {.status = RM_DIAG_STATUS_ERROR_CYCLE_4, .cycles = 2, .cycleErrors = 1}},
        {.fault = {.call = RUN, .skip = 1, .times = 2, .result = CYCLE_ERROR_5},
         .errorHandling = CONTINUE_ON_ERROR,
         .expected = {.status = RM_DIAG_STATUS_ERROR_CYCLE_5, .cycles = 5, .cycleErrors = 2}},
        {.fault = {.call = RUN, .skip = 1, .times = 2, .result = CYCLE_TRANSMIT_ERROR},
         .errorHandling = CONTINUE_ON_ERROR,
         .expected = {.status = RM_DIAG_STATUS_ERROR_TRANSMIT, .cycles = 5, .cycleErrors = 2, .transmitErrors = 2}},
        {.fault = {.call = RUN, .skip = 1, .result = CYCLE_ERROR_7},
         .errorHandling = CONTINUE_ON_ERROR,
         .expected = {.status = RM_DIAG_STATUS_ERROR_CYCLE_7, .cycles = 5, .cycleErrors = 1}},
        {.fault = {.call = RUN, .skip = 1, .result = CYCLE_ERROR_8},
         .errorHandling = CONTINUE_ON_ERROR,
         .expected = {.status = RM_DIAG_STATUS_ERROR_CYCLE_8, .cycles = 5, .cycleErrors = 1}},
        {.fault = {.call = RUN, .skip = 1, .result = CYCLE_RETURNS_NO_DATA},
         .errorHandling = CONTINUE_ON_ERROR,
         .expected = {.status = RM_DIAG_STATUS_ERROR_MISCOMPARE, .cycles = 5, .cycleErrors = 1, .receiveErrors = 1}},

        // A cycle is repeated up to three times while the driver is busy.
        {.fault = {.call = RUN, .skip = 1, .times = 3, .result = KDL_DRIVER_BUSY},
         .errorHandling = STOP_ON_ERROR,
         .expected = {.status = RM_DIAG_STATUS_OK, .cycles = 5}},
        {.fault = {.call = RUN, .skip = 1, .times = 4, .result = KDL_DRIVER_BUSY},
         .errorHandling = CONTINUE_ON_ERROR,
         .expected = {.status = RM_DIAG_STATUS_ERROR_DRIVER_BUSY, .cycles = 5, .cycleErrors = 1}},

        // The port enters loopback although the call reports a failure. The third failure ends the test.
        {.fault = {.call = CONFIG, .times = 2, .result = CONFIG_FAILED, .takesEffect = true},
         .errorHandling = CONTINUE_ON_ERROR,
         .expected = {.status = RM_DIAG_STATUS_OK, .cycles = 5}},
        {.fault = {.call = CONFIG, .times = 3, .result = CONFIG_FAILED, .takesEffect = true},
         .errorHandling = CONTINUE_ON_ERROR,
         .expected = {.status = RM_DIAG_STATUS_ERROR, .cycles = 0}},
        {.fault = {.call = CONFIG, .times = 3, .result = CONFIG_TIMED_OUT, .takesEffect = true},
         .errorHandling = CONTINUE_ON_ERROR,
         .expected = {.status = RM_DIAG_STATUS_ERROR_TIMEOUT, .cycles = 0}},
        {.fault = {.call = CONFIG, .result = CONFIG_UNKNOWN_ERROR, .takesEffect = true},
         .errorHandling = CONTINUE_ON_ERROR,
         .expected = {.status = RM_DIAG_STATUS_ERROR, .cycles = 0}},

        {.fault = {.call = END, .result = KDL_FAILED},
         .errorHandling = CONTINUE_ON_ERROR,
         .expected = {.status = RM_DIAG_STATUS_OK, .cycles = 5}},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << row.fault.call << " returns " << row.fault.result << ", " << row.fault.times
                                        << " times after " << row.fault.skip << " calls");
        sim::injectFault(row.fault);
        const uint32_t handle = startLoopback(sli4Port, 5, row.errorHandling);
        EXPECT_EQ(outcomeOf(waitForResults(sli4Port, handle)), row.expected);
        EXPECT_TRUE(isInService(sli4Port));
        sim::removeAllFaults();
    }
}

TEST_F(DiagTestRuns, ReportsThatPortCouldNotLeaveLoopback)
{
    const struct {
        int resetResult;
        uint32_t expectedStatus;
    } rows[] = {
        {.resetResult = KDL_FAILED, .expectedStatus = RM_DIAG_STATUS_ERROR},
        {.resetResult = KDL_NOT_SUPPORTED, .expectedStatus = RM_DIAG_STATUS_ERROR_RESET_REFUSED},
        {.resetResult = KDL_OVERHEATED, .expectedStatus = RM_DIAG_STATUS_ERROR_RESET_OVERHEAT},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << "the reset returns " << row.resetResult);
        sim::injectFault({.call = "KDL_EndLoopback", .result = KDL_FAILED});
        sim::injectFault({.call = "KDL_ResetAdapter", .result = row.resetResult});
        EXPECT_EQ(waitForResults(sli4Port, startLoopback(sli4Port, 1)).DiagStatus, row.expectedStatus);
    }
}

TEST_F(DiagTestRuns, FindsWrongLastByteOfReceivedData)
{
    const char patternWithoutNul[RM_DIAG_PATTERN_SIZE] = {'p', 'a', 't', 't', 'e', 'r', 'n', 's'};
    sim::Port& port = trunkedPort();
    port.changeSetting("spoiled-byte", "4095");  // the last byte of the 4 KB that each cycle sends

    // A loopback of the whole port
    uint32_t handle = 0;
    ASSERT_EQ(RM_DiagLoopBackTestV3(LOCAL_HOST, wwpnOf(port), RM_DIAG_LB_INTERNAL, 3, CONTINUE_ON_ERROR, &handle,
                                    FINITE, patternWithoutNul),
              RM_STATUS_OK);
    EXPECT_EQ(outcomeOf(waitForResults(port, handle)),
              (Outcome{.status = RM_DIAG_STATUS_ERROR_MISCOMPARE, .cycles = 3, .cycleErrors = 3, .receiveErrors = 3}));

    // A loopback of one link. The second call of KDL_ConfigLoopbackV2 switches the loopback off.
    sim::injectFault({.call = "KDL_ConfigLoopbackV2", .skip = 1, .result = KDL_FAILED});
    const rm_diag_results results = waitForResults(port, startTrunkLoopback(port, 1, 3));
    EXPECT_EQ(outcomeOf(results),
              (Outcome{.status = RM_DIAG_STATUS_ERROR_MISCOMPARE, .cycles = 1, .cycleErrors = 1, .receiveErrors = 1}))
        << "the failure at the end must not replace the first failure";
    EXPECT_EQ(results.TrunkLink, 2u) << "lane 1 of this trunk is link 2 of the adapter";
    EXPECT_EQ(sim::callCount(port->board, "KDL_ConfigLoopbackV2"), 2u);
    EXPECT_TRUE(isInService(port));
}

TEST_F(DiagTestRuns, RestartsTrunkLoopbackOnSameLink)
{
    trunkedPort();  // switches the trunks on
    sim::Port& firstPort = port(0xF400, 0);
    EXPECT_EQ(IsTrunkingEnabled(firstPort->board), 1);
    EXPECT_EQ(IsTrunkingEnabled(sli4Port->board), 0);

    // A port that is not ready twice makes the test enter loopback again.
    sim::injectFault({.call = "KDL_RunLoopbackTest", .times = 2, .result = KDL_NOT_READY});
    const uint32_t handle = startTrunkLoopback(firstPort, 1, 2);
    EXPECT_EQ(outcomeOf(waitForResults(firstPort, handle)), (Outcome{.status = RM_DIAG_STATUS_OK, .cycles = 2}));
    EXPECT_EQ(sim::callCount(firstPort->board, "KDL_ConfigLoopback"), 0u) << "this call is for ports without a trunk";

    EXPECT_EQ(waitForResults(firstPort, startTrunkLoopback(firstPort, 3, 2)).DiagStatus, RM_DIAG_STATUS_ERROR_TIMEOUT)
        << "the third link belongs to the other port";
}

TEST_F(DiagTestRuns, TestsNoLinkIfTrunkCannotBeRead)
{
    constexpr uint8_t WHOLE_PORT = 0;
    sim::Port& port = trunkedPort();

    uint32_t handle = 0;
    sim::injectFault({.call = "KDL_GetTrunkInfo", .result = KDL_FAILED});
    EXPECT_EQ(startTrunkLoopback(port, WHOLE_PORT, 1, &handle), RM_STATUS_ERROR);
    EXPECT_EQ(sim::callCount(port->board, "KDL_ConfigLoopbackV2"), 0u);

    sim::injectFault({.call = "KDL_GetTrunkInfo", .result = KDL_NOT_SUPPORTED});
    EXPECT_EQ(readResults(port, startTrunkLoopback(port, WHOLE_PORT, 1)).TrunkLink, 0u)
        << "a driver without support for trunks";
}

TEST_F(DiagTestRuns, FailsAndRestoresPortWhicheverDriverCallFails)
{
    constexpr uint32_t NOT_STARTED = ~0u;  // as a handle
    const struct {
        std::function<sim::Port&()> preparePort;
        std::function<uint32_t(const sim::Port&)> start;
    } tests[] = {
        {.preparePort = [&]() -> sim::Port& { return sli3Port; }, .start = startSelfTest},
        {.preparePort = [&]() -> sim::Port& { return sli4Port; },
         .start = [](const sim::Port& port) { return startLoopback(port, 2); }},
        {.preparePort = trunkedPort,
         .start =
             [](const sim::Port& port) {
                 uint32_t handle = NOT_STARTED;
                 startTrunkLoopback(port, 2, 2, &handle);
                 return handle;
             }},
    };
    for (const auto& test : tests) {
        sim::testWithEachCallFailing({
            .prepare = [&] { store().reset(); },
            .operation = [&]() -> uint32_t {
                const sim::Port& port = test.preparePort();
                const uint32_t handle = test.start(port);
                return handle == NOT_STARTED ? uint32_t{RM_DIAG_STATUS_ERROR} : waitForResults(port, handle).DiagStatus;
            },
            .check =
                [&](const sim::Outcome& outcome) {
                    EXPECT_TRUE(isInService(test.preparePort()));
                    // The test can pass if one of these two calls fails: a reset replaces KDL_EndLoopback, and the port
                    // is found without KDL_GetDrvInfo.
                    if (outcome.failedCall.name != "KDL_EndLoopback" && outcome.failedCall.name != "KDL_GetDrvInfo") {
                        EXPECT_NE(outcome.status, RM_DIAG_STATUS_OK);
                    }
                },
            .isLasting = true,
        });
    }
}

TEST_F(DiagTestRuns, CanceledTestLeavesPortInService)
{
    // Loopbacks that are canceled while they run
    sim::Port& trunked = trunkedPort();
    const struct {
        sim::Port& port;
        uint32_t handle;
    } loopbacks[] = {
        {.port = sli4Port, .handle = startLoopback(sli4Port, RM_DIAG_UNTIL_CANCELED)},
        {.port = trunked, .handle = startTrunkLoopback(trunked, 1, RM_DIAG_UNTIL_CANCELED)},
    };
    for (const auto& [port, handle] : loopbacks) {
        ASSERT_TRUE(waitUntil([&] { return !isInService(port); }));
        EXPECT_EQ(cancelTest(port, handle), RM_STATUS_OK);
        EXPECT_EQ(waitForResults(port, handle).DiagState, RM_DIAG_STATE_CANCELED);
        EXPECT_TRUE(isInService(port));
    }

    // A self test. While the simulated port is locked, the self test cannot finish before it is canceled.
    std::unique_lock portLock(sli3Port);
    uint32_t version = 0;
    ASSERT_EQ(_IntDiagAvailable(wwpnOf(sli3Port), &version), RM_STATUS_OK);
    const uint32_t selfTest = startSelfTest(sli3Port);
    ASSERT_TRUE(waitUntil([&] { return readResults(sli3Port, selfTest).DiagState == RM_DIAG_STATE_RUNNING; }));
    EXPECT_EQ(cancelTest(sli3Port, selfTest), RM_STATUS_OK);
    portLock.unlock();
    EXPECT_EQ(waitForResults(sli3Port, selfTest).DiagState, RM_DIAG_STATE_CANCELED);
    EXPECT_TRUE(isInService(sli3Port));
}

TEST_F(DiagTestRuns, SelfTestRetriesBusyAdapterAndLeavesOverheatedAdapterStopped)
{
    constexpr int CRITICAL_TEMPERATURE = 110;  // in degrees Celsius

    // The restart is tried four times.
    const struct {
        uint32_t busyReplies;
        uint32_t expectedStatus;
    } rows[] = {
        {.busyReplies = 3, .expectedStatus = RM_DIAG_STATUS_OK},
        {.busyReplies = 4, .expectedStatus = RM_DIAG_STATUS_ERROR},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << row.busyReplies << " busy replies");
        sim::resetCallCounts();
        sim::injectFault({.command = MBX_RESTART,
                          .times = row.busyReplies,
                          .result = MAILBOX_STATUS_BUSY_RETRY,
                          .status = MAILBOX_STATUS_BUSY_RETRY});
        EXPECT_EQ(waitForResults(sli3Port, startSelfTest(sli3Port)).DiagStatus, row.expectedStatus);
        EXPECT_EQ(sim::callCount(sli3Port->board, "", MBX_RESTART), 4u);
        EXPECT_TRUE(isInService(sli3Port));
    }

    sim::resetCallCounts();
    sim::setTemperature(sli3Port, CRITICAL_TEMPERATURE, true);
    EXPECT_EQ(waitForResults(sli3Port, startSelfTest(sli3Port)).DiagStatus, RM_DIAG_STATUS_ERROR_OVERHEAT);
    EXPECT_EQ(sim::callCount(sli3Port->board, "KDL_ResetAdapter"), 0u);
    EXPECT_FALSE(isInService(sli3Port));
}

TEST_F(DiagTestRuns, ResetsSlowAdapterOnlyAfterItsSelfTest)
{
    constexpr uint32_t FAILED_READS = 30;
    const sim::Port& slowPort = port(0xF180);
    sim::injectFault({.call = "ReadCtlReg", .times = FAILED_READS, .result = KDL_FAILED});
    EXPECT_EQ(waitForResults(slowPort, startSelfTest(slowPort)).DiagStatus, RM_DIAG_STATUS_OK);
    EXPECT_GT(sim::callCount(slowPort->board, "ReadCtlReg"), FAILED_READS)
        << "the self test must wait until the control register shows that the adapter is ready";
    EXPECT_TRUE(isInService(slowPort));
}

TEST_F(DiagTestRuns, PciLoopbackReportsFailureOfMailboxCommand)
{
    constexpr uint32_t OTHER_FAILURE = 1;  // a mailbox status without a special meaning
    const struct {
        int result;
        uint32_t mailboxStatus;
        ErrorHandling errorHandling;
        Outcome expected;
    } rows[] = {
        {.result = KDL_OK,
         .mailboxStatus = 0,
         .errorHandling = STOP_ON_ERROR,
         .expected = {.status = RM_DIAG_STATUS_OK, .cycles = 4}},
        {.result = KDL_MAILBOX_FAILED,
         .mailboxStatus = OTHER_FAILURE,
         .errorHandling = CONTINUE_ON_ERROR,
         .expected = {.status = RM_DIAG_STATUS_ERROR_MAILBOX, .cycles = 4, .cycleErrors = 1}},
        {.result = MAILBOX_STATUS_TIMEOUT,
         .mailboxStatus = MAILBOX_STATUS_TIMEOUT,
         .errorHandling = STOP_ON_ERROR,
         .expected = {.status = RM_DIAG_STATUS_ERROR_TIMEOUT, .cycles = 2, .cycleErrors = 1}},
        {.result = KDL_MAILBOX_FAILED,
         .mailboxStatus = MAILBOX_STATUS_OVERHEAT,
         .errorHandling = CONTINUE_ON_ERROR,
         .expected = {.status = RM_DIAG_STATUS_ERROR_OVERHEAT, .cycles = 4, .cycleErrors = 1}},
        {.result = KDL_OVERHEATED,
         .mailboxStatus = MAILBOX_STATUS_OVERHEAT,
         .errorHandling = CONTINUE_ON_ERROR,
         .expected = {.status = RM_DIAG_STATUS_ERROR_OVERHEAT, .cycles = 1}},
    };
    for (const sim::Port* port : {&sli3Port, &sli4Port}) {
        for (const auto& row : rows) {
            sim::injectFault(
                {.command = MBX_BUS_LOOPBACK, .skip = 1, .result = row.result, .status = row.mailboxStatus});
            uint32_t handle = 0;
            ASSERT_EQ(RM_DiagPciLoopBackTest(LOCAL_HOST, wwpnOf(*port), 4, row.errorHandling, &handle), RM_STATUS_OK);
            EXPECT_EQ(outcomeOf(waitForResults(*port, handle)), row.expected)
                << "the second cycle returns " << row.result << " with mailbox status " << row.mailboxStatus;
        }
    }
}

TEST_F(DiagTestRuns, EchoReportsReplyOfRemotePort)
{
    constexpr int UNKNOWN_ERROR = 7;
    const HBA_NAME target = getTargetWwpn(sli4Port, 0);
    const HBA_NAME targetWithoutEcho = getTargetWwpn(sli4Port, 1);
    const HBA_NAME unreachablePort = wwpnOf(sli3Port);
    EXPECT_EQ(outcomeOf(runEcho(target)), (Outcome{.status = RM_DIAG_STATUS_OK, .cycles = 5}));
    EXPECT_EQ(outcomeOf(runEcho(targetWithoutEcho)),
              (Outcome{.status = RM_DIAG_STATUS_ERROR_ECHO_NOT_SUPPORTED, .cycles = 1, .cycleErrors = 1}));
    EXPECT_EQ(outcomeOf(runEcho(unreachablePort)),
              (Outcome{.status = RM_DIAG_STATUS_ECHO_TARGET_UNREACHABLE, .cycles = 1, .cycleErrors = 1}));

    // The second unknown error ends the test.
    sim::injectFault({.call = "KDL_SendELSCmd", .result = UNKNOWN_ERROR});
    EXPECT_EQ(outcomeOf(runEcho(target)),
              (Outcome{.status = RM_DIAG_STATUS_ERROR_ECHO_FAILED, .cycles = 5, .cycleErrors = 1}))
        << "later cycles without an error must not reset the status";
    sim::injectFault({.call = "KDL_SendELSCmd", .times = 2, .result = UNKNOWN_ERROR});
    EXPECT_EQ(outcomeOf(runEcho(target)),
              (Outcome{.status = RM_DIAG_STATUS_ERROR_ECHO_FAILED, .cycles = 2, .cycleErrors = 2}));

    sli4Port.changeSetting("spoiled-byte", "99");
    EXPECT_EQ(outcomeOf(runEcho(target)), (Outcome{.status = RM_DIAG_STATUS_ECHO_INVALID_DATA, .cycles = 1}));
    sim::setLink(sli4Port, sim::LinkState::Unplugged);
    EXPECT_EQ(outcomeOf(runEcho(target)),
              (Outcome{.status = RM_DIAG_STATUS_ERROR_LINK_DOWN, .cycles = 1, .cycleErrors = 1}));
}

TEST_F(DiagTestRuns, LoopbackSavesPortCounters)
{
    constexpr int64_t NOT_COUNTED = -1;  // the driver does not keep the counter
    constexpr uint32_t COUNTERS = 31, COUNTER_SIZE = 12;
    sim::portStatistics(sli4Port).TxWords = NOT_COUNTED;

    uint32_t handle = 0, block[128], size = sizeof block;
    RM_LOOPBACK_PARAMS params{.type = RM_DIAG_LB_INTERNAL, .NumCycles = 10, .handle = &handle};
    const auto runAndReadCounter = [&](uint32_t statisticsMode, uint16_t tag) {
        params.statisticsMode = statisticsMode;
        size = sizeof block;
        EXPECT_EQ(RM_DiagLoopBackTestV4(LOCAL_HOST, wwpnOf(sli4Port), &params), RM_STATUS_OK);
        waitForResults(sli4Port, handle);
        EXPECT_EQ(RM_GetDiagLBPortStats(LOCAL_HOST, wwpnOf(sli4Port), handle, block, &size), RM_STATUS_OK);
        Attribute counter{};
        return AttributeReader(block, size).find(tag, counter) ? loadLe<int64_t>(counter.value) : INT64_MIN;
    };
    EXPECT_EQ(runAndReadCounter(RM_DIAG_STATS_NONE, RxFrames), 0);
    // Each of the 10 cycles sends 4 KB in two frames.
    EXPECT_EQ(runAndReadCounter(RM_DIAG_STATS_DIFFERENCE, RxFrames), 20);
    EXPECT_EQ(runAndReadCounter(RM_DIAG_STATS_DIFFERENCE, RxKBCount), 40);
    EXPECT_EQ(runAndReadCounter(RM_DIAG_STATS_DIFFERENCE, TxKBCount), NOT_COUNTED);
    EXPECT_EQ(runAndReadCounter(RM_DIAG_STATS_DIFFERENCE, ExCountOrig), 0);
    EXPECT_GT(runAndReadCounter(RM_DIAG_STATS_DIFFERENCE, LinkStatusCount84), 0);
    EXPECT_EQ(runAndReadCounter(RM_DIAG_STATS_CLEARED, LinkStatusCount84), 0);

    // The block contains the number of counters, and then each counter with its tag and length.
    EXPECT_EQ(block[0], COUNTERS);
    EXPECT_EQ(size, sizeof(uint32_t) + COUNTERS * COUNTER_SIZE);
    size = 100;
    EXPECT_EQ(RM_GetDiagLBPortStats(LOCAL_HOST, wwpnOf(sli4Port), handle, block, &size),
              RM_STATUS_ERROR_BUFFER_TOO_SMALL);
}

TEST_F(DiagTestRuns, TestThatCannotRunFails)
{
    // Another ECHO test is already running on the port.
    ASSERT_TRUE(SetInUse(sli4Port->board, RM_DIAG_TEST_ECHO));
    EXPECT_EQ(runEcho(getTargetWwpn(sli4Port, 0)).DiagStatus, RM_DIAG_STATUS_ERROR);
    EXPECT_TRUE(IsSameTestRunning(sli4Port->board, RM_DIAG_TEST_ECHO));
    ClearInUse(sli4Port->board, RM_DIAG_TEST_ECHO);

    // The port belongs to a converged adapter, whose management service does not exist on this host.
    const sim::Port& convergedPort = port(0x0714);
    uint32_t handle = 0;
    ASSERT_EQ(RM_DiagLoopBackTestV3(LOCAL_HOST, wwpnOf(convergedPort), RM_DIAG_LB_EXTERNAL, 1, CONTINUE_ON_ERROR,
                                    &handle, FINITE, DEFAULT_PATTERN),
              RM_STATUS_OK);
    EXPECT_EQ(waitForResults(convergedPort, handle).DiagStatus, RM_DIAG_STATUS_ERROR)
        << "this host has no model of its converged adapters";
    EXPECT_EQ(readResults(convergedPort, handle).DiagTest, RM_DIAG_TEST_EXTERNAL_LOOPBACK);
}

TEST_F(DiagTestRuns, EndlessTestContinuesAfterCounterOverflow)
{
    // The number of completed cycles skips UINT32_MAX, which means "until canceled", and continues with 0.
    rm_diag_results results{.ComplCycles = UINT32_MAX - 2};
    const CycleLimits endless{.count = RM_DIAG_UNTIL_CANCELED, .stopOnError = false, .infinite = true};
    uint32_t calls = 0, highestIndex = 0;
    runCycles(endless, results, [&](uint32_t index) {
        highestIndex = std::max(highestIndex, index);
        ++results.ComplCycles;
        ++calls;
        return calls == CYCLES_PER_TRACE + 5 ? CycleResult::StopTest : CycleResult::Passed;
    });
    EXPECT_EQ(highestIndex, 99'999u) << "the index starts again at 0 after each block of cycles";
    EXPECT_EQ(results.ComplCycles, 100'003u);
}
