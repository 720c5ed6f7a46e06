// The fixture of the natives of iSCSI functions. Only another host manages one, so they ask its agent.
#pragma once

#include <gmock/gmock.h>

#include "RmIscsi.h"
#include "simulation/testing/ConvergedTest.h"
#include "simulation/testing/JavaTest.h"

constexpr char ISCSI_NODE[] = "Bandcore1/iSCSIPhysicalHBA3/";

// The 16 bytes in which the front end holds an address.
inline std::vector<uint8_t> addressBytes(const char* address)
{
    const RM_IP_INFO info = parseIp(address);
    return {std::begin(info.address), std::end(info.address)};
}

class IscsiTest : public LoadedJavaTest {
protected:
    explicit IscsiTest(const std::string& network) : agent(resetConvergedAgent(network)) {}

    // A native, with the function in front of its other arguments.
    int callForFunction(const std::string& name, const JavaList& arguments = {}) const
    {
        JavaList all = {host, createObject("Mac", {ISCSI_FUNCTION})};
        all.insert(all.end(), arguments.begin(), arguments.end());
        return int(callNative(name, all).number());
    }

    // The object of this class that a native has filled.
    Java read(const std::string& name, const char* type) const
    {
        const Java holder = createObject(type);
        EXPECT_EQ(callForFunction(name, {holder}), 0) << name;
        return holder;
    }

    void set(const std::string& assignment) const { agent.sendOrder("set " + (ISCSI_NODE + assignment)); }

    // What the next native sends, from byte 0 of its payload on.
    std::string captureRequest(const std::string& name, const JavaList& arguments) const
    {
        constexpr size_t HEADER = 104;
        agent.sendOrder("forget");
        callForFunction(name, arguments);
        const std::vector<std::string> requests = agent.receivedRequests();
        return requests.empty() ? "" : requests.back().substr(HEADER);
    }

    static Java createTcpIpInfo(const char* address)
    {
        return createObject("TcpIpInfo")
            .set("ipAddr", addressBytes(address))
            .set("version", strchr(address, ':') != nullptr);
    }

    // For the classes of portals and sessions.
    static Java createAddress(const char* type, const char* address, int tcpPort)
    {
        const bool isV6 = strchr(address, ':');
        return createObject(type).set("ipAddr", addressBytes(address)).set("ipVersion", isV6).set("tcpPort", tcpPort);
    }

    static Java createIntHolder(int value) { return createObject("GenericInt").set("value", value); }
    static Java createTarget(const std::string& name) { return createObject("IscsiTargetListEntry").set("name", name); }

    // "10.0.0.1 3260" of a TcpIpInfo or, given the names of its values, of another class.
    static std::string formatAddress(const Java& object, const char* version = "version", const char* tcpPort = "port")
    {
        RM_IP_INFO info{.port = uint16_t(object[tcpPort].number()), .flags = uint8_t(object[version].number())};
        std::ranges::copy(object["ipAddr"].bytes(), info.address);
        return text(info);
    }

    const sim::TestAgent& agent;
    const HBA_NAME host = agent.host();
};
