// run: simhost --net jni-demo=10.89.0.1
// Demo mode cannot be disabled, and its table of invented adapters is filled only once. So each test that changes an
// adapter uses another one, and the test that reads all adapters comes before them.
#include "jni/cna/tests/CnaTest.h"

using testing::_;

namespace {

class Demo : public CnaTest {
protected:
    Demo() : CnaTest("jni-demo=10.89.0.2") { callNative("JniMorvaneMockupEnabled"); }
    ~Demo() override { EXPECT_THAT(agent.receivedRequests(), testing::IsEmpty()); }

    static void selectAdapter(int slot) { EXPECT_EQ(callNative("JniSetAdapterTestID", {slot}), RM_STATUS_OK); }
    Java readConfig() const
    {
        const Java info = createObject("AdapterConfigInfo");
        EXPECT_EQ(callNative("JniGetAdapterConfigInfo", {host, ROCE_NIC, info}), RM_STATUS_OK);
        return info;
    }
    Java readChannels(const Java& port) const
    {
        const Java info = createObject("ChannelInfo");
        EXPECT_EQ(callNative("JniGetChannelInfo", {host, port, info, false}), RM_STATUS_OK);
        return info;
    }

    static Java getFunctions(const Java& config, int port) { return config["portConfigs"][port]["functionConfigs"]; }
    // Returns a digit for the protocol of each function (RM_FunctionProtocol), and a blank after each port.
    static std::string formatProtocols(const Java& config)
    {
        std::string text;
        for (const Java& port : config["portConfigs"].elements()) {
            for (const Java& function : port["functionConfigs"].elements())
                text += std::to_string(function["functionProtocol"].number());
            text += " ";
        }
        return text;
    }
    static int getCapabilityBits(const Java& info)
    {
        int bits = 0;
        for (int bit = 1; bit <= 6; ++bit)
            bits |= (info[("capability" + std::to_string(bit)).c_str()] == true) << bit;
        return bits;
    }
};

struct ExpectedAdapter {
    const char* active;  // the protocols of the functions, see formatProtocols()
    int mode, offeredModes, capabilities, profiles;
    std::array<int, 4> limits;
    int maxFunctions = 0;
    const char* configured = active;
};

// clang-format off
const ExpectedAdapter EXPECTED_ADAPTERS[] = {
    // active protocols, mode, offered modes, capabilities, profiles, limits, maximum of functions, configured protocols
    {"1211 1311 ",           0, 0x01, 0x12, 8, {2, 2, 2, 2}, 0, "0211 1311 "},
    {"1231 1321 1321 1321 ", 0, 0x01, 0x16, 7, {2, 2, 2, 1}},
    {"1111 1111 ",           1, 0x01, 0x06, 6, {8, 2, 2, 2}},
    {"1200 1200 ",           0, 0x01, 0x16, 8, {2, 2, 2, 2}, 0, "1000 1000 "},
    {"12111111 13111111 ",   2, 0x0E, 0x16, 7, {16, 2, 2, 2}},
    {"1111 1111 1111 1111 ", 3, 0x0E, 0x16, 9, {16, 4, 4, 4}},
    {"1211 1311 ",           4, 0x0E, 0x16, 7, {2, 2, 2, 2}},
    {"1211 1311 ",           5, 0x10, 0x10, 7, {2, 2, 2, 2}, 8},
    {"1000 1000 ",           0, 0x01, 0x16, 7, {2, 2, 2, 2}, 8, "1100 1100 "},
    {"12 13 13 13 ",         5, 0x10, 0x10, 7, {2, 2, 2, 2}, 8},
    {"12111211 12111311 ",   5, 0x10, 0x10, 7, {2, 2, 2, 2}, 16},
    {"1111 1111 ",           6, 0x20, 0x06, 6, {8, 2, 2, 2}},
    {"1111 1111 ",           8, 0x00, 0x06, 6, {8, 2, 2, 2}},
};
// clang-format on

}  // namespace

TEST_F(Demo, KeepsChangeBeforeFirstRead)
{
    selectAdapter(15);
    EXPECT_EQ(callNative("JniSetAriFuncs", {host, ROCE_NIC, 64 + 9}), RM_STATUS_OK);
    EXPECT_EQ(readConfig()["rebootConfig"]["maxFuncCount"], 9);
}

