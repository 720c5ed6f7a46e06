// The discovery engine. It reads ports in cycles, keeps them in the main list, and reports each change to a callback.
// Out-of-band cycles read the ports of remote hosts. In-band cycles read the ports of this host:
//
// - A full cycle reads all data of all ports into a new list, and then merges this list into the main list. The first
//   cycle and all requested cycles are full cycles.
// - A lite cycle only checks whether a port, its targets or its number of virtual functions has changed. After a
//   change, it continues as a full cycle.
#pragma once

#include <memory>
#include <mutex>

#include "discovery/HbaList.h"

class DiscoveryRun;
struct DiscoverySharedState;

class CHbaDiscover {
public:
    CHbaDiscover();   // reads the settings and opens the log, but starts no threads
    ~CHbaDiscover();  // ends discovery if it is running
    CHbaDiscover(const CHbaDiscover&) = delete;
    CHbaDiscover& operator=(const CHbaDiscover&) = delete;

    // Replaces the function that is notified of events. Waits for the end of a running callback, unless the callback
    // itself calls this function.
    void RegisterCallBack(HbaDiscCallBack callback, uint32_t mask, void* userArgument);
    // Starts discovery. The intervals are in seconds. DISC_NO_OUT_OF_BAND as `oobInterval` switches out-of-band
    // discovery off. Returns false if discovery is already running, or if its threads cannot be created.
    bool Startup(uint32_t interval, uint32_t oobInterval, bool localOnly);
    // Ends discovery. After that, no callback is called any more. The function waits a few seconds for threads that use
    // local adapters. Threads that wait for a remote host can end later.
    void Terminate();
    void PauseDiscovery();
    // Requests a cycle. Returns false if a requested cycle is already running, or if discovery has not started.
    bool StartDiscoveryCycle();
    // Stops the running cycle, and waits for its end. Pass WAIT_UNTIL_STOPPED, or WAIT_WITH_LIMIT to wait at most 15 s.
    void KillDiscoveryCycle(bool hasWaitLimit);
    bool InDiscoveryCycle() const;
    void ChangeDiscoveryInterval(uint32_t seconds);
    void ChangeOOBDiscoveryInterval(uint32_t seconds);

    // These functions return copies, which the caller may change. GetCurrentHbaList() returns null before discovery has
    // started. A forked child receives its parent's ports until it starts or ends discovery itself.
    std::shared_ptr<CHbaList> GetCurrentHbaList();
    CSystemList GetCurrentSystemList();
    // Copies the iSCSI names of a discovered port into `names`. Returns false if discovery has not found the port, or
    // if the port is not an iSCSI function.
    bool GetiSCSINames(HBA_NAME port, discovery_iscsi_names* names);
    // Reads a discovered port again, on another thread. `items` are HbaDiscUpdate flags; 0 reads all items. Returns
    // false if discovery has not found the port.
    bool DirectedDiscoveryUpdate(HBA_NAME port, uint32_t items);

    // COOBHbaDiscover explains the results of these functions. If out-of-band discovery is off, hosts can be removed,
    // but not added: the functions that add a host then return 1.
    int AddOOBHost(const char* host);
    int RemoveOOBHost(const char* host);
    int AddCimHost(const CIMCredentials* credentials);
    int RemoveCimHost(const CIMCredentials* credentials);

private:
    std::shared_ptr<DiscoveryRun> GetCurrentDiscoveryRun() const;  // returns null if discovery is not running
    std::shared_ptr<DiscoveryRun> ReplaceDiscoveryRun(std::shared_ptr<DiscoveryRun> run);

    const std::shared_ptr<DiscoverySharedState> m_sharedState;
    std::mutex m_startLock;  // held by Startup() and Terminate(), so that they never run at the same time
    std::shared_ptr<DiscoveryRun> m_run;
};

// Returns the engine of this process. The first call creates the engine. It is never destroyed, because its threads can
// outlive main(). A forked child has an engine of its own.
CHbaDiscover& gHbaDiscover();
