// CTest runs this file on a simulated host: --scenario diagnostics.scn --clock-speed 50
#include "rmapi/diag/Runs.h"
#include "common/AttributeList.h"
#include "rmapi/diag/RunFrame.h"
#include "rmapi/diag/tests/DiagTest.h"
#include "simulation/adapters/Adapter.h"
#include "simulation/testing/Sweep.h"

namespace {

// The outcome of a diagnostic test. Each field corresponds to a field of rm_diag_results.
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
    // Makes an adapter with four links use two trunks of two links each. Returns its second port, whose trunk consists
    // of the links 2 and 3, counted from 0.
    static sim::Port& enableTrunks()
    {
        constexpr uint8_t TRUNKS_OF_TWO_LINKS = 1;
        sim::Port& port = AdapterTest::port(ZEVUDE, 1);
        sim::getSharedAdapterState(port).trunkMode = TRUNKS_OF_TWO_LINKS;
        sim::getSharedAdapterState(port).activeTrunkMode = TRUNKS_OF_TWO_LINKS;
        return port;
    }

    // Starts a loopback on one link of the port's trunk. The links of a trunk are counted from 1.
    static RM_STATUS startTrunkLoopback(const sim::Port& port, uint8_t link, uint32_t cycles, uint32_t* handle)
    {
        return RM_DiagTrunkedLoopBackTest(LOCAL_HOST, wwpnOf(port), RM_DIAG_LB_INTERNAL, link, cycles, STOP_ON_ERROR,
                                          handle, FINITE, DEFAULT_PATTERN);
    }
    // Calls the function above, checks that the loopback has started, and returns its handle.
    static uint32_t startTrunkLoopback(const sim::Port& port, uint8_t link, uint32_t cycles)
    {
        uint32_t handle = 0;
        EXPECT_EQ(startTrunkLoopback(port, link, cycles, &handle), RM_STATUS_OK);
        return handle;
    }
    static uint32_t startSelfTest(const sim::Port& port)
    {
        uint32_t handle = 0;
        EXPECT_EQ(RM_DiagRunPOST(LOCAL_HOST, wwpnOf(port), &handle), RM_STATUS_OK);
        return handle;
    }
    // Runs an ECHO test of five cycles from the SLI-4 port to the destination, and returns its results.
    rm_diag_results runFiveEchoCycles(HBA_NAME destination)
    {
        constexpr uint32_t CYCLES = 5;
        uint32_t handle = 0;
        EXPECT_EQ(RM_DiagEchoTestV2(LOCAL_HOST, wwpnOf(sli4Port), destination, CYCLES, CONTINUE_ON_ERROR, &handle,
                                    FINITE, "abc"),
                  RM_STATUS_OK);
        return waitForResults(sli4Port, handle);
    }
    // Runs a loopback of 10 cycles, which saves the counters of the port (mode RM_DIAG_STATS_*). Returns one of the
    // saved counters.
    int64_t runLoopbackAndReadCounter(uint32_t statisticsMode, uint16_t counterTag)
    {
        RM_LOOPBACK_PARAMS params{.type = RM_DIAG_LB_INTERNAL,
                                  .NumCycles = 10,
                                  .handle = &m_statisticsHandle,
                                  .statisticsMode = statisticsMode};
        EXPECT_EQ(RM_DiagLoopBackTestV4(LOCAL_HOST, wwpnOf(sli4Port), &params), RM_STATUS_OK);
        waitForResults(sli4Port, m_statisticsHandle);
        m_statisticsSize = sizeof m_statistics;
        EXPECT_EQ(readStatistics(), RM_STATUS_OK);
        Attribute counter{};
        return AttributeReader(m_statistics, m_statisticsSize).find(counterTag, counter)
                   ? loadLe<int64_t>(counter.value)
                   : INT64_MIN;
    }
    // Reads the saved counters of the last loopback into m_statistics. m_statisticsSize is the size of the buffer, and
    // receives the size of the counters.
    RM_STATUS readStatistics()
    {
        return RM_GetDiagLBPortStats(LOCAL_HOST, wwpnOf(sli4Port), m_statisticsHandle, m_statistics, &m_statisticsSize);
    }

    sim::Port& sli3Port = port(PELLIX);
    sim::Port& sli4Port = port(DIREZOV_G6);

    uint32_t m_statisticsHandle = 0;
    uint32_t m_statistics[128] = {};
    uint32_t m_statisticsSize = 0;
};

}  // namespace

