// What the bodies of all tests are made of: their frame, their loop, their data.
#pragma once

#include <span>
#include <string_view>

#include "rmapi/diag/Results.h"
#include "rmapi/diag/Runs.h"

// Marks the board as running this kind of test for as long as it lives, and clears the outcome in the record. When the
// mark is another's, the test has failed.
class BodyFrame {
public:
    BodyFrame(int board, RM_DIAG_TEST kind, rm_diag_results& results, const char* caller = __builtin_FUNCTION());
    ~BodyFrame();
    BodyFrame(const BodyFrame&) = delete;
    BodyFrame& operator=(const BodyFrame&) = delete;

    explicit operator bool() const { return m_isMarkedInUse; }
    void keepInUse() { m_clearsInUse = false; }  // for a test that goes on without its body

private:
    const int m_board;
    const RM_DIAG_TEST m_kind;
    const char* const m_caller;
    const bool m_isMarkedInUse;
    bool m_clearsInUse = true;
};

// The pattern over and over; without one the bytes count up from 0.
void fillWithPattern(std::span<uint8_t> data, std::string_view pattern);

inline void recordCycleFailure(rm_diag_results& results, RM_DiagStatus status)
{
    ++atomicWord(results.CycleErrors);
    atomicWord(results.DiagStatus) = status;
}

// ---- The loop

struct CycleLimits {
    uint32_t count;
    bool stopOnError;
    bool infinite;
};

enum class CycleResult {
    Passed,
    Failed,      // the test goes on, unless it is to stop on errors
    NotCounted,  // it does not count
    StopTest,
};

// testType: of a loopback, else 0.
void traceCycleCounts(const char* caller, uint32_t blocks, int testType, rm_diag_results& results);
constexpr uint32_t CYCLES_PER_TRACE = 100'000;

// Calls cycle(index) until the test is over or cancelled. The index of an infinite test begins anew with each block.
template <typename Cycle>
void runCycles(const CycleLimits& cycles, rm_diag_results& results, Cycle cycle, int testType = 0,
               const char* caller = __builtin_FUNCTION())
{
    for (uint32_t index = 0, blocks = 0; index < cycles.count && !isCanceled(results);) {
        const CycleResult end = cycle(index);
        if (end == CycleResult::StopTest || (end == CycleResult::Failed && cycles.stopOnError))
            return;
        index += end != CycleResult::NotCounted;
        if (!cycles.infinite)
            continue;
        if (index == CYCLES_PER_TRACE) {
            traceCycleCounts(caller, ++blocks, testType, results);
            index = 0;
        }
        if (atomicWord(results.ComplCycles) == RM_DIAG_UNTIL_CANCELED)  // callers would take it for "no end"
            atomicWord(results.ComplCycles) = 0;
    }
}
