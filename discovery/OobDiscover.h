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
    OOB_PERIODIC = 0x2,  // cycles begin regularly; not set during a pause
    OOB_IN_CYCLE = 0x4,  // a cycle is running, or begins at once
    OOB_STOP_REQUESTED = 0x8,
    OOB_FORCED = 0x10,  // a program has requested the cycle
};

class COOBHbaDiscover {
public:
    explicit COOBHbaDiscover(DiscoveryOwner* owner);
    ~COOBHbaDiscover();  // calls Terminate(), and waits for the workers
    COOBHbaDiscover(const COOBHbaDiscover&) = delete;
    COOBHbaDiscover& operator=(const COOBHbaDiscover&) = delete;

    void Startup(uint32_t interval);
    void Terminate();
    // Requests a cycle. Returns false if out-of-band discovery has not started, or if a cycle is already running. The
    // running cycle then counts as the requested cycle.
    bool StartDiscoveryCycle();
    // Stops the running cycle, and waits for its end. Pass WAIT_UNTIL_STOPPED, or WAIT_WITH_LIMIT to wait at most 5 s.
    void KillDiscoveryCycle(bool hasWaitLimit);
    bool WaitUntilIdle(int milliseconds);  // returns false if a cycle is still running after this time
    void PauseDiscovery();
    // Changes the seconds between two cycles. 0 stops the running cycle and pauses discovery. The function does not
    // wait for the end of the cycle, so callbacks may call it.
    void ChangeDiscoveryInterval(uint32_t seconds);

    uint32_t GetDiscoveryState() const;  // OobDiscoveryState flags; 0 if the thread is not running
    // These functions return true if the main list has changed since the last report to the callback.
    // ClearListChanged() also marks the change as reported. Call it before the report, so that no later change is lost.
    bool DiscoveryListChanged() const;
    bool ClearListChanged();
    uint16_t GetIpPortNumber() const;

    int AddOOBHost(const char* host);     // returns an OobHostResult
    int RemoveOOBHost(const char* host);  // returns 1 if the host was removed, or 0 if it was not in the host list
    int AddCimHost(const CIMCredentials* credentials);     // not supported: always returns OOB_HOST_INVALID
    int RemoveCimHost(const CIMCredentials* credentials);  // like RemoveOOBHost(); uses only the address

    // Discovery does not support hosts with a CIM server, so only tests call the next two functions.
    //
    // Adds the hosts in the file of CIM hosts to `hosts`, and to the table of the management library.
    void ProcessCimHostsFile(COobIpAddressList& hosts) const;
    // Returns true if the file of CIM hosts contains the address. Also adds a missing newline at the end of the file,
    // so that a program can append a line.
    bool CheckDuplicateCIMHostEntry(const char* address) const;

private:
    // The data of one cycle. The workers share its ownership, so a cycle can be stopped without waiting for them.
    struct Cycle {
        COobIpAddressList hosts, unreachableHosts;  // workers take unreachable hosts only after all other hosts
        CHbaList foundPorts;

        uint32_t CountHosts() const { return hosts.GetCount() + unreachableHosts.GetCount(); }
        // Returns each host once, to only one of the workers. Returns nothing if no host is left.
        std::optional<RM_IP_INFO> TakeNextHost()
        {
            const std::optional<RM_IP_INFO> host = hosts.InterlockedGetNextEntry();
            return host ? host : unreachableHosts.InterlockedGetNextEntry();
        }
    };

    // Functions of the thread that runs the cycles
    void DiscoveryProc();
    bool WaitAndBeginCycle();
    void EndCycle();
    bool IsStopRequested() const;

    // The steps of a cycle, which run on the same thread
    void DoOOBDiscovery(Cycle& cycle);
    void ProcessHostsFile(Cycle& cycle) const;
    uint32_t ReadPortsOfAllHosts(Cycle& cycle);
    void WaitForWorkers(Cycle& cycle);
    void MergeFoundPortsIntoMainList(Cycle& cycle, bool final);
    void ReportMainListChangeIfAny();
    void RemoveUnDiscOOBEntries(Cycle& cycle);

    // Functions of the workers (OobDiscoverHosts.cpp)
    void HbaDiscoveryProc(CRizTpThread* worker);
    void ReadPortsOfHost(const RM_IP_INFO& address, Cycle& cycle, CRizTpThread* worker);
    RM_STATUS ReadAndStorePort(CHbaEntry port, Cycle& cycle, CRizTpThread* worker, int& timeouts) const;

    DiscoveryOwner* const m_owner;
    std::atomic<uint16_t> m_agentPort;  // the TCP port of an agent if its line in the host list does not contain one
    std::atomic<bool> m_listChanged = false;
    COobIpAddressList m_unreachable;  // the hosts that did not reply in the last cycle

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
