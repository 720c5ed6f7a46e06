// CTest runs this file on a simulated host: --scenario none --net jni-converged-ports=10.93.0.1
// docs/testing.md explains these options.
//
// Tests the natives for settings of converged adapters. Only the remote host has such adapters.
#include <gmock/gmock.h>

#include "HbaApi.h"
#include "RmCna.h"
#include "simulation/testing/ConvergedTest.h"
#include "simulation/testing/JavaWrites.h"

using testing::HasSubstr;
using namespace std::literals;

namespace {

// An attribute in a request consists of its tag, the length of its value, and the value. `tag` has eight hexadecimal
// digits. RmAttributes.h lists the tags in decimal.
std::string formatAttribute(const std::string& tag, const std::string& value)
{
    const uint8_t length[] = {0, 0, 0, uint8_t(value.size())};
    return tag + hexText(length, sizeof length) + formatHex(value);
}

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
    const std::string tagsFile = folder.write("tags.cfg", std::string(120, 't'));  // the path of the file
};

}  // namespace

TEST_F(ConvergedSettings, SendsSettingsAndReportsFailures)
{
    // The first and the last byte of this number are 1. So the test fails if the native does not send all four bytes.
    const Java number = createObject("GenericInt").set("value", 0x01000001);
    const std::string numberBytes = {1, 0, 0, 1};

    // The request to set the speed contains a text, which is followed by zeros up to the end of its field. Then follow
    // the mode and the length of the cable.
    constexpr size_t SPEED_FIELD_SIZE = 128;
    std::string speedField = "1Gb";
    speedField.resize(SPEED_FIELD_SIZE);

    constexpr int LINK_CONFIGURATION = 5;
    constexpr bool FACTORY_DEFAULTS = true;

    // The first argument of formatAttribute() is the tag of the attribute that the native sets, in hexadecimal digits.
    const struct {
        const char *native, *opcode;
        JavaList arguments;
        std::string sent;  // expected part of the request, in hexadecimal; if a file is sent, this is its name
    } rows[] = {
        {"JniSetPfcThrottle", opcodes::SET_ADAPTER_ATTRIBUTE, {number}, formatAttribute("00000337", numberBytes)},
        {"JniSetVnTagState", opcodes::SET_ADAPTER_ATTRIBUTE, {number}, formatAttribute("00000248", numberBytes)},
        {"JniSetSRIOVState", opcodes::SET_ADAPTER_ATTRIBUTE, {number}, formatAttribute("00000355", numberBytes)},
        {"JniSetVEPAState", opcodes::SET_ADAPTER_ATTRIBUTE, {number}, formatAttribute("00000361", numberBytes)},
        {"JniSetConfPortSpeed",
         opcodes::SET_ADAPTER_ATTRIBUTE,
         {"8 Gbit/sec"},
         formatAttribute("00000351", "8 Gbit/sec\0"s)},
        {"JniSetVnTagInfo", opcodes::SET_VNTAG_FILE, {tagsFile}, formatHex("tags.cfg\0"s)},
        {"JniSetPhyPortSpeedSettings",
         opcodes::SET_SPEED,
         {"1Gb", PHY_SPEED_FORCE, 5},
         formatHex(speedField) + "00000003" + "00000005"},
        {"JniSetLinkReConfigInfo",
         opcodes::SET_LINK_CONFIGURATION,
         {LINK_CONFIGURATION, FACTORY_DEFAULTS},
         std::string("00000005") + "00000001"},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.native);
        // The agent refuses the request. testRequestFailures() checks that the native reports this, and returns the
        // request that the agent has received.
        JavaList arguments{host, ROCE_NIC};
        arguments.insert(arguments.end(), row.arguments.begin(), row.arguments.end());
        const std::string request =
            sim::testRequestFailures(agent, row.opcode, [&] { return callNative(row.native, arguments); });
        EXPECT_THAT(formatHex(request), HasSubstr(row.sent));
    }
}