TEST_F(DiagTestRuns, LoopbackReportsWhichDriverCallFailed)
{
    constexpr uint32_t CYCLES = 5;  // of each loopback
    const char* const RUN_CYCLE = "KDL_RunLoopbackTest";
    const char* const ENTER_LOOPBACK = "KDL_ConfigLoopback";
    const char* const LEAVE_LOOPBACK = "KDL_EndLoopback";

    // Results of these driver calls. Nobody knows what the numbered errors mean.
    constexpr int CYCLE_ERROR_3 = 3, CYCLE_ERROR_4 = 4, CYCLE_ERROR_5 = 5, CYCLE_TRANSMIT_ERROR = 6, CYCLE_ERROR_7 = 7,
                  CYCLE_ERROR_8 = 8, CYCLE_RETURNS_NO_DATA = KDL_OK;
    constexpr int ENTER_FAILED = 1, ENTER_TIMED_OUT = 2, ENTER_UNKNOWN_ERROR = 5;

    // In each row, some calls of one driver function fail. The first `skip` calls succeed, and the next `times` calls
    // fail (by default one).
    const struct {
        sim::Fault fault;
        ErrorHandling errorHandling;
        Outcome expected;
    } rows[] = {
        // ---- Running the cycles

        // The driver call of the sixth cycle would fail. But the loopback has only five cycles, so all of them pass.
        {.fault = {.call = RUN_CYCLE, .skip = CYCLES, .result = KDL_NOT_READY},
         .errorHandling = CONTINUE_ON_ERROR,
         .expected = {.status = RM_DIAG_STATUS_OK, .cycles = CYCLES}},

        // If the port is not ready for the first cycle, this cycle is repeated twice. The third failure counts.
        {.fault = {.call = RUN_CYCLE, .times = 2, .result = KDL_NOT_READY},
         .errorHandling = STOP_ON_ERROR,
         .expected = {.status = RM_DIAG_STATUS_OK, .cycles = CYCLES}},
        {.fault = {.call = RUN_CYCLE, .times = 3, .result = KDL_NOT_READY},
         .errorHandling = CONTINUE_ON_ERROR,
         .expected = {.status = RM_DIAG_STATUS_ERROR, .cycles = CYCLES, .cycleErrors = 1}},
        // If the port is not ready for the second cycle, this cycle is not repeated.
        {.fault = {.call = RUN_CYCLE, .skip = 1, .result = KDL_NOT_READY},
         .errorHandling = STOP_ON_ERROR,
         .expected = {.status = RM_DIAG_STATUS_ERROR, .cycles = 2, .cycleErrors = 1}},

        // Each error of the second cycle has its own status. A missing link always ends the loopback.
        {.fault = {.call = RUN_CYCLE, .skip = 1, .result = KDL_NO_LINK},
         .errorHandling = CONTINUE_ON_ERROR,
         .expected = {.status = RM_DIAG_STATUS_ERROR_LINK_DOWN, .cycles = 2, .cycleErrors = 1}},
        {.fault = {.call = RUN_CYCLE, .skip = 1, .result = CYCLE_ERROR_3},
         .errorHandling = CONTINUE_ON_ERROR,
         .expected = {.status = RM_DIAG_STATUS_ERROR_CYCLE_3, .cycles = CYCLES, .cycleErrors = 1}},
        {.fault = {.call = RUN_CYCLE, .skip = 1, .result = CYCLE_ERROR_4},
         .errorHandling = STOP_ON_ERROR,
         .expected = {.status = RM_DIAG_STATUS_ERROR_CYCLE_4, .cycles = 2, .cycleErrors = 1}},
        {.fault = {.call = RUN_CYCLE, .skip = 1, .times = 2, .result = CYCLE_ERROR_5},
         .errorHandling = CONTINUE_ON_ERROR,
         .expected = {.status = RM_DIAG_STATUS_ERROR_CYCLE_5, .cycles = CYCLES, .cycleErrors = 2}},
        {.fault = {.call = RUN_CYCLE, .skip = 1, .times = 2, .result = CYCLE_TRANSMIT_ERROR},
         .errorHandling = CONTINUE_ON_ERROR,
         .expected =
             {.status = RM_DIAG_STATUS_ERROR_TRANSMIT, .cycles = CYCLES, .cycleErrors = 2, .transmitErrors = 2}},
        {.fault = {.call = RUN_CYCLE, .skip = 1, .result = CYCLE_ERROR_7},
         .errorHandling = CONTINUE_ON_ERROR,
         .expected = {.status = RM_DIAG_STATUS_ERROR_CYCLE_7, .cycles = CYCLES, .cycleErrors = 1}},
        {.fault = {.call = RUN_CYCLE, .skip = 1, .result = CYCLE_ERROR_8},
         .errorHandling = CONTINUE_ON_ERROR,
         .expected = {.status = RM_DIAG_STATUS_ERROR_CYCLE_8, .cycles = CYCLES, .cycleErrors = 1}},
        {.fault = {.call = RUN_CYCLE, .skip = 1, .result = CYCLE_RETURNS_NO_DATA},
         .errorHandling = CONTINUE_ON_ERROR,
         .expected =
             {.status = RM_DIAG_STATUS_ERROR_MISCOMPARE, .cycles = CYCLES, .cycleErrors = 1, .receiveErrors = 1}},

        // While the driver is busy, a cycle is repeated three times. The fourth failure counts.
        {.fault = {.call = RUN_CYCLE, .skip = 1, .times = 3, .result = KDL_DRIVER_BUSY},
         .errorHandling = STOP_ON_ERROR,
         .expected = {.status = RM_DIAG_STATUS_OK, .cycles = CYCLES}},
        {.fault = {.call = RUN_CYCLE, .skip = 1, .times = 4, .result = KDL_DRIVER_BUSY},
         .errorHandling = CONTINUE_ON_ERROR,
         .expected = {.status = RM_DIAG_STATUS_ERROR_DRIVER_BUSY, .cycles = CYCLES, .cycleErrors = 1}},

        // ---- Entering and leaving loopback

        // The test tries three times to enter loopback, but only once if the error is unknown. The port enters loopback
        // although the calls fail (callTakesEffect), so it must always leave loopback.
        {.fault = {.call = ENTER_LOOPBACK, .times = 2, .result = ENTER_FAILED, .callTakesEffect = true},
         .errorHandling = CONTINUE_ON_ERROR,
         .expected = {.status = RM_DIAG_STATUS_OK, .cycles = CYCLES}},
        {.fault = {.call = ENTER_LOOPBACK, .times = 3, .result = ENTER_FAILED, .callTakesEffect = true},
         .errorHandling = CONTINUE_ON_ERROR,
         .expected = {.status = RM_DIAG_STATUS_ERROR, .cycles = 0}},
        {.fault = {.call = ENTER_LOOPBACK, .times = 3, .result = ENTER_TIMED_OUT, .callTakesEffect = true},
         .errorHandling = CONTINUE_ON_ERROR,
         .expected = {.status = RM_DIAG_STATUS_ERROR_TIMEOUT, .cycles = 0}},
        {.fault = {.call = ENTER_LOOPBACK, .result = ENTER_UNKNOWN_ERROR, .callTakesEffect = true},
         .errorHandling = CONTINUE_ON_ERROR,
         .expected = {.status = RM_DIAG_STATUS_ERROR, .cycles = 0}},

        // A port that cannot leave loopback is reset. So this failure does not change the results.
        {.fault = {.call = LEAVE_LOOPBACK, .result = KDL_FAILED},
         .errorHandling = CONTINUE_ON_ERROR,
         .expected = {.status = RM_DIAG_STATUS_OK, .cycles = CYCLES}},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << row.fault.call << " returns " << row.fault.result << ", " << row.fault.times
                                        << " times after " << row.fault.skip << " calls");
        sim::injectFault(row.fault);
        const uint32_t handle = startLoopback(sli4Port, CYCLES, row.errorHandling);
        EXPECT_EQ(outcomeOf(waitForResults(sli4Port, handle)), row.expected);
        EXPECT_TRUE(isInService(sli4Port));
        sim::removeAllFaults();
    }
}

