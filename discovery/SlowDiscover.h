// Ports that could not be read in a cycle are tried again here, on a slower schedule.
#pragma once

#include <memory>

#include "discovery/DiscoveryOwner.h"

class CSlowHbaDiscover {
public:
    CSlowHbaDiscover();  // reads its interval
    ~CSlowHbaDiscover();
    CSlowHbaDiscover(const CSlowHbaDiscover&) = delete;
    CSlowHbaDiscover& operator=(const CSlowHbaDiscover&) = delete;

    void Startup(DiscoveryOwner* owner);
    bool Terminate();  // false: a cycle was running, and its thread ends by itself
    void Pause(bool pause);
    void Reset();                                  // empties the list
    std::shared_ptr<CHbaList> GetHbaList() const;  // null before Startup
};
