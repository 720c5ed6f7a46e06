// The ports of other hosts, which are asked through their agents, and the files that name these hosts.
#pragma once

#include "discovery/DiscoveryOwner.h"

enum OobDiscoveryState : uint32_t {
    OOB_THREAD_RUNNING = 0x1,
    OOB_PERIODIC = 0x2,
    OOB_IN_CYCLE = 0x4,
    OOB_STOP_REQUESTED = 0x8,
    OOB_FORCED = 0x10,
};

enum OobHostResult : int {
    OOB_HOST_ADDED = 0,
    OOB_HOST_NO_ANSWER = 2,  // or it has no ports, or no name
    OOB_HOST_INVALID = -1,   // or out-of-band discovery does not run
    OOB_HOST_NOT_WRITTEN = -2,
    OOB_HOST_LISTED = -3,
    OOB_HOST_LOCAL = -4,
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
    void PauseDiscovery();
    void ChangeDiscoveryInterval(uint32_t seconds);

    uint32_t GetDiscoveryState() const;  // OobDiscoveryState; 0 without a thread
    // Whether merges have changed the main list since the cycle began or the flag was cleared. Clearing returns the
    // former value, so that no change is lost in between.
    bool DiscoveryListChanged() const;
    bool ClearListChanged();
    uint16_t GetIpPortNumber() const;

    int AddOOBHost(const char* host);                      // OobHostResult
    int RemoveOOBHost(const char* host);                   // 1: removed, 0: not listed
    int AddCimHost(const CIMCredentials* credentials);     // OOB_HOST_INVALID: not supported
    int RemoveCimHost(const CIMCredentials* credentials);  // as RemoveOOBHost; only the address counts
};