TEST_F(DiagTestRuns, ReportsThatPortCouldNotLeaveLoopback)
{
    // A port that cannot leave loopback is reset. In this test, the reset fails, too. The results of the loopback must
    // show the reason.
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
        const uint32_t handle = startLoopback(sli4Port, ONE_CYCLE);
        EXPECT_EQ(waitForResults(sli4Port, handle).DiagStatus, row.expectedStatus);
    }
}

TEST_F(DiagTestRuns, FindsWrongLastByteOfReceivedData)
{
    // Each cycle sends 4096 bytes. The simulated port returns the last byte with a wrong value.
    constexpr uint32_t CYCLES = 3;
    sim::Port& port = enableTrunks();
    port.changeSetting("spoiled-byte", "4095");

    // A loopback of the whole port continues after errors. So all cycles must find the wrong byte. The pattern uses all
    // bytes of its buffer, without a NUL at the end. The library must not read beyond the buffer.
    const char patternWithoutNul[RM_DIAG_PATTERN_SIZE] = {'p', 'a', 't', 't', 'e', 'r', 'n', 's'};
    uint32_t handle = 0;
    ASSERT_EQ(RM_DiagLoopBackTestV3(LOCAL_HOST, wwpnOf(port), RM_DIAG_LB_INTERNAL, CYCLES, CONTINUE_ON_ERROR, &handle,
                                    FINITE, patternWithoutNul),
              RM_STATUS_OK);
    EXPECT_EQ(outcomeOf(waitForResults(port, handle)), (Outcome{.status = RM_DIAG_STATUS_ERROR_MISCOMPARE,
                                                                .cycles = CYCLES,
                                                                .cycleErrors = CYCLES,
                                                                .receiveErrors = CYCLES}));

    // A loopback of one link stops after the first error. Then the port cannot leave the loopback, because the second
    // call of KDL_ConfigLoopbackV2 fails. The results must still show the first failure, and the port must be restored.
    constexpr uint8_t FIRST_LINK_OF_TRUNK = 1;
    sim::injectFault({.call = "KDL_ConfigLoopbackV2", .skip = 1, .result = KDL_FAILED});
    const rm_diag_results results = waitForResults(port, startTrunkLoopback(port, FIRST_LINK_OF_TRUNK, CYCLES));
    EXPECT_EQ(outcomeOf(results),
              (Outcome{.status = RM_DIAG_STATUS_ERROR_MISCOMPARE, .cycles = 1, .cycleErrors = 1, .receiveErrors = 1}))
        << "the failure at the end must not replace the first failure";
    // The caller counts the links of the trunk from 1, but the results count all links of the adapter from 0.
    EXPECT_EQ(results.TrunkLink, 2u) << "the trunk begins with link 2 of the adapter";
    EXPECT_EQ(sim::callCount(port->board, "KDL_ConfigLoopbackV2"), 2u);
    EXPECT_TRUE(isInService(port));
}

