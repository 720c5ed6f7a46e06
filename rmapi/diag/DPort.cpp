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

static RM_STATUS switchTest(int board, int stop)
{
    return SC_Perform_FcoeSetDPortMode(board, DPORT_MODE_TEST, stop, nullptr, nullptr);
}

bool isDynamicDPortEnabled(int board)
{
    uint8_t isValid = 0, isDynamic = 0;
    return SC_Perform_FcoeSetDPortMode(board, DPORT_MODE_QUERY, 1, &isValid, &isDynamic) == RM_STATUS_OK && isValid &&
           isDynamic == 1;
}

// ---- The start

// Why the port cannot take the test, or 0.
static RM_STATUS checkPort(int board, HBA_NAME port)
{
    constexpr size_t IDENTIFICATION = 18, VENDOR_TEXT = 96, VENDOR_TEXT_SIZE = 16;  // in the page
    if (isDirezovFCBlade(board))
        return RM_STATUS_ERROR_HW_NOT_SUPPORTED;
    RM_SFF_DATA module{};
    uint32_t size = sizeof module;
    if (CRM_GetSffData(port, &module, &size) != RM_STATUS_OK)
        return RM_STATUS_ERROR_TRANSCEIVER_UNREADABLE;
    const TransceiverLabel label{
        .vendor = fieldText(module.summary.VendorName),
        .part = fieldText(module.summary.VendorPN),
        .revision = fieldText(module.summary.VendorRev),
        .vendorText = {reinterpret_cast<const char*>(module.pageA0 + VENDOR_TEXT), VENDOR_TEXT_SIZE},
        .identification = module.pageA0[IDENTIFICATION],
    };
    return isCertifiedForDPort(label) ? RM_STATUS_OK : RM_STATUS_ERROR_SFP_NOT_SUPPORTED;
}

void setDPortStartFailed(_RM_DIAG_RESULTS_DPORT& record, RM_DiagState state)
{
    atomicWord(record.results.DiagStatus) = RM_DIAG_STATUS_ERROR;
    atomicWord(record.results.DiagState) = state;
}

// Of the mode only 60 is a refusal: the adapter's results tell what else went wrong.
static bool startOnAdapter(int board)
{
    LinkDiagnosticState link(board);
    if (link.enter() != RM_STATUS_OK || switchTest(board, DPORT_START) == RM_STATUS_ERROR_TEST_RUNNING)
        return false;
    link.keepStateAfterGuard();
    return true;
}

RM_STATUS Diag_RunDPortTest(int board, _RM_DIAG_RESULTS_DPORT* record)
{
    trace(TRACE_ADAPTER, "[Diag_RunDPortTest] Entered\n");
    BodyFrame frame(board, RM_DIAG_TEST_DPORT, record->results);
    if (!frame) {
        setDPortStartFailed(*record, RM_DIAG_STATE_DPORT_IN_USE);
        return RM_STATUS_ERROR;
    }
    HBA_NAME port;
    if (const int failed = RizGetWwpn(board, &port)) {
        setDPortStartFailed(*record, RM_DIAG_STATE_DPORT_NOT_ENTERED);
        return RM_STATUS(failed);
    }
    if (const RM_STATUS unfit = checkPort(board, port)) {
        record->OverallTestResult = uint8_t(unfit);
        setDPortStartFailed(*record, RM_DIAG_STATE_COMPLETE);
        return unfit;
    }
    if (changeState(record->results, RM_DIAG_STATE_CANCELING, RM_DIAG_STATE_CANCELED))
        return RM_STATUS_OK;  // in time to leave the link alone
    if (!startOnAdapter(board)) {
        setDPortStartFailed(*record, RM_DIAG_STATE_DPORT_NOT_ENTERED);
        return RM_STATUS_ERROR;
    }
    frame.keepInUse();
    if (!changeState(record->results, RM_DIAG_STATE_DPORT_STARTING, RM_DIAG_STATE_RUNNING))
        Diag_CancelDPortTest(board);
    return RM_STATUS_OK;
}

RM_STATUS Diag_CancelDPortTest(int board)
{
    switchTest(board, DPORT_STOP);
    return RM_STATUS_OK;
}

// ---- The end

static void endAsCanceled(rm_diag_results& results, RM_STATUS reset)
{
    if (reset == RM_STATUS_OK)
        results.DiagState = RM_DIAG_STATE_CANCELED;
    else
        results.DiagStatus = RM_DIAG_STATUS_ERROR;
}

