// The interface through which CSlowHbaDiscover and COOBHbaDiscover use the discovery run that owns them.
#pragma once

#include <cstdint>
#include <memory>

#include "discovery/HbaList.h"

constexpr uint32_t DEFAULT_INTERVAL = 90;  // seconds between cycles; also replaces intervals that are not allowed

class DiscoveryOwner {
public:
    virtual std::shared_ptr<CHbaList> GetMainList() const = 0;  // null if discovery has not started
    // Calls the registered callback if its mask asks for this event. Callbacks never run at the same time.
    virtual void DoCallBack(bool changed, bool forced, bool intermediate) = 0;
    // Seconds between intermediate updates; with a value up to 4, there are no intermediate updates.
    virtual uint32_t GetIntermediateCBInterval() const = 0;
    // Returns true if every cycle reads all ports. Slow discovery then has nothing to do.
    virtual bool IsFullDiscovery() const = 0;
    virtual bool IsFirstCyclePending() const = 0;

protected:
    ~DiscoveryOwner() = default;
};
