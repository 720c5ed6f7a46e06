// The interface through which CSlowHbaDiscover and COOBHbaDiscover use the discovery run that owns them.
#pragma once

#include <cstdint>
#include <memory>

#include "discovery/HbaList.h"

constexpr uint32_t DEFAULT_INTERVAL = 90;  // seconds between two cycles, if the requested interval is not allowed

// Values for the parameter hasWaitLimit of the functions KillDiscoveryCycle(): they wait until the cycle has stopped,
// or they wait only for some seconds.
constexpr bool WAIT_UNTIL_STOPPED = false, WAIT_WITH_LIMIT = true;

class DiscoveryOwner {
public:
    virtual std::shared_ptr<CHbaList> GetMainList() const = 0;  // null if discovery has not started
    // Notifies the registered callback of an event, if its mask contains this event:
    // - forced: a requested cycle has ended.
    // - intermediate: a requested cycle has found changes, and is still running.
    // - neither: another cycle has ended, or has found changes.
    // `changed` says whether the main list has changed. Two callbacks never run at the same time.
    virtual void DoCallBack(bool changed, bool forced, bool intermediate) = 0;
    void ReportChange() { DoCallBack(/* changed */ true, /* forced */ false, /* intermediate */ false); }
    // Here, `changed` has no effect: the reason of an intermediate event always contains DISC_REASON_CHANGED.
    void ReportIntermediateChange() { DoCallBack(/* changed */ false, /* forced */ false, /* intermediate */ true); }
    // Returns the seconds between two reports of changes while a cycle is running. If the value is 4 or less,
    // out-of-band cycles report changes only at their end.
    virtual uint32_t GetIntermediateCBInterval() const = 0;
    // Returns true if every cycle reads all ports. Then CSlowHbaDiscover, which reads the ports that cycles leave out,
    // has nothing to do.
    virtual bool IsFullDiscovery() const = 0;
    virtual bool IsFirstCyclePending() const = 0;

protected:
    ~DiscoveryOwner() = default;
};
