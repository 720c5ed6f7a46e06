// run: simhost --net rm-remote-ports=10.45.0.1 --speed 20
#include <chrono>

#include "RmParams.h"
#include "RmPortControl.h"
#include "common/Bytes.h"
#include "simulation/testing/CtTest.h"
#include "simulation/testing/LocalAdapters.h"

namespace {

using Clock = std::chrono::steady_clock;

// Both hosts have the same adapters, under names of their own.
class RemotePorts : public StartedAdapterTest {
protected:
    RemotePorts() { OOB_RizOBTcpSockInit(); }
    ~RemotePorts() override { OOB_RizOBTcpSockUninit(); }

    // A command that keeps that host from booting from a port.
    static std::string withoutBoot(uint16_t kind)
    {
        return "adapterctl set " + std::to_string(port(kind)->board) + " boot 0";
    }
    static HBA_NAME nameThere(uint16_t kind)
    {
        constexpr size_t HOST_NUMBER = 5;
        HBA_NAME name = wwpnOf(port(kind));
        name.wwn[HOST_NUMBER] = 0x20;
        return name;
    }
    int firmware(const char* param) const
    {
        RM_FwParam params[12] = {};
        uint32_t count = 12;
        EXPECT_EQ(RM_GetFwParams(host, name, params, &count), 0u);
        EXPECT_EQ(count, 9u);
        for (const RM_FwParam& each : params)
            if (!strcmp(each.name, param))
                return each.value;
        return -1;
    }
    template <typename List>
    uint32_t driver(List list, const char* param) const
    {
        RM_DriverParam params[MAX_DRIVER_PARAMS];
        uint32_t count = MAX_DRIVER_PARAMS;
        EXPECT_EQ(list(host, name, params, &count), 0u);
        for (uint32_t i = 0; i < count; ++i)
            if (!strcmp(params[i].name, param))
                return params[i].current;
        return ~0u;
    }

    sim::TestAgent agent{"rm-remote-ports=10.45.0.2", withoutBoot(0xE300)};
    const HBA_NAME host = agent.host(), name = nameThere(0xE200);
};

}  // namespace

TEST_F(RemotePorts, KeepTheirParameters)
{
    const struct {
        const char* param;
        int value;
    } rows[] = {{"FA-PWWN", 1}, {"16G-FEC", 0}, {"DYNAMIC-DPORT", 1}, {"CGN-MODE", 1},
                {"CGN-BS", 9},  {"CGN-BW", 15}, {"TOPOLOGY", 1}};
    for (const auto& row : rows) {
        RM_FwParam param{.value = row.value};
        copyText(param.name, row.param);
        EXPECT_NE(firmware(row.param), row.value) << row.param;
        EXPECT_EQ(RM_SetFwParam(host, name, &param), 0u) << row.param;
        EXPECT_TRUE(param.activation == 1 || param.activation == 5) << param.activation;
        EXPECT_EQ(firmware(row.param), row.value) << row.param;
    }
    RM_FwParam unknown{"LUNS"};
    EXPECT_EQ(RM_SetFwParam(host, name, &unknown), 4u);

    EXPECT_EQ(RM_SetDriverParam(host, name, "nodev-tmo=17", 0), 0u);
    EXPECT_EQ(driver(RM_GetDriverParams, "nodev-tmo"), 17u);
    EXPECT_EQ(driver(RM_GetDriverParamsGlobal, "nodev-tmo"), 30u);
    EXPECT_EQ(RM_SetDriverParam(host, name, "nodev-tmo=999", 0), 156u);
    EXPECT_EQ(driver(RM_GetDriverParams, "enable-auth"), ~0u);
}

TEST_F(RemotePorts, GoOutOfServiceAndComeBack)
{
    const HBA_NAME dataPort = nameThere(0xE300);
    uint8_t activation = 77;
    EXPECT_EQ(RM_SetPortEnabled(host, dataPort, 0, &activation), 0u);
    EXPECT_EQ(activation, 5);
    EXPECT_EQ(RM_SetPortEnabled(host, dataPort, 0, &activation), 0u);
    EXPECT_EQ(activation, 0) << "it is already";
    EXPECT_EQ(RM_SetPortEnabled(host, dataPort, 1, &activation), 0u);
    EXPECT_EQ(activation, 1);
    EXPECT_EQ(RM_SetPortEnabled(host, name, 0, &activation), 221u) << "that host boots from it";

    agent.sendOrder("refuse 431 ff 0 fe");  // no answer from the adapter in time
    EXPECT_EQ(RM_SetPortEnabled(host, dataPort, 1, &activation), 0u) << "it is in service";
    EXPECT_EQ(RM_SetPortEnabled(host, dataPort, 0, &activation), 254u);
    agent.sendOrder("heal 431");
    agent.sendOrder("silent 431");
    agent.sendOrder("refuse 103 ff 1 1");  // its state, asked for once more
    agent.sendOrder("times 103 1");
    EXPECT_EQ(RM_SetPortEnabled(host, dataPort, 0, &activation), 0u) << "only the answer was lost";
    agent.sendOrder("refuse 431 ff 0 fe");                               // still without an answer
    agent.sendOrder("adapterctl fail KDL_GetPersistLinkDown result=1");  // once
    EXPECT_EQ(RM_SetPortEnabled(host, dataPort, 1, &activation), 302u) << "the request was lost";
}

