// Runs the power-on self test. An adapter tests itself when it starts. So this test takes the adapter offline and
// restarts it.
#include "common/Log.h"
#include "common/Settings.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/outofservice/Guards.h"
#include "rmapi/adapters/outofservice/Restarts.h"
#include "rmapi/diag/RunFrame.h"

// Switches the adapter to another mode (KDL_ENV_...). Returns whether this has succeeded. The trace contains the name
// of the mode.
static bool switchAndTraceAdapterMode(DumpEnvironment& environment, uint32_t mode, const char* name)
{
    const int reachedMode = environment.enterMode(mode);
    if (reachedMode == int(mode))
        trace(TRACE_ADAPTER, "[Diag_RunPostTest] Putting the HBA %s: KDL_SetDumpEnv(board, %d) SUCCESSFUL. \n", name,
              mode);
    else
        trace(TRACE_ADAPTER,
              "[Diag_RunPostTest] Putting the HBA %s: KDL_SetDumpEnv(board, %d) NOT SUCCESSFUL. Current state=%d\n",
              name, mode, reachedMode);
    return reachedMode == int(mode);
}

// Restarts the adapter. If its mailbox is busy, tries again after a second.
static RM_STATUS restartWithSelfTest(int board, rm_diag_results& results)
{
    constexpr int RETRIES = 3;
    for (int retry = 0;; ++retry) {
        SliMailbox mailbox{};
        const int result = restartByCommand(board, repeated::RESTART, mailbox);
        if (result == KDL_OK)
            return RM_STATUS_OK;
        if (result == KDL_OVERHEATED) {
            trace(TRACE_ADAPTER, "[Diag_RunPostTest] Board is overheat during test. Returning...\n");
            setStatusIfFirstFailure(results, RM_DIAG_STATUS_ERROR_OVERHEAT);
            return RM_STATUS_ERROR_HBA_OVERHEAT;
        }
        const RM_STATUS status = convertMailboxStatusToRmStatus(mailbox.status(), RM_STATUS_ERROR);
        trace(TRACE_ADAPTER,
              "[Diag_RunPostTest] KDL_IssueMboxWithRetry failed. ReturnStat = %d (mb.mbxStatus = %x, Status = %x)\n",
              result, mailbox.status(), status);
        if (status != RM_STATUS_ERROR_MAILBOX_BUSY || retry == RETRIES)
            return status;
        riz_usleep(ONE_SECOND);
    }
}

static RM_STATUS runSelfTest(int board, DumpEnvironment& environment, rm_diag_results& results)
{
    if (!switchAndTraceAdapterMode(environment, KDL_ENV_OFFLINE, "offline"))
        return RM_STATUS_ERROR;
    riz_usleep(ONE_SECOND);  // the adapter needs a pause between the two changes of its mode
    if (!switchAndTraceAdapterMode(environment, KDL_ENV_WARM_START, "warmstart"))
        return RM_STATUS_ERROR;
    return restartWithSelfTest(board, results);
}

// Waits until the adapter has finished its self test, but not longer than about 100 seconds. In both cases, the caller
// then resets the adapter.
static void waitUntilAdapterIsReady(int board)
{
    constexpr uint32_t READY = KDL_HOST_STATUS_MAILBOX_READY | KDL_HOST_STATUS_FIRMWARE_READY;
    constexpr int POLLS = 1000;
    for (int poll = 0; poll < POLLS; ++poll) {
        riz_usleep(ONE_SECOND / 10);
        uint32_t status = 0;
        if (ReadCtlReg(board, &status, KDL_HOST_STATUS) == KDL_OK && (status & READY) == READY) {
            trace(TRACE_ADAPTER,
                  "[Diag_RunPostTest] HS_MBRDY and HS_FFRDY ready. Issuing RESET to bring board back online...\n");
            return;
        }
        trace(TRACE_ADAPTER, "[Diag_RunPostTest] HS_MBRDY and HS_FFRDY not ready. Retrying...\n");
    }
}

RM_STATUS Diag_RunPostTest(int board, rm_diag_results* results)
{
    constexpr uint32_t SLOW_FAMILY = 0xF180;  // these adapters cannot be reset during their self test
    trace(TRACE_ADAPTER, "[Diag_RunPostTest] Entered\n");
    const RunningTest runningTest(board, RM_DIAG_TEST_POST, *results);
    if (!runningTest)
        return RM_STATUS_ERROR_TEST_RUNNING;
    // An adapter with half-written firmware would not start again, so the test must not restart it. The status is the
    // same as after a reset that has failed.
    if (!canRestartOrLogReason(board)) {
        setStatusIfFirstFailure(*results, RM_DIAG_STATUS_ERROR);
        return RM_STATUS_ERROR_LIBKDL;
    }

    DumpEnvironment environment(board);  // its destructor brings the adapter back into service
    const RM_STATUS status = runSelfTest(board, environment, *results);
    if (status != RM_STATUS_OK)
        setStatusIfFirstFailure(*results, RM_DIAG_STATUS_ERROR);
    if (status == RM_STATUS_ERROR_HBA_OVERHEAT) {
        environment.leavePortAsItIs();  // leaves the overheated adapter out of service
        return status;
    }
    if (AdapterFamily(board) == SLOW_FAMILY)
        waitUntilAdapterIsReady(board);
    if (resetPort(board) == KDL_OK)
        environment.leavePortAsItIs();  // the reset has brought the adapter back into service
    else
        setStatusIfFirstFailure(*results, RM_DIAG_STATUS_ERROR);
    return status;
}
