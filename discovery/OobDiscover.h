// Out-of-band discovery: reads the ports of remote hosts from their management agents. It also changes the files that
// list these hosts.
#pragma once

#include <atomic>
#include <condition_variable>
#include <mutex>

#include "common/Threads.h"
#include "discovery/DiscoveryOwner.h"
#include "discovery/OobAddressList.h"
#include "hbadisc.h"

enum OobDiscoveryState : uint32_t {
    OOB_THREAD_RUNNING = 0x1,
    OOB_PERIODIC = 0x2,
    OOB_IN_CYCLE = 0x4,
    OOB_STOP_REQUESTED = 0x8,
    OOB_FORCED = 0x10,
};

class COOBHbaDiscover {
public:
    explicit COOBHbaDiscover(DiscoveryOwner* owner);
    ~COOBHbaDiscover();  // calls Terminate(), and waits for the workers
    COOBHbaDiscover(const COOBHbaDiscover&) = delete;
    COOBHbaDiscover& operator=(const COOBHbaDiscover&) = delete;

    void Startup(uint32_t interval);
    void Terminate();
    // Returns false if no cycle was started. If a cycle is already running, it becomes a forced cycle.
    bool StartDiscoveryCycle();
    // Stops the running cycle, and waits for its end. If `giveUp` is true, it waits at most 5 s.
    void KillDiscoveryCycle(bool giveUp);
    bool WaitUntilIdle(int milliseconds);  // returns false if a cycle is still running after this time
    void PauseDiscovery();
    // 0 pauses discovery without waiting for the end of a cycle, so callbacks may call this function.
    void ChangeDiscoveryInterval(uint32_t seconds);

    uint32_t GetDiscoveryState() const;  // OobDiscoveryState flags; 0 if the thread is not running
    // These functions return whether the main list has changed since the last report. ClearListChanged() also clears
    // the flag: call it immediately before you report the change, so that no later change is lost.
    bool DiscoveryListChanged() const;
    bool ClearListChanged();
    uint16_t GetIpPortNumber() const;

    int AddOOBHost(const char* host);     // returns an OobHostResult
    int RemoveOOBHost(const char* host);  // returns 1 if the host was removed, or 0 if it was not in the file
    int AddCimHost(const CIMCredentials* credentials);     // not supported: always returns OOB_HOST_INVALID
    int RemoveCimHost(const CIMCredentials* credentials);  // like RemoveOOBHost(); uses only the address

    // Cycles ignore hosts with a CIM server, and do not call the next two functions. ProcessCimHostsFile() adds the
    // hosts of the CIM hosts file to `hosts`, and to the table of the management library.
    void ProcessCimHostsFile(COobIpAddressList& hosts) const;
    // Returns true if the CIM hosts file contains the address. Also ends the last line of the file with a newline.
    bool CheckDuplicateCIMHostEntry(const char* address) const;

private:
    // The data of one cycle. The workers share its ownership, so a cycle can be stopped without waiting for them.
    struct Cycle {
        COobIpAddressList hosts, unreachableHosts;  // workers take unreachable hosts only after all other hosts
        CHbaList foundPorts;

        uint32_t CountHosts() const { return hosts.GetCount() + unreachableHosts.GetCount(); }
        std::optional<RM_IP_INFO> TakeNextHost()  // returns each host once, to one of the calling workers
        {
            const std::optional<RM_IP_INFO> host = hosts.InterlockedGetNextEntry();
            return host ? host : unreachableHosts.InterlockedGetNextEntry();
        }
    };

    // The thread
    void DiscoveryProc();
    bool BeginCycle();
    void EndCycle();
    bool IsStopRequested() const;

    // One cycle
    void DoOOBDiscovery(Cycle& cycle);
    void ProcessHostsFile(Cycle& cycle) const;
    uint32_t ProbeHosts(Cycle& cycle);
    void WaitForWorkers(Cycle& cycle);
    void MergeFoundPorts(Cycle& cycle, bool final);
    void NotifyOfChange();
    void RemoveUnDiscOOBEntries(Cycle& cycle);

    // The workers
    void HbaDiscoveryProc(CRizTpThread* worker);
    void ProbeHost(const RM_IP_INFO& address, Cycle& cycle, CRizTpThread* worker);
    RM_STATUS ProbePort(CHbaEntry port, Cycle& cycle, CRizTpThread* worker, int& timeouts) const;

    DiscoveryOwner* const m_owner;
    std::atomic<uint16_t> m_agentPort;  // the TCP port of agents, if the host list does not contain another one
    std::atomic<bool> m_listChanged = false;
    COobIpAddressList m_unreachable;  // hosts that did not reply last time

    mutable std::mutex m_lock;         // guards the members below, up to m_cycle
    std::condition_variable m_change;  // notified when m_state changes, or when a worker becomes idle
    uint32_t m_state = 0;
    uint32_t m_interval = DEFAULT_INTERVAL;
    uint32_t m_cyclesDone = 0;
    bool m_isTerminating = false;
    std::shared_ptr<Cycle> m_cycle;

    CRizThread m_thread;
    CRizThreadPool m_pool;  // declared last, so that its destructor runs first: the workers use the other members
};
