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
    static Java removeHosts(const char* name, const JavaList& hosts) { return native(name, {Java(hosts)}); }
    static Texts listed()
    {
        const Java hosts = make("ArrayList");
        EXPECT_EQ(native("JniGetOOBHostList", {hosts}), 0);
        Texts addresses;
        for (const Java& host : hosts.elements())
            addresses.push_back(host["address"].text());
        return addresses;
    }

    static Java range(uint32_t start, uint32_t end)
    {
        return make("HostRange").set("startAddr", start).set("endAddr", end);
    }
    static Java scan(const JavaList& ranges, bool addCimHosts = false)
    {
        return native("JniStartOOBHostRangeDiscovery", {ranges, addCimHosts});
    }
    static Java statistics()
    {
        const Java control = make("HostRangeDiscoveryControl");
        EXPECT_EQ(native("JniGetHostRangeDiscStatistics", {control}), 0);
        return control.arguments("setStatistics");
    }
};
