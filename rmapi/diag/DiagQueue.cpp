#include "rmapi/diag/DiagQueue.h"

#include <algorithm>

#include "common/Bytes.h"
#include "common/locks/Semaphores.h"
#include "rmapi/adapters/boards/BoardMap.h"

uint32_t SlotToDiagHandle(HBA_NAME port, uint8_t slot)
{
    constexpr size_t LAST_FOUR_BYTES = 4;  // the offset of the last four bytes of a WWPN
    // The shift drops the first of the four bytes, because a handle contains only the last three bytes of the WWPN.
    return loadBe<uint32_t>(port.wwn + LAST_FOUR_BYTES) << 8 | slot;
}

uint8_t DiagHandleToSlot(uint32_t handle)
{
    return uint8_t(handle);
}

// Returns whether the handle belongs to this port. The upper three bytes of a handle come from the WWPN of its port.
bool ValidateDiagHandle(uint32_t handle, HBA_NAME port)
{
    return handle == SlotToDiagHandle(port, DiagHandleToSlot(handle));
}

void CRizAdapterDiagnostic::SetAdapterAddress(int board, HBA_NAME port)
{
    m_board = board;
    m_port = port;
}

// ---- Waiting tests

RM_STATUS CRizAdapterDiagnostic::QueueDiagnostic(Test test, uint8_t& slot)
{
    if (CheckDiagnosticsSupport(RM_STATUS_ERROR_NO_DIAGNOSTICS) != RM_STATUS_OK)
        return RM_STATUS_ERROR_NO_DIAGNOSTICS;
    test->SetBoardNumber(m_board);

    std::lock_guard lock(m_lock);
    if (test->GetDiagResults().DiagTest == RM_DIAG_TEST_FTR)
        test->SetFTRToken(m_nextTraceRouteToken++);  // identifies the trace route in the messages of the fabric
    // Find the next slot that is empty, or whose test has finished.
    int skippedSlots = 0;
    while (m_slots[m_nextSlot % SLOT_COUNT] && !m_slots[m_nextSlot % SLOT_COUNT]->HasEndedOnAdapter()) {
        if (skippedSlots == SLOT_COUNT)  // all slots contain unfinished tests
            return RM_STATUS_ERROR_TOO_MANY_TESTS;
        ++skippedSlots;
        ++m_nextSlot;
    }
    slot = m_nextSlot % SLOT_COUNT;
    ++m_nextSlot;
    test->SetDiagHandle(SlotToDiagHandle(m_port, slot));

    // Append the test to the list of waiting tests.
    CRizDiagBase* last = m_firstWaiting;
    while (last && last->GetNextEntry())
        last = last->GetNextEntry();
    if (last)
        last->SetNextEntry(test.get());
    else
        m_firstWaiting = test.get();
    m_slots[slot] = std::move(test);
    return RM_STATUS_OK;
}

// Removes a test from the list of waiting tests. The list must contain the test, which is true as long as the state of
// the test is RM_DIAG_STATE_WAITING. The caller must hold m_lock.
void CRizAdapterDiagnostic::RemoveFromWaitingList(const CRizDiagBase* test)
{
    if (m_firstWaiting == test) {
        m_firstWaiting = test->GetNextEntry();
        return;
    }
    CRizDiagBase* previous = m_firstWaiting;
    while (previous->GetNextEntry() != test)
        previous = previous->GetNextEntry();
    previous->SetNextEntry(test->GetNextEntry());
}

// Returns the first waiting test, or null if another worker has already claimed a test of this port. Until the claimed
// test begins, callers can still cancel it.
CRizAdapterDiagnostic::Test CRizAdapterDiagnostic::ClaimNextTest()
{
    std::lock_guard lock(m_lock);
    if (m_claimedTest || !m_firstWaiting)
        return nullptr;
    // m_firstWaiting does not own the test. The slot contains the pointer that owns it.
    m_claimedTest = *std::ranges::find(m_slots, m_firstWaiting, &Test::get);
    return m_claimedTest;
}

// Changes the state of the test to "running". Returns false if the test has been canceled since ClaimNextTest().
bool CRizAdapterDiagnostic::BeginTest(const Test& test)
{
    std::lock_guard lock(m_lock);
    if (test->State() != RM_DIAG_STATE_WAITING)
        return false;
    RemoveFromWaitingList(test.get());
    test->SetRunningState();
    return true;
}

int CRizAdapterDiagnostic::RunNextDiagnostic()
{
    const Test test = ClaimNextTest();
    if (!test)
        return 0;
    // Functions of converged adapters have board numbers from MAX_BOARDS, and no semaphores.
    const bool hasSemaphore = m_board < MAX_BOARDS;
    const bool needsSemaphore = test->UseBoardLock() && hasSemaphore;
    const RM_STATUS lockStatus = needsSemaphore ? acquireHbaSemaphoreLong(m_port) : RM_STATUS_OK;
    // If the port is busy, the test stays in the list, and the worker tries again at once: acquireHbaSemaphoreLong()
    // has already waited some seconds. After any other failure, the test fails.
    if (lockStatus != RM_STATUS_ERROR_HBA_BUSY && BeginTest(test)) {
        // A port can run only one D_Port test, and an earlier one ends only when its caller reads the results. This
        // caller may be a program on another host that was killed.
        if (lockStatus == RM_STATUS_OK && test->GetDiagResults().DiagTest == RM_DIAG_TEST_DPORT)
            EndFinishedTestsOnAdapter();
        if (lockStatus == RM_STATUS_OK)
            test->Run();
        else
            test->FailWithoutRunning();
    }
    if (needsSemaphore && lockStatus == RM_STATUS_OK)
        releaseHbaSemaphoreLong(m_port);

    std::lock_guard lock(m_lock);
    m_claimedTest = nullptr;
    return 1;  // the worker must look for another waiting test
}

