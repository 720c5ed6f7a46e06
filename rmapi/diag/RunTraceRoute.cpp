// The trace route test, which finds the route of a frame through the fabric (FTR stands for "frame trace route").
// During the test, FTR_CTCallback() replies to CT commands from the fabric.
#include "common/Bytes.h"
#include "common/CtHeader.h"
#include "common/Log.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/diag/RunFrame.h"
#include "rmapi/fabric/CtMessage.h"
#include "rmapi/fabric/Fabric.h"

// Unlike other tests, a trace route reports in DiagStatus why it has failed: by an RM_STATUS if it could not start, and
// otherwise by the result of FCTraceRoute().
RM_STATUS Diag_RunFTRTest(int board, HBA_NAME destination, uint32_t token, void*, void*, rm_diag_results* results,
                          _RM_DiagResultsFTR* route)
{
    trace(TRACE_ADAPTER, "\n[Diag_RunFTRTest] Entered\n");
    HBA_NAME port;
    if (const int failed = RizGetWwpn(board, &port))
        return atomicWord(results->DiagStatus) = RM_STATUS(failed);
    const RunningTest runningTest(board, RM_DIAG_TEST_FTR, *results);
    if (!runningTest)
        return atomicWord(results->DiagStatus) = RM_STATUS_ERROR_TEST_RUNNING;

    // The test may be canceled before the trace route or while it runs. In both cases, the test has failed.
    const int result = isCanceled(*results) ? 0 : FCTraceRoute(port, destination, token, route);
    atomicWord(results->DiagStatus) = isCanceled(*results) ? uint32_t(RM_DIAG_STATUS_ERROR) : uint32_t(result);
    return RM_STATUS_OK;
}

// Returns whether a CT command reports the route of the trace with this token.
static bool isTraceRouteReport(ByteReader command, uint32_t token)
{
    constexpr uint16_t TRACED_ROUTE = 0x7FFB;
    constexpr size_t OPTIONS_OFFSET = 6, CODE_OFFSET = 8;  // offsets in the CT header
    command.seek(OPTIONS_OFFSET);
    const uint8_t options = command.u8();
    command.seek(CODE_OFFSET);
    const uint16_t code = command.u16be();
    command.seek(options & CT_OPTION_VENDOR_HEADER ? CT_GS3_HEADER_SIZE : CT_PREAMBLE_SIZE);
    if (options & CT_OPTION_SECURITY)
        command.skip(CT_GS4_HEADER_SIZE - CT_GS3_HEADER_SIZE);
    command.skip(sizeof(uint32_t));  // the token is the second word after the headers
    return command.u32be() == token && command.ok() && code == TRACED_ROUTE;
}

// Replies to a CT command that the fabric sends during a trace route. If the command reports the traced route, also
// sets FTR_Context::flag to 1. `context` points to this FTR_Context.
void FTR_CTCallback(uint32_t board, uint32_t gsType, const void* command, uint32_t size, uint32_t tag, void* context)
{
    constexpr uint8_t TRACE_SERVICE = 0x01;
    if (isTracing(TRACE_ENTRY)) {
        LogMessage(LogFp, "EPT: FTR_CTCallback: ");
        rm_fprintf(LogFp, "hba=%08lx, gsType=%04x, pCmd=%08lx, cSize=%08lx, tag=%08lx, cxt=%08lx", (unsigned long)board,
                   gsType, (unsigned long)command, (unsigned long)size, (unsigned long)tag, (unsigned long)context);
    }
    const auto* expected = static_cast<const FTR_Context*>(context);
    if (command && expected && expected->flag && isTraceRouteReport({command, size}, expected->token))
        atomicWord(*expected->flag) = 1;

    const CtPreamble accept{
        .revision = CT_REVISION_GS4, .gsSubtype = TRACE_SERVICE, .gsType = CT_TYPE_FABRIC, .command = CT_ACCEPT};
    SendMgmtResponse(int(board), &accept, sizeof accept, tag);
}
