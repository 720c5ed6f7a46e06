// CTest runs this file on a simulated host: --scenario none --net rrm-params=10.44.0.1
#include "rmapi/remote/requests/RrmApiParams.h"

#include <memory>
#include <vector>

#include "RmParams.h"
#include "rmapi/remote/ct/tests/AgentMessages.h"

namespace {

constexpr char GLOBAL_DRIVER_PARAMETERS[] = "108";  // opcode of the request for the settings of all ports
constexpr size_t DRIVER_PARAMETER_SIZE = 132;       // in bytes

// Returns a parameter as agents send it, in hexadecimal. "help" is the text that explains the parameter.
std::string formatDriverParameter(const std::string& name, const std::string& value = "00000011")
{
    const std::string low = "00000001", high = "000000ff", defaultValue = "0000001e", flags = "0005",
                      activation = "0001";
    return formatTextField(name, 32) + low + high + defaultValue + value + flags + activation +
           formatTextField("help", 80);
}
// Like formatDriverParameter(), for a parameter of the firmware.
std::string formatFirmwareParameter(const std::string& name)
{
    const std::string minimum = "00000000", maximum = "00000020", defaultValue = "00000004", value = "00000009";
    const std::string activation = "0005 0000", status = "000000fb";
    return formatTextField(name, 24) + minimum + maximum + defaultValue + value + activation + status +
           formatTextField("help", 80);
}

class RemoteParams : public CtTest {
protected:
    // Reads a list of parameters, and checks the status and the returned count. The list has exactly the given
    // capacity, so the address sanitizer reports each write past the end of the list.
    template <typename Param, typename List>
    std::vector<Param> readAndCheckList(List list, uint32_t capacity, RM_STATUS expectedStatus, uint32_t expectedCount)
    {
        const auto params = std::make_unique<Param[]>(capacity);
        uint32_t count = capacity;
        EXPECT_EQ(list(host, PORT, params.get(), &count), expectedStatus);
        EXPECT_EQ(count, expectedCount);
        return {params.get(), params.get() + std::min(capacity, count)};
    }

    // Returns the payload of a request that the agent has received, in hexadecimal.
    static std::string formatPayload(const std::string& request)
    {
        return formatHex(request.substr(CT_GS3_HEADER_SIZE));
    }

    // The remote host has this address, and no adapters (the scenario "none").
    sim::TestAgent agent{"rrm-params=10.44.0.2", "", "none"};
    const HBA_NAME host = agent.host();
    const std::string portAndHost = formatHex(PORT) + formatHex(host);
    // The parameters in a reply follow two words, which the functions do not use.
    const std::string beginOfReply = formatZeros(8);
};

}  // namespace

TEST_F(RemoteParams, LeavesOutAuthenticationParametersOfTheDriver)
{
    // The agent sends five parameters. Two of them are for authentication.
    const std::string payload = beginOfReply + formatDriverParameter("first") + formatDriverParameter("enable-auth") +
                                formatDriverParameter("third", "fffffffe") + formatDriverParameter("EnableAUTH") +
                                formatDriverParameter("fifth");
    const struct {
        const char* title;
        RM_STATUS (*list)(HBA_NAME host, HBA_NAME port, RM_DriverParam* params, uint32_t* count);
        const char* opcode;
    } rows[] = {{"settings of the port", RRM_GetDriverParams, opcodes::DRIVER_PARAMETERS},
                {"settings of all ports", RRM_GetDriverParamsGlobal, GLOBAL_DRIVER_PARAMETERS}};
    for (const auto& row : rows) {
        SCOPED_TRACE(row.title);
        agent.replyNormally();
        agent.sendOrder(formatOrderToReplyWithPayload(row.opcode, payload));
        // The list has space for five parameters, and must receive three.
        const auto params = readAndCheckList<RM_DriverParam>(row.list, 5, RM_STATUS_OK, 3);
        EXPECT_EQ(formatPayload(agent.receivedRequests().at(0)), PAYLOAD_MARK + formatWord(0) + portAndHost);
        EXPECT_STREQ(params[0].name, "first");
        EXPECT_STREQ(params[2].name, "fifth");
        const RM_DriverParam third = {.name = "third",
                                      .low = 1,
                                      .high = 255,
                                      .defaultValue = 30,
                                      .current = 0xFFFFFFFE,
                                      .flags = 5,
                                      .activation = 1,
                                      .help = "help"};
        EXPECT_EQ(memcmp(&params[1], &third, sizeof third), 0) << "all fields of the parameter must be converted";

        // The list needs space for all five parameters that the agent sends, also for the two that the function then
        // leaves out.
        readAndCheckList<RM_DriverParam>(row.list, 4, RM_STATUS_ERROR_BUFFER_TOO_SMALL, 5);
    }
}

