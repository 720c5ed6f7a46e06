// The discovery engine. It reads the ports of this host and of others in cycles, keeps them in the main list and tells
// one listener about each cycle and each change.
#pragma once

#include <memory>
#include <mutex>

#include "discovery/HbaList.h"

class DiscoveryRun;
struct DiscoverySharedState;

class CHbaDiscover {
public:
    CHbaDiscover();   // reads the settings and opens the log; nothing runs yet
    ~CHbaDiscover();  // ends what was started
    CHbaDiscover(const CHbaDiscover&) = delete;
    CHbaDiscover& operator=(const CHbaDiscover&) = delete;

    // May be called from a callback; from another thread it waits while a callback runs.
    void RegisterCallBack(HbaDiscCallBack callback, uint32_t mask, void* userArgument);
    // Intervals in seconds, DISC_NO_OUT_OF_BAND for none. False when it runs already.
    bool Startup(uint32_t interval, uint32_t oobInterval, bool localOnly);
    // No callback comes afterwards. Calls to the adapters of this host are waited for, a few seconds at most. Threads
    // that sit in a call to another host end later, and give the management library back then.
    void Terminate();
    void PauseDiscovery();
    bool StartDiscoveryCycle();            // false: one that was requested runs already, or discovery has not started
    void KillDiscoveryCycle(bool giveUp);  // waits until it has ended; with giveUp 10 s at most
    bool InDiscoveryCycle() const;
    void ChangeDiscoveryInterval(uint32_t seconds);
    void ChangeOOBDiscoveryInterval(uint32_t seconds);

    // Copies for the caller, as clients may see them. No ports: null before Startup, else an empty list. A forked child
    // reads what its parent had found until it starts or ends discovery itself.
    std::shared_ptr<CHbaList> GetCurrentHbaList();
    CSystemList GetCurrentSystemList();
    bool GetiSCSINames(HBA_NAME port, discovery_iscsi_names* names);  // false: no iSCSI function with this name
    bool DirectedDiscoveryUpdate(HBA_NAME port, uint32_t items);      // HbaDiscUpdate; false: no such port

    // Results as those of COOBHbaDiscover. Adding a host gives 1 without out-of-band discovery; removing one works.
    int AddOOBHost(const char* host);
    int RemoveOOBHost(const char* host);
    int AddCimHost(const CIMCredentials* credentials);
    int RemoveCimHost(const CIMCredentials* credentials);

private:
    std::shared_ptr<DiscoveryRun> GetRun() const;  // null when discovery does not run
    std::shared_ptr<DiscoveryRun> ReplaceRun(std::shared_ptr<DiscoveryRun> run);

    const std::shared_ptr<DiscoverySharedState> m_sharedState;
    std::mutex m_startLock;  // one start or end at a time
    std::shared_ptr<DiscoveryRun> m_run;
};

// The engine of this process. Built at the first call, and never destroyed: its threads may outlast main(). A forked
// child has its own.
CHbaDiscover& gHbaDiscover();
