// Fixture for tests of the natives for discovery. They use the real libraries and a real discovery daemon, unless a
// test replaces the daemon.
#pragma once

#include <gmock/gmock.h>

#include <fstream>
#include <thread>

#include "common/Settings.h"
#include "hbadisc.h"
#include "hbalist.h"
#include "jni/support/JniSupportStatus.h"
#include "simulation/testing/DaemonOnRequest.h"
#include "simulation/testing/JavaTest.h"

using namespace std::chrono_literals;

// The ports for which an event queue receives events
enum DiscoveryScope : bool { ALL_PORTS = false, LOCAL_PORTS = true };

// Each client of the front end has an event queue, through which it receives its events. A queue is identified by its
// number.
class DiscoveryTest : public LoadedJavaTest {
protected:
    ~DiscoveryTest() override
    {
        m_daemon.stop();
        unlink(hostsFile().c_str());
    }

    static std::string hostsFile() { return std::string(gInstallDir) + "/hbahosts.lst"; }
    // Adds a host to the list of hosts that discovery searches for ports. Returns an OobHostResult.
    static Java addHost(const char* host)
    {
        constexpr int WITH_AGENT = 0;
        return callNative("JniAddOOBHost", {createObject("Host").set("hostName", host), WITH_AGENT});
    }

    // Reserves an event queue and starts discovery for it. Returns the number of the queue.
    static int startDiscovery(DiscoveryScope scope)
    {
        const auto queue = int(callNative("JniRegisterForRmEvents").number());
        EXPECT_EQ(callNative("JniInitiateDiscovery", {scope, queue}), RM_STATUS_OK);
        return queue;
    }
    static bool hasEvent(int queue) { return callNative("JniAreDiscoveryEntriesAvailable", {queue}) == true; }

    // Waits until the condition is true. Returns false if it is still false after ten minutes.
    template <typename Condition>
    static bool waitUntil(Condition condition)
    {
        const auto end = std::chrono::steady_clock::now() + 10min;
        while (!condition()) {
            if (std::chrono::steady_clock::now() > end)
                return false;
            std::this_thread::sleep_for(50ms);
        }
        return true;
    }

    static Java waitForNextEvent(int queue)
    {
        if (!waitUntil([&] { return hasEvent(queue); }))
            throw std::runtime_error("no event");
        const Java event = createObject("DiscoveryEvent");
        EXPECT_EQ(callNative("JniGetNextDiscoveryItem", {event, queue}), RM_STATUS_OK);
        return event;
    }
    // Returns the WWPN of the event's port.
    static HBA_NAME getPortName(const Java& event)
    {
        constexpr int WWPN = 1;
        return event["port"].lastArguments("SetPortInfo")[WWPN].name();
    }

    // Waits for an event of this type for this port, and ignores all other events. Requests a new discovery cycle
    // whenever one has finished without this event, up to 20 times.
    static Java waitForEvent(int queue, HbaListEvent type, HBA_NAME port)
    {
        callNative("JniDoDiscoveryNow");
        for (int cycles = 0; cycles < 20;) {
            const Java event = waitForNextEvent(queue);
            if (event["eventID"] == type && getPortName(event) == port) {
                sim::DaemonOnRequest::waitForLastCycle();
                return event;
            }
            if (event["eventID"] == HBALIST_ON_DEMAND_CYCLE_DONE && !hasEvent(queue)) {
                ++cycles;
                callNative("JniDoDiscoveryNow");
            }
        }
        throw std::runtime_error("no event of type " + std::to_string(type));
    }

private:
    sim::DaemonOnRequest m_daemon;
};
