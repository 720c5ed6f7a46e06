#include "discovery/SlowDiscover.h"

#include <algorithm>

#include "common/Settings.h"
#include "discovery/DiscLog.h"

using namespace std::chrono_literals;

static constexpr auto MIN_PAUSE = 5s;  // between the end of a cycle and the start of the next one
// These intervals are used if the setting DISCO_SLOW_INTERVAL is missing.
static constexpr auto INITIAL_INTERVAL = 240s, SHORTEST_INTERVAL = 60s;

static std::optional<std::chrono::seconds> readSlowDiscoveryInterval()
{
    char value[256];
    // If the setting is missing, this call stores an empty text.
    getKeyValue("/etc/dovove_disc.conf", "DISCO_SLOW_INTERVAL", value, sizeof value);
    const int interval = atoi(value);
    return interval > 0 ? std::optional(std::chrono::seconds(interval)) : std::nullopt;
}

CSlowHbaDiscover::CSlowHbaDiscover()
    : m_configuredInterval(readSlowDiscoveryInterval()), m_interval(m_configuredInterval.value_or(INITIAL_INTERVAL))
{
}

void CSlowHbaDiscover::Startup(DiscoveryOwner* owner)
{
    const auto run = [](void* discoverer) -> void* {
        static_cast<CSlowHbaDiscover*>(discoverer)->DiscoveryProc();
        return nullptr;
    };
    std::lock_guard lock(m_lock);
    if (m_list)  // slow discovery has already started
        return;
    disco_printf(DISC_LOG_SLOW, nullptr, "Slow discovery startup (interval = %d)", int(m_interval.count()));
    m_owner = owner;
    m_list = std::make_shared<CHbaList>();
    m_nextCycleTime = Clock::now() + m_interval;
    m_thread.Create(run, this);
}

// Returns false if a cycle is still running. The thread then ends after this cycle.
bool CSlowHbaDiscover::Terminate()
{
    bool inCycle;
    {
        std::lock_guard lock(m_lock);
        if (!m_list || m_ended)
            return true;
        inCycle = m_inCycle;
        m_ended = m_stopCycle = true;
        m_change.notify_all();
    }
    disco_printf(DISC_LOG_SLOW, nullptr,
                 inCycle ? "Termination slow discovery while in cycle!" : "Terminating slow discovery");
    // Do not wait for the end of a running cycle. The caller can do this later, with TerminateAndWait().
    if (!inCycle)
        m_thread.Terminate();
    return !inCycle;
}

void CSlowHbaDiscover::TerminateAndWait()
{
    Terminate();              // stops a running cycle, but does not wait for its end
    m_thread.Terminate();     // waits for the thread that runs the cycles
    m_readers.StopAndWait();  // waits for the workers
}

CSlowHbaDiscover::~CSlowHbaDiscover()
{
    TerminateAndWait();
}

// ---- Control

// Returns the slow list: the ports that in-band cycles could not read.
std::shared_ptr<CHbaList> CSlowHbaDiscover::GetHbaList() const
{
    std::lock_guard lock(m_lock);
    return m_list;
}

bool CSlowHbaDiscover::IsStopRequested() const
{
    std::lock_guard lock(m_lock);
    return m_stopCycle;
}

void CSlowHbaDiscover::Pause(bool pause)
{
    std::lock_guard lock(m_lock);
    m_paused = pause;
    m_stopCycle |= pause;  // a pause stops the running cycle; WaitAndBeginCycle() clears the flag before the next cycle
}

// Does not change the time at which the next cycle begins. The new interval is used after the next cycle.
void CSlowHbaDiscover::ChangeDiscoveryInterval(uint32_t seconds)
{
    std::lock_guard lock(m_lock);
    m_paused = seconds == 0;
    if (m_paused) {
        m_stopCycle = true;
        disco_printf(DISC_LOG_SLOW, nullptr, "Discovery interval = 0 - pausing slow discovery");
        m_interval = MIN_PAUSE;  // during the pause, the thread checks at this interval whether the pause has ended
        return;
    }
    // Slow discovery runs less often than the normal cycles: its interval is 2.5 times as long.
    const std::chrono::seconds adapted(std::min<int64_t>(int64_t(seconds) * 5 / 2, INT32_MAX));
    m_interval = std::max(adapted, m_configuredInterval.value_or(SHORTEST_INTERVAL));
    disco_printf(DISC_LOG_SLOW, nullptr, "New slow discovery interval = %d seconds", int(m_interval.count()));
}