TEST_F(DiagTestRuns, TrunkLoopbackUsesOnlyLinkOfItsTrunk)
{
    constexpr uint32_t CYCLES = 2;
    constexpr uint8_t FIRST_LINK = 1, THIRD_LINK = 3;

    // The tested link must belong to the trunk of the port. The adapter has two trunks of two links each. The first
    // port uses the first two links.
    enableTrunks();
    sim::Port& firstPort = port(ZEVUDE, 0);
    EXPECT_EQ(IsTrunkingEnabled(firstPort->board), 1);
    EXPECT_EQ(IsTrunkingEnabled(sli4Port->board), 0) << "this adapter has no trunks";

    // The port is not ready at first, so the library enters loopback mode again. It must again select one link, and not
    // the whole port.
    sim::injectFault({.call = "KDL_RunLoopbackTest", .times = 2, .result = KDL_NOT_READY});
    const uint32_t handle = startTrunkLoopback(firstPort, FIRST_LINK, CYCLES);
    EXPECT_EQ(outcomeOf(waitForResults(firstPort, handle)), (Outcome{.status = RM_DIAG_STATUS_OK, .cycles = CYCLES}));
    EXPECT_EQ(sim::callCount(firstPort->board, "KDL_ConfigLoopback"), 0u) << "this call is for ports without a trunk";

    // The third link belongs to the trunk of the second port. So the first port cannot test this link. The driver
    // library reports this with the same number as a timeout.
    const uint32_t handleOfThirdLink = startTrunkLoopback(firstPort, THIRD_LINK, CYCLES);
    EXPECT_EQ(waitForResults(firstPort, handleOfThirdLink).DiagStatus, RM_DIAG_STATUS_ERROR_TIMEOUT);
}

TEST_F(DiagTestRuns, TrunkLoopbackFailsIfTrunkCannotBeRead)
{
    // Before the loopback starts, the library reads which links of the adapter belong to the trunk. It needs this to
    // convert the number of a link, but also reads it if no link is selected.
    constexpr uint8_t WHOLE_PORT = 0;  // no link is selected, because the links of a trunk are counted from 1
    sim::Port& port = enableTrunks();

    // This read fails. So no test must start.
    uint32_t handle = 0;
    sim::injectFault({.call = "KDL_GetTrunkInfo", .result = KDL_FAILED});
    EXPECT_EQ(startTrunkLoopback(port, WHOLE_PORT, ONE_CYCLE, &handle), RM_STATUS_ERROR);
    EXPECT_EQ(sim::callCount(port->board, "KDL_ConfigLoopbackV2"), 0u);

    // A driver that does not support trunks is no failure. So the test of the whole port starts.
    sim::injectFault({.call = "KDL_GetTrunkInfo", .result = KDL_NOT_SUPPORTED});
    EXPECT_EQ(readResults(port, startTrunkLoopback(port, WHOLE_PORT, ONE_CYCLE)).TrunkLink, 0u);
}

