// Fixture for tests of the natives for hosts
#pragma once

#include "jni/discovery/tests/DiscoveryTest.h"

using testing::ElementsAre;
using testing::ElementsAreArray;
using testing::IsEmpty;
using testing::UnorderedElementsAre;
using testing::UnorderedElementsAreArray;
using Texts = std::vector<std::string>;

class Hosts : public DiscoveryTest {
protected:
    // The kinds of hosts that JniAddOOBHost() can add
    enum { WITH_AGENT = 0, CIM_HOST = 1 };

    static Java removeHosts(const JavaList& names) { return callNative("JniRemoveOOBHosts", {Java(names)}); }
    static Java removeCimHosts(const JavaList& credentials)
    {
        return callNative("JniRemoveOOBCIMHosts", {Java(credentials)});
    }

    // Returns the addresses of the hosts that were added.
    static Texts readHostList()
    {
        const Java hosts = createObject("ArrayList");
        EXPECT_EQ(callNative("JniGetOOBHostList", {hosts}), RM_STATUS_OK);
        Texts addresses;
        for (const Java& host : hosts.elements())
            addresses.push_back(host["address"].text());
        return addresses;
    }

    // ---- The scan of address ranges

    enum ScanStatus { IDLE = 1, RUNNING = 2 };

    static Java createRange(uint32_t start, uint32_t end)
    {
        return createObject("HostRange").set("startAddr", start).set("endAddr", end);
    }
    static Java startScan(const JavaList& ranges, bool addCimHosts = false)
    {
        return callNative("JniStartOOBHostRangeDiscovery", {ranges, addCimHosts});
    }

    // Returns the number of addresses, of tried addresses and of new hosts, and the ScanStatus.
    static Java readStatistics()
    {
        const Java control = createObject("HostRangeDiscoveryControl");
        EXPECT_EQ(callNative("JniGetHostRangeDiscStatistics", {control}), RM_STATUS_OK);
        return control.lastArguments("setStatistics");
    }
    enum { ADDRESSES, TRIED_ADDRESSES, NEW_HOSTS, STATUS };  // indexes in this result
};