TEST_F(ConvergedSettings, AdapterStoresSettings)
{
    const auto number = [](int value) { return createObject("GenericInt").set("value", value); };
    const std::string olderAdapterPath = "Bandcore1/PortDiscoveryAndConfiguration0/",
                      nicPath = "Bandcore3/NICPhysicalHBA0/";
    constexpr int ON = 1, OFF = 0;

    // Each native must change one property of the simulated adapters.
    const struct {
        const char* native;
        JavaList arguments;
        std::string property, value;
    } rows[] = {
        {"JniSetPfcThrottle", {host, FCOE_FUNCTION, number(37)}, olderAdapterPath + "TxThrottle", "37"},
        {"JniSetVnTagState", {host, FIRST_NIC, number(ON)}, olderAdapterPath + "VNTagState", "Enabled"},
        {"JniSetVnTagInfo", {host, THIRD_NIC, tagsFile}, olderAdapterPath + "VNTagProfile3/.Provisioned", "tags.cfg"},
        {"JniSetPhyPortSpeedSettings",
         {host, FIRST_NIC, "1Gb", PHY_SPEED_FORCE, 9},
         olderAdapterPath + "DACCableLength",
         "9"},
        {"JniSetSRIOVState", {host, ROCE_NIC, number(ON)}, nicPath + "SRIOVState", "Enabled"},
        {"JniSetVEPAState", {host, ROCE_NIC, number(ON)}, nicPath + "VEPAState", "Enabled"},
        {"JniSetSRIOVState", {host, ROCE_NIC, number(OFF)}, nicPath + "SRIOVState", "Disabled"},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.native + (" " + row.value));
        EXPECT_NE(agent.query("property " + row.property), row.value);
        EXPECT_EQ(callNative(row.native, row.arguments), RM_STATUS_OK);
        EXPECT_EQ(agent.query("property " + row.property), row.value);
    }
    EXPECT_EQ(agent.query("file tags.cfg"), readFileContent(tagsFile)) << "the host must have received the whole file";

    // A value that is too large is refused.
    EXPECT_EQ(callNative("JniSetPfcThrottle", {host, FCOE_FUNCTION, number(64)}), RM_STATUS_ERROR_PARAM_VALUE);

    // The agent cannot report the speed of a Fibre Channel port as a property. So the test checks this speed below, in
    // the attributes of the port.
    EXPECT_EQ(callNative("JniSetConfPortSpeed", {host, FC_PORT, "8 Gbit/sec"}), RM_STATUS_OK);

    // The attributes of the ports contain the new settings.
    const auto readAttributes = [&](HBA_NAME port) {
        constexpr bool ON_KNOWN_THREAD = false;
        const Java attributes = createObject("HbaPortAttributes");
        EXPECT_EQ(callNative("JniGetAdapterPortAttributes", {host, port, attributes, ON_KNOWN_THREAD}), RM_STATUS_OK);
        return attributes;
    };
    EXPECT_EQ(readAttributes(FCOE_FUNCTION)["pfcThrottleState"], 37);
    EXPECT_EQ(readAttributes(FC_PORT)["forcedLinkSpeed"], "8 Gbit/sec");
    EXPECT_EQ(readAttributes(ROCE_NIC)["sriovState"], OFF);
    EXPECT_EQ(readAttributes(ROCE_NIC)["vepaState"], ON);
}

TEST_F(ConvergedSettings, SelectsAndListsLinkConfigurations)
{
    // The adapter has two link configurations, which these numbers identify. The configuration TWO_LINKS is active.
    constexpr int ONE_LINK = 5, TWO_LINKS = 7, COUNT = 2;
    constexpr bool FACTORY_DEFAULTS = false;
    ASSERT_EQ(callNative("JniSetLinkReConfigInfo", {host, ROCE_NIC, ONE_LINK, FACTORY_DEFAULTS}), RM_STATUS_OK);

    // Java receives the active and the new configuration. Then it receives each configuration with its index.
    const Java list = createObject("LinkReconfigList");
    ASSERT_EQ(callNative("JniGetLinkReConfigInfo", {host, ROCE_NIC, list}), RM_STATUS_OK);
    EXPECT_EQ(list.lastArguments("SetConfigList"), (JavaList{TWO_LINKS, ONE_LINK, COUNT}));
    EXPECT_EQ(list.recordedCalls("AddLCEntry"),
              (JavaList{JavaList{ONE_LINK, "1 x 40 Gb", 0}, JavaList{TWO_LINKS, "2 x 10 Gb", 1}}));

    // The older adapter has no link configurations.
    EXPECT_EQ(callNative("JniGetLinkReConfigInfo", {host, FIRST_NIC, list}), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
}

TEST_F(ConvergedSettings, ConvertsLinkOfVirtualFunctionToPortState)
{
    // The NIC has three virtual functions. The link of each has a different status.
    constexpr uint32_t FUNCTION_COUNT = 3;
    const SizedList list(&RM_VF_LIST::count, FUNCTION_COUNT, &RM_VF_LIST::entries);
    ASSERT_EQ(RM_GetVirtualFunctionList(host, SRIOV_NIC, list), RM_STATUS_OK);

    // Read each function with the management API and with the native. Both must report the same values, except for the
    // status of the link, which the native converts.
    constexpr uint32_t VERSION = 1;
    std::map<int, int64_t> portStates;  // by link status
    for (const HBA_NAME& address : std::span(list->entries, list->count)) {
        RM_VF_PROPERTIES function{VERSION};
        ASSERT_EQ(RM_GetVirtualFunctionProperties(host, SRIOV_NIC, address, &function), RM_STATUS_OK);
        const Java info = createObject("VFInfo");
        ASSERT_EQ(callNative("JniGetVirtualFunctionProperties", {host, SRIOV_NIC, address, info}), RM_STATUS_OK);
        EXPECT_EQ(info["value"], function.vlanId);
        EXPECT_EQ(info["speed"], function.transmitRate);
        portStates[function.linkStatus] = info["portState"].number();
    }
    constexpr int UNKNOWN = -1, DOWN = 0, UP = 1;
    EXPECT_EQ(portStates,
              (std::map<int, int64_t>{
                  {UNKNOWN, HBA_PORTSTATE_UNKNOWN}, {DOWN, HBA_PORTSTATE_LINKDOWN}, {UP, HBA_PORTSTATE_ONLINE}}));
}