TEST_F(RemoteParams, KeepsTheCallersStatusInFirmwareParameters)
{
    // The agent sends the status 0xFB with each parameter, but the function must keep the caller's status: 13 and 14.
    agent.sendOrder(formatOrderToReplyWithPayload(
        opcodes::FIRMWARE_PARAMETERS,
        beginOfReply + formatFirmwareParameter("CGN-BS") + formatFirmwareParameter("CGN-BW")));
    RM_FwParam params[2] = {{.status = 13}, {.status = 14}};
    uint32_t count = 2;
    EXPECT_EQ(RRM_GetFwParams(host, PORT, params, &count), RM_STATUS_OK);
    EXPECT_EQ(formatPayload(agent.receivedRequests().at(0)), PAYLOAD_MARK + formatWord(0) + portAndHost);
    const RM_FwParam first = {.name = "CGN-BS",
                              .minimum = 0,
                              .maximum = 32,
                              .defaultValue = 4,
                              .value = 9,
                              .activation = 5,
                              .status = 13,
                              .text = "help"};
    EXPECT_EQ(memcmp(&params[0], &first, sizeof first), 0) << "all fields except the status must be converted";
    EXPECT_STREQ(params[1].name, "CGN-BW");
    EXPECT_EQ(params[1].status, 14);

    // A list with the capacity 1 or 0 is too small. readAndCheckList() checks the returned status and the needed
    // capacity.
    constexpr uint32_t NEEDED_CAPACITY = 2;
    readAndCheckList<RM_FwParam>(RRM_GetFwParams, 1, RM_STATUS_ERROR_BUFFER_TOO_SMALL, NEEDED_CAPACITY);
    readAndCheckList<RM_FwParam>(RRM_GetFwParams, 0, RM_STATUS_ERROR_BUFFER_TOO_SMALL, NEEDED_CAPACITY);
}

TEST_F(RemoteParams, ChecksTheLengthOfReceivedLists)
{
    // The call changes the caller's count only if the agent accepts the request, and its reply contains data.
    const auto formatReply = [&](const std::string& parameters) {
        return formatOrderToReplyWithPayload(opcodes::DRIVER_PARAMETERS, beginOfReply + parameters);
    };
    const auto formatRefusal = [](RM_STATUS status) {
        constexpr uint32_t UNUSED_EXPLANATION = 5;
        return formatRefuseOrder(opcodes::DRIVER_PARAMETERS,
                                 {.explanation = UNUSED_EXPLANATION, .vendorByte = status, .statusWord = 0});
    };
    // The library's buffer for the reply has space for 160 parameters. So it receives only a part of a reply with MANY
    // parameters.
    constexpr uint32_t CAPACITY = 5, MANY = 200;
    const std::string manyParameters(2 * DRIVER_PARAMETER_SIZE * MANY, '1');
    const struct {
        const char* scenario;
        std::string order;
        uint32_t capacity;
        RM_STATUS status;
        uint32_t expectedCount;
    } rows[] = {
        {"no data", formatReply(""), CAPACITY, RM_STATUS_ERROR_BAD_DATA, CAPACITY},
        {"less than a parameter", formatReply("00000000"), CAPACITY, RM_STATUS_ERROR, 0},
        {"more than the list can contain", formatReply(manyParameters), CAPACITY, RM_STATUS_ERROR_BUFFER_TOO_SMALL,
         MANY},
        {"more than the library's buffer can contain", formatReply(manyParameters), MANY, RM_STATUS_ERROR_BAD_DATA,
         MANY},
        {"a refusal", formatRefusal(RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED), CAPACITY, RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED,
         CAPACITY},
        {"a refusal without a status", formatRefusal(RM_STATUS_OK), CAPACITY, RM_STATUS_ERROR, CAPACITY},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.scenario);
        agent.sendOrder(row.order);
        readAndCheckList<RM_DriverParam>(RRM_GetDriverParams, row.capacity, row.status, row.expectedCount);
        agent.replyNormally();
    }
}

