// CTest runs this file on a simulated host: --net rm-remote-ports=10.45.0.1 --clock-speed 20
#include <chrono>
#include <future>
#include <thread>

#include "RmParams.h"
#include "RmPortControl.h"
#include "common/Bytes.h"
#include "simulation/testing/CtTest.h"
#include "simulation/testing/LocalAdapters.h"

namespace {

using Clock = std::chrono::steady_clock;

constexpr int DISABLE = 0, ENABLE = 1;
constexpr uint8_t UNTOUCHED = 77;
// RM_SetPortEnabled() returns an activation, which says when the change takes effect. This value means that the port
// already had the setting.
constexpr uint8_t ALREADY_SET = 0;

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
        constexpr uint32_t CAPACITY = 12;
        RM_FwParam params[CAPACITY] = {};
        uint32_t count = CAPACITY;
        EXPECT_EQ(RM_GetFwParams(host, bootPort, params, &count), RM_STATUS_OK);
        EXPECT_EQ(count, 9u);
        for (const RM_FwParam& each : params)
            if (!strcmp(each.name, param))
                return each.value;
        return -1;
    }
    static constexpr uint32_t NOT_LISTED = ~0u;
    // Returns the value of a driver parameter, or NOT_LISTED. `getParams` is the function that reads all parameters:
    // RM_GetDriverParams or RM_GetDriverParamsGlobal.
    template <typename GetParams>
    uint32_t readDriverParam(GetParams getParams, const char* param) const
    {
        RM_DriverParam params[MAX_DRIVER_PARAMS];
        uint32_t count = MAX_DRIVER_PARAMS;
        EXPECT_EQ(getParams(host, bootPort, params, &count), RM_STATUS_OK);
        for (uint32_t i = 0; i < count; ++i)
            if (!strcmp(params[i].name, param))
                return params[i].current;
        return NOT_LISTED;
    }

    // Call this after an order that changes the replies to requests with this opcode. The order then applies only to
    // the next `count` requests. After that, the agent replies normally.
    void limitOrderToNextRequests(const char* opcode, int count) const
    {
        agent.sendOrder(std::string("times ") + opcode + " " + std::to_string(count));
    }

    // Lets the agent refuse the next `count` requests for the state of a port. Agents refuse such requests with one of
    // two codes.
    static constexpr char GENERAL_ERROR[] = "ff 1 1", ADAPTER_BUSY[] = "ff 40 40";
    void refuseToReadState(const std::string& code, int count) const
    {
        agent.sendOrder(std::string("refuse ") + opcodes::PORT_ATTRIBUTES + " " + code);
        limitOrderToNextRequests(opcodes::PORT_ATTRIBUTES, count);
    }

    // Resets a port, and returns the status. The reply to the reset counts as lost, and the agent refuses each read of
    // the port's state with this code. Calls the function after the first refusal.
    template <typename Function>
    RM_STATUS resetAndCall(const char* code, Function function) const
    {
        agent.replyNormally();  // also forgets the requests
        agent.refuse(opcodes::RESET, RM_STATUS_ERROR_RESPONSE_TIMEOUT);
        constexpr int ALL_READS = 1000;
        refuseToReadState(code, ALL_READS);
        auto reset = std::async(std::launch::async, [&] { return RM_ResetHBA(host, bootPort); });
        // After the second read, the library has certainly received the first refusal.
        constexpr size_t RESET_QUERY_AND_TWO_READS = 4;
        while (agent.receivedRequests().size() < RESET_QUERY_AND_TWO_READS)
            std::this_thread::sleep_for(std::chrono::milliseconds(100));
        function();
        return reset.get();
    }

    sim::TestAgent agent{"rm-remote-ports=10.45.0.2", disableBootCommand(DIREZOV_G6)};
    // The remote host can boot from bootPort, but not from dataPort. Therefore only dataPort can be disabled.
    const HBA_NAME host = agent.host(), bootPort = remoteWwpnOf(DIREZOV_G5), dataPort = remoteWwpnOf(DIREZOV_G6);
};

}  // namespace

