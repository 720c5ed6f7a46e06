// The fixture of tests of the natives for hosts.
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
    static Java removeHosts(const char* name, const JavaList& hosts) { return callNative(name, {Java(hosts)}); }
    static Texts readHostList()
    {
        const Java hosts = createObject("ArrayList");
        EXPECT_EQ(callNative("JniGetOOBHostList", {hosts}), 0);
        Texts addresses;
        for (const Java& host : hosts.elements())
            addresses.push_back(host["address"].text());
        return addresses;
    }

    static Java createRange(uint32_t start, uint32_t end)
    {
        return createObject("HostRange").set("startAddr", start).set("endAddr", end);
    }
    static Java startScan(const JavaList& ranges, bool addCimHosts = false)
    {
        return callNative("JniStartOOBHostRangeDiscovery", {ranges, addCimHosts});
    }
    static Java statistics()
    {
        const Java control = createObject("HostRangeDiscoveryControl");
        EXPECT_EQ(callNative("JniGetHostRangeDiscStatistics", {control}), 0);
        return control.lastArguments("setStatistics");
    }
};
