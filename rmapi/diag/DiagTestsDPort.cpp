// The D_Port test as an object. This file handles the test from its start on the adapter until its final status is
// known.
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

// Cancels the test. While the test is starting, only the state changes: Diag_RunDPortTest() checks it, and then stops
// the test itself.
int CRizDiagDPort::Cancel()
{
    std::lock_guard lock(m_lock);
    if (m_isFinal || changeState(m_record.results, RM_DIAG_STATE_DPORT_STARTING, RM_DIAG_STATE_CANCELING))
        return 1;
    if (changeState(m_record.results, RM_DIAG_STATE_RUNNING, RM_DIAG_STATE_CANCELING) || isCanceled(m_record.results))
        Diag_CancelDPortTest(m_board);
    return 1;
}

// Acquires the semaphore of the port. Returns false if the port stays busy for more than a minute.
static bool acquireSemaphore(std::optional<AdapterLock>& semaphore, int board)
{
    constexpr int RETRIES = 35;
    constexpr uint32_t PAUSE = 2'000'000;  // in microseconds
    trace(TRACE_SEMAPHORE, "_IntDPortGetResults: calling acquireHbaSemaphore: ");
    for (int retry = 0; !semaphore.emplace(board); ++retry) {
        if (retry == RETRIES)
            return false;
        riz_usleep(PAUSE);
        trace(TRACE_SEMAPHORE, "_IntDPortGetResults: Re-trying to acquire HbaSemaphore: ");
    }
    return true;
}

// Reads the results from the adapter. Returns RM_STATUS_OK if m_finalStatus is now valid,
// RM_STATUS_ERROR_TEST_RUNNING if the test is still running, and RM_STATUS_ERROR_HBA_BUSY if the port is busy.
RM_STATUS CRizDiagDPort::ReadAdapterResults(bool mayContinue)
{
    std::optional<AdapterLock> semaphore;
    if (!acquireSemaphore(semaphore, m_board))
        return RM_STATUS_ERROR_HBA_BUSY;
    std::lock_guard lock(m_lock);
    if (!m_isFinal) {  // another thread may have ended the test while this one waited for the semaphore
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
    constexpr bool MAY_CONTINUE = true;
    const RM_STATUS readStatus = m_isFinal ? RM_STATUS_OK : ReadAdapterResults(MAY_CONTINUE);
    std::lock_guard lock(m_lock);
    *results = m_record;
    return readStatus ? readStatus : m_finalStatus;
}

void CRizDiagDPort::FinishOnAdapter()
{
    constexpr bool MAY_CONTINUE = false;
    if (!m_isFinal && ReadAdapterResults(MAY_CONTINUE) != RM_STATUS_OK)
        ClearInUse(m_board, RM_DIAG_TEST_DPORT);  // the service has stopped, so nobody can end this test later
}
