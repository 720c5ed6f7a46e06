// Fixture for the natives of iSCSI functions. Only the remote host has such a function. The initial values of its
// settings and counters are defined in converged.tree and converged_kinds.tree, in the folder simulation/scenarios.
#pragma once

#include <gmock/gmock.h>

#include <iterator>
#include <sstream>

#include "RmIscsi.h"
#include "simulation/testing/ConvergedTest.h"
#include "simulation/testing/JavaTest.h"

// The path of the iSCSI function in the settings of the simulated adapters
constexpr char ISCSI_NODE[] = "Bandcore1/iSCSIPhysicalHBA3/";

// Returns the 16 bytes in which Java stores an IP address.
inline std::vector<uint8_t> toAddressBytes(const char* address)
{
    const RM_IP_INFO info = parseIp(address);
    return {std::begin(info.address), std::end(info.address)};
}

class IscsiTest : public LoadedJavaTest {
protected:
    explicit IscsiTest(const std::string& network) : agent(resetConvergedAgent(network)) { restoreAdapters(); }

    // Restores the adapters of the remote host. The host does not boot through the NIC function that shares a port with
    // the iSCSI function. Otherwise, the port could not go out of service.
    void restoreAdapters() const
    {
        agent.sendOrder("deliver");
        agent.sendOrder("set Bandcore1/NICPhysicalHBA1/NetworkBootConfiguration/NetworkBootState=Disabled");
    }

    // The tested natives return one of these codes if a Java class or method does not exist, if Java throws an
    // exception, or if a required attribute is missing.
    static constexpr int BRIDGE_NO_CLASS = 1000, BRIDGE_NO_METHOD = 1001, BRIDGE_EXCEPTION = 1002,
                         BRIDGE_NO_ATTRIBUTE = 1004;

    // Calls a native for the iSCSI function. `arguments` follow the first two arguments, the host and the function.
    Java callForFunction(const std::string& name, const JavaList& arguments = {}) const
    {
        JavaList all = {host, createObject("Mac", {ISCSI_FUNCTION})};
        all.insert(all.end(), arguments.begin(), arguments.end());
        return callNative(name, all);
    }

    // Creates a Java object of this class, lets a native fill it, and returns it.
    Java readWithNative(const std::string& name, const char* type) const
    {
        const Java holder = createObject(type);
        EXPECT_EQ(callForFunction(name, {holder}), RM_STATUS_OK) << name;
        return holder;
    }

    // Changes a setting of the simulated iSCSI function. `assignment` has the format "PATH=VALUE".
    void changeSetting(const std::string& assignment) const { agent.sendOrder("set " + (ISCSI_NODE + assignment)); }

    // ---- Requests to the remote host, and its replies

    void forgetReceivedRequests() const { agent.sendOrder("forget"); }
    // Calls a native, and returns the payload of its last request, or an empty text if it has sent none.
    std::string captureRequest(const std::string& name, const JavaList& arguments) const
    {
        constexpr size_t HEADER_SIZE = 104;
        forgetReceivedRequests();
        callForFunction(name, arguments);
        const std::vector<std::string> requests = agent.receivedRequests();
        return requests.empty() ? "" : requests.back().substr(HEADER_SIZE);
    }
    // Returns the opcodes of all received requests.
    std::vector<std::string> getReceivedOpcodes() const
    {
        std::istringstream lines(agent.query("opcodes"));
        return {std::istream_iterator<std::string>(lines), {}};
    }
    // Lets the remote host accept requests with this opcode, and reply with this payload, in hexadecimal digits.
    void setReply(const std::string& opcode, const std::string& payload) const
    {
        agent.sendOrder(formatOrderToReplyWithPayload(opcode, payload));
    }
    // Returns the hexadecimal digits of 32-bit numbers. Each number begins with its highest byte, as in a request or
    // reply.
    static std::string formatWords(const std::vector<uint32_t>& words)
    {
        std::string digits;
        for (const uint32_t word : words) {
            const uint32_t bigEndian = __builtin_bswap32(word);
            digits += hexText(&bigEndian, sizeof bigEndian);
        }
        return digits;
    }
    static std::string formatZeroBytes(size_t count) { return std::string(2 * count, '0'); }

    // ---- Java objects

    static Java createTcpIpInfo(const char* address)
    {
        return createObject("TcpIpInfo")
            .set("ipAddr", toAddressBytes(address))
            .set("version", strchr(address, ':') != nullptr);
    }

    // Creates a Java object for a portal or a session.
    static Java createAddress(const char* type, const char* address, int tcpPort)
    {
        const bool isV6 = strchr(address, ':');
        return createObject(type).set("ipAddr", toAddressBytes(address)).set("ipVersion", isV6).set("tcpPort", tcpPort);
    }

    static Java createIntHolder(int value) { return createObject("GenericInt").set("value", value); }
    static Java createTarget(const std::string& name) { return createObject("IscsiTargetListEntry").set("name", name); }

    // Formats the address in a Java object, such as "10.0.0.1 3260". `version` and `tcpPort` are the names of two
    // values of this object. The defaults are the names in the class TcpIpInfo.
    static std::string formatAddress(const Java& object, const char* version = "version", const char* tcpPort = "port")
    {
        RM_IP_INFO info{.port = uint16_t(object[tcpPort].number()), .flags = uint8_t(object[version].number())};
        std::ranges::copy(object["ipAddr"].bytes(), info.address);
        return text(info);
    }

    const sim::TestAgent& agent;
    const HBA_NAME host = agent.host();
};
