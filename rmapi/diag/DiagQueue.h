// The tests of one port: 32 slots in which they stay until their place is needed, and the line of those that wait.
//
// Its lock is held for moments only: never while a worker waits for the port's semaphore or a test talks to the
// adapter.
#pragma once

#include <array>
#include <memory>

#include "common/Threads.h"
#include "rmapi/adapters/boards/Learned.h"
#include "rmapi/diag/DiagTests.h"

// A handle holds the last three bytes of the port's name, and the slot in its lowest byte.
uint32_t SlotToDiagHandle(HBA_NAME port, uint8_t slot);
uint8_t DiagHandleToSlot(uint32_t handle);
bool ValidateDiagHandle(uint32_t handle, HBA_NAME port);

class CRizAdapterDiagnostic {
public:
    static constexpr uint8_t SLOT_COUNT = 32;

    // Before other threads see it.
    void SetAdapterAddress(int board, HBA_NAME port);
    void SetDiagVersion(uint32_t version) { m_diagVersion = version; }

    HBA_NAME GetAdapterAddress() const { return m_port; }
    int GetBoardNumber() const { return m_board; }
    ReadResult<bool> HasDiagnostics();  // its driver tells
    uint32_t DiagVersion() const { return m_diagVersion; }

    // 63: the port has no diagnostics, 62: no slot is free.
    RM_STATUS QueueDiagnostic(std::shared_ptr<CRizDiagBase> test, uint8_t& slot);
    // For workers. 1 when it ran a test or tried to, 0 when there is nothing to do for this one.
    int RunNextDiagnostic();
    bool IsRunningDiagnostic();
    bool DiagnosticWaiting();
    bool NeedsWorker();

    // 61 for a slot without a test.
    RM_STATUS PauseDiagnostic(uint8_t slot);
    RM_STATUS ResumeDiagnostic(uint8_t slot);
    RM_STATUS CancelDiagnostic(uint8_t slot);
    RM_STATUS GetDiagnosticResults(uint8_t slot, rm_diag_results* results);
    RM_STATUS GetDiagnosticStatResults(uint8_t slot, HBA_PORTSTATISTICS* statistics, AddlHbaStatistics* additional);
    RM_STATUS GetFTRResults(uint8_t slot, rm_diag_results* results, _RM_DiagResultsFTR* route);
    RM_STATUS GetDPortResults(uint8_t slot, _RM_DIAG_RESULTS_DPORT* results);

    // The end of the service: first while the workers are there, then when they are gone.
    void CancelAll();
    void FinishAll();

private:
    // Shared with those who are busy with a test while its slot is taken for another.
    using Test = std::shared_ptr<CRizDiagBase>;

    Test FindTest(uint8_t slot);
    Test ClaimNextTest();
    bool BeginTest(const Test& test);
    void RemoveWaitingTest(const CRizDiagBase* test);

    int m_board = -1;
    HBA_NAME m_port{};
    CachedValue<bool> m_hasDiagnostics;
    uint32_t m_diagVersion = 0;

    CRizThreadLock m_lock;
    std::array<Test, SLOT_COUNT> m_slots;
    uint8_t m_nextSlot = 0;
    uint32_t m_nextToken = 0;
    CRizDiagBase* m_firstWaiting = nullptr;
    Test m_claimedTest;  // a worker runs it, or waits for the semaphore to do so
};
