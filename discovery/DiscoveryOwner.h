// What the slow and the out-of-band discoverer need of the engine that owns them.
#pragma once

#include <cstdint>
#include <memory>

#include "discovery/HbaList.h"

constexpr uint32_t DEFAULT_INTERVAL = 90;  // seconds between cycles, in place of a number that is not allowed

class DiscoveryOwner {
public:
    virtual std::shared_ptr<CHbaList> GetMainList() const = 0;  // null when discovery has not started
    // Tells the registered listener, if it asked for this kind of news. Never two at once.
    virtual void DoCallBack(bool changed, bool forced, bool intermediate) = 0;
    virtual uint32_t GetIntermediateCBInterval() const = 0;  // seconds between intermediate updates; up to 2: none
    virtual bool IsFullDiscovery() const = 0;                // each cycle reads all ports: nothing is left to retry
    virtual bool IsFirstCyclePending() const = 0;

protected:
    ~DiscoveryOwner() = default;
};
