#include "rmapi/diag/DPort.h"

#include <algorithm>

#include "common/FieldText.h"
#include "common/Log.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/boards/Families.h"
#include "rmapi/adapters/boards/HbaApiPort.h"
#include "rmapi/adapters/commands/SliConfig.h"
#include "rmapi/adapters/outofservice/Guards.h"
#include "rmapi/config/links/Transceivers.h"
#include "rmapi/diag/RunFrame.h"

// Sends a command to the adapter: DPORT_START or DPORT_STOP.
static RM_STATUS sendDPortTestCommand(int board, int command)
{
    return SC_Perform_FcoeSetDPortMode(board, DPORT_MODE_TEST, command, nullptr, nullptr);
}

bool isDynamicDPortEnabled(int board)
{
    // With DPORT_MODE_QUERY, SC_Perform_FcoeSetDPortMode() only reads the setting, and ignores the command.
    constexpr int UNUSED_COMMAND = 1;
    uint8_t isValid = 0, isDynamic = 0;
    const RM_STATUS status = SC_Perform_FcoeSetDPortMode(board, DPORT_MODE_QUERY, UNUSED_COMMAND, &isValid, &isDynamic);
    return status == RM_STATUS_OK && isValid && isDynamic == 1;
}

// ---- Starting the test

// Returns RM_STATUS_OK if the port supports the test. Otherwise, returns the reason why it does not.
static RM_STATUS checkDPortSupport(int board, HBA_NAME port)
{
    constexpr size_t IDENTIFICATION_OFFSET = 18, VENDOR_TEXT_OFFSET = 96, VENDOR_TEXT_SIZE = 16;
    if (isDirezovFCBlade(board))
        return RM_STATUS_ERROR_HW_NOT_SUPPORTED;
    RM_SFF_DATA module{};
    uint32_t size = sizeof module;
    if (CRM_GetSffData(port, &module, &size) != RM_STATUS_OK)
        return RM_STATUS_ERROR_TRANSCEIVER_UNREADABLE;
    const TransceiverIdentity transceiver{
        .vendor = fieldText(module.summary.VendorName),
        .part = fieldText(module.summary.VendorPN),
        .revision = fieldText(module.summary.VendorRev),
        .vendorText = {reinterpret_cast<const char*>(module.pageA0 + VENDOR_TEXT_OFFSET), VENDOR_TEXT_SIZE},
        .identification = module.pageA0[IDENTIFICATION_OFFSET],
    };
    return isCertifiedForDPortTest(transceiver) ? RM_STATUS_OK : RM_STATUS_ERROR_SFP_NOT_SUPPORTED;
}

void storeDPortStartFailure(_RM_DIAG_RESULTS_DPORT& record, RM_DiagState state)
{
    atomicWord(record.results.DiagStatus) = RM_DIAG_STATUS_ERROR;
    atomicWord(record.results.DiagState) = state;
}

// Returns false if the link cannot enter the diagnostic state, or if the adapter already runs a test.
// readResultsAndEndDPortTest() reports all other failures.
static bool startDPortTestOnAdapter(int board)
{
    LinkDiagnosticState link(board);
    if (link.enter() != RM_STATUS_OK || sendDPortTestCommand(board, DPORT_START) == RM_STATUS_ERROR_TEST_RUNNING)
        return false;
    // The link must stay in the diagnostic state while the adapter runs the test. So the destructor of `link` must not
    // end this state. readResultsAndEndDPortTest() ends it later.
    link.keepStateAfterGuard();
    return true;
}

RM_STATUS Diag_RunDPortTest(int board, _RM_DIAG_RESULTS_DPORT* record)
{
    trace(TRACE_ADAPTER, "[Diag_RunDPortTest] Entered\n");
    // This object marks that the port runs a D_Port test. Its destructor removes the mark.
    RunningTest runningTest(board, RM_DIAG_TEST_DPORT, record->results);
    if (!runningTest) {
        storeDPortStartFailure(*record, RM_DIAG_STATE_DPORT_IN_USE);
        return RM_STATUS_ERROR;
    }
    HBA_NAME port;
    if (const int failed = RizGetWwpn(board, &port)) {
        storeDPortStartFailure(*record, RM_DIAG_STATE_DPORT_NOT_ENTERED);
        return RM_STATUS(failed);
    }
    if (const RM_STATUS failed = checkDPortSupport(board, port)) {
        // The caller reads from OverallTestResult why the port cannot run the test.
        record->OverallTestResult = uint8_t(failed);
        storeDPortStartFailure(*record, RM_DIAG_STATE_COMPLETE);
        return failed;
    }
    const bool wasCanceled = compareAndSetTestState(record->results, RM_DIAG_STATE_CANCELING, RM_DIAG_STATE_CANCELED);
    if (wasCanceled)
        return RM_STATUS_OK;
    if (!startDPortTestOnAdapter(board)) {
        storeDPortStartFailure(*record, RM_DIAG_STATE_DPORT_NOT_ENTERED);
        return RM_STATUS_ERROR;
    }
    // The test continues on the adapter after this function has returned. So the port keeps the mark of a running
    // D_Port test until readResultsAndEndDPortTest() removes the mark.
    runningTest.keepMark();
    // If another thread has canceled the test since the start, the state is RM_DIAG_STATE_CANCELING.
    const bool wasCanceledMeanwhile =
        !compareAndSetTestState(record->results, RM_DIAG_STATE_DPORT_STARTING, RM_DIAG_STATE_RUNNING);
    if (wasCanceledMeanwhile)
        Diag_CancelDPortTest(board);
    return RM_STATUS_OK;
}

