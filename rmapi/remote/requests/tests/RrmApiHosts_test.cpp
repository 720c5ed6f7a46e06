// CTest runs this file on a simulated host: --scenario none --net rrm-hosts=10.34.0.1
#include "rmapi/remote/requests/RrmApiHosts.h"

#include "rmapi/remote/requests/tests/RequestTest.h"

namespace {
class RemoteHosts : public RequestTest {
protected:
    RemoteHosts() : RequestTest("rrm-hosts") {}

    static constexpr uint8_t REGISTER = 0, UNREGISTER = 1;
    RM_STATUS registerHost(const std::string& name, uint8_t action = REGISTER) const
    {
        return RRM_RegisterWithManagementHost(name.c_str(), action, nullptr, agent.address());
    }
};
}  // namespace

TEST_F(RemoteHosts, RegistersAndUnregistersAHost)
{
    // The request contains an unused word, a word for the action (0 registers the host), and the name in a field of 64
    // bytes.
    const std::string unused = formatZeros(4), registers = formatZeros(4);
    EXPECT_EQ(registerHost("here"), RM_STATUS_OK);
    EXPECT_EQ(formatLastPayload(CT_GS4_HEADER_SIZE), PAYLOAD_MARK + unused + registers + formatTextField("here", 64));

    // A longer name is shortened to 64 characters.
    const std::string longestName(64, 'h');
    EXPECT_EQ(registerHost(longestName + "more"), RM_STATUS_OK);
    EXPECT_EQ(agent.query("hosts"), "here\n" + longestName + "\n");

    EXPECT_EQ(registerHost("here", UNREGISTER), RM_STATUS_OK);
    EXPECT_EQ(agent.query("hosts"), longestName + "\n");

    // The agent refuses the request with a status.
    agent.sendOrder(formatRefuseOrder(opcodes::REGISTER_HOST, {.statusWord = RM_STATUS_ERROR_REMOTE_NOT_ALLOWED}));
    EXPECT_EQ(registerHost("here"), RM_STATUS_ERROR_REMOTE_NOT_ALLOWED);

    // The agent does not support the request.
    agent.sendOrder(formatRefuseOrder(opcodes::REGISTER_HOST, {.reason = REASON_UNKNOWN_COMMAND}));
    EXPECT_EQ(registerHost("here"), RM_STATUS_ERROR_NOT_SUPPORTED);
}

TEST_F(RemoteHosts, ReadsTheAddressesOfAHost)
{
    // The remote host has an IPv4 address and an IPv6 address.
    RM_IP_INFO addresses[3] = {};
    uint32_t count = std::size(addresses);
    EXPECT_EQ(RRM_GetHostIpAddrs(&count, addresses, agent.address()), RM_STATUS_OK);
    ASSERT_EQ(count, 2u);
    EXPECT_EQ(OOB_RizIpInfoEqual(&addresses[0], &addresses[1]), 0) << "the two addresses must be different";

    // The list is too small. The function returns the needed capacity, and does not write to the list.
    RM_IP_INFO single{.port = 77};
    count = 1;
    EXPECT_EQ(RRM_GetHostIpAddrs(&count, &single, agent.address()), RM_STATUS_ERROR_MORE_DATA);
    EXPECT_EQ(count, 2u);
    EXPECT_EQ(single.port, 77);

    // The reply contains two addresses, but reports more. With the last two numbers, the size of all addresses does not
    // fit into 32 bits.
    for (const char* surplus : {"1", "500", "858993459", "4294967290"}) {
        agent.sendOrder(std::string("surplus ") + surplus);
        count = std::size(addresses);
        EXPECT_EQ(RRM_GetHostIpAddrs(&count, addresses, agent.address()), RM_STATUS_ERROR_BAD_DATA)
            << surplus << " addresses too many";
        EXPECT_EQ(count, std::size(addresses));
    }

    // Without a list, the function only checks that the agent accepts the request.
    EXPECT_EQ(RRM_GetHostIpAddrs(nullptr, nullptr, agent.address()), RM_STATUS_OK);

    // The reply ends within the number of addresses. This number occupies the bytes 8 to 11 of the payload.
    agent.sendOrder(formatReplyOrder(opcodes::HOST_ADDRESSES, {.hasLongHeader = true, .payload = formatZeros(8 + 3)}));
    EXPECT_EQ(RRM_GetHostIpAddrs(&count, addresses, agent.address()), RM_STATUS_ERROR_BAD_DATA);
}
