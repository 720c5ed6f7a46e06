// run: simhost --scenario none --net rrm-params=10.44.0.1
#include "rmapi/remote/requests/RrmApiParams.h"

#include <memory>
#include <vector>

#include "RmParams.h"
#include "simulation/testing/CtTest.h"

namespace {

std::string text(const std::string& text, size_t width)
{
    return formatHex(text + std::string(width - text.size(), 0));
}

// Records as they travel.
std::string driverParam(const std::string& name, const std::string& value = "00000011")
{
    return text(name, 32) + "00000001 000000ff 0000001e" + value + "0005 0001" + text("help", 80);
}
std::string fwParam(const std::string& name)
{
    return text(name, 24) + "00000000 00000020 00000004 00000009 0005 0000 000000fb" + text("help", 80);
}

class RemoteParams : public CtTest {
protected:
    // A list in the caller's room, not a record longer: the sanitizer sees what is written behind it.
    template <typename Param, typename List>
    std::vector<Param> read(List list, uint32_t room, RM_STATUS status, uint32_t newCount)
    {
        const auto params = std::make_unique<Param[]>(room);
        uint32_t count = room;
        EXPECT_EQ(list(host, PORT, params.get(), &count), status);
        EXPECT_EQ(count, newCount);
        return {params.get(), params.get() + std::min(room, count)};
    }

    sim::TestAgent agent{"rrm-params=10.44.0.2", "", "none"};
    const HBA_NAME host = agent.host();
    const std::string portAndHost = "100002d0f0010203" + formatHex(host);
};

}  // namespace

TEST_F(RemoteParams, DriverListsComeWithoutAuthentication)
{
    const std::string payload = "00000000 00000000" + driverParam("first") + driverParam("enable-auth") +
                                driverParam("third", "fffffffe") + driverParam("EnableAUTH") + driverParam("fifth");
    const struct {
        RM_STATUS (*list)(HBA_NAME host, HBA_NAME port, RM_DriverParam* params, uint32_t* count);
        const char* opcode;
    } rows[] = {{RRM_GetDriverParams, "107"}, {RRM_GetDriverParamsGlobal, "108"}};
    for (const auto& row : rows) {
        agent.sendOrder("normal");
        agent.sendOrder(formatAcceptOrder(row.opcode, payload));
        const auto params = read<RM_DriverParam>(row.list, 5, 0, 3);
        EXPECT_EQ(formatHex(agent.receivedRequests().at(0).substr(104)), "000000c900000000" + portAndHost);
        EXPECT_STREQ(params[0].name, "first");
        EXPECT_STREQ(params[2].name, "fifth");
        const RM_DriverParam expected = {"third", 1, 255, 30, 0xFFFFFFFE, 5, 1, "help"};
        EXPECT_EQ(memcmp(&params[1], &expected, sizeof expected), 0);
        read<RM_DriverParam>(row.list, 4, 191, 5);
    }
}

TEST_F(RemoteParams, FirmwareListsLeaveTheCallersStatus)
{
    agent.sendOrder(formatAcceptOrder("18b", "00000000 00000000" + fwParam("CGN-BS") + fwParam("CGN-BW")));
    RM_FwParam params[2] = {{.status = 13}, {.status = 14}};
    uint32_t count = 2;
    EXPECT_EQ(RRM_GetFwParams(host, PORT, params, &count), 0u);
    EXPECT_EQ(formatHex(agent.receivedRequests().at(0).substr(104)), "000000c900000000" + portAndHost);
    const RM_FwParam expected = {"CGN-BS", 0, 32, 4, 9, 5, 13, "help"};
    EXPECT_EQ(memcmp(&params[0], &expected, sizeof expected), 0);
    EXPECT_STREQ(params[1].name, "CGN-BW");
    EXPECT_EQ(params[1].status, 14);
    read<RM_FwParam>(RRM_GetFwParams, 1, 191, 2);
    read<RM_FwParam>(RRM_GetFwParams, 0, 191, 2);
}

TEST_F(RemoteParams, ListsEndWithWhatArrived)
{
    const struct {
        const char* what;
        std::string order;
        uint32_t room;
        RM_STATUS status;
        uint32_t count;
    } rows[] = {
        {"nothing", formatAcceptOrder("107", "00000000 00000000"), 5, 188, 5},
        {"less than a record", formatAcceptOrder("107", "00000000 00000000 00000000"), 5, 1, 0},
        {"far too many", formatAcceptOrder("107", "00000000 00000000" + std::string(2 * 132 * 200, '1')), 5, 191, 200},
        {"more than a reply holds", formatAcceptOrder("107", "00000000 00000000" + std::string(2 * 132 * 200, '1')),
         200, 188, 200},
        {"a refusal", "refuse 107 ff 5 fb 112 0", 5, 251, 5},
        {"a refusal without a reason", "refuse 107 ff 5 0 112 0", 5, 1, 5},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        agent.sendOrder(row.order);
        read<RM_DriverParam>(RRM_GetDriverParams, row.room, row.status, row.count);
        agent.sendOrder("normal");
    }
}

TEST_F(RemoteParams, AreSetByNameAndValue)
{
    EXPECT_EQ(RRM_SetDriverParam(host, PORT, "nodev-tmo=17", 3), 5u) << "the agent has no such port";
    EXPECT_EQ(formatHex(agent.receivedRequests().back().substr(104)),
              "000000c900000003" + portAndHost + formatHex("nodev-tmo=17") + "00000000");
    agent.sendOrder("refuse 117 9 5 0");
    EXPECT_EQ(RRM_SetDriverParam(host, PORT, "nodev-tmo=17", 3), 1u);

    RM_FwParam param = {"CGN-BS", 1, 2, 3, 9, 0x05060708, 0x0A0B0C0D, "help"};
    agent.sendOrder(formatAcceptOrder("18a", "00000000 05000000"));
    EXPECT_EQ(RRM_SetFwParam(host, PORT, &param), 0u);
    EXPECT_EQ(param.activation, 5u);
    EXPECT_EQ(formatHex(agent.receivedRequests().back().substr(104)), "000000c9" + portAndHost + text("CGN-BS", 24) +
                                                                          "01000000"
                                                                          "02000000"
                                                                          "03000000"
                                                                          "00000009"
                                                                          "08070605"
                                                                          "0d0c0b0a" +
                                                                          text("help", 80) + std::string(2 * 128, '0'));
}

TEST_F(RemoteParams, SettingFirmwareTellsWhyItFailed)
{
    const struct {
        std::string order;
        RM_STATUS status;
        uint32_t activation;
    } rows[] = {
        {"refuse 18a 9 5 15 108 05000000", 21, 5},
        {"refuse 18a 1 5 0", 2, 77},
        {"refuse 18a ff 5 0", 1, 77},
        {formatAcceptOrder("18a", "00000000 0500"), 188, 77},
    };
    for (const auto& row : rows) {
        agent.sendOrder(row.order);
        RM_FwParam param{.activation = 77};
        EXPECT_EQ(RRM_SetFwParam(host, PORT, &param), row.status) << row.order;
        EXPECT_EQ(param.activation, row.activation) << row.order;
    }
    agent.stop();
    RM_FwParam param{.activation = 77};
    EXPECT_GE(RRM_SetFwParam(host, PORT, &param), 301u);
    uint32_t size = 48;
    EXPECT_EQ(RRM_GetCongestStats(host, PORT, nullptr, &size, 0), 2u);
}
