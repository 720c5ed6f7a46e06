// The diagnostic tests of one port.
//
// A port has 32 slots. A test keeps its slot after it has finished, so that its results can be read, until a new test
// needs the slot. Tests that have not started wait in a linked list, in the order in which they were queued.
//
// The lock of a queue is only held for short times. It is never held while a worker waits for the semaphore of the
// port, or while a test accesses the adapter.
#pragma once

#include <array>
#include <memory>

#include "common/Threads.h"
#include "rmapi/adapters/boards/Learned.h"
#include "rmapi/diag/DiagTests.h"

// The handle of a test contains the last three bytes of the port's WWPN, and the slot in its lowest byte.
uint32_t SlotToDiagHandle(HBA_NAME port, uint8_t slot);
uint8_t DiagHandleToSlot(uint32_t handle);
bool ValidateDiagHandle(uint32_t handle, HBA_NAME port);

class CRizAdapterDiagnostic {
public:
    static constexpr uint8_t SLOT_COUNT = 32;

    // Must be called before other threads use the object.
    void SetAdapterAddress(int board, HBA_NAME port);
    void SetDiagVersion(uint32_t version) { m_diagVersion = version; }

    HBA_NAME GetAdapterAddress() const { return m_port; }
    int GetBoardNumber() const { return m_board; }
    ReadResult<bool> HasDiagnostics();  // reads from the driver whether the port supports diagnostics
    uint32_t DiagVersion() const { return m_diagVersion; }

    // Adds a test to the waiting tests, and stores its slot. Returns RM_STATUS_ERROR_NO_DIAGNOSTICS if the port does
    // not support diagnostics, and RM_STATUS_ERROR_TOO_MANY_TESTS if all slots contain unfinished tests.
    RM_STATUS QueueDiagnostic(std::shared_ptr<CRizDiagBase> test, uint8_t& slot);
    // Runs the first waiting test. Workers call this function repeatedly until it returns 0. That means that no test is
    // waiting, or that another worker already runs a test of this port. In all other cases it returns 1, also if the
    // port was busy.
    int RunNextDiagnostic();
    bool IsRunningDiagnostic();
    bool DiagnosticWaiting();
    bool NeedsWorker();

    // These functions return RM_STATUS_ERROR_NO_SUCH_TEST if the slot contains no test.
    RM_STATUS PauseDiagnostic(uint8_t slot);
    RM_STATUS ResumeDiagnostic(uint8_t slot);
    RM_STATUS CancelDiagnostic(uint8_t slot);
    RM_STATUS GetDiagnosticResults(uint8_t slot, rm_diag_results* results);
    RM_STATUS GetDiagnosticStatResults(uint8_t slot, HBA_PORTSTATISTICS* statistics, AddlHbaStatistics* additional);
    RM_STATUS GetFTRResults(uint8_t slot, rm_diag_results* results, _RM_DiagResultsFTR* route);
    RM_STATUS GetDPortResults(uint8_t slot, _RM_DIAG_RESULTS_DPORT* results);

    // When the service stops, it calls CancelAll() before it ends the workers, and FinishAll() after that. FinishAll()
    // ends tests that are still running on the adapter.
    void CancelAll();
    void FinishAll();

private:
    // Shared, because a thread may still use a test while a new test takes its slot.
    using Test = std::shared_ptr<CRizDiagBase>;

    Test FindTest(uint8_t slot);
    Test ClaimNextTest();
    bool BeginTest(const Test& test);
    void RemoveWaitingTest(const CRizDiagBase* test);

    int m_board = -1;
    HBA_NAME m_port{};
    CachedValue<bool> m_hasDiagnostics;
    uint32_t m_diagVersion = 0;

    CRizThreadLock m_lock;  // guards the members below
    std::array<Test, SLOT_COUNT> m_slots;
    uint8_t m_nextSlot = 0;
    uint32_t m_nextToken = 0;
    CRizDiagBase* m_firstWaiting = nullptr;
    Test m_claimedTest;  // the test that a worker runs, or for which a worker waits for the semaphore
};
