// run: simhost --scenario none --net rrm-hosts=10.34.0.1
#include "rmapi/remote/requests/RrmApiHosts.h"

#include "rmapi/remote/requests/tests/RequestTest.h"

namespace {
class RemoteHosts : public RequestTest {
protected:
    RemoteHosts() : RequestTest("rrm-hosts") {}
};
}  // namespace

TEST_F(RemoteHosts, RegistersAndUnregistersAHost)
{
    constexpr uint8_t REGISTER = 0, UNREGISTER = 1;
    const std::string longest(64, 'h');

    // Names are shortened to 64 characters.
    EXPECT_EQ(RRM_RegisterWithManagementHost("here", REGISTER, nullptr, agent.address()), RM_STATUS_OK);
    EXPECT_EQ(formatHex(lastPayload(CT_GS4_HEADER_SIZE)),
              formatHex(parseHex("000000c9") + zeros(8) + "here" + zeros(60)));
    EXPECT_EQ(RRM_RegisterWithManagementHost((longest + "more").c_str(), REGISTER, nullptr, agent.address()),
              RM_STATUS_OK);
    EXPECT_EQ(agent.query("hosts"), "here\n" + longest + "\n");
    EXPECT_EQ(RRM_RegisterWithManagementHost("here", UNREGISTER, nullptr, agent.address()), RM_STATUS_OK);
    EXPECT_EQ(agent.query("hosts"), longest + "\n");

    // The agent refuses the request with a status, or does not support the request.
    agent.sendOrder("refuse 460 ff 0 0 112 133");
    EXPECT_EQ(RRM_RegisterWithManagementHost("here", REGISTER, nullptr, agent.address()),
              RM_STATUS_ERROR_REMOTE_NOT_ALLOWED);
    agent.sendOrder("refuse 460 1 0 0");
    EXPECT_EQ(RRM_RegisterWithManagementHost("here", REGISTER, nullptr, agent.address()),
              RM_STATUS_ERROR_NOT_SUPPORTED);
}

TEST_F(RemoteHosts, ReadsTheAddressesOfAHost)
{
    RM_IP_INFO addresses[3] = {};
    uint32_t count = 3;
    EXPECT_EQ(RRM_GetHostIpAddrs(&count, addresses, agent.address()), RM_STATUS_OK);
    ASSERT_EQ(count, 2u);
    EXPECT_TRUE(OOB_RizIpInfoEqual(&addresses[0], &addresses[1]) == 0);

    // The list is too small.
    RM_IP_INFO untouched{.port = 77};
    count = 1;
    EXPECT_EQ(RRM_GetHostIpAddrs(&count, &untouched, agent.address()), RM_STATUS_ERROR_MORE_DATA);
    EXPECT_EQ(count, 2u);
    EXPECT_EQ(untouched.port, 77);

    // The count is larger than the number of addresses in the reply.
    for (const char* surplus : {"1", "500", "858993459", "4294967290"}) {
        agent.sendOrder(std::string("surplus ") + surplus);
        count = 3;
        EXPECT_EQ(RRM_GetHostIpAddrs(&count, addresses, agent.address()), RM_STATUS_ERROR_BAD_DATA) << surplus;
        EXPECT_EQ(count, 3u);
    }

    // Without a list, the function only checks that the agent accepts the request.
    EXPECT_EQ(RRM_GetHostIpAddrs(nullptr, nullptr, agent.address()), RM_STATUS_OK);
    agent.sendOrder("answer 461 " + formatHex(parseHex("03000000 0a102400 80024000") + zeros(239)));
    EXPECT_EQ(RRM_GetHostIpAddrs(&count, addresses, agent.address()), RM_STATUS_ERROR_BAD_DATA)
        << "a reply without a count must be rejected";
}
