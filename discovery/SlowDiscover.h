// Ports that could not be read in a cycle are tried again here, on a slower schedule.
#pragma once

#include "discovery/DiscoveryOwner.h"
#include "discovery/PortReaders.h"

class CSlowHbaDiscover {
public:
    CSlowHbaDiscover();   // reads its interval
    ~CSlowHbaDiscover();  // waits for its threads
    CSlowHbaDiscover(const CSlowHbaDiscover&) = delete;
    CSlowHbaDiscover& operator=(const CSlowHbaDiscover&) = delete;

    void Startup(DiscoveryOwner* owner);
    bool Terminate();         // false: a cycle was running, and its thread ends by itself
    void TerminateAndWait();  // for its workers, too
    void Pause(bool pause);
    void ChangeDiscoveryInterval(uint32_t seconds);  // to suit this one of the cycles; 0 pauses, others resume
    void Reset();                                    // empties the list
    std::shared_ptr<CHbaList> GetHbaList() const;    // null before Startup

private:
    using Clock = std::chrono::steady_clock;

    void DiscoveryProc();
    bool WaitForCycle();
    void EndCycle(Clock::time_point start);
    void ProcessHbaList(CHbaList& slowList);
    void MergeResults(CHbaList& results, CHbaList& slowList);
    bool IsStopRequested() const;

    const std::optional<std::chrono::seconds> m_configuredInterval;  // the interval in the settings
    DiscoveryOwner* m_owner = nullptr;

    mutable std::mutex m_lock;  // over all that follows
    std::condition_variable m_change;
    std::shared_ptr<CHbaList> m_list;  // null before Startup
    std::chrono::seconds m_interval;
    Clock::time_point m_nextCycleTime;
    bool m_paused = false;
    bool m_inCycle = false;
    bool m_stopCycle = false;
    bool m_ended = false;

    PortReaders m_readers;
    CRizThread m_thread;
};