TEST_F(RemotePorts, KeepChangedParameters)
{
    // Each parameter of the firmware must have its new value after the change.
    const struct {
        const char* param;
        int value;
    } rows[] = {{"FA-PWWN", 1}, {"16G-FEC", 0}, {"DYNAMIC-DPORT", 1}, {"CGN-MODE", 1},
                {"CGN-BS", 9},  {"CGN-BW", 15}, {"TOPOLOGY", 1}};
    for (const auto& row : rows) {
        SCOPED_TRACE(row.param);
        RM_FwParam param{.value = row.value};
        copyText(param.name, row.param);
        EXPECT_NE(readFirmwareParam(row.param), row.value) << "the new value must differ from the old one";
        EXPECT_EQ(RM_SetFwParam(host, bootPort, &param), RM_STATUS_OK);
        EXPECT_TRUE(param.activation == PARAM_AT_ONCE || param.activation == PARAM_AFTER_RESET) << param.activation;
        EXPECT_EQ(readFirmwareParam(row.param), row.value);
    }
    RM_FwParam unknown{"LUNS"};
    EXPECT_EQ(RM_SetFwParam(host, bootPort, &unknown), RM_STATUS_ERROR_INVALID_ARG);

    // A parameter of the driver is changed for one port. The global value does not change.
    constexpr uint32_t ONLY_THIS_PORT = 0;
    EXPECT_EQ(RM_SetDriverParam(host, bootPort, "nodev-tmo=17", ONLY_THIS_PORT), RM_STATUS_OK);
    EXPECT_EQ(readDriverParam(RM_GetDriverParams, "nodev-tmo"), 17u);
    EXPECT_EQ(readDriverParam(RM_GetDriverParamsGlobal, "nodev-tmo"), 30u);
    EXPECT_EQ(RM_SetDriverParam(host, bootPort, "nodev-tmo=999", ONLY_THIS_PORT), RM_STATUS_ERROR_PARAM_RANGE);

    // The list does not contain the parameter that switches authentication on. Other functions read and change it.
    EXPECT_EQ(readDriverParam(RM_GetDriverParams, "enable-auth"), NOT_LISTED);
}

TEST_F(RemotePorts, ReportWhetherTheirSettingHasChanged)
{
    // Only a port from which the remote host cannot boot, such as dataPort, can be disabled. The port is disabled, and
    // then enabled again. The activation says when each change takes effect.
    uint8_t activation = UNTOUCHED;
    EXPECT_EQ(RM_SetPortEnabled(host, dataPort, DISABLE, &activation), RM_STATUS_OK);
    EXPECT_EQ(activation, PARAM_AFTER_RESET);
    EXPECT_EQ(RM_SetPortEnabled(host, dataPort, DISABLE, &activation), RM_STATUS_OK);
    EXPECT_EQ(activation, ALREADY_SET);
    EXPECT_EQ(RM_SetPortEnabled(host, dataPort, ENABLE, &activation), RM_STATUS_OK);
    EXPECT_EQ(activation, PARAM_AT_ONCE);
    EXPECT_EQ(RM_SetPortEnabled(host, bootPort, DISABLE, &activation), RM_STATUS_ERROR_BOOT_ENABLED)
        << "the remote host can boot from this port";

    // The agent refuses to change the setting, because its adapter does not reply in time. So the port remains enabled.
    agent.refuse(opcodes::SET_PORT_ENABLED, RM_STATUS_ERROR_RESPONSE_TIMEOUT);
    EXPECT_EQ(RM_SetPortEnabled(host, dataPort, ENABLE, &activation), RM_STATUS_OK) << "the port is already enabled";
    EXPECT_EQ(RM_SetPortEnabled(host, dataPort, DISABLE, &activation), RM_STATUS_ERROR_RESPONSE_TIMEOUT);

    // The agent disables the port, but its reply is lost. So the library reads the state of the port. The first attempt
    // fails, and the second attempt shows the new state.
    agent.replyNormallyTo(opcodes::SET_PORT_ENABLED);
    agent.carryOutWithoutReply(opcodes::SET_PORT_ENABLED);
    refuseToReadState(GENERAL_ERROR, 1);
    EXPECT_EQ(RM_SetPortEnabled(host, dataPort, DISABLE, &activation), RM_STATUS_OK);

    // Now the agent refuses to enable the port. Its replies are still lost, because of carryOutWithoutReply(). The
    // first read wrongly reports the port as enabled, and the next reads show that the port is still disabled.
    agent.refuse(opcodes::SET_PORT_ENABLED, RM_STATUS_ERROR_RESPONSE_TIMEOUT);
    agent.sendOrder("adapterctl fail KDL_GetPersistLinkDown result=1");  // causes the one wrong read
    EXPECT_EQ(RM_SetPortEnabled(host, dataPort, ENABLE, &activation), RM_STATUS_ERROR_OOB_TIMEOUT);
}

