// run: simhost --net rm-remote-ports=10.45.0.1 --speed 20
#include <chrono>

#include "RmParams.h"
#include "RmPortControl.h"
#include "common/Bytes.h"
#include "simulation/testing/CtTest.h"
#include "simulation/testing/LocalAdapters.h"

namespace {

using Clock = std::chrono::steady_clock;

// The codes of the requests whose replies these tests change, in the format that sendOrder() expects.
const std::string READ_PORT_ATTRIBUTES = "103", RESET = "124", QUERY_ADAPTER = "151", SET_PORT_ENABLED = "431";
// The vendor-specific refusals of an agent whose adapter does not reply in time, or has no resources.
const std::string RESPONSE_TIMEOUT = " ff 0 fe", NO_RESOURCES = " ff 0 fc";

constexpr uint8_t UNTOUCHED = 77;
constexpr uint8_t HAS_THIS_SETTING = 0;  // the activation of a change that was not necessary

// The remote host has the same adapters as this host, with other port names.
class RemotePorts : public StartedAdapterTest {
protected:
    RemotePorts() { OOB_RizOBTcpSockInit(); }
    ~RemotePorts() override { OOB_RizOBTcpSockUninit(); }

    // Returns a command after which the remote host does not boot from this port.
    static std::string disableBootCommand(uint16_t deviceId)
    {
        return "adapterctl set " + std::to_string(port(deviceId)->board) + " boot 0";
    }
    static HBA_NAME remoteWwpnOf(uint16_t deviceId)
    {
        constexpr size_t HOST_NUMBER = 5;
        HBA_NAME name = wwpnOf(port(deviceId));
        name.wwn[HOST_NUMBER] = 0x20;
        return name;
    }
    int readFirmwareParam(const char* param) const
    {
        RM_FwParam params[12] = {};
        uint32_t count = 12;
        EXPECT_EQ(RM_GetFwParams(host, name, params, &count), RM_STATUS_OK);
        EXPECT_EQ(count, 9u);
        for (const RM_FwParam& each : params)
            if (!strcmp(each.name, param))
                return each.value;
        return -1;
    }
    static constexpr uint32_t NOT_LISTED = ~0u;
    template <typename List>
    uint32_t readDriverParam(List list, const char* param) const
    {
        RM_DriverParam params[MAX_DRIVER_PARAMS];
        uint32_t count = MAX_DRIVER_PARAMS;
        EXPECT_EQ(list(host, name, params, &count), RM_STATUS_OK);
        for (uint32_t i = 0; i < count; ++i)
            if (!strcmp(params[i].name, param))
                return params[i].current;
        return NOT_LISTED;
    }

    sim::TestAgent agent{"rm-remote-ports=10.45.0.2", disableBootCommand(0xE300)};
    const HBA_NAME host = agent.host(), name = remoteWwpnOf(0xE200);
};

}  // namespace

TEST_F(RemotePorts, KeepChangedParameters)
{
    const struct {
        const char* param;
        int value;
    } rows[] = {{"FA-PWWN", 1}, {"16G-FEC", 0}, {"DYNAMIC-DPORT", 1}, {"CGN-MODE", 1},
                {"CGN-BS", 9},  {"CGN-BW", 15}, {"TOPOLOGY", 1}};
    for (const auto& row : rows) {
        RM_FwParam param{.value = row.value};
        copyText(param.name, row.param);
        EXPECT_NE(readFirmwareParam(row.param), row.value) << row.param;
        EXPECT_EQ(RM_SetFwParam(host, name, &param), RM_STATUS_OK) << row.param;
        EXPECT_TRUE(param.activation == PARAM_AT_ONCE || param.activation == PARAM_AFTER_RESET) << param.activation;
        EXPECT_EQ(readFirmwareParam(row.param), row.value) << row.param;
    }
    RM_FwParam unknown{"LUNS"};
    EXPECT_EQ(RM_SetFwParam(host, name, &unknown), RM_STATUS_ERROR_INVALID_ARG);

    EXPECT_EQ(RM_SetDriverParam(host, name, "nodev-tmo=17", 0), RM_STATUS_OK);
    EXPECT_EQ(readDriverParam(RM_GetDriverParams, "nodev-tmo"), 17u);
    EXPECT_EQ(readDriverParam(RM_GetDriverParamsGlobal, "nodev-tmo"), 30u);
    EXPECT_EQ(RM_SetDriverParam(host, name, "nodev-tmo=999", 0), RM_STATUS_ERROR_PARAM_RANGE);
    EXPECT_EQ(readDriverParam(RM_GetDriverParams, "enable-auth"), NOT_LISTED);
}

