// run: simhost --scenario none --net jni-converged-ports=10.93.0.1
// Tests the natives for settings of converged adapters. Only the remote host has such adapters.
#include <gmock/gmock.h>

#include "HbaApi.h"
#include "RmCna.h"
#include "simulation/testing/ConvergedTest.h"
#include "simulation/testing/JavaWrites.h"

using testing::HasSubstr;

namespace {

class ConvergedSettings : public testing::Test, protected sim::FrontEnd {
protected:
    ConvergedSettings() { EXPECT_EQ(callNative("JniLoadRmApi"), RM_STATUS_OK); }
    ~ConvergedSettings() override
    {
        callNative("JniUnloadRmApi");
        EXPECT_EQ(takeJniWarnings(), "");
    }

    const sim::TestAgent& agent = resetConvergedAgent("jni-converged-ports=10.93.0.2");
    const HBA_NAME host = agent.host();
    const TestFolder folder;
    const std::string tags = folder.write("tags.cfg", std::string(120, 't'));
};

}  // namespace

TEST_F(ConvergedSettings, SendsSettingsAndReportsFailures)
{
    const Java number = createObject("GenericInt").set("value", 0x01000001);
    const struct {
        const char *native, *opcode;
        JavaList arguments;
        std::string sent;  // hexadecimal text that the request must contain
    } rows[] = {
        {"JniSetPfcThrottle", "457", {number}, "00000337 00000004 01000001"},
        {"JniSetVnTagState", "457", {number}, "00000248 00000004 01000001"},
        {"JniSetSRIOVState", "457", {number}, "00000355 00000004 01000001"},
        {"JniSetVEPAState", "457", {number}, "00000361 00000004 01000001"},
        {"JniSetConfPortSpeed", "457", {"8 Gbit/sec"}, "00000351 0000000b" + formatHex("8 Gbit/sec") + "00"},
        {"JniSetVnTagInfo", "458", {tags}, formatHex("tags.cfg") + "00"},
        {"JniSetPhyPortSpeedSettings",
         "12d",
         {"1Gb", 3, 5},
         formatHex("1Gb") + std::string(250, '0') + "00000003 00000005"},
        {"JniSetLinkReConfigInfo", "740", {5, true}, "00000005 00000001"},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.native);
        JavaList arguments{host, ROCE_NIC};
        arguments.insert(arguments.end(), row.arguments.begin(), row.arguments.end());
        const std::string request =
            sim::testRequestFailures(agent, row.opcode, [&] { return callNative(row.native, arguments); });
        EXPECT_THAT(formatHex(request), HasSubstr(formatHex(parseHex(row.sent))));
    }
}