TEST_F(RemoteParams, SetsParametersByNameAndValue)
{
    // A parameter of the driver is sent as text. The agent refuses the request, because it has no such port.
    constexpr int FLAGS = 3;
    EXPECT_EQ(RRM_SetDriverParam(host, PORT, "nodev-tmo=17", FLAGS), RM_STATUS_ERROR_WWN_FORMAT);
    EXPECT_EQ(formatPayload(agent.receivedRequests().back()),
              PAYLOAD_MARK + formatWord(FLAGS) + portAndHost + formatTextField("nodev-tmo=17", 16));

    // The agent refuses the request without a status.
    constexpr uint32_t UNUSED_EXPLANATION = 5;
    agent.sendOrder(
        formatRefuseOrder(opcodes::SET_DRIVER_PARAMETER, {.reason = REASON_OTHER, .explanation = UNUSED_EXPLANATION}));
    EXPECT_EQ(RRM_SetDriverParam(host, PORT, "nodev-tmo=17", FLAGS), RM_STATUS_ERROR);

    // A parameter of the firmware is sent as a record. The reply contains a little-endian number, which says what makes
    // the change take effect (see RM_ParamActivation).
    RM_FwParam param = {.name = "CGN-BS",
                        .minimum = 1,
                        .maximum = 2,
                        .defaultValue = 3,
                        .value = 9,
                        .activation = 0x05060708,
                        .status = 0x0A0B0C0D,
                        .text = "help"};
    agent.sendOrder(formatOrderToReplyWithPayload(opcodes::SET_FIRMWARE_PARAMETER, "00000000 05000000"));
    EXPECT_EQ(RRM_SetFwParam(host, PORT, &param), RM_STATUS_OK);
    EXPECT_EQ(param.activation, 5u);

    // Only the value is sent as a big-endian number. The request ends with 128 unused bytes.
    const std::string numbers = removeBlanks("01000000 02000000 03000000 00000009 08070605 0d0c0b0a");
    EXPECT_EQ(formatPayload(agent.receivedRequests().back()), PAYLOAD_MARK + portAndHost +
                                                                  formatTextField("CGN-BS", 24) + numbers +
                                                                  formatTextField("help", 80) + formatZeros(128));
}

TEST_F(RemoteParams, ReportsFailuresOfFirmwareParametersAndStatistics)
{
    // Set a firmware parameter. Each row contains the reply of the agent, and the expected status and activation.
    constexpr uint32_t UNUSED_EXPLANATION = 5, UNCHANGED = 77;
    const auto formatRefusal = [](uint8_t reason, uint32_t vendorByte) {
        return formatRefuseOrder(opcodes::SET_FIRMWARE_PARAMETER,
                                 {.reason = reason, .explanation = UNUSED_EXPLANATION, .vendorByte = vendorByte});
    };
    // This refusal also says what would make the change take effect. The little-endian number 5 is the second word
    // after the header.
    constexpr uint32_t ACTIVATION = 0x05000000;
    constexpr size_t ACTIVATION_POSITION = 108;
    const std::string refuseWithActivation =
        formatRefuseOrder(opcodes::SET_FIRMWARE_PARAMETER, {.reason = REASON_OTHER,
                                                            .explanation = UNUSED_EXPLANATION,
                                                            .vendorByte = RM_STATUS_ERROR_PARAM_VALUE,
                                                            .statusWord = ACTIVATION,
                                                            .statusWordPosition = ACTIVATION_POSITION});
    const struct {
        const char* scenario;
        std::string order;
        RM_STATUS status;
        uint32_t activation;
    } rows[] = {
        {"refusal with a status and a word", refuseWithActivation, RM_STATUS_ERROR_PARAM_VALUE, 5},
        {"unknown command", formatRefusal(REASON_UNKNOWN_COMMAND, 0), RM_STATUS_ERROR_NOT_SUPPORTED, UNCHANGED},
        {"refusal without a status", formatRefusal(REASON_VENDOR, 0), RM_STATUS_ERROR, UNCHANGED},
        {"short reply", formatOrderToReplyWithPayload(opcodes::SET_FIRMWARE_PARAMETER, "00000000 0500"),
         RM_STATUS_ERROR_BAD_DATA, UNCHANGED},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.scenario);
        agent.sendOrder(row.order);
        RM_FwParam param{.activation = UNCHANGED};
        EXPECT_EQ(RRM_SetFwParam(host, PORT, &param), row.status);
        EXPECT_EQ(param.activation, row.activation);
    }

    // Without an agent, the status is one of the codes for the network, which begin with
    // RM_STATUS_ERROR_HOST_UNREACHABLE.
    agent.stop();
    RM_FwParam param{.activation = UNCHANGED};
    EXPECT_GE(RRM_SetFwParam(host, PORT, &param), RM_STATUS_ERROR_HOST_UNREACHABLE);

    // The statistics of congestion management cannot be read from remote hosts.
    uint32_t size = 48;
    EXPECT_EQ(RRM_GetCongestStats(host, PORT, nullptr, &size, 0), RM_STATUS_ERROR_NOT_SUPPORTED);
}
