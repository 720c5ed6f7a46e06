// The fixture of tests of natives that discover, with the real list, client library and daemon.
#pragma once

#include <gmock/gmock.h>

#include <fstream>
#include <thread>

#include "common/Settings.h"
#include "hbalist.h"
#include "simulation/testing/DaemonOnRequest.h"
#include "simulation/testing/JavaTest.h"

using namespace std::chrono_literals;

class DiscoveryTest : public LoadedJavaTest {
protected:
    ~DiscoveryTest() override
    {
        m_daemon.stop();
        unlink(hostsFile().c_str());
    }

    static std::string hostsFile() { return std::string(gInstallDir) + "/hbahosts.lst"; }
    static Java addHost(const char* host)
    {
        return callNative("JniAddOOBHost", {createObject("Host").set("hostName", host), 0});
    }

    static int startSlot(bool localOnly)
    {
        const auto slot = int(callNative("JniRegisterForRmEvents").number());
        EXPECT_EQ(callNative("JniInitiateDiscovery", {localOnly, slot}), 0);
        return slot;
    }

    template <typename Condition>
    static bool waitUntil(Condition holds)
    {
        const auto end = std::chrono::steady_clock::now() + 10min;
        while (!holds()) {
            if (std::chrono::steady_clock::now() > end)
                return false;
            std::this_thread::sleep_for(50ms);
        }
        return true;
    }

    static Java waitForNextEvent(int slot)
    {
        if (!waitUntil([&] { return callNative("JniAreDiscoveryEntriesAvailable", {slot}) == true; }))
            throw std::runtime_error("no event");
        const Java event = createObject("DiscoveryEvent");
        EXPECT_EQ(callNative("JniGetNextDiscoveryItem", {event, slot}), 0);
        return event;
    }
    static HBA_NAME portOf(const Java& event) { return event["port"].lastArguments("SetPortInfo")[1].name(); }

    // The next of that type and port. Others are passed over, and the end of a cycle starts another.
    static Java waitForEvent(int slot, HbaListEvent type, HBA_NAME port)
    {
        callNative("JniDoDiscoveryNow");
        for (int cycles = 0; cycles < 20;) {
            const Java event = waitForNextEvent(slot);
            if (event["eventID"] == type && portOf(event) == port) {
                sim::DaemonOnRequest::waitForLastCycle();
                return event;
            }
            if (event["eventID"] == HBALIST_ON_DEMAND_CYCLE_DONE &&
                callNative("JniAreDiscoveryEntriesAvailable", {slot}) == false)
                ++cycles, callNative("JniDoDiscoveryNow");
        }
        throw std::runtime_error("no event of type " + std::to_string(type));
    }

private:
    sim::DaemonOnRequest m_daemon;
};
