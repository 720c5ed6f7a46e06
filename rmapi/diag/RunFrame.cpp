#include "rmapi/diag/RunFrame.h"

#include <algorithm>
#include <array>
#include <mutex>
#include <optional>
#include <string>

#include "common/Log.h"
#include "common/locks/SemaphoresHolders.h"
#include "rmapi/adapters/boards/BoardMap.h"

// ---- Marks of running tests

// Contains the marks of the running tests of each board. The number of a bit is the RM_DIAG_TEST of the test.
static std::atomic<uint32_t> runningTests[MAX_BOARDS];
static std::once_flag DiagInitFlag;

// Returns whether `runningTests` has an element for this board. Functions of converged adapters have higher board
// numbers. Their tests are not marked, and are never refused because of a mark.
static bool canMarkRunningTests(int board)
{
    return board >= 0 && board < MAX_BOARDS;
}

// Clears the marks of all tests. Only the first call has an effect.
void Diag_Init()
{
    std::call_once(DiagInitFlag, [] {
        for (std::atomic<uint32_t>& marks : runningTests)
            marks = 0;
    });
}

// Returns the lock that excludes other processes during a D_Port test. The caller must have set the mark of this test
// in `runningTests`, so that two threads never change the lock at the same time.
static std::optional<SlotLock>& getDPortTestLock(int board)
{
    // The array is never destroyed, because other threads may still use the locks after main() has returned.
    static auto& locks = *new std::array<std::optional<SlotLock>, MAX_BOARDS>;
    return locks[board];
}

// Returns false if another process runs a D_Port test on the port. Does not wait until that test has finished. If there
// is no lock file, the test may start.
static bool tryLockForDPortTest(int board)
{
    using enum SlotLock::State;
    const auto noWaiting = SlotLock::Clock::now();  // the time until which the lock may wait
    const auto state = getDPortTestLock(board).emplace(SlotLock::FIRST_LINK_TEST_SLOT + board, noWaiting).state();
    return state == Held || state == NoFile;
}

// Marks that a test of this kind is running. Returns false if such a test is already running.
bool SetInUse(int board, RM_DIAG_TEST kind)
{
    Diag_Init();
    if (!canMarkRunningTests(board))
        return true;  // without marks, the test may always run
    const uint32_t mark = 1u << kind;
    const uint32_t previousMarks = runningTests[board].fetch_or(mark);
    // If the mark was already set, another thread runs a test of this kind on the port.
    if (previousMarks & mark)
        return false;
    if (kind != RM_DIAG_TEST_DPORT || tryLockForDPortTest(board))
        return true;
    ClearInUse(board, kind);  // another process runs a D_Port test on this port
    return false;
}

// Removes the mark that a test of this kind is running.
void ClearInUse(int board, RM_DIAG_TEST kind)
{
    if (!canMarkRunningTests(board))
        return;
    if (kind == RM_DIAG_TEST_DPORT)
        getDPortTestLock(board).reset();
    runningTests[board] &= ~(1u << kind);
}

void forgetRunningTests()
{
    std::ranges::fill(runningTests, 0);
}

// Returns whether a test of this kind is running on the board.
bool IsSameTestRunning(int board, RM_DIAG_TEST kind)
{
    return canMarkRunningTests(board) && runningTests[board] & 1u << kind;
}

// ---- Helpers for running a test

// Marks the test as running, and clears its status and its counters. `caller` is a name for the trace.
RunningTest::RunningTest(int board, RM_DIAG_TEST kind, rm_diag_results& results, const char* caller)
    : m_board(board), m_kind(kind), m_caller(caller), m_isMarked(SetInUse(board, kind))
{
    atomicWord(results.DiagStatus) = m_isMarked ? RM_DIAG_STATUS_OK : RM_DIAG_STATUS_ERROR;
    for (uint32_t* counter : {&results.ComplCycles, &results.CycleErrors, &results.XmitErrors, &results.RecvErrors})
        atomicWord(*counter) = 0;
}

// Removes the mark that the constructor has set, so that another test of this kind can start on the board.
RunningTest::~RunningTest()
{
    if (!m_isMarked)  // the mark belongs to another test
        return;
    if (m_removesMark)  // false after keepMark()
        ClearInUse(m_board, m_kind);
    trace(TRACE_ADAPTER, "[%s] Exit \n", m_caller);
}

void fillWithPattern(std::span<uint8_t> data, std::string_view pattern)
{
    for (size_t i = 0; i < data.size(); ++i)
        data[i] = pattern.empty() ? uint8_t(i) : uint8_t(pattern[i % pattern.size()]);
}

// An infinite test counts its cycles in blocks of CYCLES_PER_TRACE. After 300,000 cycles, for example, the trace
// contains the text "Cycle count=(3)x100000".
void traceCycleCounts(const char* caller, uint32_t blocks, int testType, rm_diag_results& results)
{
    const rm_diag_results now = copyResults(results);
    trace(TRACE_ADAPTER, "[%s] Cycle count=(%d)x%d. %sCycleErrors=%d. RecvErrors=%d. XmitErrors=%d\n", caller, blocks,
          CYCLES_PER_TRACE, testType ? ("TestType=" + std::to_string(testType) + ". ").c_str() : "", now.CycleErrors,
          now.RecvErrors, now.XmitErrors);
}
