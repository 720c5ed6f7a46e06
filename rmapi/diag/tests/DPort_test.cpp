// CTest runs this file on a simulated host: --scenario diagnostics.scn --clock-speed 20
// ./test.sh tsan also runs this file, to find data races.
#include "rmapi/diag/DPort.h"

#include "RmPortControl.h"
#include "common/Settings.h"
#include "rmapi/adapters/commands/SliConfig.h"
#include "rmapi/diag/Runs.h"
#include "rmapi/diag/tests/DiagTest.h"
#include "simulation/testing/Sweep.h"

namespace {

class DPort : public DiagTest {
protected:
    uint32_t startDPortTest()
    {
        uint32_t handle = 0;
        EXPECT_EQ(_IntDiagRunDPort(m_name, &handle), RM_STATUS_OK);
        return handle;
    }
    // A worker thread of the library only starts the test. It has finished as soon as the adapter runs the test.
    void waitUntilAdapterRunsTest(uint32_t handle) const { waitForResults(m_port, handle); }
    // Reads the results into m_results. Returns RM_STATUS_ERROR_TEST_RUNNING until the D_Port test has finished.
    RM_STATUS readDPortResults(uint32_t handle)
    {
        return RM_DiagGetResultsDPort(LOCAL_HOST, m_name, handle, &m_results);
    }
    // Reads the results until the D_Port test has finished, and returns its status.
    RM_STATUS waitForStatus(uint32_t handle)
    {
        RM_STATUS status = RM_STATUS_ERROR_TEST_RUNNING;
        waitUntil([&] {
            if (status == RM_STATUS_ERROR_TEST_RUNNING)
                status = readDPortResults(handle);
            return status != RM_STATUS_ERROR_TEST_RUNNING;
        });
        return status;
    }
    // Checks that the port is in service again, and that the library reports the status of the finished test without
    // calling the driver.
    void expectFinished(uint32_t handle, RM_STATUS status)
    {
        EXPECT_TRUE(isInService(m_port));
        EXPECT_FALSE(IsSameTestRunning(m_port->board, RM_DIAG_TEST_DPORT));

        // Calls of KDL_GetDrvInfo are ignored, because other threads may make such calls at any time.
        const auto countCalls = [&] {
            return sim::callCount(m_port->board) - sim::callCount(m_port->board, "KDL_GetDrvInfo");
        };
        const uint32_t callsBefore = countCalls();
        EXPECT_EQ(cancelTest(m_port, handle), RM_STATUS_OK);
        EXPECT_EQ(readDPortResults(handle), status);
        EXPECT_EQ(countCalls(), callsBefore) << "a finished test must not call the driver";
    }
    uint32_t countResets() const { return sim::callCount(m_port->board, "KDL_ResetAdapter"); }

    // Makes the adapter report without end that a D_Port test is still running.
    void neverFinishDPortTests() { m_port.changeSetting("dport-questions", "1000000"); }

    sim::Port& m_port = port(DIREZOV_G6);
    const HBA_NAME m_name = wwpnOf(m_port);
    _RM_DIAG_RESULTS_DPORT m_results{};
};

}  // namespace

TEST_F(DPort, RunsOnAdapterUntilResultsAreRead)
{
    // The library only starts a D_Port test. Then the adapter runs the test by itself. When a caller reads the results,
    // the library ends the test.
    uint32_t handle = 0;
    ASSERT_EQ(RM_DiagDPortTest(LOCAL_HOST, m_name, UNUSED, &handle), RM_STATUS_OK);
    waitUntilAdapterRunsTest(handle);

    // While the test runs, the port is out of service, and cannot run a second D_Port test.
    EXPECT_EQ(readDPortResults(handle), RM_STATUS_ERROR_TEST_RUNNING);
    EXPECT_FALSE(isInService(m_port));
    EXPECT_EQ(waitForStatus(startDPortTest()), RM_STATUS_ERROR_HBA_BUSY);

    // Tests of other kinds can run during the D_Port test. They must not get its handle, although the port has only 32
    // handles.
    constexpr int MORE_TESTS_THAN_HANDLES = 40;
    for (int i = 0; i < MORE_TESTS_THAN_HANDLES; ++i) {
        uint32_t otherHandle = 0;
        ASSERT_EQ(RM_DiagPciLoopBackTest(LOCAL_HOST, m_name, ONE_CYCLE, CONTINUE_ON_ERROR, &otherHandle), RM_STATUS_OK);
        ASSERT_NE(otherHandle, handle);
        waitForResults(m_port, otherHandle);
        EXPECT_EQ(readDPortResults(otherHandle), RM_STATUS_ERROR_NO_SUCH_TEST) << "not a D_Port test";
    }

    // The simulated adapter finishes the test after some requests for its results, and returns these values. The test
    // must end without a reset of the port.
    m_port.changeSetting("dport-errors", "3");
    ASSERT_EQ(waitForStatus(handle), RM_STATUS_OK);
    EXPECT_EQ(m_results.OverallTestResult, 2);
    EXPECT_EQ(m_results.NumPhases, 4);
    EXPECT_EQ(m_results.LinkDistance, 20u);
    EXPECT_EQ(m_results.phases[3].RemDetErrs, 3u);
    EXPECT_EQ(countResets(), 0u);

    // The results can be read again.
    m_results = {};
    expectFinished(handle, RM_STATUS_OK);
    EXPECT_EQ(m_results.NumPhases, 4);
}

