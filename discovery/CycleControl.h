// Decides when a thread runs its next discovery cycle, and whether it must stop the running cycle.
#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <optional>

class CycleControl {
public:
    // The first cycle counts as requested, so it begins at once. With an interval of 0, all later cycles run only on
    // request.
    explicit CycleControl(std::chrono::seconds interval) : m_interval(interval) {}

    // ---- Functions for the thread that runs the cycles

    bool WaitForCycle();     // waits until a cycle is due; returns false after StopAndPreventCycles()
    bool BeginCycleIfDue();  // returns false if the cycle is no longer due, for example because of a pause
    // Returns true if the callback must be notified that the cycle has ended. Returns false if the cycle was stopped,
    // or if discovery is paused or has ended.
    bool EndCycle();
    bool IsStopRequested() const;  // returns true if the running cycle must stop

    // ---- Functions for other threads

    bool IsCycleRunning() const;
    bool IsRequestedCycleRunning() const;
    void RequestCycle();  // also ends a pause
    void Pause();         // no cycle begins until the next call of RequestCycle()
    // Changes the time between two cycles. The next cycle then begins at once, unless the new interval is 0, a cycle is
    // already running, or discovery is paused.
    void SetInterval(std::chrono::seconds);
    // Stops the running cycle, and waits for its end. Returns false if the cycle is still running after `limit`.
    bool StopCycle(std::optional<std::chrono::seconds> limit);
    bool WaitUntilIdle();         // waits until no cycle is running; returns false after StopAndPreventCycles()
    void StopAndPreventCycles();  // requests the stop of the running cycle, and prevents further cycles; does not wait
    const std::atomic<bool>& GetDiscoveryEndedFlag() const { return m_hasDiscoveryEnded; }

private:
    using Clock = std::chrono::steady_clock;

    bool IsCycleDue() const;

    mutable std::mutex m_lock;
    std::condition_variable m_change;
    std::chrono::seconds m_interval;
    Clock::time_point m_nextCycleTime{};  // when the next scheduled cycle begins
    bool m_isPaused = false;
    bool m_isCycleRequested = true;  // remains true until the requested cycle has ended
    bool m_running = false;
    bool m_isStopRequested = false;
    unsigned m_cyclesDone = 0;  // the number of cycles that have ended; StopCycle() waits until it changes
    std::atomic<bool> m_hasDiscoveryEnded = false;  // set by StopAndPreventCycles()
};
