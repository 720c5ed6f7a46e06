// What the functions that run tests have in common: the mark of a running test, the loop over the cycles, and the data
// that are sent.
#pragma once

#include <span>
#include <string_view>

#include "rmapi/diag/Results.h"
#include "rmapi/diag/Runs.h"

// Marks that a test of this kind is running on the board, and clears the counters and the status in the results. The
// destructor removes the mark. If a test of this kind is already running, the object converts to false, and the status
// in the results is RM_DIAG_STATUS_ERROR.
class RunningTest {
public:
    RunningTest(int board, RM_DIAG_TEST kind, rm_diag_results& results, const char* caller = __builtin_FUNCTION());
    ~RunningTest();
    RunningTest(const RunningTest&) = delete;
    RunningTest& operator=(const RunningTest&) = delete;

    explicit operator bool() const { return m_isMarked; }
    void keepMark() { m_removesMark = false; }  // for a test that continues on the adapter after the function returns

private:
    const int m_board;
    const RM_DIAG_TEST m_kind;
    const char* const m_caller;
    const bool m_isMarked;
    bool m_removesMark = true;
};

// Fills the data with repetitions of the pattern. If the pattern is empty, the bytes are 0, 1, 2 and so on.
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
    Failed,      // the test continues, unless CycleLimits::stopOnError is set
    NotCounted,  // the cycle is repeated
    StopTest,
};

// Writes the counters of an infinite test to the trace. The type of the test is 0 unless the test is a loopback.
void traceCycleCounts(const char* caller, uint32_t blocks, int testType, rm_diag_results& results);
constexpr uint32_t CYCLES_PER_TRACE = 100'000;

// Calls runCycle(index) until all cycles are done, the test is canceled, or a cycle ends the test. In an infinite test,
// the index starts again at 0 after each CYCLES_PER_TRACE cycles.
template <typename RunCycle>
void runCycles(const CycleLimits& limits, rm_diag_results& results, RunCycle runCycle, int testType = 0,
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
        // Callers would read this number of completed cycles as "until canceled".
        if (atomicWord(results.ComplCycles) == RM_DIAG_UNTIL_CANCELED)
            atomicWord(results.ComplCycles) = 0;
    }
}
