#include "common/Log.h"
#include "common/Settings.h"
#include "common/locks/Semaphores.h"
#include "rmapi/adapters/boards/AdapterNames.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/boards/Families.h"
#include "rmapi/adapters/boards/LocalPort.h"
#include "rmapi/adapters/flash/ObjectStore.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/adapters/outofservice/Guards.h"
#include "rmapi/adapters/outofservice/Restarts.h"
#include "rmapi/firmware/Download.h"

// Each reset begins with this pause. It is not known why it is necessary.
constexpr uint32_t PAUSE_BEFORE_RESET = ONE_SECOND;

// Restarts the port. `attempts` is how often to try to bring an older adapter back into service. Returns KDL_OK, or the
// status code of the step that failed.
static int restartPort(int board, int attempts)
{
    const bool mayRestart = canRestartOrLogReason(board);
    if (!mayRestart)  // an update has left the firmware incomplete
        return KDL_NOT_SUPPORTED;
    // The driver can reset newer adapters. To restart any other adapter, this process needs exclusive access: the
    // driver must not use the adapter meanwhile.
    if (!isDirezovFC(board) && !isZevude(board)) {
        ExclusiveAccess access(board, attempts);
        const int restartStatus = AutomaticRestart(board);
        const RM_STATUS endStatus = access.end();
        return restartStatus ? restartStatus : int(endStatus);
    }
    trace(TRACE_DETAIL, "RMDL_Reset: Calling KDL_ResetAdapter: ");
    const int failed = resetPort(board);
    trace(TRACE_DETAIL, "RMDL_Reset: KDL_ResetAdapter status:  dfcStatus = %d\n", failed);
    return failed;
}

static void traceReset(const HBA_NAME& port, uint32_t control)
{
    if (!isTracing(TRACE_ENTRY))
        return;
    LogMessage(LogFp, "\nEPT: RMDL_ResetHBA: ");
    logPrintfWwn(port);
    rm_fprintf(LogFp, ", Ccw=%08x", control);
}

RM_STATUS RMDL_ResetHBA(const HBA_NAME* port, uint32_t control)
{
    traceReset(*port, control);
    if (lacksFeature(*port, FEATURE_RESET))
        return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
    // This only checks whether the HBA API lists the port. The handle is closed at once. Later, only its number is
    // written to the log.
    const HBA_HANDLE handle = LocalAdapterHandle(*port).handle();
    if (!handle) {
        rm_printf("\nRMDL_ResetHBA: Can't find adapter.");
        return RM_STATUS_ERROR_WWN_FORMAT;
    }
    const int board = RizGetBoardNumber(port);
    if (board < 0)
        return RM_STATUS_ERROR_INVALID_HANDLE;
    const AdapterLock lock(board);
    if (!lock) {
        trace(TRACE_SEMAPHORE, "RMDL_ResetHBA: ERROR: could not acquire semaphore: handle=%x", handle);
        return RM_STATUS_ERROR_HBA_BUSY;
    }
    riz_usleep(PAUSE_BEFORE_RESET);
    return restartPort(board, ONLINE_ATTEMPTS) ? RM_STATUS_ERROR_LIBKDL : RM_STATUS_OK;
}

// Restarts an adapter for a caller that already holds the semaphore of the port. `attempts` is how often to try to
// bring an older adapter back into service.
RM_STATUS RMDL_Reset(const RMDL_ResetRequest* request, int attempts)
{
    riz_usleep(PAUSE_BEFORE_RESET);
    if (!request)
        return RM_STATUS_ERROR_BUFFER_ALLOC;
    return restartPort(static_cast<int>(request->board), attempts) ? RM_STATUS_ERROR_LIBKDL : RM_STATUS_OK;
}

// Reads whether the adapter needs a reset before it runs new firmware. The first byte of `record` contains the result.
RM_STATUS CRM_GetResetNeededStatus_V1(HBA_NAME port, uint8_t record[4])
{
    const int board = RizGetBoardNumber(&port);
    PortLock lock(board, __func__);
    return lock ? SLI_CFG_GetResetNeededStatus_V1(board, record) : lock.status();
}
