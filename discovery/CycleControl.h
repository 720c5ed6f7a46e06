// When a thread runs its discovery cycles, and whether the present one has to stop.
#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <optional>

class CycleControl {
public:
    // The first cycle counts as requested. An interval of 0: only on request.
    explicit CycleControl(std::chrono::seconds interval) : m_interval(interval) {}

    // ---- For the thread that runs the cycles

    bool WaitForCycle();   // until one is due; false: it was the last one
    bool BeginCycle();          // false: it is not due any more
    bool EndCycle();            // false: it was stopped, or nobody wants to hear of it
    bool IsStopRequested() const;  // the present cycle has to stop

    // ---- For others

    bool IsInCycle() const;
    bool IsInRequestedCycle() const;
    void RequestCycle();                          // resumes the schedule, too
    void Pause();                            // until the next request no cycle begins
    void SetInterval(std::chrono::seconds);  // unless it is 0, a cycle is due at once
    // Stops a cycle that runs and waits for its end. False: it goes on after that time.
    bool StopCycle(std::optional<std::chrono::seconds> limit);
    bool WaitUntilIdle();  // false: the last cycle was
    void FinishAfterCycle();         // the present cycle is the last one
    const std::atomic<bool>& GetFinishedFlag() const { return m_finished; }

private:
    using Clock = std::chrono::steady_clock;

    bool IsDue() const;

    mutable std::mutex m_lock;
    std::condition_variable m_change;
    std::chrono::seconds m_interval;
    Clock::time_point m_nextCycleTime{};  // on schedule
    bool m_onSchedule = true;
    bool m_isCycleRequested = true;  // a cycle that has not ended, or not begun
    bool m_running = false;
    bool m_isStopRequested = false;
    unsigned m_cyclesDone = 0;  // cycles
    std::atomic<bool> m_finished = false;
};