TEST_F(DiagTestRuns, FailsAndRestoresPortWhicheverDriverCallFails)
{
    constexpr uint32_t CYCLES = 2;
    constexpr uint8_t SECOND_LINK = 2;
    constexpr uint32_t NO_HANDLE = ~0u;  // the test has not started

    const auto startLoopbackOfPort = [](const sim::Port& port) { return startLoopback(port, CYCLES); };
    const auto startLoopbackOfLink = [](const sim::Port& port) {
        uint32_t handle = NO_HANDLE;  // keeps this value if the trunk cannot be read
        startTrunkLoopback(port, SECOND_LINK, CYCLES, &handle);
        return handle;
    };
    const struct {
        const char* kind;
        std::function<sim::Port&()> preparePort;
        std::function<uint32_t(const sim::Port&)> start;  // returns the handle of the test
    } tests[] = {
        {.kind = "self test", .preparePort = [&]() -> sim::Port& { return sli3Port; }, .start = startSelfTest},
        {.kind = "loopback", .preparePort = [&]() -> sim::Port& { return sli4Port; }, .start = startLoopbackOfPort},
        {.kind = "loopback of one link", .preparePort = enableTrunks, .start = startLoopbackOfLink},
    };
    // Each test is repeated once for each of its driver calls, and this call fails.
    for (const auto& test : tests) {
        SCOPED_TRACE(test.kind);
        const sim::Port* port = nullptr;  // set by each repetition
        const auto runTest = [&]() -> uint32_t {
            port = &test.preparePort();
            const uint32_t handle = test.start(*port);
            if (handle == NO_HANDLE)
                return RM_DIAG_STATUS_ERROR;
            return waitForResults(*port, handle).DiagStatus;
        };
        const auto checkOutcome = [&](const sim::Outcome& outcome) {
            EXPECT_TRUE(isInService(*port));
            // The test needs all driver calls except two: if KDL_EndLoopback fails, a reset ends the loopback, and the
            // port can be found without KDL_GetDrvInfo.
            const bool isCallNeeded =
                outcome.failedCall.name != "KDL_EndLoopback" && outcome.failedCall.name != "KDL_GetDrvInfo";
            if (isCallNeeded) {
                EXPECT_NE(outcome.status, RM_DIAG_STATUS_OK) << "the test must report the failure";
            }
        };
        sim::testWithEachCallFailing({
            .prepare = [&] { simulatedAdapters().restoreInitialState(); },
            .operation = runTest,
            .check = checkOutcome,
            .isLasting = true,  // the call also fails when the test repeats it
        });
    }
}

