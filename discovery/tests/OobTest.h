// Helpers for tests of two parts of discovery: out-of-band discovery (OobDiscover.h) reads the ports of remote hosts,
// and slow discovery (SlowDiscover.h) tries again to read ports that could not be read.
#pragma once

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <functional>
#include <thread>

#include "discovery/OobDiscover.h"

constexpr uint32_t ON_REQUEST = 0;  // an interval of 0: cycles run only on request

// Takes the place of DiscoveryRun, which normally owns the objects of out-of-band and slow discovery.
struct TestOwner : DiscoveryOwner {
    std::shared_ptr<CHbaList> GetMainList() const override { return ports; }
    void DoCallBack(bool changed, bool forced, bool intermediate) override
    {
        EXPECT_TRUE(changed && !forced && !intermediate) << "a discoverer must report only changes";
        if (onCallback)
            onCallback();
        ++callbacks;
    }
    uint32_t GetIntermediateCBInterval() const override { return intermediateInterval; }
    bool IsFullDiscovery() const override { return false; }
    bool IsFirstCyclePending() const override { return false; }

    std::shared_ptr<CHbaList> ports = std::make_shared<CHbaList>();  // the main list: all ports that were found
    std::atomic<int> callbacks = 0;                                  // how often DoCallBack() was called
    std::function<void()> onCallback;                                // called during each callback
    uint32_t intermediateInterval = 0;  // seconds after which a running cycle reports its results; 0 means never
};

inline void waitForCycle(const COOBHbaDiscover& discoverer)
{
    while (discoverer.GetDiscoveryState() & OOB_IN_CYCLE)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
}

// Requests a cycle, and waits for its end. The first call starts out-of-band discovery, which begins with a cycle.
inline void runCycle(COOBHbaDiscover& discoverer)
{
    if (discoverer.GetDiscoveryState())
        EXPECT_TRUE(discoverer.StartDiscoveryCycle());
    else
        discoverer.Startup(ON_REQUEST);
    waitForCycle(discoverer);
}