TEST_F(RemotePorts, GoOutOfServiceAndComeBack)
{
    const HBA_NAME dataPort = remoteWwpnOf(0xE300);
    uint8_t activation = UNTOUCHED;
    EXPECT_EQ(RM_SetPortEnabled(host, dataPort, 0, &activation), RM_STATUS_OK);
    EXPECT_EQ(activation, PARAM_AFTER_RESET);
    EXPECT_EQ(RM_SetPortEnabled(host, dataPort, 0, &activation), RM_STATUS_OK);
    EXPECT_EQ(activation, HAS_THIS_SETTING);
    EXPECT_EQ(RM_SetPortEnabled(host, dataPort, 1, &activation), RM_STATUS_OK);
    EXPECT_EQ(activation, PARAM_AT_ONCE);
    EXPECT_EQ(RM_SetPortEnabled(host, name, 0, &activation), RM_STATUS_ERROR_BOOT_ENABLED)
        << "the remote host boots from this port";

    // The agent refuses the request because its adapter does not reply in time. So the port keeps its setting.
    agent.sendOrder("refuse " + SET_PORT_ENABLED + RESPONSE_TIMEOUT);
    EXPECT_EQ(RM_SetPortEnabled(host, dataPort, 1, &activation), RM_STATUS_OK) << "the port is already enabled";
    EXPECT_EQ(RM_SetPortEnabled(host, dataPort, 0, &activation), RM_STATUS_ERROR_RESPONSE_TIMEOUT);

    // Only the reply is lost. The first read of the port's state fails.
    agent.sendOrder("heal " + SET_PORT_ENABLED);
    agent.sendOrder("silent " + SET_PORT_ENABLED);
    agent.sendOrder("refuse " + READ_PORT_ATTRIBUTES + " ff 1 1");
    agent.sendOrder("times " + READ_PORT_ATTRIBUTES + " 1");
    EXPECT_EQ(RM_SetPortEnabled(host, dataPort, 0, &activation), RM_STATUS_OK);

    // The request fails again. Then the remote host cannot read the setting once, and reports the port as enabled.
    agent.sendOrder("refuse " + SET_PORT_ENABLED + RESPONSE_TIMEOUT);
    agent.sendOrder("adapterctl fail KDL_GetPersistLinkDown result=1");
    EXPECT_EQ(RM_SetPortEnabled(host, dataPort, 1, &activation), RM_STATUS_ERROR_OOB_TIMEOUT);
}

TEST_F(RemotePorts, ReportIfTheyNeedResetEvenIfReplyIsLost)
{
    const HBA_NAME dataPort = remoteWwpnOf(0xE300);
    const auto setEnabled = [&](int enable) {
        uint8_t activation = UNTOUCHED;
        EXPECT_EQ(RM_SetPortEnabled(host, dataPort, enable, &activation), RM_STATUS_OK);
        return activation;
    };
    agent.sendOrder("silent " + SET_PORT_ENABLED);
    EXPECT_EQ(setEnabled(0), PARAM_AFTER_RESET) << "the port is in service until the next reset";
    EXPECT_EQ(RM_ResetHBA(host, dataPort), RM_STATUS_OK);
    EXPECT_EQ(setEnabled(0), PARAM_AT_ONCE) << "the port is already out of service";
    EXPECT_EQ(setEnabled(1), PARAM_AT_ONCE);

    // The agent reports that the link is down: one attribute, PortState, with the value 6.
    agent.sendOrder(formatAcceptOrder(READ_PORT_ATTRIBUTES, "00000000 00000001 0306 0004 00000006"));
    EXPECT_EQ(setEnabled(1), PARAM_AFTER_RESET);
    agent.sendOrder("times " + READ_PORT_ATTRIBUTES + " 5");
    EXPECT_EQ(setEnabled(1), PARAM_AT_ONCE) << "the link is up after some seconds";
}