TEST_F(DiagTestRuns, CanceledTestLeavesPortInService)
{
    constexpr uint8_t FIRST_LINK = 1;

    // Two endless loopbacks run on different ports, and are then canceled. The second port has a trunk of two links,
    // and its loopback uses only the first link.
    sim::Port& trunked = enableTrunks();
    const struct {
        const char* kind;
        sim::Port& port;
        uint32_t handle;
    } loopbacks[] = {
        {.kind = "loopback", .port = sli4Port, .handle = startLoopback(sli4Port, RM_DIAG_UNTIL_CANCELED)},
        {.kind = "loopback of one link",
         .port = trunked,
         .handle = startTrunkLoopback(trunked, FIRST_LINK, RM_DIAG_UNTIL_CANCELED)},
    };
    for (const auto& [kind, port, handle] : loopbacks) {
        SCOPED_TRACE(kind);
        ASSERT_TRUE(waitUntil([&] { return !isInService(port); })) << "the loopback must start";
        EXPECT_EQ(cancelTest(port, handle), RM_STATUS_OK);
        EXPECT_EQ(waitForResults(port, handle).DiagState, RM_DIAG_STATE_CANCELED);
        EXPECT_TRUE(isInService(port));
    }

    // A self test is canceled while it runs. This thread locks the simulated port, which stops the driver calls of the
    // worker thread. So the self test cannot finish before it is canceled.
    uint32_t unusedVersion = 0;
    ASSERT_EQ(_IntDiagAvailable(wwpnOf(sli3Port), &unusedVersion), RM_STATUS_OK) << "the port must support diagnostics";
    std::unique_lock portLock(sli3Port);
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

    // The self test restarts the adapter, which replies that it is busy. The library tries the restart four times
    // before the self test fails.
    constexpr uint32_t ATTEMPTS = 4;
    const struct {
        uint32_t busyReplies;
        uint32_t expectedStatus;
    } rows[] = {
        {.busyReplies = ATTEMPTS - 1, .expectedStatus = RM_DIAG_STATUS_OK},
        {.busyReplies = ATTEMPTS, .expectedStatus = RM_DIAG_STATUS_ERROR},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << row.busyReplies << " busy replies");
        sim::resetCallCounts();
        sim::injectFault({.command = MBX_RESTART,
                          .times = row.busyReplies,
                          .result = MAILBOX_STATUS_BUSY_RETRY,
                          .status = MAILBOX_STATUS_BUSY_RETRY});
        EXPECT_EQ(waitForResults(sli3Port, startSelfTest(sli3Port)).DiagStatus, row.expectedStatus);
        EXPECT_EQ(sim::callCount(sli3Port->board, "", MBX_RESTART), ATTEMPTS);
        EXPECT_TRUE(isInService(sli3Port));
    }

    // The adapter is overheated. A reset would start it again, but it must stay out of service.
    sim::resetCallCounts();
    sim::setTemperature(sli3Port, CRITICAL_TEMPERATURE, true);
    EXPECT_EQ(waitForResults(sli3Port, startSelfTest(sli3Port)).DiagStatus, RM_DIAG_STATUS_ERROR_OVERHEAT);
    EXPECT_EQ(sim::callCount(sli3Port->board, "KDL_ResetAdapter"), 0u);
    EXPECT_FALSE(isInService(sli3Port));
}

TEST_F(DiagTestRuns, SelfTestWaitsUntilSlowAdapterIsReady)
{
    // At its end, the self test resets the adapter. Adapters of this family must not be reset before their control
    // register shows that they are ready. Here, the first reads of this register fail.
    constexpr uint32_t FAILED_READS = 30;
    const sim::Port& slowPort = port(PELLIX_S);
    sim::injectFault({.call = "ReadCtlReg", .times = FAILED_READS, .result = KDL_FAILED});
    EXPECT_EQ(waitForResults(slowPort, startSelfTest(slowPort)).DiagStatus, RM_DIAG_STATUS_OK);
    EXPECT_GT(sim::callCount(slowPort->board, "ReadCtlReg"), FAILED_READS)
        << "the library must wait until the control register shows that the adapter is ready";
    EXPECT_TRUE(isInService(slowPort));
}

TEST_F(DiagTestRuns, PciLoopbackReportsFailureOfMailboxCommand)
{
    constexpr uint32_t CYCLES = 4;         // of each PCI loopback
    constexpr uint32_t OTHER_FAILURE = 1;  // a mailbox status without a special meaning

    // Each cycle sends one mailbox command. In each row, the command of the second cycle returns this result and
    // status.
    const struct {
        int result;
        uint32_t mailboxStatus;
        ErrorHandling errorHandling;
        Outcome expected;
    } rows[] = {
        {.result = KDL_OK,
         .mailboxStatus = 0,
         .errorHandling = STOP_ON_ERROR,
         .expected = {.status = RM_DIAG_STATUS_OK, .cycles = CYCLES}},
        {.result = KDL_MAILBOX_FAILED,
         .mailboxStatus = OTHER_FAILURE,
         .errorHandling = CONTINUE_ON_ERROR,
         .expected = {.status = RM_DIAG_STATUS_ERROR_MAILBOX, .cycles = CYCLES, .cycleErrors = 1}},
        // After a timeout, the driver library also returns the mailbox status as its result.
        {.result = MAILBOX_STATUS_TIMEOUT,
         .mailboxStatus = MAILBOX_STATUS_TIMEOUT,
         .errorHandling = STOP_ON_ERROR,
         .expected = {.status = RM_DIAG_STATUS_ERROR_TIMEOUT, .cycles = 2, .cycleErrors = 1}},
        {.result = KDL_MAILBOX_FAILED,
         .mailboxStatus = MAILBOX_STATUS_OVERHEAT,
         .errorHandling = CONTINUE_ON_ERROR,
         .expected = {.status = RM_DIAG_STATUS_ERROR_OVERHEAT, .cycles = CYCLES, .cycleErrors = 1}},
        // KDL_OVERHEATED always ends the test, and the cycle with this result does not count.
        {.result = KDL_OVERHEATED,
         .mailboxStatus = MAILBOX_STATUS_OVERHEAT,
         .errorHandling = CONTINUE_ON_ERROR,
         .expected = {.status = RM_DIAG_STATUS_ERROR_OVERHEAT, .cycles = 1}},
    };
    for (const sim::Port* port : {&sli3Port, &sli4Port}) {
        for (const auto& row : rows) {
            SCOPED_TRACE(testing::Message() << (port == &sli3Port ? "SLI-3" : "SLI-4") << ": the second cycle returns "
                                            << row.result << " with mailbox status " << row.mailboxStatus);
            sim::injectFault(
                {.command = MBX_BUS_LOOPBACK, .skip = 1, .result = row.result, .status = row.mailboxStatus});
            uint32_t handle = 0;
            ASSERT_EQ(RM_DiagPciLoopBackTest(LOCAL_HOST, wwpnOf(*port), CYCLES, row.errorHandling, &handle),
                      RM_STATUS_OK);
            EXPECT_EQ(outcomeOf(waitForResults(*port, handle)), row.expected);
        }
    }
}

