// The diagnostic tests of a port, and the handles by which callers identify them.
#pragma once

#include <array>
#include <memory>

#include "common/Threads.h"
#include "rmapi/adapters/boards/Learned.h"
#include "rmapi/diag/DiagTests.h"

// The handle by which callers identify a test. Its lowest byte is the number of the slot. The upper three bytes are the
// last three bytes of the port's WWPN.
uint32_t SlotToDiagHandle(HBA_NAME port, uint8_t slot);
uint8_t DiagHandleToSlot(uint32_t handle);
bool ValidateDiagHandle(uint32_t handle, HBA_NAME port);  // returns whether the handle belongs to this port

// The queue of the diagnostic tests of one port.
//
// A finished test keeps its slot and its results until a new test needs the slot. The tests that have not started yet
// also form a linked list.
//
// A thread must not wait for the semaphore of the port, or access the adapter, while it holds the lock of a queue.
class CRizAdapterDiagnostic {
public:
    static constexpr uint8_t SLOT_COUNT = 32;

    // These two functions must be called before other threads use the queue.
    void SetAdapterAddress(int board, HBA_NAME port);
    void SetDiagVersion(uint32_t version) { m_diagVersion = version; }

    HBA_NAME GetAdapterAddress() const { return m_port; }
    int GetBoardNumber() const { return m_board; }
    // Returns whether the port supports diagnostics. The first call reads this from the driver.
    ReadResult<bool> SupportsDiagnostics();
    // Returns RM_STATUS_OK if the port supports diagnostics, and unsupportedStatus if it does not. If this cannot be
    // read from the driver, returns the status of the failed read.
    RM_STATUS CheckDiagnosticsSupport(RM_STATUS unsupportedStatus);
    uint32_t DiagVersion() const { return m_diagVersion; }

    // Adds a test to the end of the queue. `slot` receives the number of its slot. Returns
    // RM_STATUS_ERROR_NO_DIAGNOSTICS if the port does not support diagnostics, and RM_STATUS_ERROR_TOO_MANY_TESTS if
    // all slots contain unfinished tests.
    RM_STATUS QueueDiagnostic(std::shared_ptr<CRizDiagBase> test, uint8_t& slot);
    // Runs the first waiting test. Workers call this function until it returns 0: then no test is waiting, or another
    // worker already runs a test of this port.
    int RunNextDiagnostic();
    bool IsRunningDiagnostic();      // returns whether a test has started, and has not ended yet
    bool DiagnosticWaiting();        // returns whether a test has not started yet
    bool HasWaitingOrRunningTest();  // returns whether the queue needs a worker

    // These functions return RM_STATUS_ERROR_NO_SUCH_TEST if the slot contains no test.
    RM_STATUS PauseDiagnostic(uint8_t slot);
    RM_STATUS ResumeDiagnostic(uint8_t slot);
    RM_STATUS CancelDiagnostic(uint8_t slot);
    RM_STATUS GetDiagnosticResults(uint8_t slot, rm_diag_results* results);
    RM_STATUS GetDiagnosticStatResults(uint8_t slot, HBA_PORTSTATISTICS* statistics, AddlHbaStatistics* additional);
    RM_STATUS GetFTRResults(uint8_t slot, rm_diag_results* results, _RM_DiagResultsFTR* route);  // for a trace route
    RM_STATUS GetDPortResults(uint8_t slot, _RM_DIAG_RESULTS_DPORT* results);

    // Cancels all tests of this port. The service calls this function before it ends the workers.
    void CancelAllTests();
    // Ends tests that are still running on the adapter. The service calls this function after it has ended the workers.
    void StopTestsOnAdapter();

private:
    // This is a shared pointer, because a thread may still use a test after a new test has taken its slot.
    using Test = std::shared_ptr<CRizDiagBase>;

    Test FindTest(uint8_t slot);
    Test ClaimNextTest();
    bool BeginTest(const Test& test);
    void EndFinishedTestsOnAdapter();
    void RemoveFromWaitingList(const CRizDiagBase* test);

    int m_board = -1;
    HBA_NAME m_port{};
    CachedValue<bool> m_hasDiagnostics;
    uint32_t m_diagVersion = 0;

    CRizThreadLock m_lock;  // guards the members below
    std::array<Test, SLOT_COUNT> m_slots;
    uint8_t m_nextSlot = 0;
    uint32_t m_nextTraceRouteToken = 0;
    CRizDiagBase* m_firstWaiting = nullptr;
    // The test that a worker is running. A worker claims a test before it waits for the semaphore of the port.
    Test m_claimedTest;
};
