// Implements the class of the D_Port test. The test continues on the adapter after the worker thread has finished.
// m_finalStatus becomes valid when the test has also ended on the adapter.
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
    m_startTime = Clock::now();
    // In these states, the adapter is not running the test, and the final status is known. In all other states, the
    // test continues on the adapter.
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
    storeDPortStartFailure(m_record, RM_DIAG_STATE_DPORT_NOT_ENTERED);
    SetFinalStatus(RM_STATUS_ERROR_INTERNAL_CALL);
    CRizDiagBase::FailWithoutRunning();
}

int CRizDiagDPort::Cancel()
{
    std::lock_guard lock(m_lock);
    // While the test is starting, this function only changes the state. Diag_RunDPortTest() then finds the new state,
    // and stops the test.
    if (m_isFinal || compareAndSetTestState(m_record.results, RM_DIAG_STATE_DPORT_STARTING, RM_DIAG_STATE_CANCELING))
        return SUCCEEDED;
    // If the running test was already canceled, the adapter receives the stop command once more.
    if (compareAndSetTestState(m_record.results, RM_DIAG_STATE_RUNNING, RM_DIAG_STATE_CANCELING) ||
        isCanceled(m_record.results))
        Diag_CancelDPortTest(m_board);
    return SUCCEEDED;
}

// Acquires the semaphore of the port. Returns false if the port stays busy for more than a minute.
static bool acquireSemaphore(std::optional<AdapterLock>& semaphore, int board)
{
    constexpr int RETRIES = 35;
    constexpr uint32_t PAUSE = 2'000'000;  // in microseconds
    trace(TRACE_SEMAPHORE, "_IntDPortGetResults: calling acquireHbaSemaphore: ");
    semaphore.emplace(board);
    for (int retry = 0; !*semaphore; ++retry) {
        if (retry == RETRIES)
            return false;
        riz_usleep(PAUSE);
        trace(TRACE_SEMAPHORE, "_IntDPortGetResults: Re-trying to acquire HbaSemaphore: ");
        semaphore.emplace(board);
    }
    return true;
}

// Returns
// - RM_STATUS_OK if the test has ended. Then m_finalStatus is valid.
// - RM_STATUS_ERROR_TEST_RUNNING if the test continues (see UnfinishedTest).
// - RM_STATUS_ERROR_HBA_BUSY if the semaphore of the port cannot be acquired.
RM_STATUS CRizDiagDPort::ReadResultsAndEndTest(UnfinishedTest unfinishedTest)
{
    std::optional<AdapterLock> semaphore;
    if (!acquireSemaphore(semaphore, m_board))
        return RM_STATUS_ERROR_HBA_BUSY;
    std::lock_guard lock(m_lock);
    // While this thread waited for the semaphore, another thread may have ended the test.
    if (!m_isFinal) {
        if (const std::optional<RM_STATUS> status = readResultsAndEndDPortTest(m_board, m_record, unfinishedTest))
            SetFinalStatus(*status);
    }
    constexpr int STILL_RUNNING = 1, ENDED = 2;  // only the trace contains these numbers
    trace(TRACE_SEMAPHORE, "_IntDPortGetResults: calling releaseHbaSemaphore(%d): ", m_isFinal ? ENDED : STILL_RUNNING);
    return m_isFinal ? RM_STATUS_OK : RM_STATUS_ERROR_TEST_RUNNING;
}

RM_STATUS CRizDiagDPort::GetDPortResults(_RM_DIAG_RESULTS_DPORT* results)
{
    // Run() only starts the test on the adapter. HasEnded() returns true as soon as Run() has finished.
    const bool isTestStarted = HasEnded();
    if (!isTestStarted) {
        // Run() may be writing m_record. Only m_record.results can be read at the same time (see Results.h).
        std::lock_guard lock(m_lock);
        results->results = copyResults(m_record.results);
        return RM_STATUS_ERROR_TEST_RUNNING;
    }
    // m_isFinal is true if the test has also ended on the adapter.
    const RM_STATUS readStatus = m_isFinal ? RM_STATUS_OK : ReadResultsAndEndTest(UnfinishedTest::Continue);
    std::lock_guard lock(m_lock);
    *results = m_record;
    return readStatus ? readStatus : m_finalStatus;
}

void CRizDiagDPort::StopOnAdapter()
{
    // If the test cannot be ended, its mark must still be removed, because nothing else would remove the mark later.
    if (!m_isFinal && ReadResultsAndEndTest(UnfinishedTest::End) != RM_STATUS_OK)
        ClearInUse(m_board, RM_DIAG_TEST_DPORT);
}

void CRizDiagDPort::EndOnAdapterIfFinished()
{
    std::lock_guard lock(m_lock);
    const bool isTestStarted = HasEnded();  // see GetDPortResults()
    if (!isTestStarted || m_isFinal)
        return;
    // Shortly after the start, the results do not show yet that the test is running (see DPORT_START_PAUSE).
    if (Clock::now() - m_startTime < std::chrono::microseconds(DPORT_START_PAUSE))
        return;
    if (const std::optional<RM_STATUS> status = endDPortTestIfFinished(m_board, m_record))
        SetFinalStatus(*status);
}
