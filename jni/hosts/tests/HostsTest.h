// Fixture for tests of the natives that read the ports of hosts, change the list of remote hosts, and scan ranges of
// addresses for hosts.
#pragma once

#include <arpa/inet.h>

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

    static Java createHost(const char* name) { return createObject("Host").set("hostName", name); }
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

    // Returns the address as a number: 10.0.0.1 is 0x0A000001.
    static uint32_t parseAddress(const char* address) { return ntohl(inet_addr(address)); }

    // Creates a range of addresses. The range includes both of these addresses.
    static Java createRange(const char* first, const char* last)
    {
        return createObject("HostRange").set("startAddr", parseAddress(first)).set("endAddr", parseAddress(last));
    }
    // Scans the ranges, and returns after the end of the scan.
    static Java runScan(const JavaList& ranges, bool addCimHosts = false)
    {
        return callNative("JniStartOOBHostRangeDiscovery", {ranges, addCimHosts});
    }

    // Indexes of the values that readStatistics() returns. STATUS is a ScanStatus.
    enum { ADDRESSES, TRIED_ADDRESSES, NEW_HOSTS, STATUS };
    static Java readStatistics()
    {
        const Java control = createObject("HostRangeDiscoveryControl");
        EXPECT_EQ(callNative("JniGetHostRangeDiscStatistics", {control}), RM_STATUS_OK);
        return control.lastArguments("setStatistics");
    }
};
