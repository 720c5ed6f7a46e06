// Slow discovery: tries again, at longer intervals, to read the ports that a cycle could not read.
#pragma once

#include "discovery/DiscoveryOwner.h"
#include "discovery/PortReaders.h"

class CSlowHbaDiscover {
public:
    CSlowHbaDiscover();   // reads the interval from the settings
    ~CSlowHbaDiscover();  // waits for all threads
    CSlowHbaDiscover(const CSlowHbaDiscover&) = delete;
    CSlowHbaDiscover& operator=(const CSlowHbaDiscover&) = delete;

    void Startup(DiscoveryOwner* owner);
    bool Terminate();         // returns false if a cycle is still running; its thread then ends later
    void TerminateAndWait();  // also waits for the workers
    void Pause(bool pause);
    // Adapts the interval to `seconds`, the new interval of normal cycles. 0 pauses slow discovery, any other value
    // ends a pause.
    void ChangeDiscoveryInterval(uint32_t seconds);
    void Reset();                                  // replaces the list by an empty one, and stops the running cycle
    std::shared_ptr<CHbaList> GetHbaList() const;  // null before Startup()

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

    mutable std::mutex m_lock;  // guards the members below, up to m_ended
    std::condition_variable m_change;
    std::shared_ptr<CHbaList> m_list;
    std::chrono::seconds m_interval;
    Clock::time_point m_nextCycleTime;
    bool m_paused = false;
    bool m_inCycle = false;
    bool m_stopCycle = false;
    bool m_ended = false;

    PortReaders m_readers;
    CRizThread m_thread;
};
