// The D_Port test between its start and its final answer.
#include <optional>

#include "common/Log.h"
#include "common/Settings.h"
#include "common/locks/Semaphores.h"
#include "rmapi/diag/DPort.h"
#include "rmapi/diag/DiagTests.h"
#include "rmapi/diag/Results.h"
#include "rmapi/diag/Runs.h"

CRizDiagDPort::CRizDiagDPort(HBA_NAME port) : CRizDiagBase(RM_DIAG_TEST_DPORT, port)
{
    m_record.results.DiagState = RM_DIAG_STATE_DPORT_STARTING;
}

void CRizDiagDPort::SetFinalStatus(RM_STATUS status)
{
    m_finalStatus = status;
    m_isFinal = true;
}

void CRizDiagDPort::PerformTest()
{
    Diag_RunDPortTest(m_board, &m_record);
    switch (atomicWord(m_record.results.DiagState)) {
        case RM_DIAG_STATE_CANCELED:
            return SetFinalStatus(RM_STATUS_OK);
        case RM_DIAG_STATE_COMPLETE:
            return SetFinalStatus(m_record.OverallTestResult);
        case RM_DIAG_STATE_DPORT_NOT_ENTERED:
            return SetFinalStatus(RM_STATUS_ERROR_INTERNAL_CALL);
        case RM_DIAG_STATE_DPORT_IN_USE:
            return SetFinalStatus(RM_STATUS_ERROR_HBA_BUSY);
    }
}

void CRizDiagDPort::CancelBeforeStart()
{
    atomicWord(m_record.results.DiagState) = RM_DIAG_STATE_CANCELED;
    SetFinalStatus(RM_STATUS_OK);
    CRizDiagBase::CancelBeforeStart();
}

void CRizDiagDPort::FailWithoutRunning()
{
    setDPortStartFailed(m_record, RM_DIAG_STATE_DPORT_NOT_ENTERED);
    SetFinalStatus(RM_STATUS_ERROR_INTERNAL_CALL);
    CRizDiagBase::FailWithoutRunning();
}

// During the start the body looks for the request itself.
int CRizDiagDPort::Cancel()
{
    std::lock_guard lock(m_lock);
    if (m_isFinal || changeState(m_record.results, RM_DIAG_STATE_DPORT_STARTING, RM_DIAG_STATE_CANCELING))
        return 1;
    if (changeState(m_record.results, RM_DIAG_STATE_RUNNING, RM_DIAG_STATE_CANCELING) || isCanceled(m_record.results))
        Diag_CancelDPortTest(m_board);
    return 1;
}

static bool takeSemaphore(std::optional<AdapterLock>& semaphore, int board)
{
    constexpr int RETRIES = 35;
    constexpr uint32_t PAUSE = 2'000'000;
    trace(TRACE_SEMAPHORE, "_IntDPortGetResults: calling acquireHbaSemaphore: ");
    for (int retry = 0; !semaphore.emplace(board); ++retry) {
        if (retry == RETRIES)
            return false;
        riz_usleep(PAUSE);
        trace(TRACE_SEMAPHORE, "_IntDPortGetResults: Re-trying to acquire HbaSemaphore: ");
    }
    return true;
}

// 0 when the answer is final, else 60 or 64.
RM_STATUS CRizDiagDPort::ReadAdapterResults(bool mayContinue)
{
    std::optional<AdapterLock> semaphore;
    if (!takeSemaphore(semaphore, m_board))
        return RM_STATUS_ERROR_HBA_BUSY;
    std::lock_guard lock(m_lock);
    if (!m_isFinal) {  // another caller may have had the semaphore first
        if (const std::optional<RM_STATUS> status = finishDPortTest(m_board, m_record, mayContinue))
            SetFinalStatus(*status);
    }
    trace(TRACE_SEMAPHORE, "_IntDPortGetResults: calling releaseHbaSemaphore(%d): ", m_isFinal ? 2 : 1);
    return m_isFinal ? RM_STATUS_OK : RM_STATUS_ERROR_TEST_RUNNING;
}

RM_STATUS CRizDiagDPort::GetDPortResults(_RM_DIAG_RESULTS_DPORT* results)
{
    if (!HasEnded()) {
        std::lock_guard lock(m_lock);
        results->results = copyResults(m_record.results);
        return RM_STATUS_ERROR_TEST_RUNNING;
    }
    const RM_STATUS open = m_isFinal ? RM_STATUS_OK : ReadAdapterResults(true);
    std::lock_guard lock(m_lock);
    *results = m_record;
    return open ? open : m_finalStatus;
}

void CRizDiagDPort::FinishOnAdapter()
{
    if (!m_isFinal && ReadAdapterResults(false) != RM_STATUS_OK)
        ClearInUse(m_board, RM_DIAG_TEST_DPORT);  // nobody can ask for this test any more
}
