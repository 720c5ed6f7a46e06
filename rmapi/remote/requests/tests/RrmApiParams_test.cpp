// run: simhost --scenario none --net rrm-params=10.44.0.1
#include "rmapi/remote/requests/RrmApiParams.h"

#include <memory>
#include <vector>

#include "RmParams.h"
#include "simulation/testing/CtTest.h"

namespace {

// Returns the text in hexadecimal, filled with zeros to this width.
std::string formatText(const std::string& formatText, size_t width)
{
    return formatHex(formatText + std::string(width - formatText.size(), 0));
}

// These functions return a record in hexadecimal, as agents send it.
std::string formatDriverParam(const std::string& name, const std::string& value = "00000011")
{
    return formatText(name, 32) + "00000001 000000ff 0000001e" + value + "0005 0001" + formatText("help", 80);
}
std::string formatFwParam(const std::string& name)
{
    return formatText(name, 24) + "00000000 00000020 00000004 00000009 0005 0000 000000fb" + formatText("help", 80);
}

class RemoteParams : public CtTest {
protected:
    // Reads a list of parameters, and checks the status and the returned count. The list has exactly the given
    // capacity, so the address sanitizer reports each write behind the list.
    template <typename Param, typename List>
    std::vector<Param> readList(List list, uint32_t capacity, RM_STATUS status, uint32_t newCount)
    {
        const auto params = std::make_unique<Param[]>(capacity);
        uint32_t count = capacity;
        EXPECT_EQ(list(host, PORT, params.get(), &count), status);
        EXPECT_EQ(count, newCount);
        return {params.get(), params.get() + std::min(capacity, count)};
    }

    sim::TestAgent agent{"rrm-params=10.44.0.2", "", "none"};
    const HBA_NAME host = agent.host();
    const std::string portAndHost = "100002d0f0010203" + formatHex(host);
};

}  // namespace

TEST_F(RemoteParams, LeavesOutAuthenticationParametersOfTheDriver)
{
    const std::string payload = "00000000 00000000" + formatDriverParam("first") + formatDriverParam("enable-auth") +
                                formatDriverParam("third", "fffffffe") + formatDriverParam("EnableAUTH") +
                                formatDriverParam("fifth");
    const struct {
        RM_STATUS (*list)(HBA_NAME host, HBA_NAME port, RM_DriverParam* params, uint32_t* count);
        const char* opcode;
    } rows[] = {{RRM_GetDriverParams, "107"}, {RRM_GetDriverParamsGlobal, "108"}};
    for (const auto& row : rows) {
        agent.sendOrder("normal");
        agent.sendOrder(formatAcceptOrder(row.opcode, payload));
        const auto params = readList<RM_DriverParam>(row.list, 5, RM_STATUS_OK, 3);
        EXPECT_EQ(formatHex(agent.receivedRequests().at(0).substr(CT_GS3_HEADER_SIZE)),
                  "000000c900000000" + portAndHost);
        EXPECT_STREQ(params[0].name, "first");
        EXPECT_STREQ(params[2].name, "fifth");
        const RM_DriverParam expected = {"third", 1, 255, 30, 0xFFFFFFFE, 5, 1, "help"};
        EXPECT_EQ(memcmp(&params[1], &expected, sizeof expected), 0);

        // The list is too small.
        readList<RM_DriverParam>(row.list, 4, RM_STATUS_ERROR_BUFFER_TOO_SMALL, 5);
    }
}

TEST_F(RemoteParams, KeepsTheCallersStatusInFirmwareParameters)
{
    agent.sendOrder(formatAcceptOrder("18b", "00000000 00000000" + formatFwParam("CGN-BS") + formatFwParam("CGN-BW")));
    RM_FwParam params[2] = {{.status = 13}, {.status = 14}};
    uint32_t count = 2;
    EXPECT_EQ(RRM_GetFwParams(host, PORT, params, &count), RM_STATUS_OK);
    EXPECT_EQ(formatHex(agent.receivedRequests().at(0).substr(CT_GS3_HEADER_SIZE)), "000000c900000000" + portAndHost);
    const RM_FwParam expected = {"CGN-BS", 0, 32, 4, 9, 5, 13, "help"};
    EXPECT_EQ(memcmp(&params[0], &expected, sizeof expected), 0);
    EXPECT_STREQ(params[1].name, "CGN-BW");
    EXPECT_EQ(params[1].status, 14);

    // The list is too small.
    readList<RM_FwParam>(RRM_GetFwParams, 1, RM_STATUS_ERROR_BUFFER_TOO_SMALL, 2);
    readList<RM_FwParam>(RRM_GetFwParams, 0, RM_STATUS_ERROR_BUFFER_TOO_SMALL, 2);
}

