// The ports of other hosts, which are asked through their agents, and the files that name these hosts.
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
    ~COOBHbaDiscover();  // after Terminate; waits for its workers
    COOBHbaDiscover(const COOBHbaDiscover&) = delete;
    COOBHbaDiscover& operator=(const COOBHbaDiscover&) = delete;

    void Startup(uint32_t interval);
    void Terminate();
    bool StartDiscoveryCycle();            // false: none was started; one that runs becomes a forced one
    void KillDiscoveryCycle(bool giveUp);  // waits until it has ended; with giveUp 5 s at most
    bool WaitUntilIdle(int milliseconds);  // false: a cycle goes on
    void PauseDiscovery();
    void ChangeDiscoveryInterval(uint32_t seconds);  // 0 pauses, too, but does not wait: callbacks may ask for it

    uint32_t GetDiscoveryState() const;  // OobDiscoveryState; 0 without a thread
    // Whether merges have changed the main list and nobody has told it yet. Who is about to tell clears the
    // flag, and gets the former value, so that no change is lost in between.
    bool DiscoveryListChanged() const;
    bool ClearListChanged();
    uint16_t GetIpPortNumber() const;

    int AddOOBHost(const char* host);                      // OobHostResult
    int RemoveOOBHost(const char* host);                   // 1: removed, 0: not listed
    int AddCimHost(const CIMCredentials* credentials);     // OOB_HOST_INVALID: not supported
    int RemoveCimHost(const CIMCredentials* credentials);  // as RemoveOOBHost; only the address counts

    // Cycles do not ask hosts with a CIM server, and so use neither of these.
    void ProcessCimHostsFile(COobIpAddressList& hosts) const;    // into the list and the management library's table
    bool CheckDuplicateCIMHostEntry(const char* address) const;  // leaves the file ready for another line

private:
    // Shared with the workers, so that whoever stops a cycle need not wait for them.
    struct Cycle {
        COobIpAddressList hosts, unreachableHosts;  // the latter come after all others
        CHbaList foundPorts;

        uint32_t CountHosts() const { return hosts.GetCount() + unreachableHosts.GetCount(); }
        std::optional<RM_IP_INFO> TakeNextHost()  // each goes to one caller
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
    std::atomic<uint16_t> m_agentPort;  // of agents, unless the host list names another one
    std::atomic<bool> m_listChanged = false;
    COobIpAddressList m_unreachable;  // gave no answer when they were asked last

    mutable std::mutex m_lock;          // over what follows
    std::condition_variable m_change;  // the state, or a worker that became idle
    uint32_t m_state = 0;
    uint32_t m_interval = DEFAULT_INTERVAL;
    uint32_t m_cyclesDone = 0;
    bool m_isTerminating = false;
    std::shared_ptr<Cycle> m_cycle;

    CRizThread m_thread;
    CRizThreadPool m_pool;  // goes first: its workers use the others until they have ended
};
