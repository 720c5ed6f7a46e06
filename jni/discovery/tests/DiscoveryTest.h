// The fixture of tests of natives that discover, with the real list, client library and daemon.
#pragma once

#include <gmock/gmock.h>

#include <fstream>
#include <thread>

#include "common/Settings.h"
#include "hbalist.h"
#include "platform/testing/DaemonOnRequest.h"
#include "platform/testing/JavaTest.h"

using namespace std::chrono_literals;

class DiscoveryTest : public LoadedJavaTest {
protected:
    ~DiscoveryTest() override
    {
        m_daemon.end();
        unlink(hostsFile().c_str());
    }

    static std::string hostsFile() { return std::string(gInstallDir) + "/hbahosts.lst"; }
    static Java addHost(const char* host) { return native("JniAddOOBHost", {make("Host").set("hostName", host), 0}); }

    static int startSlot(bool localOnly)
    {
        const auto slot = int(native("JniRegisterForRmEvents").number());
        EXPECT_EQ(native("JniInitiateDiscovery", {localOnly, slot}), 0);
        return slot;
    }

    template <typename Condition>
    static bool eventually(Condition holds)
    {
        const auto end = std::chrono::steady_clock::now() + 10min;
        while (!holds()) {
            if (std::chrono::steady_clock::now() > end)
                return false;
            std::this_thread::sleep_for(50ms);
        }
        return true;
    }

    static Java nextEvent(int slot)
    {
        if (!eventually([&] { return native("JniAreDiscoveryEntriesAvailable", {slot}) == true; }))
            throw std::runtime_error("no event");
        const Java event = make("DiscoveryEvent");
        EXPECT_EQ(native("JniGetNextDiscoveryItem", {event, slot}), 0);
        return event;
    }
    static HBA_NAME portOf(const Java& event) { return event["port"].arguments("SetPortInfo")[1].name(); }

    // The next of that type and port. Others are passed over, and the end of a cycle starts another.
    static Java awaitEvent(int slot, HbaListEvent type, HBA_NAME port)
    {
        native("JniDoDiscoveryNow");
        for (int cycles = 0; cycles < 20;) {
            const Java event = nextEvent(slot);
            if (event["eventID"] == type && portOf(event) == port) {
                sim::DaemonOnRequest::waitForLastCycle();
                return event;
            }
            if (event["eventID"] == HBALIST_ON_DEMAND_CYCLE_DONE &&
                native("JniAreDiscoveryEntriesAvailable", {slot}) == false)
                ++cycles, native("JniDoDiscoveryNow");
        }
        throw std::runtime_error("no event of type " + std::to_string(type));
    }

private:
    sim::DaemonOnRequest m_daemon;
};