TEST_F(DPort, CanStartAfterTestWhoseResultsNobodyHasRead)
{
    // A caller starts a test, and does not read its results, for example because it was killed. Each row says what then
    // ends the test.
    const struct {
        const char* end;
        const char* phaseCount = "4";  // the number of phases in the results of the adapter
        bool isReset = false, isCanceled = false;
        RM_STATUS expectedStatus;
    } rows[] = {
        {.end = "the adapter finishes the test", .expectedStatus = RM_STATUS_OK},
        {.end = "the adapter finishes the test without any phase", .phaseCount = "0", .expectedStatus = RM_STATUS_OK},
        {.end = "the port is reset", .isReset = true, .expectedStatus = RM_STATUS_ERROR_INTERNAL_CALL},
        {.end = "the test is canceled", .isCanceled = true, .expectedStatus = RM_STATUS_OK},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.end);
        neverFinishDPortTests();
        m_port.changeSetting("dport-phases", row.phaseCount);
        const uint32_t earlierHandle = startDPortTest();
        waitUntilAdapterRunsTest(earlierHandle);
        riz_usleep(DPORT_START_PAUSE);  // before this time, a new test does not end the earlier one
        EXPECT_EQ(waitForStatus(startDPortTest()), RM_STATUS_ERROR_HBA_BUSY) << "the earlier test is still running";
        if (row.isReset) {
            ASSERT_EQ(RM_ResetHBA(LOCAL_HOST, m_name), RM_STATUS_OK);
        }
        if (row.isCanceled) {
            ASSERT_EQ(cancelTest(m_port, earlierHandle), RM_STATUS_OK);
        }
        m_port.changeSetting("dport-questions", "0");

        EXPECT_EQ(waitForStatus(startDPortTest()), RM_STATUS_OK);
        // The results of the earlier test must not get lost.
        expectFinished(earlierHandle, row.expectedStatus);
    }
}

TEST_F(DPort, ContinuesIfSecondTestCannotReadItsResults)
{
    neverFinishDPortTests();
    const uint32_t handle = startDPortTest();
    waitUntilAdapterRunsTest(handle);
    riz_usleep(DPORT_START_PAUSE);

    // When the second test starts, the library reads the results of the first test once. This command fails.
    sim::injectFault({.command = FCOE_GET_DPORT_RESULTS, .result = KDL_FAILED});
    EXPECT_EQ(waitForStatus(startDPortTest()), RM_STATUS_ERROR_HBA_BUSY);
    sim::removeAllFaults();

    EXPECT_TRUE(isInDPortTest(m_port));
    EXPECT_EQ(readDPortResults(handle), RM_STATUS_ERROR_TEST_RUNNING);
    EXPECT_EQ(countResets(), 0u);
}

TEST_F(DPort, RestoresPortWhicheverDriverCallFails)
{
    uint32_t handle = 0;
    const auto runTest = [&] {
        m_results = {};
        handle = startDPortTest();
        return waitForStatus(handle);
    };
    const auto checkOutcome = [&](const sim::Outcome& outcome) {
        // The status only says that the library has not failed. OverallTestResult is 0 if the adapter has not run the
        // test to its end.
        if (outcome.status == RM_STATUS_OK && m_results.OverallTestResult == 0) {
            EXPECT_EQ(countResets(), 1u) << "an incomplete test must end with a reset";
        }
        expectFinished(handle, outcome.status);  // also checks that the port is in service
    };
    for (const bool isLasting : {false, true}) {
        SCOPED_TRACE(isLasting ? "the call always fails" : "the call fails once");
        sim::testWithEachCallFailing({.operation = runTest, .check = checkOutcome, .isLasting = isLasting});
    }
}