TEST_F(DiagTestRuns, EchoReportsWhyTheRemotePortDidNotReturnTheData)
{
    constexpr uint32_t CYCLES = 5;  // of each ECHO test
    constexpr int UNKNOWN_ERROR = 7;
    const HBA_NAME target = getTargetWwpn(sli4Port, 0);
    const HBA_NAME targetWithoutEcho = getTargetWwpn(sli4Port, 1);
    const HBA_NAME unreachablePort = wwpnOf(sli3Port);

    // Only the first destination replies. The other two destinations end the test after the first cycle.
    EXPECT_EQ(outcomeOf(runFiveEchoCycles(target)), (Outcome{.status = RM_DIAG_STATUS_OK, .cycles = CYCLES}));
    EXPECT_EQ(outcomeOf(runFiveEchoCycles(targetWithoutEcho)),
              (Outcome{.status = RM_DIAG_STATUS_ERROR_ECHO_NOT_SUPPORTED, .cycles = 1, .cycleErrors = 1}));
    EXPECT_EQ(outcomeOf(runFiveEchoCycles(unreachablePort)),
              (Outcome{.status = RM_DIAG_STATUS_ECHO_TARGET_UNREACHABLE, .cycles = 1, .cycleErrors = 1}));

    // After one unknown error the test continues. The second unknown error ends the test.
    sim::injectFault({.call = "KDL_SendELSCmd", .result = UNKNOWN_ERROR});
    EXPECT_EQ(outcomeOf(runFiveEchoCycles(target)),
              (Outcome{.status = RM_DIAG_STATUS_ERROR_ECHO_FAILED, .cycles = CYCLES, .cycleErrors = 1}))
        << "later cycles without an error must not reset the status";
    sim::injectFault({.call = "KDL_SendELSCmd", .times = 2, .result = UNKNOWN_ERROR});
    EXPECT_EQ(outcomeOf(runFiveEchoCycles(target)),
              (Outcome{.status = RM_DIAG_STATUS_ERROR_ECHO_FAILED, .cycles = 2, .cycleErrors = 2}));

    // One byte of the reply is wrong. This ends the test, but does not count as a cycle with an error.
    sli4Port.changeSetting("spoiled-byte", "99");
    EXPECT_EQ(outcomeOf(runFiveEchoCycles(target)), (Outcome{.status = RM_DIAG_STATUS_ECHO_INVALID_DATA, .cycles = 1}));

    // Without a cable, the test ends after the first cycle.
    sim::setLink(sli4Port, sim::LinkState::Unplugged);
    EXPECT_EQ(outcomeOf(runFiveEchoCycles(target)),
              (Outcome{.status = RM_DIAG_STATUS_ERROR_LINK_DOWN, .cycles = 1, .cycleErrors = 1}));
}