TEST_F(Demo, ReportsAdapterOfEachIndex)
{
    for (int index = 0; index < int(std::size(EXPECTED_ADAPTERS)); ++index) {
        SCOPED_TRACE(index);
        const ExpectedAdapter& slot = EXPECTED_ADAPTERS[index];
        selectAdapter(index);
        const Java info = readConfig(), active = info["activeConfig"], configured = info["rebootConfig"];
        EXPECT_EQ(formatProtocols(active), slot.active);
        EXPECT_EQ(formatProtocols(configured), slot.configured);
        EXPECT_EQ(getCapabilityBits(info), slot.capabilities);
        const int ports = active["portConfigs"].size(), functions = getFunctions(active, 0).size();
        const int storage = index == 0 ? 2 : 4, profile = index == 5 ? 30 : index == 8 ? 23 : 20;
        JavaList limits(slot.limits.begin(), slot.limits.end());
        limits.resize(32, 0);
        EXPECT_EQ(getValues(info, {"version", "hbaCount", "portCount", "maxFcoePfCount", "maxIscsiPfCount",
                                   "protocolLimits", "rebootRequired"}),
                  (JavaList{index == 7 || index == 10 ? 4 : 2, ports, ports, storage, storage, limits, false}));
        JavaList header{profile, true, false, ports, functions, slot.maxFunctions, slot.maxFunctions, false};
        EXPECT_EQ(active.lastArguments("SetAdapterConfig"), header);
        header[1] = index == 7;
        EXPECT_EQ(configured.lastArguments("SetAdapterConfig"), header);
        EXPECT_EQ(collectValues(active["portConfigs"], "mcType"), JavaList(ports, slot.mode));
        EXPECT_EQ(collectValues(configured["portConfigs"], "mcType"), JavaList(ports, slot.mode));
        EXPECT_EQ(info["profileList"].size(), slot.profiles);

        for (int port = 0; port < ports; ++port) {
            const Java first = getFunctions(configured, port)[0], portChannels = readChannels(first["mac"]);
            EXPECT_EQ(getValues(first, {"nic", "roce", "mayBeNone", "sriovEnabled"}),
                      (JavaList{true, true, true, index == 7}));
            EXPECT_THAT(first["mac"].bytes(), testing::ElementsAre(0x02, 0xD0, 0xF0, _, _, _, 0, 0));
            EXPECT_EQ(portChannels.lastArguments("setChannelInfo"), (JavaList{0, 0, 0, 0, slot.offeredModes}));
            EXPECT_EQ(collectValues(portChannels["channelList"], "functionNumber"),
                      collectValues(getFunctions(active, port), "functionNumber"));
            EXPECT_EQ(portChannels["channelList"][1]["lpvid"], 20);
        }
    }

    // Adapter 5 has two additional profiles.
    selectAdapter(5);
    const Java profiles = readConfig()["profileList"];
    EXPECT_EQ(collectValues(profiles, "profileId"), (JavaList{18, 19, 20, 21, 22, 23, 24, 30, 31}));
    EXPECT_EQ(collectValues(profiles, "roce"), (JavaList{false, false, true, true, false, false, false, false, false}));
    EXPECT_EQ(collectValues(profiles, "nicOnly"),
              (JavaList{false, false, false, false, false, true, true, true, true}));
    EXPECT_EQ(profiles[8]["description"], "NIC-Only, high octane");

    // Invalid indexes are ignored.
    for (const int invalidIndex : {-1, 16}) {
        selectAdapter(invalidIndex);
        callNative("JniMorvaneMockReboot", {invalidIndex});
        EXPECT_EQ(readConfig()["profileList"].size(), 9);
    }

    // The last entries of the table have no ports.
    for (const int empty : {13, 14, 15}) {
        selectAdapter(empty);
        EXPECT_EQ(formatProtocols(readConfig()["activeConfig"]) + formatProtocols(readConfig()["rebootConfig"]), "");
        EXPECT_EQ(readConfig()["profileList"].size(), 0);
        EXPECT_EQ(callNative("JniGetChannelInfo", {host, LOCAL_HOST, createObject("ChannelInfo"), false}),
                  RM_STATUS_ERROR);
    }
}