RM_STATUS Diag_CancelDPortTest(int board)
{
    // If this command fails, the test continues on the adapter. readResultsAndEndDPortTest() sends the command once
    // more when it ends the test.
    sendDPortTestCommand(board, DPORT_STOP);
    return RM_STATUS_OK;
}

// ---- Ending the test

// Stores the results of a canceled test. `resetStatus` is the status of the reset that followed the test.
static void storeResultsOfCanceledTest(rm_diag_results& results, RM_STATUS resetStatus)
{
    if (resetStatus == RM_STATUS_OK)
        results.DiagState = RM_DIAG_STATE_CANCELED;
    else
        results.DiagStatus = RM_DIAG_STATUS_ERROR;
}

// Ends a test whose results the adapter has returned. Resets the port if the test was canceled, cannot be stopped, or
// is incomplete.
static RM_STATUS endTestAfterReadingResults(int board, _RM_DIAG_RESULTS_DPORT& record)
{
    const bool wasCanceled = record.results.DiagState == RM_DIAG_STATE_CANCELING;
    const bool isStopped = sendDPortTestCommand(board, DPORT_STOP) == RM_STATUS_OK;
    const bool isIncomplete = !record.OverallTestResult || !record.NumPhases;
    const bool needsReset = wasCanceled || !isStopped || isIncomplete;
    // end() sends the command that ends the diagnostic state, and then resets the port if necessary. It returns only
    // the status of the reset.
    LinkDiagnosticState link(board);
    const RM_STATUS resetStatus = link.end(needsReset);
    const RM_STATUS commandStatus = link.leaveResult();
    if (wasCanceled)  // a test only counts as canceled if the reset has succeeded
        storeResultsOfCanceledTest(record.results, resetStatus);

    // If the port has no link, the adapter returns a result, but no measured values.
    const bool hasValues = record.LinkDistance || record.NumPhases || record.RoundTripLatency;
    if (record.OverallTestResult && !hasValues)
        return RM_STATUS_ERROR_VPORT_LINK_DOWN;
    // RM_STATUS_ERROR_TEST_RUNNING would make callers wait for the end of the test, which has already ended.
    return commandStatus == RM_STATUS_ERROR_TEST_RUNNING ? RM_STATUS_ERROR_INTERNAL_CALL : commandStatus;
}

// Ends a test whose results could not be read, and resets the port. Returns readStatus, or RM_STATUS_OK if the test was
// canceled successfully.
static RM_STATUS endTestAfterReadFailure(int board, _RM_DIAG_RESULTS_DPORT& record, RM_STATUS readStatus)
{
    constexpr bool WITH_RESET = true;
    const bool isNotSupported =
        readStatus == RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED || readStatus == RM_STATUS_ERROR_SWITCH_NOT_SUPPORTED;
    const bool hasNoLink = readStatus == RM_STATUS_ERROR_VPORT_LINK_DOWN ||
                           readStatus == RM_STATUS_ERROR_LINK_UNAVAILABLE ||
                           readStatus == RM_STATUS_ERROR_NO_SWITCH_CONNECTION;
    // If the test is not supported or if there is no link, the adapter is not running the test, and so cannot stop it.
    if (!isNotSupported && !hasNoLink)
        sendDPortTestCommand(board, DPORT_STOP);
    // The link is in the diagnostic state in any case. The reset brings the port back into service.
    const RM_STATUS resetStatus = LinkDiagnosticState(board).end(WITH_RESET);
    // A canceled test needs no results. So it succeeds although the link is missing, but only if the reset has
    // succeeded, too. All other tests without results have failed.
    const bool isCanceledWithoutLink = hasNoLink && record.results.DiagState == RM_DIAG_STATE_CANCELING;
    if (isCanceledWithoutLink)
        storeResultsOfCanceledTest(record.results, resetStatus);
    return isCanceledWithoutLink && resetStatus == RM_STATUS_OK ? RM_STATUS_OK : readStatus;
}

