// What the bodies of all tests are made of: their frame, their loop, their data.
#pragma once

#include <span>
#include <string_view>

#include "rmapi/diag/Bodies.h"
#include "rmapi/diag/Results.h"

// Marks the board as running this kind of test for as long as it lives, and clears the outcome in the record. When the
// mark is another's, the test has failed.
class BodyFrame {
public:
    BodyFrame(int board, RM_DIAG_TEST kind, rm_diag_results& results, const char* body = __builtin_FUNCTION());
    ~BodyFrame();
    BodyFrame(const BodyFrame&) = delete;
    BodyFrame& operator=(const BodyFrame&) = delete;

    explicit operator bool() const { return m_hasMark; }
    void keepMark() { m_clearsMark = false; }  // for a test that goes on without its body

private:
    const int m_board;
    const RM_DIAG_TEST m_kind;
    const char* const m_body;
    const bool m_hasMark;
    bool m_clearsMark = true;
};

// The pattern over and over; without one the bytes count up from 0.
void fillWithPattern(std::span<uint8_t> data, std::string_view pattern);

inline void countFailure(rm_diag_results& results, RM_DiagStatus status)
{
    ++sharedWord(results.CycleErrors);
    sharedWord(results.DiagStatus) = status;
}

// ---- The loop

struct Cycles {
    uint32_t count;
    bool stopOnError;
    bool infinite;
};

enum class CycleEnd {
    Passed,
    Failed,  // the test goes on, unless it is to stop on errors
    Again,   // it does not count
    Last,
};

// testType: of a loopback, else 0.
void traceBlock(const char* body, uint32_t blocks, int testType, rm_diag_results& results);
constexpr uint32_t CYCLES_IN_BLOCK = 100'000;

// Calls cycle(index) until the test is over or cancelled. The index of an infinite test begins anew with each block.
template <typename Cycle>
void runCycles(const Cycles& cycles, rm_diag_results& results, Cycle cycle, int testType = 0,
               const char* body = __builtin_FUNCTION())
{
    for (uint32_t index = 0, blocks = 0; index < cycles.count && !isCanceled(results);) {
        const CycleEnd end = cycle(index);
        if (end == CycleEnd::Last || (end == CycleEnd::Failed && cycles.stopOnError))
            return;
        index += end != CycleEnd::Again;
        if (!cycles.infinite)
            continue;
        if (index == CYCLES_IN_BLOCK) {
            traceBlock(body, ++blocks, testType, results);
            index = 0;
        }
        if (sharedWord(results.ComplCycles) == RM_DIAG_UNTIL_CANCELED)  // callers would take it for "no end"
            sharedWord(results.ComplCycles) = 0;
    }
}