TEST_F(RemotePorts, ReplyAgainAfterReset)
{
    const std::string unplug = "adapterctl link " + std::to_string(port(0xE200)->board) + " unplugged";
    const struct {
        std::vector<std::string> orders;
        size_t queries;  // the requests after the reset; after a lost reply, the last one reads the state of the port
    } rows[] = {
        // The reset is successful, or its reply is lost.
        {.orders = {}, .queries = 1},
        {.orders = {"silent " + RESET}, .queries = 2},
        {.orders = {"refuse " + RESET + NO_RESOURCES}, .queries = 2},
        // The agent does not reply to the first two queries.
        {.orders = {"refuse " + RESET + RESPONSE_TIMEOUT, "silent " + QUERY_ADAPTER, "times " + QUERY_ADAPTER + " 2"},
         .queries = 4},
        // The reset is still using the port when its state is read: the agent returns RM_STATUS_ERROR or _HBA_BUSY.
        {.orders = {"refuse " + RESET + RESPONSE_TIMEOUT, "refuse " + READ_PORT_ATTRIBUTES + " ff 1 1",
                    "times " + READ_PORT_ATTRIBUTES + " 2"},
         .queries = 4},
        {.orders = {"refuse " + RESET + RESPONSE_TIMEOUT, "refuse " + READ_PORT_ATTRIBUTES + " ff 40 40",
                    "times " + READ_PORT_ATTRIBUTES + " 2"},
         .queries = 4},
        // The port has no link.
        {.orders = {"refuse " + RESET + RESPONSE_TIMEOUT, unplug}, .queries = 2},
    };
    for (const auto& row : rows) {
        agent.sendOrder("normal");
        for (const std::string& order : row.orders)
            agent.sendOrder(order);
        EXPECT_EQ(RM_ResetHBA(host, name), RM_STATUS_OK);
        EXPECT_EQ(agent.receivedRequests().size(), 1 + row.queries);
    }
    agent.sendOrder("normal");
    EXPECT_EQ(RM_ResetHBA(host, {{0x10, 0, 0, 0, 0, 0, 0, 9}}), RM_STATUS_ERROR_WWN_FORMAT);
    EXPECT_EQ(agent.receivedRequests().size(), 1u) << "an unknown port does not restart";
}

TEST_F(RemotePorts, FailToResetWhileTheyRemainOffline)
{
    const HBA_NAME older = remoteWwpnOf(0xF100);
    agent.sendOrder("adapterctl fail SetBrdEnv board=" + std::to_string(port(0xF100)->board) +
                    " skip=1 times=0 result=1 delay=35000");  // longer than a request waits for its reply
    EXPECT_EQ(RM_ResetHBA(host, older), RM_STATUS_ERROR_OOB_TIMEOUT);
    agent.sendOrder("adapterctl heal");
    EXPECT_EQ(RM_ResetHBA(host, older), RM_STATUS_OK);
}

TEST_F(RemotePorts, FailToResetIfTheyNeverReply)
{
    agent.sendOrder("silent " + RESET);
    agent.sendOrder("silent " + QUERY_ADAPTER);
    const auto begin = Clock::now();
    EXPECT_EQ(RM_ResetHBA(host, name), RM_STATUS_ERROR_OOB_TIMEOUT);
    EXPECT_GE(Clock::now() - begin, std::chrono::seconds(90));
    EXPECT_LE(agent.receivedRequests().size(), 20u) << "each query must wait 30 s for its reply";
}
