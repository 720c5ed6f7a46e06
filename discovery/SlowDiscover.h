// Slow discovery tries to read the ports of the slow list, which in-band cycles could not read. Its intervals are
// longer, so that it does not delay these cycles.
#pragma once

#include "discovery/DiscoveryOwner.h"
#include "discovery/PortReaders.h"

constexpr bool BEGIN_PAUSE = true, END_PAUSE = false;  // values for the parameter of CSlowHbaDiscover::Pause()

class CSlowHbaDiscover {
public:
    CSlowHbaDiscover();   // reads the interval from the settings
    ~CSlowHbaDiscover();  // waits for all threads
    CSlowHbaDiscover(const CSlowHbaDiscover&) = delete;
    CSlowHbaDiscover& operator=(const CSlowHbaDiscover&) = delete;

    void Startup(DiscoveryOwner* owner);
    // Ends the thread. If a cycle is running, the function does not wait for its end, and returns false. The thread
    // then ends after the cycle.
    bool Terminate();
    void TerminateAndWait();  // waits for the thread and its workers
    void Pause(bool pause);   // pass BEGIN_PAUSE or END_PAUSE
    // Call this function when the interval of the normal cycles changes to `seconds`. Slow discovery uses 2.5 times
    // this interval. 0 begins a pause, and any other value ends it.
    void ChangeDiscoveryInterval(uint32_t seconds);
    void Reset();                                  // stops the cycle, and clears the slow list (the unreadable ports)
    std::shared_ptr<CHbaList> GetHbaList() const;  // returns the slow list, or null before Startup()

private:
    using Clock = std::chrono::steady_clock;

    void DiscoveryProc();
    bool WaitAndBeginCycle();
    void EndCycle(Clock::time_point start);
    void ProcessHbaList(CHbaList& slowList);
    void MergeResultsIntoMainList(CHbaList& results, CHbaList& slowList);
    bool IsStopRequested() const;

    const std::optional<std::chrono::seconds> m_configuredInterval;  // the setting DISCO_SLOW_INTERVAL
    DiscoveryOwner* m_owner = nullptr;

    mutable std::mutex m_lock;  // guards the members below, up to m_ended
    std::condition_variable m_change;
    std::shared_ptr<CHbaList> m_list;  // the slow list: the ports that in-band cycles could not read
    std::chrono::seconds m_interval;
    Clock::time_point m_nextCycleTime;
    bool m_paused = false;
    bool m_inCycle = false;
    bool m_stopCycle = false;
    bool m_ended = false;

    PortReaders m_readers;
    CRizThread m_thread;
};