TEST_F(ConvergedSettings, AdapterStoresSettings)
{
    const auto number = [](int value) { return createObject("GenericInt").set("value", value); };
    const std::string olderAdapter = "Bandcore1/PortDiscoveryAndConfiguration0/", nic = "Bandcore3/NICPhysicalHBA0/";
    const struct {
        const char* native;
        JavaList arguments;
        std::string property, value;
    } rows[] = {
        {"JniSetPfcThrottle", {host, FCOE_FUNCTION, number(37)}, olderAdapter + "TxThrottle", "37"},
        {"JniSetVnTagState", {host, FIRST_NIC, number(1)}, olderAdapter + "VNTagState", "Enabled"},
        {"JniSetVnTagInfo", {host, THIRD_NIC, tags}, olderAdapter + "VNTagProfile3/.Provisioned", "tags.cfg"},
        {"JniSetPhyPortSpeedSettings",
         {host, FIRST_NIC, "1Gb", PHY_SPEED_FORCE, 9},
         olderAdapter + "DACCableLength",
         "9"},
        {"JniSetSRIOVState", {host, ROCE_NIC, number(1)}, nic + "SRIOVState", "Enabled"},
        {"JniSetVEPAState", {host, ROCE_NIC, number(1)}, nic + "VEPAState", "Enabled"},
        {"JniSetSRIOVState", {host, ROCE_NIC, number(0)}, nic + "SRIOVState", "Disabled"},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.native);
        EXPECT_NE(agent.query("property " + row.property), row.value);
        EXPECT_EQ(callNative(row.native, row.arguments), RM_STATUS_OK);
        EXPECT_EQ(agent.query("property " + row.property), row.value);
    }
    EXPECT_EQ(agent.query("file tags.cfg"), contentOf(tags));

    // The link speed of a Fibre Channel port, and a value that is too large
    EXPECT_EQ(callNative("JniSetConfPortSpeed", {host, FC_PORT, "8 Gbit/sec"}), RM_STATUS_OK);
    EXPECT_EQ(callNative("JniSetPfcThrottle", {host, FCOE_FUNCTION, number(64)}), RM_STATUS_ERROR_PARAM_VALUE);

    // The attributes of the ports contain the new settings.
    const auto readAttributes = [&](HBA_NAME port) {
        const Java attributes = createObject("HbaPortAttributes");
        EXPECT_EQ(callNative("JniGetAdapterPortAttributes", {host, port, attributes, false}), RM_STATUS_OK);
        return attributes;
    };
    EXPECT_EQ(readAttributes(FCOE_FUNCTION)["pfcThrottleState"], 37);
    EXPECT_EQ(readAttributes(FC_PORT)["forcedLinkSpeed"], "8 Gbit/sec");
    EXPECT_EQ((JavaList{readAttributes(ROCE_NIC)["sriovState"], readAttributes(ROCE_NIC)["vepaState"]}),
              (JavaList{0, 1}));
}

TEST_F(ConvergedSettings, SelectsAndListsLinkConfigurations)
{
    constexpr int ACTIVE = 7, CONFIGURED = 5;
    const Java list = createObject("LinkReconfigList");
    ASSERT_EQ(callNative("JniSetLinkReConfigInfo", {host, ROCE_NIC, CONFIGURED, false}), RM_STATUS_OK);
    ASSERT_EQ(callNative("JniGetLinkReConfigInfo", {host, ROCE_NIC, list}), RM_STATUS_OK);
    EXPECT_EQ(list.lastArguments("SetConfigList"), (JavaList{ACTIVE, CONFIGURED, 2}));
    EXPECT_EQ(list.recordedCalls("AddLCEntry"), (JavaList{JavaList{5, "1 x 40 Gb", 0}, JavaList{7, "2 x 10 Gb", 1}}));
    EXPECT_EQ(callNative("JniGetLinkReConfigInfo", {host, FIRST_NIC, list}), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
}

TEST_F(ConvergedSettings, ConvertsLinkOfVirtualFunctionToPortState)
{
    const SizedList list(&RM_VF_LIST::count, 3, &RM_VF_LIST::entries);
    ASSERT_EQ(RM_GetVirtualFunctionList(host, SRIOV_NIC, list), RM_STATUS_OK);
    std::map<int, int64_t> states;
    for (const HBA_NAME& address : std::span(list->entries, list->count)) {
        RM_VF_PROPERTIES function{1};
        ASSERT_EQ(RM_GetVirtualFunctionProperties(host, SRIOV_NIC, address, &function), RM_STATUS_OK);
        const Java info = createObject("VFInfo");
        ASSERT_EQ(callNative("JniGetVirtualFunctionProperties", {host, SRIOV_NIC, address, info}), RM_STATUS_OK);
        EXPECT_EQ(info["value"], function.vlanId);
        EXPECT_EQ(info["speed"], function.transmitRate);
        states[function.linkStatus] = info["portState"].number();
    }
    constexpr int UNKNOWN = -1, DOWN = 0, UP = 1;
    EXPECT_EQ(states,
              (std::map<int, int64_t>{
                  {UNKNOWN, HBA_PORTSTATE_UNKNOWN}, {DOWN, HBA_PORTSTATE_LINKDOWN}, {UP, HBA_PORTSTATE_ONLINE}}));
}