TEST_F(RemotePorts, TellWhetherTheyNeedAResetAlsoWhenTheAnswerIsLost)
{
    const HBA_NAME dataPort = nameThere(0xE300);
    const auto activationOf = [&](int enable) {
        uint8_t activation = 77;
        EXPECT_EQ(RM_SetPortEnabled(host, dataPort, enable, &activation), 0u);
        return activation;
    };
    agent.sendOrder("silent 431");
    EXPECT_EQ(activationOf(0), PARAM_AFTER_RESET) << "it runs on";
    EXPECT_EQ(RM_ResetHBA(host, dataPort), 0u);
    EXPECT_EQ(activationOf(0), PARAM_AT_ONCE) << "it is down";
    EXPECT_EQ(activationOf(1), PARAM_AT_ONCE);

    agent.sendOrder(formatAcceptOrder("103", "00000000 00000001 0306 0004 00000006"));  // PortState: the link is down
    EXPECT_EQ(activationOf(1), PARAM_AFTER_RESET);
    agent.sendOrder("times 103 5");
    EXPECT_EQ(activationOf(1), PARAM_AT_ONCE) << "the link came up after some seconds";
}

TEST_F(RemotePorts, AnswerAgainAfterAReset)
{
    const std::string unplug = "adapterctl link " + std::to_string(port(0xE200)->board) + " unplugged";
    const struct {
        std::vector<std::string> orders;
        size_t questions;  // whether the agent is there, and after a lost reply also whether the port is back
    } rows[] = {
        {{}, 1},
        {{"silent 124"}, 2},  // the reply is lost
        {{"refuse 124 ff 0 fc"}, 2},
        {{"refuse 124 ff 0 fe", "silent 151", "times 151 2"}, 4},         // and nothing answers for a while
        {{"refuse 124 ff 0 fe", "refuse 103 ff 1 1", "times 103 2"}, 4},  // the reset still has the port
        {{"refuse 124 ff 0 fe", "refuse 103 ff 40 40", "times 103 2"}, 4},
        {{"refuse 124 ff 0 fe", unplug}, 2},
    };
    for (const auto& row : rows) {
        agent.sendOrder("normal");
        for (const std::string& order : row.orders)
            agent.sendOrder(order);
        EXPECT_EQ(RM_ResetHBA(host, name), 0u);
        EXPECT_EQ(agent.receivedRequests().size(), 1 + row.questions);
    }
    agent.sendOrder("normal");
    EXPECT_EQ(RM_ResetHBA(host, {{0x10, 0, 0, 0, 0, 0, 0, 9}}), 5u);
    EXPECT_EQ(agent.receivedRequests().size(), 1u) << "nothing restarts";
}

TEST_F(RemotePorts, AreNotBackWhileTheyAreOffLine)
{
    const HBA_NAME older = nameThere(0xF100);
    agent.sendOrder("adapterctl fail SetBrdEnv board=" + std::to_string(port(0xF100)->board) +
                    " skip=1 times=0 result=1 delay=35000");  // each refusal takes longer than a request waits
    EXPECT_EQ(RM_ResetHBA(host, older), 302u);
    agent.sendOrder("adapterctl heal");
    EXPECT_EQ(RM_ResetHBA(host, older), 0u);
}

TEST_F(RemotePorts, ThatStaySilentAreGivenUp)
{
    agent.sendOrder("silent 124");
    agent.sendOrder("silent 151");
    const auto begin = Clock::now();
    EXPECT_EQ(RM_ResetHBA(host, name), 302u);
    EXPECT_GE(Clock::now() - begin, std::chrono::seconds(90));
    EXPECT_LE(agent.receivedRequests().size(), 20u) << "each ping waits 30 s for its answer";
}
