#include "discovery/CycleControl.h"

// ---- For the thread that runs the cycles

bool CycleControl::IsDue() const
{
    return !m_finished && (m_requested || (m_onSchedule && m_interval.count() && Clock::now() >= m_next));
}

bool CycleControl::WaitForCycle()
{
    std::unique_lock lock(m_lock);
    while (!m_finished && !IsDue()) {
        if (m_onSchedule && m_interval.count())
            m_change.wait_until(lock, m_next);
        else
            m_change.wait(lock);
    }
    return !m_finished;
}

bool CycleControl::Begin()
{
    std::lock_guard lock(m_lock);
    return m_running = IsDue();
}

bool CycleControl::End()
{
    std::lock_guard lock(m_lock);
    const bool complete = !m_stop && !m_finished && m_onSchedule;
    m_running = m_requested = m_stop = false;
    m_next = Clock::now() + m_interval;
    ++m_ended;
    m_change.notify_all();
    return complete;
}

bool CycleControl::Stopped() const
{
    std::lock_guard lock(m_lock);
    return m_stop || m_finished;
}

// ---- For others

bool CycleControl::InCycle() const
{
    std::lock_guard lock(m_lock);
    return m_running;
}

bool CycleControl::InRequestedCycle() const
{
    std::lock_guard lock(m_lock);
    return m_running && m_requested;
}

void CycleControl::Request()
{
    std::lock_guard lock(m_lock);
    m_onSchedule = m_requested = true;
    m_change.notify_all();
}

void CycleControl::Pause()
{
    std::lock_guard lock(m_lock);
    m_onSchedule = false;
    m_requested &= m_running;
}

void CycleControl::SetInterval(std::chrono::seconds interval)
{
    std::lock_guard lock(m_lock);
    m_interval = interval;
    if (!m_running)
        m_next = Clock::now();
    m_change.notify_all();
}

bool CycleControl::Stop(std::optional<std::chrono::seconds> limit)
{
    std::unique_lock lock(m_lock);
    if (!m_running)
        return true;
    m_stop = true;
    m_change.notify_all();
    const auto ended = [this, cycle = m_ended] { return m_ended != cycle; };
    if (limit)
        return m_change.wait_for(lock, *limit, ended);
    m_change.wait(lock, ended);
    return true;
}

bool CycleControl::WaitUntilIdle()
{
    std::unique_lock lock(m_lock);
    m_change.wait(lock, [this] { return !m_running || m_finished; });
    return !m_finished;
}

void CycleControl::Finish()
{
    std::lock_guard lock(m_lock);
    m_finished = true;
    m_change.notify_all();
}