TEST_F(RemotePorts, ReportIfTheyNeedResetEvenIfReplyIsLost)
{
    // The agent never replies to requests that enable or disable a port. So the library must find out from the state of
    // the port when the change takes effect (the activation).
    const auto setEnabledAndGetActivation = [&](int enable) {
        uint8_t activation = UNTOUCHED;
        EXPECT_EQ(RM_SetPortEnabled(host, dataPort, enable, &activation), RM_STATUS_OK);
        return activation;
    };
    agent.carryOutWithoutReply(opcodes::SET_PORT_ENABLED);
    EXPECT_EQ(setEnabledAndGetActivation(DISABLE), PARAM_AFTER_RESET) << "the port is in service until the next reset";
    EXPECT_EQ(RM_ResetHBA(host, dataPort), RM_STATUS_OK);
    EXPECT_EQ(setEnabledAndGetActivation(DISABLE), PARAM_AT_ONCE) << "the port is already out of service";
    EXPECT_EQ(setEnabledAndGetActivation(ENABLE), PARAM_AT_ONCE);

    // From now on, the agent reports that the link is down. An enabled port is in service only when its link is up, so
    // the change is not active yet.
    const std::string unusedWord = "00000000", numberOfAttributes = "00000001", portStateTag = "0306", length = "0004",
                      linkDown = "00000006";
    agent.sendOrder(formatOrderToReplyWithPayload(opcodes::PORT_ATTRIBUTES,
                                                  unusedWord + numberOfAttributes + portStateTag + length + linkDown));
    EXPECT_EQ(setEnabledAndGetActivation(ENABLE), PARAM_AFTER_RESET);

    // After five reads, the agent reports the real state again: the link is up.
    limitOrderToNextRequests(opcodes::PORT_ATTRIBUTES, 5);
    EXPECT_EQ(setEnabledAndGetActivation(ENABLE), PARAM_AT_ONCE);
}

TEST_F(RemotePorts, AreQueriedAfterResetUntilTheyAreReady)
{
    // After each reset, the library sends queries until the adapter replies. If the reply to the reset was lost, the
    // library then also reads the state of the port, until the port is online.
    constexpr size_t QUERY = 1, READ = 1;
    const auto resetAndCountFurtherRequests = [&] {
        constexpr size_t RESET_REQUEST = 1;
        EXPECT_EQ(RM_ResetHBA(host, bootPort), RM_STATUS_OK);
        const size_t count = agent.receivedRequests().size() - RESET_REQUEST;
        agent.replyNormally();  // also forgets the requests
        return count;
    };
    agent.replyNormally();
    EXPECT_EQ(resetAndCountFurtherRequests(), QUERY) << "the reset succeeds";

    agent.carryOutWithoutReply(opcodes::RESET);
    EXPECT_EQ(resetAndCountFurtherRequests(), QUERY + READ) << "the reply is lost";

    // The agent refuses all further resets with one of two codes. For the library, both are the same as a lost reply.
    agent.refuse(opcodes::RESET, RM_STATUS_ERROR_RESOURCES);
    EXPECT_EQ(resetAndCountFurtherRequests(), QUERY + READ) << "the refusal can mean that the adapter is restarting";

    agent.refuse(opcodes::RESET, RM_STATUS_ERROR_RESPONSE_TIMEOUT);
    agent.carryOutWithoutReply(opcodes::QUERY_PORT);
    limitOrderToNextRequests(opcodes::QUERY_PORT, 2);
    EXPECT_EQ(resetAndCountFurtherRequests(), 3 * QUERY + READ)
        << "three queries, of which two get no reply, and one read";

    // The first two attempts to read the state of the port fail, because the reset is still using the port.
    for (const char* code : {GENERAL_ERROR, ADAPTER_BUSY}) {
        agent.refuse(opcodes::RESET, RM_STATUS_ERROR_RESPONSE_TIMEOUT);
        refuseToReadState(code, 2);
        EXPECT_EQ(resetAndCountFurtherRequests(), QUERY + 3 * READ) << "refusal with the code " << code;
    }

    agent.refuse(opcodes::RESET, RM_STATUS_ERROR_RESPONSE_TIMEOUT);
    agent.sendOrder("adapterctl link " + std::to_string(port(DIREZOV_G5)->board) + " unplugged");
    EXPECT_EQ(resetAndCountFurtherRequests(), QUERY + READ) << "a port without a link is ready, too";

    // An unknown port does not restart. So the library sends no further requests after the reset.
    constexpr HBA_NAME UNKNOWN_PORT = {{0x10, 0, 0, 0, 0, 0, 0, 9}};
    EXPECT_EQ(RM_ResetHBA(host, UNKNOWN_PORT), RM_STATUS_ERROR_WWN_FORMAT);
    EXPECT_EQ(agent.receivedRequests().size(), 1u);
}