TEST_F(DiagTestRuns, LoopbackSavesPortCounters)
{
    constexpr int64_t NOT_COUNTED = -1;  // the driver does not keep the counter
    sim::portStatistics(sli4Port).TxWords = NOT_COUNTED;

    // Without statistics, all counters are 0.
    EXPECT_EQ(runLoopbackAndReadCounter(RM_DIAG_STATS_NONE, RxFrames), 0);

    // Each of the 10 cycles sends 4 KB in two frames. ExCountOrig counts the exchanges that the port has started. A
    // simulated loopback starts none.
    EXPECT_EQ(runLoopbackAndReadCounter(RM_DIAG_STATS_DIFFERENCE, RxFrames), 10 * 2);
    EXPECT_EQ(runLoopbackAndReadCounter(RM_DIAG_STATS_DIFFERENCE, RxKBCount), 10 * 4);
    EXPECT_EQ(runLoopbackAndReadCounter(RM_DIAG_STATS_DIFFERENCE, TxKBCount), NOT_COUNTED);
    EXPECT_EQ(runLoopbackAndReadCounter(RM_DIAG_STATS_DIFFERENCE, ExCountOrig), 0);

    // The meaning of this counter is unknown. The test returns its total value, which is only 0 if the test clears all
    // counters before its first cycle.
    EXPECT_GT(runLoopbackAndReadCounter(RM_DIAG_STATS_DIFFERENCE, LinkStatusCount84), 0);
    EXPECT_EQ(runLoopbackAndReadCounter(RM_DIAG_STATS_CLEARED, LinkStatusCount84), 0);
    EXPECT_EQ(runLoopbackAndReadCounter(RM_DIAG_STATS_CLEARED, RxFrames), 10 * 2);

    // The test returns all counters in one buffer: their number, and then each counter with its tag and length.
    constexpr uint32_t COUNTERS = 31, COUNTER_SIZE = 12;
    EXPECT_EQ(m_statistics[0], COUNTERS);
    EXPECT_EQ(m_statisticsSize, sizeof(uint32_t) + COUNTERS * COUNTER_SIZE);

    m_statisticsSize = 100;
    EXPECT_EQ(readStatistics(), RM_STATUS_ERROR_BUFFER_TOO_SMALL);
}

TEST_F(DiagTestRuns, TestThatCannotRunFails)
{
    // The mark of the port says that an ECHO test is already running. So the new test fails, and must not remove the
    // mark.
    ASSERT_TRUE(SetInUse(sli4Port->board, RM_DIAG_TEST_ECHO));
    EXPECT_EQ(runFiveEchoCycles(getTargetWwpn(sli4Port, 0)).DiagStatus, RM_DIAG_STATUS_ERROR);
    EXPECT_TRUE(IsSameTestRunning(sli4Port->board, RM_DIAG_TEST_ECHO));
    ClearInUse(sli4Port->board, RM_DIAG_TEST_ECHO);

    // The management service runs the tests of converged adapters. There is no such service on this host.
    const sim::Port& convergedPort = port(BRONDEL_FCOE);
    uint32_t handle = 0;
    ASSERT_EQ(RM_DiagLoopBackTestV3(LOCAL_HOST, wwpnOf(convergedPort), RM_DIAG_LB_EXTERNAL, ONE_CYCLE,
                                    CONTINUE_ON_ERROR, &handle, FINITE, DEFAULT_PATTERN),
              RM_STATUS_OK);
    EXPECT_EQ(waitForResults(convergedPort, handle).DiagStatus, RM_DIAG_STATUS_ERROR);
    EXPECT_EQ(readResults(convergedPort, handle).DiagTest, RM_DIAG_TEST_EXTERNAL_LOOPBACK);
}

TEST_F(DiagTestRuns, EndlessTestContinuesAfterCounterOverflow)
{
    // UINT32_MAX means "until canceled", so the completed cycles are counted up to UINT32_MAX - 1, and then again from
    // 0. The index starts again after each BLOCK.
    constexpr uint32_t BLOCK = 100'000, CYCLES = BLOCK + 5;  // so that a second block begins
    rm_diag_results results{.ComplCycles = UINT32_MAX - 2};  // the next values are UINT32_MAX - 1, 0, 1 and so on
    const CycleLimits endless{.count = RM_DIAG_UNTIL_CANCELED, .stopOnError = false, .infinite = true};
    uint32_t calls = 0, highestIndex = 0;
    runTestCycles(endless, results, [&](uint32_t index) {
        highestIndex = std::max(highestIndex, index);
        ++results.ComplCycles;
        ++calls;
        return calls == CYCLES ? CycleResult::StopTest : CycleResult::Passed;
    });
    EXPECT_EQ(highestIndex, BLOCK - 1);
    EXPECT_EQ(results.ComplCycles, CYCLES - 2) << "the counter must be 0 after the second cycle";
}
