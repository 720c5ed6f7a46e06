// Shared parts of the functions that run tests: the mark of a running test, the loop over the cycles, and the data that
// the tests send.
#pragma once

#include <span>
#include <string_view>

#include "rmapi/diag/Results.h"
#include "rmapi/diag/Runs.h"

// Clears the counters and the status in the results, and sets the mark of a running test (see Runs.h) until the object
// is destroyed. Converts to false if a test of this kind is already running on the board.
class RunningTest {
public:
    RunningTest(int board, RM_DIAG_TEST kind, rm_diag_results& results, const char* caller = __builtin_FUNCTION());
    ~RunningTest();
    RunningTest(const RunningTest&) = delete;
    RunningTest& operator=(const RunningTest&) = delete;

    explicit operator bool() const { return m_isMarked; }  // returns whether the test may run
    // Prevents the destructor from removing the mark. Call this function if the test continues on the adapter after
    // this object is destroyed.
    void keepMark() { m_removesMark = false; }

private:
    const int m_board;
    const RM_DIAG_TEST m_kind;
    const char* const m_caller;
    const bool m_isMarked;
    bool m_removesMark = true;
};

// Repeats the pattern until `data` is full. If the pattern is empty, fills in the numbers 0, 1, 2 and so on.
void fillWithPattern(std::span<uint8_t> data, std::string_view pattern);

inline void recordCycleFailure(rm_diag_results& results, RM_DiagStatus status)
{
    ++atomicWord(results.CycleErrors);
    atomicWord(results.DiagStatus) = status;
}

// ---- The loop over the cycles

struct CycleLimits {
    uint32_t count;
    bool stopOnError;
    bool infinite;
};

enum class CycleResult {
    Passed,
    Failed,      // the test continues with the next cycle, unless CycleLimits::stopOnError is true
    NotCounted,  // the test repeats this cycle
    StopTest,
};

constexpr uint32_t CYCLES_PER_TRACE = 100'000;
// Writes the counters of an infinite test to the trace. `blocks` is the number of cycles, divided by CYCLES_PER_TRACE.
// testType is the mode of a loopback test (KDL_LOOPBACK_...), and 0 for other tests.
void traceCycleCounts(const char* caller, uint32_t blocks, int testType, rm_diag_results& results);

// Calls runCycle(index) for each cycle until the test ends or is canceled. runCycle() must count the complete cycles in
// results.ComplCycles. In an infinite test, the index starts again at 0 after CYCLES_PER_TRACE cycles.
template <typename RunCycle>
void runTestCycles(const CycleLimits& limits, rm_diag_results& results, RunCycle runCycle, int testType = 0,
                   const char* caller = __builtin_FUNCTION())
{
    for (uint32_t index = 0, blocks = 0; index < limits.count && !isCanceled(results);) {
        const CycleResult result = runCycle(index);
        if (result == CycleResult::StopTest || (result == CycleResult::Failed && limits.stopOnError))
            return;
        if (result != CycleResult::NotCounted)
            ++index;
        if (!limits.infinite)
            continue;
        if (index == CYCLES_PER_TRACE) {
            traceCycleCounts(caller, ++blocks, testType, results);
            index = 0;
        }
        // The largest number has a special meaning for callers (RM_DIAG_UNTIL_CANCELED). So the counter skips it.
        if (atomicWord(results.ComplCycles) == RM_DIAG_UNTIL_CANCELED)
            atomicWord(results.ComplCycles) = 0;
    }
}