// Returns whether the port was reset during the test. In this case, there are no results, and the port is already back
// in service.
static bool wasPortReset(int board, const _RM_DIAG_RESULTS_DPORT& record)
{
    uint32_t state = HBA_PORTSTATE_UNKNOWN;
    return !record.OverallTestResult && !record.NumPhases && readPortState(board, state) == RM_STATUS_OK &&
           state == HBA_PORTSTATE_ONLINE;
}

// Stores the results of a test that ended because the port was reset.
static RM_STATUS endTestAfterPortReset(int board, rm_diag_results& results)
{
    clearCrashRecoveryMarks(board, IN_LINK_TEST);
    if (results.DiagState == RM_DIAG_STATE_CANCELING) {
        results.DiagState = RM_DIAG_STATE_CANCELED;
        return RM_STATUS_OK;
    }
    results.DiagStatus = RM_DIAG_STATUS_ERROR;
    return RM_STATUS_ERROR_INTERNAL_CALL;
}

static RM_STATUS endDPortTest(int board, _RM_DIAG_RESULTS_DPORT& record, RM_STATUS readStatus)
{
    RM_STATUS status;
    if (readStatus != RM_STATUS_OK)
        status = endTestAfterReadFailure(board, record, readStatus);
    else if (wasPortReset(board, record))
        status = endTestAfterPortReset(board, record.results);
    else
        status = endTestAfterReadingResults(board, record);
    ClearInUse(board, RM_DIAG_TEST_DPORT);
    return status;
}

std::optional<RM_STATUS> readResultsAndEndDPortTest(int board, _RM_DIAG_RESULTS_DPORT& record,
                                                    UnfinishedTest unfinishedTest)
{
    const RM_STATUS readStatus = SC_Perform_FcoeGetDPortResults(board, &record);
    if (readStatus == RM_STATUS_ERROR_TEST_RUNNING && unfinishedTest == UnfinishedTest::Continue)
        return std::nullopt;
    return endDPortTest(board, record, readStatus);
}

std::optional<RM_STATUS> endDPortTestIfFinished(int board, _RM_DIAG_RESULTS_DPORT& record)
{
    _RM_DIAG_RESULTS_DPORT newRecord = record;
    if (SC_Perform_FcoeGetDPortResults(board, &newRecord) != RM_STATUS_OK)
        return std::nullopt;
    const bool isComplete = newRecord.OverallTestResult != 0;
    const bool wasCanceled = record.results.DiagState == RM_DIAG_STATE_CANCELING;
    if (!isComplete && !wasCanceled && !wasPortReset(board, newRecord))
        return std::nullopt;
    record = newRecord;
    return endDPortTest(board, record, RM_STATUS_OK);
}

void copyDPortResults(_RM_DIAG_RESULTS_DPORT* to, const _RM_DIAG_RESULTS_DPORT* from)
{
    // The fields and bits that are not copied have no meaning in the results of a D_Port test. They keep the values
    // that the caller has set.
    memcpy(&to->results, &from->results, offsetof(rm_diag_results, TrunkLink));
    to->OverallTestResult = from->OverallTestResult;
    to->NumPhases = std::min<uint8_t>(from->NumPhases, DPORT_MOST_PHASES);
    to->RoundTripLatency = from->RoundTripLatency;
    to->LinkDistance = from->LinkDistance;
    to->FrameSize = from->FrameSize;
    to->BuffersRequired = from->BuffersRequired;
    for (size_t i = 0; i < to->NumPhases; ++i) {
        RM_DPortPhase& phaseTo = to->phases[i];
        const RM_DPortPhase& phaseFrom = from->phases[i];
        phaseTo.PhaseResult = phaseFrom.PhaseResult;
        phaseTo.Phase = phaseFrom.Phase;
        phaseTo.flags = (phaseTo.flags & ~DPORT_PHASE_HAS_ERRORS) | (phaseFrom.flags & DPORT_PHASE_HAS_ERRORS);
        phaseTo.PhaseLatency = phaseFrom.PhaseLatency;
        if (phaseFrom.flags & DPORT_PHASE_HAS_ERRORS)  // otherwise, RemDetErrs has no meaning
            phaseTo.RemDetErrs = phaseFrom.RemDetErrs;
    }
}