void CRizAdapterDiagnostic::EndFinishedTestsOnAdapter()
{
    for (uint8_t slot = 0; slot < SLOT_COUNT; ++slot)
        if (const Test test = FindTest(slot))
            test->EndOnAdapterIfFinished();
}

// Returns whether a test is running on the port.
//
// m_claimedTest is still set for a short time after the test. But a caller that has read the final state must be able
// to read data of the port immediately. So the function also checks the state.
bool CRizAdapterDiagnostic::IsRunningDiagnostic()
{
    std::lock_guard lock(m_lock);
    return m_claimedTest && m_claimedTest->State() != RM_DIAG_STATE_WAITING && !m_claimedTest->HasEnded();
}

bool CRizAdapterDiagnostic::DiagnosticWaiting()
{
    std::lock_guard lock(m_lock);
    return m_firstWaiting;
}

bool CRizAdapterDiagnostic::HasWaitingOrRunningTest()
{
    std::lock_guard lock(m_lock);
    return m_claimedTest || m_firstWaiting;
}

// ---- Results of a test, and canceling it

CRizAdapterDiagnostic::Test CRizAdapterDiagnostic::FindTest(uint8_t slot)
{
    std::lock_guard lock(m_lock);
    return slot < SLOT_COUNT ? m_slots[slot] : nullptr;
}

static RM_STATUS convertBoolToStatus(bool hasSucceeded)
{
    return hasSucceeded ? RM_STATUS_OK : RM_STATUS_ERROR;
}

RM_STATUS CRizAdapterDiagnostic::PauseDiagnostic(uint8_t slot)
{
    const Test test = FindTest(slot);
    if (!test)
        return RM_STATUS_ERROR_NO_SUCH_TEST;
    // If the test has finished, there is nothing to pause, and the function succeeds.
    const bool isWaitingOrRunning = test->State() <= RM_DIAG_STATE_RUNNING;  // the only lower state is "waiting"
    return convertBoolToStatus(!isWaitingOrRunning || test->Pause());
}

RM_STATUS CRizAdapterDiagnostic::ResumeDiagnostic(uint8_t slot)
{
    const Test test = FindTest(slot);
    if (!test)
        return RM_STATUS_ERROR_NO_SUCH_TEST;
    // If the test is not paused, there is nothing to resume, and the function succeeds.
    const bool isPaused = test->State() == RM_DIAG_STATE_PAUSED;
    return convertBoolToStatus(!isPaused || test->Resume());
}

RM_STATUS CRizAdapterDiagnostic::CancelDiagnostic(uint8_t slot)
{
    const Test test = FindTest(slot);
    if (!test)
        return RM_STATUS_ERROR_NO_SUCH_TEST;
    {
        std::lock_guard lock(m_lock);
        if (test->State() == RM_DIAG_STATE_WAITING) {
            RemoveFromWaitingList(test.get());
            test->CancelBeforeStart();
            return RM_STATUS_OK;
        }
    }
    return convertBoolToStatus(test->Cancel());
}

// Copies the results of a test. Returns RM_STATUS_ERROR_TEST_RUNNING if the test is waiting, running or paused.
static RM_STATUS copyTestResults(const CRizDiagBase* test, rm_diag_results* results)
{
    if (!test)
        return RM_STATUS_ERROR_NO_SUCH_TEST;
    *results = test->GetDiagResults();
    return results->DiagState <= RM_DIAG_STATE_PAUSED ? RM_STATUS_ERROR_TEST_RUNNING : RM_STATUS_OK;
}

RM_STATUS CRizAdapterDiagnostic::GetDiagnosticResults(uint8_t slot, rm_diag_results* results)
{
    return copyTestResults(FindTest(slot).get(), results);
}

// Copies the results of a trace route (FTR stands for "frame trace route").
RM_STATUS CRizAdapterDiagnostic::GetFTRResults(uint8_t slot, rm_diag_results* results, _RM_DiagResultsFTR* route)
{
    const Test test = FindTest(slot);
    const RM_STATUS status = copyTestResults(test.get(), results);
    if (status == RM_STATUS_OK)
        test->GetFTRResults(route);
    return status;
}

RM_STATUS CRizAdapterDiagnostic::GetDiagnosticStatResults(uint8_t slot, HBA_PORTSTATISTICS* statistics,
                                                          AddlHbaStatistics* additional)
{
    const Test test = FindTest(slot);
    if (!test)
        return RM_STATUS_ERROR_NO_SUCH_TEST;
    test->GetDiagStatResults(statistics, additional);
    return RM_STATUS_OK;
}

RM_STATUS CRizAdapterDiagnostic::GetDPortResults(uint8_t slot, _RM_DIAG_RESULTS_DPORT* results)
{
    const Test test = FindTest(slot);
    return test ? test->GetDPortResults(results) : RM_STATUS_ERROR_NO_SUCH_TEST;
}

// ---- Stopping the service

void CRizAdapterDiagnostic::CancelAllTests()
{
    // The waiting tests must be canceled first. The worker would start one of them as soon as the running test has
    // ended.
    {
        std::lock_guard lock(m_lock);
        for (; m_firstWaiting; m_firstWaiting = m_firstWaiting->GetNextEntry())
            m_firstWaiting->CancelBeforeStart();
    }
    for (uint8_t slot = 0; slot < SLOT_COUNT; ++slot)
        CancelDiagnostic(slot);
}

void CRizAdapterDiagnostic::StopTestsOnAdapter()
{
    for (uint8_t slot = 0; slot < SLOT_COUNT; ++slot)
        if (const Test test = FindTest(slot))
            test->StopOnAdapter();
}