void CSlowHbaDiscover::Reset()
{
    std::lock_guard lock(m_lock);
    if (!m_list)
        return;
    disco_printf(DISC_LOG_SLOW, nullptr, "Slow Discovery: reset");
    disco_printf(DISC_LOG_SLOW, nullptr, "Slow Discovery thread: resetting list");
    m_list = std::make_shared<CHbaList>();
    m_nextCycleTime = Clock::now() + m_interval;
    m_stopCycle = true;  // the running cycle still uses the old list
    disco_printf(DISC_LOG_SLOW, nullptr, "Slow Discovery: reset done");
}

// ---- The thread

void CSlowHbaDiscover::DiscoveryProc()
{
    disco_printf(DISC_LOG_SLOW, nullptr, "Slow discovery thread running");
    while (WaitAndBeginCycle()) {
        const Clock::time_point start = Clock::now();
        ProcessHbaList(*GetHbaList());
        EndCycle(start);
    }
    disco_printf(DISC_LOG_SLOW, nullptr, "Slow discovery thread terminated");
}

bool CSlowHbaDiscover::WaitAndBeginCycle()
{
    std::unique_lock lock(m_lock);
    while (!m_ended) {
        if (m_owner->IsFullDiscovery()) {  // normal cycles read all ports, so this thread has nothing to do
            m_change.wait(lock);
            continue;
        }
        if (Clock::now() < m_nextCycleTime) {
            m_change.wait_until(lock, m_nextCycleTime);
            continue;
        }
        m_nextCycleTime = Clock::now() + m_interval;  // used if this cycle is skipped; otherwise EndCycle() sets it
        if (m_owner->IsFirstCyclePending()) {
            disco_printf(DISC_LOG_SLOW, nullptr, "Slow Discovery thread: skipping - first cycle not complete");
        } else if (m_paused) {
            disco_printf(DISC_LOG_SLOW, nullptr, "Slow Discovery thread paused");
        } else {
            m_stopCycle = false;
            m_inCycle = true;
            return true;
        }
    }
    return false;
}

void CSlowHbaDiscover::EndCycle(Clock::time_point start)
{
    std::lock_guard lock(m_lock);
    m_inCycle = false;
    const Clock::time_point now = Clock::now();
    // The interval begins at the start of the cycle, or at the end of a stopped cycle. The pause is at least MIN_PAUSE.
    m_nextCycleTime = m_stopCycle ? now + m_interval : std::max(start + m_interval, now + MIN_PAUSE);
}

// Tries to read all ports of the slow list again. Moves the ports that can be read to the main list.
void CSlowHbaDiscover::ProcessHbaList(CHbaList& slowList)
{
    constexpr int CHECK_INTERVAL = 250;  // in milliseconds: the loop checks at this interval whether it must stop
    // The workers receive a copy, because entries can be removed from the list meanwhile. A port that cannot be read
    // again remains in the slow list.
    const PortJob job{.ports = slowList.CopyList(), .results = std::make_shared<CHbaList>(), .slowPorts = nullptr};
    const uint32_t count = job.ports->GetCount();
    disco_printf(DISC_LOG_SLOW, nullptr, "SLOW DISCOVERY CYCLE - PROCESSING SLOW LIST (%u)", count);
    disco_printf(DISC_LOG_SLOW, nullptr, "Slow Discovery: Adjusting thread count, m_MaxSlowDiscoThreads is %u",
                 CRizThreadPool::MAX_THREADS);
    if (count) {
        m_readers.Start(job, count);
        while (!m_readers.WaitUntilDone(CHECK_INTERVAL) && !IsStopRequested()) {
        }
    }
    if (IsStopRequested()) {
        disco_printf(DISC_LOG_SLOW, nullptr, "Slow discovery cycle stopping pre-maturely!");
        m_readers.Stop();
    } else if (job.results->GetCount()) {
        MergeResultsIntoMainList(*job.results, slowList);
    }
    disco_printf(DISC_LOG_SLOW, nullptr, "SLOW DISCOVERY PROCESS CYCLE DONE (%u)\n\n", slowList.InterlockedGetCount());
}

void CSlowHbaDiscover::MergeResultsIntoMainList(CHbaList& results, CHbaList& slowList)
{
    // With CYCLE_ENDED, MergeLists() would remove all ports that are not in `results`.
    m_owner->GetMainList()->MergeLists(results, IN_BAND, CYCLE_RUNNING);
    {
        std::lock_guard lock(slowList);
        for (const auto& [name, port] : results)
            if (slowList.RemoveEntry(name))
                disco_printf(DISC_LOG_SLOW, &name, "Slow discovery: Merged with main discovery list (system: '%s')",
                             port.GetHostName().c_str());
    }
    disco_printf(DISC_LOG_SLOW, nullptr, "Slow discovery: callback\n");
    m_owner->ReportChange();
}
