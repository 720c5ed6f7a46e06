// run: simhost --scenario none --net rrm-hosts=10.34.0.1
#include "rmapi/remote/requests/RrmApiHosts.h"

#include "rmapi/remote/requests/tests/RequestTest.h"

namespace {
class RemoteHosts : public RequestTest {
protected:
    RemoteHosts() : RequestTest("rrm-hosts") {}
};
}  // namespace

TEST_F(RemoteHosts, HostsRegisterAndLeave)
{
    const std::string longest(64, 'h');
    EXPECT_EQ(RRM_RegisterWithManagementHost("here", 0, nullptr, agent.address()), 0u);
    EXPECT_EQ(formatHex(lastPayload(240)), formatHex(parseHex("000000c9") + zeros(8) + "here" + zeros(60)));
    EXPECT_EQ(RRM_RegisterWithManagementHost((longest + "more").c_str(), 0, nullptr, agent.address()), 0u);
    EXPECT_EQ(agent.query("hosts"), "here\n" + longest + "\n");
    EXPECT_EQ(RRM_RegisterWithManagementHost("here", 1, nullptr, agent.address()), 0u);
    EXPECT_EQ(agent.query("hosts"), longest + "\n");

    agent.sendOrder("refuse 460 ff 0 0 112 133");
    EXPECT_EQ(RRM_RegisterWithManagementHost("here", 0, nullptr, agent.address()), 307u);
    agent.sendOrder("refuse 460 1 0 0");
    EXPECT_EQ(RRM_RegisterWithManagementHost("here", 0, nullptr, agent.address()), 2u);
}

TEST_F(RemoteHosts, HostsTellTheirAddresses)
{
    RM_IP_INFO addresses[3] = {};
    uint32_t count = 3;
    EXPECT_EQ(RRM_GetHostIpAddrs(&count, addresses, agent.address()), 0u);
    ASSERT_EQ(count, 2u);
    EXPECT_TRUE(OOB_RizIpInfoEqual(&addresses[0], &addresses[1]) == 0);

    RM_IP_INFO untouched{.port = 77};
    count = 1;
    EXPECT_EQ(RRM_GetHostIpAddrs(&count, &untouched, agent.address()), 7u);
    EXPECT_EQ(count, 2u);
    EXPECT_EQ(untouched.port, 77);

    for (const char* surplus : {"1", "500", "858993459", "4294967290"}) {
        agent.sendOrder(std::string("surplus ") + surplus);
        count = 3;
        EXPECT_EQ(RRM_GetHostIpAddrs(&count, addresses, agent.address()), 188u) << surplus;
        EXPECT_EQ(count, 3u);
    }
    EXPECT_EQ(RRM_GetHostIpAddrs(nullptr, nullptr, agent.address()), 0u);
    agent.sendOrder("answer 461 " + formatHex(parseHex("03000000 0a102400 80024000") + zeros(239)));
    EXPECT_EQ(RRM_GetHostIpAddrs(&count, addresses, agent.address()), 188u) << "no count";
}