TEST_F(Demo, ChangesChannelsOfOnePort)
{
    selectAdapter(2);
    HBA_NAME port = getFunctions(readConfig()["rebootConfig"], 1)[0]["mac"].name();
    port.wwn[7] = 0xFF;  // does not belong to the MAC address

    // Change a channel, and add a channel for a new function.
    const Java info = readChannels(port);
    info["channelList"][1].set("functionType", 4).set("logicalLinkStatus", 1).set("lpvid", 99).set("innerVlanID", 7);
    info["channelList"][1].set("bandwidthMinimumInt", -1).set("bandwidthMaximumInt", 50);
    info["channelList"].call("add", {createObject("ChannelEntry").set("functionNumber", 40).set("lpvid", 5)});
    EXPECT_EQ(callNative("JniSetChannelInfo", {host, port, info, 1, false}), RM_STATUS_OK);

    const Java list = readChannels(port)["channelList"];
    EXPECT_EQ(list[1].lastArguments("SetQEVChannelEntry"), (JavaList{3, 4, LOCAL_HOST, 1, 99, 25, 50}));
    EXPECT_EQ(list[4].lastArguments("SetQEVChannelEntry"), (JavaList{40, 0, LOCAL_HOST, 0, 5, 0, 0}));
    EXPECT_EQ(readChannels(getFunctions(readConfig()["rebootConfig"], 0)[0]["mac"])["channelList"][1]["lpvid"], 20);
    EXPECT_EQ(callNative("JniSetChannelInfo", {host, ROCE_NIC, info, 1, false}), RM_STATUS_ERROR);
}

TEST_F(Demo, ConfigurationIsActiveAfterMockReboot)
{
    selectAdapter(7);
    const Java info = readConfig(), newConfig = info["rebootConfig"];
    eraseLastElement(newConfig.set("profileID", 23), "portConfigs");
    eraseLastElement(newConfig["portConfigs"][0], "functionConfigs");
    getFunctions(newConfig, 0)[0].set("sriovEnabled", false);
    getFunctions(newConfig, 0)[1].set("functionProtocol", 3);

    // Restoring the defaults has no effect, and only the mock reboot of this adapter activates the configuration.
    EXPECT_EQ(callNative("JniSetAdapterConfigInfo", {host, ROCE_NIC, info}), RM_STATUS_OK);
    EXPECT_EQ(callNative("JniSetAdapterConfigDefaults", {host, ROCE_NIC}), RM_STATUS_OK);
    callNative("JniMorvaneMockReboot", {6});
    const Java pending = readConfig();
    EXPECT_EQ(pending["rebootRequired"], true);
    EXPECT_EQ(formatProtocols(pending["activeConfig"]), "1211 1311 ");
    EXPECT_EQ(getValues(getFunctions(pending["rebootConfig"], 0)[0], {"nic", "mayBeNone", "sriovEnabled"}),
              (JavaList{true, true, false}));

    callNative("JniMorvaneMockReboot", {7});
    const Java rebooted = readConfig();
    EXPECT_EQ(rebooted["rebootRequired"], false);
    EXPECT_EQ(formatProtocols(rebooted["activeConfig"]), "131 1311 ");
    EXPECT_EQ(rebooted["activeConfig"].lastArguments("SetAdapterConfig"),
              (JavaList{23, false, false, 2, 3, 8, 8, true}));
}

TEST_F(Demo, DividesFunctionsAmongPorts)
{
    selectAdapter(8);
    constexpr int OK = RM_STATUS_OK, INVALID = RM_STATUS_ERROR_INVALID_ARG;
    const struct {
        int count, result, maxFunctions, functionsPerPort;
    } rows[] = {
        {16, OK, 16, 8},     {33, OK, 33, 16},    {7, OK, 7, 3},  // the adapter has two ports
        {-1, OK, 7, 3},                                           // requests the default, which changes nothing
        {-2, INVALID, 7, 3}, {34, INVALID, 7, 3},
    };
    for (const auto& [count, result, maxFunctions, functionsPerPort] : rows) {
        EXPECT_EQ(callNative("JniSetAriFuncs", {host, ROCE_NIC, count}), result) << count;
        const Java info = readConfig();
        EXPECT_EQ(getValues(info["rebootConfig"], {"maxFuncCount", "iplMaxFunctionCount", "functionCount"}),
                  (JavaList{maxFunctions, 8, functionsPerPort}));
        EXPECT_EQ(getFunctions(info["rebootConfig"], 1).size(), functionsPerPort);
        EXPECT_EQ(info["rebootRequired"], false);
    }
}