TEST_F(DPort, FailsIfAdapterOrSwitchRefusesIt)
{
    // The statuses by which the adapter refuses a configuration command.
    struct Refusal {
        uint32_t responseStatus, additionalStatus;
    };
    constexpr Refusal COMMAND_NOT_SUPPORTED = {2, 30}, TEST_IS_RUNNING = {DPORT_TEST_IS_RUNNING, 0},
                      SWITCH_NOT_SUPPORTED = {1, 28}, NO_SWITCH = {1, 167}, HARDWARE_NOT_SUPPORTED = {3, 0};
    // Returns a fault by which the adapter refuses the given commands.
    const auto refuse = [](sim::Fault commands, Refusal refusal) {
        commands.result = KDL_MAILBOX_FAILED;
        commands.status = CONFIG_COMMAND_FAILED;
        commands.responseStatus = refusal.responseStatus;
        commands.additionalStatus = refusal.additionalStatus;
        return commands;
    };

    // In the first three rows, the test fails before the adapter starts it, so no reset is necessary. In the other
    // rows, the status shows why the results cannot be read.
    const struct {
        const char* reason;
        sim::Fault fault;
        RM_STATUS expectedStatus;
        uint32_t expectedResets;
    } rows[] = {
        {.reason = "the adapter has no diagnostic state for links",
         .fault = refuse({.command = FCOE_SET_LINK_DIAG_STATE, .times = sim::ALL_CALLS}, COMMAND_NOT_SUPPORTED),
         .expectedStatus = RM_STATUS_ERROR_INTERNAL_CALL,
         .expectedResets = 0},
        {.reason = "the command for the diagnostic state times out, but takes effect",
         .fault = {.command = FCOE_SET_LINK_DIAG_STATE,
                   .result = MAILBOX_STATUS_TIMEOUT,
                   .status = MAILBOX_STATUS_TIMEOUT,
                   .callTakesEffect = true},
         .expectedStatus = RM_STATUS_ERROR_INTERNAL_CALL,
         .expectedResets = 0},
        // The adapter accepts the first command, which only reads the mode. The second command would start the test.
        {.reason = "the adapter already runs a D_Port test",
         .fault = refuse({.command = FCOE_SET_DPORT_MODE, .skip = 1}, TEST_IS_RUNNING),
         .expectedStatus = RM_STATUS_ERROR_INTERNAL_CALL,
         .expectedResets = 0},
        {.reason = "the switch does not support the test",
         .fault = refuse({.command = FCOE_GET_DPORT_RESULTS}, SWITCH_NOT_SUPPORTED),
         .expectedStatus = RM_STATUS_ERROR_SWITCH_NOT_SUPPORTED,
         .expectedResets = 1},
        {.reason = "the port is not connected to a switch",
         .fault = refuse({.command = FCOE_GET_DPORT_RESULTS}, NO_SWITCH),
         .expectedStatus = RM_STATUS_ERROR_NO_SWITCH_CONNECTION,
         .expectedResets = 1},
        {.reason = "the adapter does not support the test",
         .fault = refuse({.command = FCOE_GET_DPORT_RESULTS}, HARDWARE_NOT_SUPPORTED),
         .expectedStatus = RM_STATUS_ERROR_HW_NOT_SUPPORTED,
         .expectedResets = 1},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.reason);
        sim::resetCallCounts();
        sim::injectFault(row.fault);
        const uint32_t handle = startDPortTest();
        EXPECT_EQ(waitForStatus(handle), row.expectedStatus);
        EXPECT_EQ(countResets(), row.expectedResets);
        sim::removeAllFaults();
        expectFinished(handle, row.expectedStatus);
    }

    // The test needs a certified transceiver. A port with 4 Gbit/s has a transceiver that is not certified. Later, the
    // port has no transceiver at all.
    m_port->speed = 4;
    EXPECT_EQ(waitForStatus(startDPortTest()), RM_STATUS_ERROR_SFP_NOT_SUPPORTED);
    m_port.changeSetting("transceiver", "none");
    EXPECT_EQ(waitForStatus(startDPortTest()), RM_STATUS_ERROR_TRANSCEIVER_UNREADABLE);

    // The switch starts the D_Port tests of this port ("dynamic" mode), so a user cannot start one.
    uint8_t isDynamic = 1;
    ASSERT_EQ(SC_Perform_FcoeSetDPortMode(m_port->board, DPORT_MODE_SET_DYNAMIC, 1, nullptr, &isDynamic), RM_STATUS_OK);
    uint32_t handle = 0;
    EXPECT_EQ(_IntDiagRunDPort(m_name, &handle), RM_STATUS_ERROR_DYNAMIC_DPORT);
}