// An adapter that has not run the test to its end needs a reset to come out of it.
static RM_STATUS endWithResults(int board, _RM_DIAG_RESULTS_DPORT& record)
{
    const bool wasCanceled = record.results.DiagState == RM_DIAG_STATE_CANCELING;
    const bool isStopped = switchTest(board, DPORT_STOP) == RM_STATUS_OK;
    LinkDiagnosticState link(board);
    const RM_STATUS reset = link.end(wasCanceled || !isStopped || !record.OverallTestResult || !record.NumPhases);
    if (wasCanceled)
        endAsCanceled(record.results, reset);

    if (record.OverallTestResult && !record.LinkDistance && !record.NumPhases && !record.RoundTripLatency)
        return RM_STATUS_ERROR_VPORT_LINK_DOWN;
    // A caller who is told 60 asks again, and would be told so for ever.
    return link.leaveResult() == RM_STATUS_ERROR_TEST_RUNNING ? RM_STATUS_ERROR_INTERNAL_CALL : link.leaveResult();
}

static RM_STATUS endWithoutResults(int board, _RM_DIAG_RESULTS_DPORT& record, RM_STATUS answer)
{
    const bool isRefused =
        answer == RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED || answer == RM_STATUS_ERROR_SWITCH_NOT_SUPPORTED;
    const bool hasNoLink = answer == RM_STATUS_ERROR_VPORT_LINK_DOWN || answer == RM_STATUS_ERROR_LINK_UNAVAILABLE ||
                           answer == RM_STATUS_ERROR_NO_SWITCH_CONNECTION;
    if (!isRefused && !hasNoLink)
        switchTest(board, DPORT_STOP);
    const RM_STATUS reset = LinkDiagnosticState(board).end(true);
    if (!hasNoLink || record.results.DiagState != RM_DIAG_STATE_CANCELING)
        return answer;
    endAsCanceled(record.results, reset);  // the cancel itself took the link down
    return reset == RM_STATUS_OK ? reset : answer;
}

// Somebody has reset the port meanwhile: the test is gone without results, and the port in service.
static bool wasReset(int board, const _RM_DIAG_RESULTS_DPORT& record)
{
    uint32_t state = HBA_PORTSTATE_UNKNOWN;
    return !record.OverallTestResult && !record.NumPhases && readPortState(board, state) == RM_STATUS_OK &&
           state == HBA_PORTSTATE_ONLINE;
}

static RM_STATUS endAfterReset(int board, rm_diag_results& results)
{
    clearPortMarks(board, IN_LINK_TEST);
    if (results.DiagState == RM_DIAG_STATE_CANCELING) {
        results.DiagState = RM_DIAG_STATE_CANCELED;
        return RM_STATUS_OK;
    }
    results.DiagStatus = RM_DIAG_STATUS_ERROR;
    return RM_STATUS_ERROR_INTERNAL_CALL;
}

static RM_STATUS endTest(int board, _RM_DIAG_RESULTS_DPORT& record, RM_STATUS answer)
{
    if (answer != RM_STATUS_OK)
        return endWithoutResults(board, record, answer);
    return wasReset(board, record) ? endAfterReset(board, record.results) : endWithResults(board, record);
}

std::optional<RM_STATUS> finishDPortTest(int board, _RM_DIAG_RESULTS_DPORT& record, bool mayContinue)
{
    const RM_STATUS answer = SC_Perform_FcoeGetDPortResults(board, &record);
    if (answer == RM_STATUS_ERROR_TEST_RUNNING && mayContinue)
        return std::nullopt;
    const RM_STATUS status = endTest(board, record, answer);
    ClearInUse(board, RM_DIAG_TEST_DPORT);
    return status;
}

void copyDPortResults(_RM_DIAG_RESULTS_DPORT* to, const _RM_DIAG_RESULTS_DPORT* from)
{
    memcpy(&to->results, &from->results, offsetof(rm_diag_results, TrunkLink));
    to->OverallTestResult = from->OverallTestResult;
    to->NumPhases = std::min<uint8_t>(from->NumPhases, DPORT_MOST_PHASES);
    to->RoundTripLatency = from->RoundTripLatency;
    to->LinkDistance = from->LinkDistance;
    to->FrameSize = from->FrameSize;
    to->BuffersRequired = from->BuffersRequired;
    for (size_t i = 0; i < to->NumPhases; ++i) {
        RM_DPortPhase& phase = to->phases[i];
        const RM_DPortPhase& told = from->phases[i];
        phase.PhaseResult = told.PhaseResult;
        phase.Phase = told.Phase;
        phase.flags = (phase.flags & ~DPORT_PHASE_HAS_ERRORS) | (told.flags & DPORT_PHASE_HAS_ERRORS);
        phase.PhaseLatency = told.PhaseLatency;
        if (told.flags & DPORT_PHASE_HAS_ERRORS)
            phase.RemDetErrs = told.RemDetErrs;
    }
}
