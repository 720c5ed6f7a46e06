// The discovery engine. It reads the ports of this host and of others in cycles, keeps them in the main list and tells
// one listener about each cycle and each change.
#pragma once

#include "discovery/DiscoveryOwner.h"

class CHbaDiscover : public DiscoveryOwner {
public:
    CHbaDiscover();  // reads the settings and opens the log; nothing runs yet
    ~CHbaDiscover();
    CHbaDiscover(const CHbaDiscover&) = delete;
    CHbaDiscover& operator=(const CHbaDiscover&) = delete;

    void RegisterCallBack(HbaDiscCallBack callback, uint32_t mask, void* userArgument);
    // Intervals in seconds, DISC_NO_OUT_OF_BAND for none. False when it runs already.
    bool Startup(uint32_t interval, uint32_t oobInterval, bool localOnly);
    void Terminate();
    void PauseDiscovery();
    bool StartDiscoveryCycle();            // false: one that was requested runs already
    void KillDiscoveryCycle(bool giveUp);  // waits until it has ended; with giveUp 10 s at most
    bool InDiscoveryCycle() const;
    void ChangeDiscoveryInterval(uint32_t seconds);
    void ChangeOOBDiscoveryInterval(uint32_t seconds);

    // Copies for the caller, as clients may see them. No ports: null before Startup, else an empty list.
    std::shared_ptr<CHbaList> GetCurrentHbaList();
    CSystemList GetCurrentSystemList();
    bool GetiSCSINames(HBA_NAME port, discovery_iscsi_names* names);  // false: no iSCSI function with this name
    bool DirectedDiscoveryUpdate(HBA_NAME port, uint32_t items);      // HbaDiscUpdate; false: busy, or no such port

    // Results as those of COOBHbaDiscover. Adding a host gives 1 without out-of-band discovery; removing one works.
    int AddOOBHost(const char* host);
    int RemoveOOBHost(const char* host);
    int AddCimHost(const CIMCredentials* credentials);
    int RemoveCimHost(const CIMCredentials* credentials);

    std::shared_ptr<CHbaList> GetMainList() const override;
    void DoCallBack(bool changed, bool forced, bool intermediate) override;
    uint32_t GetIntermediateCBInterval() const override;
    bool IsFullDiscovery() const override;
    bool IsFirstCyclePending() const override;
};

// The engine of this process. Built at the first call, and never destroyed: its threads may outlast main().
CHbaDiscover& gHbaDiscover();