TEST_F(DPort, CanBeCanceledWhileItWaitsForAdapter)
{
    // The semaphore of the port is in use, so the test cannot start.
    std::optional<AdapterLock> semaphore(m_port->board);
    const uint32_t handle = startDPortTest();
    EXPECT_EQ(readDPortResults(handle), RM_STATUS_ERROR_TEST_RUNNING);
    EXPECT_EQ(cancelTest(m_port, handle), RM_STATUS_OK);
    EXPECT_EQ(readDPortResults(handle), RM_STATUS_OK);
    EXPECT_EQ(m_results.results.DiagState, RM_DIAG_STATE_CANCELED);

    // The semaphore is released. The canceled test must not start now.
    semaphore.reset();
    expectFinished(handle, RM_STATUS_OK);
    EXPECT_EQ(sim::callCount(m_port->board, "", FCOE_SET_LINK_DIAG_STATE), 0u);
}

TEST_F(DPort, CanBeCanceledWhileItStartsOrRuns)
{
    neverFinishDPortTests();
    for (const bool isStarting : {true, false}) {
        SCOPED_TRACE(isStarting ? "canceled while it starts" : "canceled while it runs");

        sim::resetCallCounts();
        uint32_t handle = 0;
        if (isStarting) {
            // The first command of the test takes three seconds. During this time, the test is canceled.
            sim::injectFault({.command = FCOE_SET_LINK_DIAG_STATE, .delayMs = 3000, .callTakesEffect = true});
            handle = startDPortTest();
            ASSERT_TRUE(waitUntil([&] { return sim::callCount(m_port->board, "", FCOE_SET_LINK_DIAG_STATE) > 0; }));
        } else {
            handle = startDPortTest();
            waitUntilAdapterRunsTest(handle);
        }
        EXPECT_EQ(cancelTest(m_port, handle), RM_STATUS_OK);

        // The adapter has stopped the test, and one reset has brought the port back into service.
        waitForResults(m_port, handle);
        EXPECT_FALSE(isInDPortTest(m_port));
        EXPECT_EQ(readDPortResults(handle), RM_STATUS_OK);
        EXPECT_EQ(m_results.results.DiagState, RM_DIAG_STATE_CANCELED);
        EXPECT_EQ(countResets(), 1u);
        expectFinished(handle, RM_STATUS_OK);
    }
}

TEST_F(DPort, FinishesWhenPortIsReset)
{
    // A reset of the port ends the D_Port test, and removes its results. The library notices this when a caller reads
    // the results. Then a running test has failed, but a canceled test has not.
    neverFinishDPortTests();
    const struct {
        const char* situation;
        bool isCanceled;           // before the reset
        RM_STATUS expectedStatus;  // of the call that reads the results
        uint32_t expectedState;
        uint32_t expectedDiagStatus;
    } rows[] = {
        {.situation = "the test is running",
         .isCanceled = false,
         .expectedStatus = RM_STATUS_ERROR_INTERNAL_CALL,
         .expectedState = RM_DIAG_STATE_RUNNING,
         .expectedDiagStatus = RM_DIAG_STATUS_ERROR},
        {.situation = "the test is canceled",
         .isCanceled = true,
         .expectedStatus = RM_STATUS_OK,
         .expectedState = RM_DIAG_STATE_CANCELED,
         .expectedDiagStatus = RM_DIAG_STATUS_OK},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.situation);
        const uint32_t handle = startDPortTest();
        waitUntilAdapterRunsTest(handle);
        if (row.isCanceled) {
            EXPECT_EQ(cancelTest(m_port, handle), RM_STATUS_OK);
        }

        ASSERT_EQ(RM_ResetHBA(LOCAL_HOST, m_name), RM_STATUS_OK);
        sim::resetCallCounts();

        EXPECT_EQ(_IntDPortGetResults(m_name, handle, &m_results), row.expectedStatus);
        EXPECT_EQ(m_results.results.DiagState, row.expectedState);
        EXPECT_EQ(m_results.results.DiagStatus, row.expectedDiagStatus);
        // The adapter no longer runs the test. So the library must neither stop it by a command, nor reset the port
        // again.
        EXPECT_EQ(sim::callCount(m_port->board, "", FCOE_SET_LINK_DIAG_STATE), 0u);
        EXPECT_EQ(sim::callCount(m_port->board, "", FCOE_SET_DPORT_MODE), 0u);
        EXPECT_EQ(countResets(), 0u);
        expectFinished(handle, row.expectedStatus);  // reads the results once more, which must not change the status
    }
}