TEST_F(RemoteParams, ChecksTheLengthOfReceivedLists)
{
    const struct {
        const char* what;
        std::string order;
        uint32_t capacity;
        RM_STATUS status;
        uint32_t count;
    } rows[] = {
        {.what = "no data",
         .order = formatAcceptOrder("107", "00000000 00000000"),
         .capacity = 5,
         .status = RM_STATUS_ERROR_BAD_DATA,
         .count = 5},
        {.what = "less than a record",
         .order = formatAcceptOrder("107", "00000000 00000000 00000000"),
         .capacity = 5,
         .status = RM_STATUS_ERROR,
         .count = 0},
        {.what = "more records than the capacity of the list",
         .order = formatAcceptOrder("107", "00000000 00000000" + std::string(2 * 132 * 200, '1')),
         .capacity = 5,
         .status = RM_STATUS_ERROR_BUFFER_TOO_SMALL,
         .count = 200},
        {.what = "more records than a reply can contain",
         .order = formatAcceptOrder("107", "00000000 00000000" + std::string(2 * 132 * 200, '1')),
         .capacity = 200,
         .status = RM_STATUS_ERROR_BAD_DATA,
         .count = 200},
        {.what = "a refusal",
         .order = "refuse 107 ff 5 fb 112 0",
         .capacity = 5,
         .status = RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED,
         .count = 5},
        {.what = "a refusal without a status",
         .order = "refuse 107 ff 5 0 112 0",
         .capacity = 5,
         .status = RM_STATUS_ERROR,
         .count = 5},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        agent.sendOrder(row.order);
        readList<RM_DriverParam>(RRM_GetDriverParams, row.capacity, row.status, row.count);
        agent.sendOrder("normal");
    }
}

TEST_F(RemoteParams, SetsParametersByNameAndValue)
{
    // A parameter of the driver
    EXPECT_EQ(RRM_SetDriverParam(host, PORT, "nodev-tmo=17", 3), RM_STATUS_ERROR_WWN_FORMAT)
        << "the agent has no such port";
    EXPECT_EQ(formatHex(agent.receivedRequests().back().substr(CT_GS3_HEADER_SIZE)),
              "000000c900000003" + portAndHost + formatHex("nodev-tmo=17") + "00000000");
    agent.sendOrder("refuse 117 9 5 0");
    EXPECT_EQ(RRM_SetDriverParam(host, PORT, "nodev-tmo=17", 3), RM_STATUS_ERROR);

    // A parameter of the firmware
    RM_FwParam param = {"CGN-BS", 1, 2, 3, 9, 0x05060708, 0x0A0B0C0D, "help"};
    agent.sendOrder(formatAcceptOrder("18a", "00000000 05000000"));
    EXPECT_EQ(RRM_SetFwParam(host, PORT, &param), RM_STATUS_OK);
    EXPECT_EQ(param.activation, 5u);
    EXPECT_EQ(formatHex(agent.receivedRequests().back().substr(CT_GS3_HEADER_SIZE)),
              "000000c9" + portAndHost + formatText("CGN-BS", 24) +
                  "01000000"
                  "02000000"
                  "03000000"
                  "00000009"
                  "08070605"
                  "0d0c0b0a" +
                  formatText("help", 80) + std::string(2 * 128, '0'));
}

TEST_F(RemoteParams, ReturnsWhyAFirmwareParameterWasNotSet)
{
    const struct {
        std::string order;
        RM_STATUS status;
        uint32_t activation;
    } rows[] = {
        {.order = "refuse 18a 9 5 15 108 05000000", .status = RM_STATUS_ERROR_PARAM_VALUE, .activation = 5},
        {.order = "refuse 18a 1 5 0", .status = RM_STATUS_ERROR_NOT_SUPPORTED, .activation = 77},
        {.order = "refuse 18a ff 5 0", .status = RM_STATUS_ERROR, .activation = 77},
        {.order = formatAcceptOrder("18a", "00000000 0500"), .status = RM_STATUS_ERROR_BAD_DATA, .activation = 77},
    };
    for (const auto& row : rows) {
        agent.sendOrder(row.order);
        RM_FwParam param{.activation = 77};
        EXPECT_EQ(RRM_SetFwParam(host, PORT, &param), row.status) << row.order;
        EXPECT_EQ(param.activation, row.activation) << row.order;
    }

    // Without an agent, the status is one of the transport, which begin with 301.
    agent.stop();
    RM_FwParam param{.activation = 77};
    EXPECT_GE(RRM_SetFwParam(host, PORT, &param), RM_STATUS_ERROR_HOST_UNREACHABLE);

    // The statistics of congestion management cannot be read from remote hosts.
    uint32_t size = 48;
    EXPECT_EQ(RRM_GetCongestStats(host, PORT, nullptr, &size, 0), RM_STATUS_ERROR_NOT_SUPPORTED);
}