TEST_F(RemotePorts, FailToResetWhileTheyRemainOffline)
{
    // For a reset, the driver call SetBrdEnv brings an SLI-3 adapter offline, and then online. Only the first call
    // succeeds (skip=1). Further calls take longer than a request waits for its reply.
    const HBA_NAME sli3Port = remoteWwpnOf(PELLIX);
    const std::string allFurtherCalls = "times=0", delay = "delay=35000";  // in milliseconds
    agent.sendOrder("adapterctl fail SetBrdEnv skip=1 " + allFurtherCalls + " result=1 " + delay +
                    " board=" + std::to_string(port(PELLIX)->board));
    EXPECT_EQ(RM_ResetHBA(host, sli3Port), RM_STATUS_ERROR_OOB_TIMEOUT);

    // The adapter works again.
    agent.sendOrder("adapterctl heal");
    EXPECT_EQ(RM_ResetHBA(host, sli3Port), RM_STATUS_OK);

    // The port is still busy when the library or the host is stopped.
    const auto resetAndStopLibrary = [&] { return resetAndCall(ADAPTER_BUSY, OOB_RizOBTcpSockUninit); };
    EXPECT_EQ(runWithLogThatStartsLibrary(resetAndStopLibrary), RM_STATUS_ERROR_RESPONSE_TIMEOUT)
        << "the library is started again, and the port remains busy";
    EXPECT_EQ(resetAndStopLibrary(), RM_STATUS(OOB_NOT_RUNNING)) << "it is unknown whether the port comes back";
    OOB_RizOBTcpSockInit();
    EXPECT_EQ(resetAndCall(ADAPTER_BUSY, [&] { agent.stop(); }), RM_STATUS_ERROR_RESPONSE_TIMEOUT);
}

TEST_F(RemotePorts, AreResetIfStateIsUnknownAndHostStillReplies)
{
    // Some agents can never read the state of the port. The reset then counts as successful, unless the host has been
    // switched off meanwhile.
    EXPECT_EQ(resetAndCall(GENERAL_ERROR, [] {}), RM_STATUS_OK);
    EXPECT_GE(resetAndCall(GENERAL_ERROR, [&] { agent.stop(); }), RM_STATUS_ERROR_HOST_UNREACHABLE)
        << "the codes for a host that cannot be reached begin with this one";
}

TEST_F(RemotePorts, FailToResetIfTheyNeverReply)
{
    // After a reset, the library sends queries until the port replies. This port never replies. So the library gives up
    // after this time.
    constexpr std::chrono::seconds MAX_RESTART_TIME(90);
    agent.carryOutWithoutReply(opcodes::RESET);
    agent.carryOutWithoutReply(opcodes::QUERY_PORT);
    const auto begin = Clock::now();
    EXPECT_EQ(RM_ResetHBA(host, bootPort), RM_STATUS_ERROR_OOB_TIMEOUT);
    EXPECT_GE(Clock::now() - begin, MAX_RESTART_TIME);
    constexpr size_t REQUEST_LIMIT = 20;  // without a wait for the replies, the library would send about 90 queries
    EXPECT_LE(agent.receivedRequests().size(), REQUEST_LIMIT) << "each query must wait 30 s for its reply";
}
