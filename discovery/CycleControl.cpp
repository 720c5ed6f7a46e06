#include "discovery/CycleControl.h"

// ---- Functions for the thread that runs the cycles

bool CycleControl::IsCycleDue() const
{
    const bool isScheduledNow = !m_isPaused && m_interval.count() != 0 && Clock::now() >= m_nextCycleTime;
    return !m_hasDiscoveryEnded && (m_isCycleRequested || isScheduledNow);
}

bool CycleControl::WaitForCycle()
{
    std::unique_lock lock(m_lock);
    while (!m_hasDiscoveryEnded && !IsCycleDue()) {
        if (!m_isPaused && m_interval.count())
            m_change.wait_until(lock, m_nextCycleTime);
        else
            m_change.wait(lock);  // during a pause, or with an interval of 0, cycles begin only on request
    }
    return !m_hasDiscoveryEnded;
}

bool CycleControl::BeginCycleIfDue()
{
    std::lock_guard lock(m_lock);
    m_running = IsCycleDue();
    return m_running;
}

// Returns true if the callback must be notified that the cycle has ended.
bool CycleControl::EndCycle()
{
    std::lock_guard lock(m_lock);
    const bool mustReport = !m_isStopRequested && !m_hasDiscoveryEnded && !m_isPaused;
    m_running = false;
    m_isCycleRequested = false;
    m_isStopRequested = false;
    m_nextCycleTime = Clock::now() + m_interval;
    ++m_cyclesDone;
    m_change.notify_all();
    return mustReport;
}

bool CycleControl::IsStopRequested() const
{
    std::lock_guard lock(m_lock);
    return m_isStopRequested || m_hasDiscoveryEnded;
}

// ---- Functions for other threads

bool CycleControl::IsCycleRunning() const
{
    std::lock_guard lock(m_lock);
    return m_running;
}

bool CycleControl::IsRequestedCycleRunning() const
{
    std::lock_guard lock(m_lock);
    return m_running && m_isCycleRequested;
}

void CycleControl::RequestCycle()
{
    std::lock_guard lock(m_lock);
    m_isPaused = false;
    m_isCycleRequested = true;
    m_change.notify_all();
}

void CycleControl::Pause()
{
    std::lock_guard lock(m_lock);
    m_isPaused = true;
    // A requested cycle that has not begun yet is cancelled.
    if (!m_running)
        m_isCycleRequested = false;
}

void CycleControl::SetInterval(std::chrono::seconds interval)
{
    std::lock_guard lock(m_lock);
    m_interval = interval;
    // A new interval begins with a cycle, unless a cycle is already running.
    if (!m_running)
        m_nextCycleTime = Clock::now();
    m_change.notify_all();
}

// Returns false if the cycle is still running after `limit`.
bool CycleControl::StopCycle(std::optional<std::chrono::seconds> limit)
{
    std::unique_lock lock(m_lock);
    if (!m_running)
        return true;
    m_isStopRequested = true;
    m_change.notify_all();
    const auto hasEnded = [this, cyclesDoneBefore = m_cyclesDone] { return m_cyclesDone != cyclesDoneBefore; };
    if (limit)
        return m_change.wait_for(lock, *limit, hasEnded);
    m_change.wait(lock, hasEnded);
    return true;
}

// Waits until no cycle is running. Returns false if discovery has ended.
bool CycleControl::WaitUntilIdle()
{
    std::unique_lock lock(m_lock);
    m_change.wait(lock, [this] { return !m_running || m_hasDiscoveryEnded; });
    return !m_hasDiscoveryEnded;
}

void CycleControl::StopAndPreventCycles()
{
    std::lock_guard lock(m_lock);
    m_hasDiscoveryEnded = true;
    m_change.notify_all();
}