TEST_F(DPort, IsEndedOnlyOnceWhenSeveralThreadsReadResults)
{
    // The library ends a D_Port test when a caller reads the results. In this test, three threads read the results at
    // the same time. Only one of these threads may end the test.
    const uint32_t handle = startDPortTest();
    const auto readResultsUntilTestHasFinished = [&] {
        _RM_DIAG_RESULTS_DPORT results{};
        waitUntil([&] {
            return RM_DiagGetResultsDPort(LOCAL_HOST, m_name, handle, &results) != RM_STATUS_ERROR_TEST_RUNNING;
        });
        EXPECT_EQ(results.NumPhases, 4) << "each thread must get the results";
    };
    {
        // This block ends when all three threads have ended.
        std::jthread readers[] = {std::jthread(readResultsUntilTestHasFinished),
                                  std::jthread(readResultsUntilTestHasFinished),
                                  std::jthread(readResultsUntilTestHasFinished)};
    }
    EXPECT_EQ(sim::callCount(m_port->board, "", FCOE_SET_LINK_DIAG_STATE), 2u)
        << "one command enters the diagnostic state, and one leaves it";
}

TEST_F(DPort, RequiresCertifiedTransceiver)
{
    // The vendor, the part and the revision of a transceiver decide whether it is certified for D_Port tests.
    const struct {
        TransceiverIdentity identity;
        bool isCertified;
    } rows[] = {
        // This part is certified from revision B on. Only the first character of a revision is compared.
        {.identity = {.vendor = "DOVOVE OPTICS   ", .part = "DO-16G-LR  ", .revision = "B1"}, .isCertified = true},
        {.identity = {.vendor = "DOVOVE OPTICS   ", .part = "DO-16G-LR  ", .revision = "C"}, .isCertified = true},
        {.identity = {.vendor = "DOVOVE OPTICS   ", .part = "DO-16G-LR  ", .revision = "A9"}, .isCertified = false},
        {.identity = {.vendor = "DOVOVE OPTICS   ", .part = "DO-16G-LR  ", .revision = ""}, .isCertified = false},
        // The same part of another vendor is not certified.
        {.identity = {.vendor = "OTHER", .part = "DO-16G-LR", .revision = "B"}, .isCertified = false},

        // This part is certified from revision C on, and only with the identification 0x0A or 0x0C.
        {.identity = {.vendor = "VELTRUNE", .part = "VT-1600S", .revision = "C1", .identification = 0x0C},
         .isCertified = true},
        {.identity = {.vendor = "VELTRUNE", .part = "VT-1600S", .revision = "C2", .identification = 0x0B},
         .isCertified = false},

        // Several vendors sell this part. It is certified if the vendor text is complete, with a point or a blank in
        // the middle.
        {.identity = {.vendor = "OTHER", .part = "ZQ-32S-7", .revision = "A", .vendorText = "DOVOVE.CERTIFIED"},
         .isCertified = true},
        {.identity = {.vendor = "OTHER", .part = "ZQ-32S-7", .revision = "A", .vendorText = "DOVOVE CERTIFIE "},
         .isCertified = false},
        // The vendor text has no effect for this part, because the part is not in PARTS_OF_ANY_VENDOR.
        {.identity = {.vendor = "OTHER", .part = "ZQ-8S", .revision = "A", .vendorText = "DOVOVE CERTIFIED"},
         .isCertified = false},
    };
    for (const auto& row : rows)
        EXPECT_EQ(isCertifiedForDPortTest(row.identity), row.isCertified)
            << row.identity.vendor << " " << row.identity.part << ", revision " << row.identity.revision
            << ", identification " << int(row.identity.identification) << ", vendor text \"" << row.identity.vendorText
            << '"';
}
