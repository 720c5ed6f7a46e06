// CTest runs this file on a simulated host: --net jni-demo=10.89.0.1
// docs/testing.md explains this option.
//
// In demo mode, the natives show demo adapters, which do not exist. Demo mode cannot be disabled, and its table of
// adapters is filled only once. So each test changes an adapter of its own. The first two tests must run first: one
// needs an empty table, and the other needs unchanged adapters.
#include "jni/cna/tests/CnaTest.h"

using testing::_;

namespace {

class Demo : public CnaTest {
protected:
    Demo() : CnaTest("jni-demo=10.89.0.2") { callNative("JniMorvaneMockupEnabled"); }
    ~Demo() override
    {
        EXPECT_THAT(agent.receivedRequests(), testing::IsEmpty()) << "demo adapters do not exist on any host";
    }

    static void selectAdapter(int index) { EXPECT_EQ(callNative("JniSetAdapterTestID", {index}), RM_STATUS_OK); }
    static constexpr HBA_NAME ANY_PORT = ROCE_NIC;  // for natives that change the selected adapter as a whole
    Java readConfig() const
    {
        const Java info = createObject("AdapterConfigInfo");
        EXPECT_EQ(callNative("JniGetAdapterConfigInfo", {host, ANY_PORT, info}), RM_STATUS_OK);
        return info;
    }
    static constexpr bool MODE_AND_CHANNELS = false;  // the last argument of JniGetChannelInfo()
    Java readChannels(const Java& port) const
    {
        const Java info = createObject("ChannelInfo");
        EXPECT_EQ(callNative("JniGetChannelInfo", {host, port, info, MODE_AND_CHANNELS}), RM_STATUS_OK);
        return info;
    }
    Java writeChannels(const Java& port, const Java& info) const
    {
        constexpr int CAN_CHANGE_PROTOCOL = 1;
        constexpr bool LOCKS_PROTOCOL_AND_LINK = false;
        return callNative("JniSetChannelInfo", {host, port, info, CAN_CHANGE_PROTOCOL, LOCKS_PROTOCOL_AND_LINK});
    }

    static Java getFunctions(const Java& config, int port) { return config["portConfigs"][port]["functionConfigs"]; }
    // Returns the protocol of each function, such as "NIC iSCSI none | NIC FCoE NIC" for an adapter with two ports.
    static std::string formatProtocols(const Java& config)
    {
        constexpr const char* NAMES[] = {"none", "NIC", "iSCSI", "FCoE"};
        std::string text;
        for (const Java& port : config["portConfigs"].elements()) {
            std::string separator = text.empty() ? "" : " | ";
            for (const Java& function : port["functionConfigs"].elements()) {
                text += separator + NAMES[function["functionProtocol"].number()];
                separator = " ";
            }
        }
        return text;
    }
    struct ExpectedConfig {
        int profile;
        bool allPortsHaveSriov;
        int ports, functionsOfFirstPort;
        int maxFunctions;  // the present and the largest number of functions, which are equal
        bool onlySomePortsHaveSriov = false;
    };
    // Returns the arguments that SetAdapterConfig() must receive for the active or the configured functions.
    static JavaList createConfigArguments(const ExpectedConfig& config)
    {
        constexpr bool UNUSED_FLAG = false;
        return {config.profile,      config.allPortsHaveSriov,     UNUSED_FLAG,
                config.ports,        config.functionsOfFirstPort,  config.maxFunctions,
                config.maxFunctions, config.onlySomePortsHaveSriov};
    }
    // Returns the numbers of the capabilities that the adapter has, from 1 to 6.
    static std::string formatCapabilities(const Java& info)
    {
        std::string text;
        for (const std::string number : {"1", "2", "3", "4", "5", "6"})
            if (info[("capability" + number).c_str()] == true)
                text += (text.empty() ? "" : " ") + number;
        return text;
    }
};

// Channel modes, and bits for the modes that an adapter offers
enum Mode { NONE = 0, QEV = 1, VNIC_1 = 2, VNIC_2 = 3, VOZ = 4, NPAR = 5, FLEX = 6, FLEX_QBG = 8 };
enum OfferedModes { OFFERS_NONE = 0, OFFERS_QEV = 0x01, OFFERS_VNICS = 0x0E, OFFERS_NPAR = 0x10, OFFERS_FLEX = 0x20 };

struct ExpectedAdapter {
    const char* functions;  // the active protocols of all functions, see formatProtocols()
    Mode mode;
    OfferedModes offeredModes;
    const char* capabilities;                  // see formatCapabilities()
    int profileCount;                          // number of profiles that the user can choose
    std::array<int, 4> limits = {2, 2, 2, 2};  // largest numbers of NIC, iSCSI, FCoE and RoCE functions
    int maxFunctions = 0;
    int profile = 20;          // number of the present profile
    int storageFunctions = 4;  // largest number of FCoE functions of a port, and also of iSCSI functions
    int version = 2;
    bool hasSriov = false;
    const char* configuredFunctions = functions;  // the protocols of all functions after the next restart
};

// clang-format off
const ExpectedAdapter EXPECTED_ADAPTERS[] = {
    {.functions = "NIC iSCSI NIC NIC | NIC FCoE NIC NIC",
     .mode = NONE, .offeredModes = OFFERS_QEV, .capabilities = "1 4", .profileCount = 8, .storageFunctions = 2,
     .configuredFunctions = "none iSCSI NIC NIC | NIC FCoE NIC NIC"},
    {.functions = "NIC iSCSI FCoE NIC | NIC FCoE iSCSI NIC | NIC FCoE iSCSI NIC | NIC FCoE iSCSI NIC",
     .mode = NONE, .offeredModes = OFFERS_QEV, .capabilities = "1 2 4", .profileCount = 7, .limits = {2, 2, 2, 1}},
    {.functions = "NIC NIC NIC NIC | NIC NIC NIC NIC",
     .mode = QEV, .offeredModes = OFFERS_QEV, .capabilities = "1 2", .profileCount = 6, .limits = {8, 2, 2, 2}},
    {.functions = "NIC iSCSI none none | NIC iSCSI none none",
     .mode = NONE, .offeredModes = OFFERS_QEV, .capabilities = "1 2 4", .profileCount = 8,
     .configuredFunctions = "NIC none none none | NIC none none none"},
    {.functions = "NIC iSCSI NIC NIC NIC NIC NIC NIC | NIC FCoE NIC NIC NIC NIC NIC NIC",
     .mode = VNIC_1, .offeredModes = OFFERS_VNICS, .capabilities = "1 2 4", .profileCount = 7, .limits = {16, 2, 2, 2}},
    {.functions = "NIC NIC NIC NIC | NIC NIC NIC NIC | NIC NIC NIC NIC | NIC NIC NIC NIC",
     .mode = VNIC_2, .offeredModes = OFFERS_VNICS, .capabilities = "1 2 4", .profileCount = 9,
     .limits = {16, 4, 4, 4}, .profile = 30},
    {.functions = "NIC iSCSI NIC NIC | NIC FCoE NIC NIC",
     .mode = VOZ, .offeredModes = OFFERS_VNICS, .capabilities = "1 2 4", .profileCount = 7},
    {.functions = "NIC iSCSI NIC NIC | NIC FCoE NIC NIC",
     .mode = NPAR, .offeredModes = OFFERS_NPAR, .capabilities = "4", .profileCount = 7, .maxFunctions = 8,
     .version = 4, .hasSriov = true},
    {.functions = "NIC none none none | NIC none none none",
     .mode = NONE, .offeredModes = OFFERS_QEV, .capabilities = "1 2 4", .profileCount = 7, .maxFunctions = 8,
     .profile = 23,
     .configuredFunctions = "NIC NIC none none | NIC NIC none none"},
    {.functions = "NIC iSCSI | NIC FCoE | NIC FCoE | NIC FCoE",
     .mode = NPAR, .offeredModes = OFFERS_NPAR, .capabilities = "4", .profileCount = 7, .maxFunctions = 8},
    {.functions = "NIC iSCSI NIC NIC NIC iSCSI NIC NIC | NIC iSCSI NIC NIC NIC FCoE NIC NIC",
     .mode = NPAR, .offeredModes = OFFERS_NPAR, .capabilities = "4", .profileCount = 7, .maxFunctions = 16,
     .version = 4},
    {.functions = "NIC NIC NIC NIC | NIC NIC NIC NIC",
     .mode = FLEX, .offeredModes = OFFERS_FLEX, .capabilities = "1 2", .profileCount = 6, .limits = {8, 2, 2, 2}},
    {.functions = "NIC NIC NIC NIC | NIC NIC NIC NIC",
     .mode = FLEX_QBG, .offeredModes = OFFERS_NONE, .capabilities = "1 2", .profileCount = 6, .limits = {8, 2, 2, 2}},
};
// clang-format on

}  // namespace

TEST_F(Demo, KeepsFunctionCountThatIsSetBeforeFirstRead)
{
    // This test must be the first: JniSetAriFuncs() must fill the empty table of adapters before it sets the number of
    // functions. The adapter stores only the lowest six bits of this number.
    constexpr int LAST_ADAPTER = 15, NEW_COUNT = 9, IGNORED_BIT = 64;
    selectAdapter(LAST_ADAPTER);
    EXPECT_EQ(callNative("JniSetAriFuncs", {host, ANY_PORT, IGNORED_BIT + NEW_COUNT}), RM_STATUS_OK);
    EXPECT_EQ(readConfig()["rebootConfig"]["maxFuncCount"], NEW_COUNT);
}

TEST_F(Demo, PassesSettingsOfEachDemoAdapterToJava)
{
    // In demo mode, natives show demo adapters, which are selected by an index. Compare the first 13 adapters with the
    // table EXPECTED_ADAPTERS. The struct ExpectedAdapter explains its columns.
    for (int index = 0; index < int(std::size(EXPECTED_ADAPTERS)); ++index) {
        SCOPED_TRACE(testing::Message() << "adapter " << index);
        const ExpectedAdapter& expected = EXPECTED_ADAPTERS[index];
        selectAdapter(index);

        // Check which functions, capabilities and profiles Java receives for this adapter.
        const Java info = readConfig(), active = info["activeConfig"], configured = info["rebootConfig"];
        const int ports = active["portConfigs"].size(), functionsOfPort = getFunctions(active, 0).size();
        JavaList limits(expected.limits.begin(), expected.limits.end());
        limits.resize(32, 0);
        EXPECT_EQ(info["version"], expected.version);
        EXPECT_EQ(info["hbaCount"], ports);
        EXPECT_EQ(info["portCount"], ports);
        EXPECT_EQ(info["maxFcoePfCount"], expected.storageFunctions);
        EXPECT_EQ(info["maxIscsiPfCount"], expected.storageFunctions);
        EXPECT_EQ(info["protocolLimits"], limits);
        EXPECT_EQ(info["rebootRequired"], false);
        EXPECT_EQ(formatCapabilities(info), expected.capabilities);
        EXPECT_EQ(info["profileList"].size(), expected.profileCount);

        // Compare the configured and the active functions. The active functions always have the flag for SR-IOV.
        ExpectedConfig config = {.profile = expected.profile,
                                 .allPortsHaveSriov = expected.hasSriov,
                                 .ports = ports,
                                 .functionsOfFirstPort = functionsOfPort,
                                 .maxFunctions = expected.maxFunctions};
        EXPECT_EQ(formatProtocols(configured), expected.configuredFunctions);
        EXPECT_EQ(configured.lastArguments("SetAdapterConfig"), createConfigArguments(config));
        config.allPortsHaveSriov = true;
        EXPECT_EQ(formatProtocols(active), expected.functions);
        EXPECT_EQ(active.lastArguments("SetAdapterConfig"), createConfigArguments(config));

        // All ports have the same channel mode, which Java calls "mcType".
        EXPECT_EQ(collectValues(active["portConfigs"], "mcType"), JavaList(ports, expected.mode));
        EXPECT_EQ(collectValues(configured["portConfigs"], "mcType"), JavaList(ports, expected.mode));

        for (int port = 0; port < ports; ++port) {
            // The first function of each port can be a NIC or have RoCE. Its MAC address identifies the port.
            SCOPED_TRACE(testing::Message() << "port " << port);
            const Java function = getFunctions(configured, port)[0];
            EXPECT_EQ(getValues(function, {"nic", "roce", "mayBeNone"}), (JavaList{true, true, true}));
            EXPECT_EQ(function["sriovEnabled"], expected.hasSriov);
            EXPECT_THAT(function["mac"].bytes(), testing::ElementsAre(0x02, 0xD0, 0xF0, _, _, _, 0, 0));

            // Each function has a channel. The channels have the LPVIDs 10, 20, 30 and so on.
            constexpr int NO_MODE = 0, DISABLED = 0;
            const Java channelInfo = readChannels(function["mac"]);
            EXPECT_EQ(channelInfo.lastArguments("setChannelInfo"),
                      (JavaList{NO_MODE, NO_MODE, DISABLED, DISABLED, expected.offeredModes}));
            EXPECT_EQ(collectValues(channelInfo["channelList"], "functionNumber"),
                      collectValues(getFunctions(active, port), "functionNumber"));
            EXPECT_EQ(channelInfo["channelList"][1]["lpvid"], 20);
        }
    }

    // Adapter 5 has two additional profiles, 30 and 31.
    selectAdapter(5);
    const Java profiles = readConfig()["profileList"];
    EXPECT_EQ(collectValues(profiles, "profileId"), (JavaList{18, 19, 20, 21, 22, 23, 24, 30, 31}));
    EXPECT_EQ(collectValues(profiles, "roce"), (JavaList{false, false, true, true, false, false, false, false, false}));
    EXPECT_EQ(collectValues(profiles, "nicOnly"),
              (JavaList{false, false, false, false, false, true, true, true, true}));
    EXPECT_EQ(profiles[8]["description"], "NIC-Only, high octane");

    // There are 16 demo adapters. The native methods ignore an invalid index, so adapter 5 remains selected.
    for (const int invalidIndex : {-1, 16}) {
        selectAdapter(invalidIndex);
        callNative("JniMorvaneMockReboot", {invalidIndex});
        EXPECT_EQ(readConfig()["profileList"].size(), 9) << "index " << invalidIndex;
    }

    // The last three adapters have no ports.
    constexpr HBA_NAME NO_PORT = {};
    for (const int index : {13, 14, 15}) {
        SCOPED_TRACE(testing::Message() << "adapter " << index);
        selectAdapter(index);
        EXPECT_EQ(formatProtocols(readConfig()["activeConfig"]) + formatProtocols(readConfig()["rebootConfig"]), "");
        EXPECT_EQ(readConfig()["profileList"].size(), 0);
        EXPECT_EQ(callNative("JniGetChannelInfo", {host, NO_PORT, createObject("ChannelInfo"), MODE_AND_CHANNELS}),
                  RM_STATUS_ERROR);
    }
}

TEST_F(Demo, ChangesChannelsOfOnePort)
{
    // Select the second port of adapter 2 by the MAC address of its first function. The natives must ignore the last
    // byte of the HBA_NAME, which does not belong to the MAC address.
    selectAdapter(2);
    const auto getMac = [&](int port) { return getFunctions(readConfig()["rebootConfig"], port)[0]["mac"]; };
    HBA_NAME port = getMac(1).name();
    port.wwn[7] = 0xFF;

    // Change the second channel, but keep its smallest bandwidth, which is 25 %. Add a channel for a new function.
    // Adapter 2 has the channel mode QEV, in which Java does not receive the inner VLAN.
    constexpr int ISCSI = 4, LINK_UP = 1, LINK_DOWN = 0, KEEP = -1;
    constexpr int SECOND_FUNCTION = 3;                 // the functions of the second port have odd numbers
    constexpr int NEW_FUNCTION = 40, NEW_CHANNEL = 4;  // the port has the channels 0 to 3
    const Java info = readChannels(port), channel = info["channelList"][1];
    channel.set("functionType", ISCSI).set("logicalLinkStatus", LINK_UP).set("lpvid", 99).set("innerVlanID", 7);
    channel.set("bandwidthMinimumInt", KEEP).set("bandwidthMaximumInt", 50);
    info["channelList"].call("add", {createObject("ChannelEntry").set("functionNumber", NEW_FUNCTION).set("lpvid", 5)});
    EXPECT_EQ(writeChannels(port, info), RM_STATUS_OK);

    // The arguments of SetQEVChannelEntry() are: number of the function, its type, MAC address, link, LPVID, smallest
    // and largest bandwidth. The channels of demo adapters have no MAC address.
    constexpr HBA_NAME NO_MAC = {};
    const Java channels = readChannels(port)["channelList"];
    EXPECT_EQ(channels[1].lastArguments("SetQEVChannelEntry"),
              (JavaList{SECOND_FUNCTION, ISCSI, NO_MAC, LINK_UP, 99, 25, 50}));
    EXPECT_EQ(channels[NEW_CHANNEL].lastArguments("SetQEVChannelEntry"),
              (JavaList{NEW_FUNCTION, 0, NO_MAC, LINK_DOWN, 5, 0, 0}));

    // The first port has not changed. And a port that the adapter does not have cannot be changed.
    EXPECT_EQ(readChannels(getMac(0))["channelList"][1]["lpvid"], 20);
    EXPECT_EQ(writeChannels(ROCE_NIC, info), RM_STATUS_ERROR);
}

TEST_F(Demo, ConfigurationIsActiveAfterMockReboot)
{
    // Change the profile, remove the second port and the last function of the first port, and change two functions.
    constexpr int ADAPTER = 7, OTHER_ADAPTER = 6, FCOE = 3;
    selectAdapter(ADAPTER);
    const Java info = readConfig(), newConfig = info["rebootConfig"];
    newConfig.set("profileID", 23);
    eraseLastElement(newConfig, "portConfigs");
    eraseLastElement(newConfig["portConfigs"][0], "functionConfigs");
    getFunctions(newConfig, 0)[0].set("sriovEnabled", false);  // switches off SR-IOV for the whole port
    getFunctions(newConfig, 0)[1].set("functionProtocol", FCOE);
    EXPECT_EQ(callNative("JniSetAdapterConfigInfo", {host, ANY_PORT, info}), RM_STATUS_OK);

    // In demo mode, the native method that restores the defaults does nothing. A restart of OTHER_ADAPTER does not
    // activate the new configuration of ADAPTER.
    EXPECT_EQ(callNative("JniSetAdapterConfigDefaults", {host, ANY_PORT}), RM_STATUS_OK);
    callNative("JniMorvaneMockReboot", {OTHER_ADAPTER});
    const Java pending = readConfig();
    EXPECT_EQ(pending["rebootRequired"], true);
    EXPECT_EQ(formatProtocols(pending["activeConfig"]), "NIC iSCSI NIC NIC | NIC FCoE NIC NIC");
    EXPECT_EQ(getValues(getFunctions(pending["rebootConfig"], 0)[0], {"nic", "mayBeNone", "sriovEnabled"}),
              (JavaList{true, true, false}));

    // The new configuration is active after the restart. The adapter keeps both ports, because ports cannot be removed.
    // Now only the second port has SR-IOV.
    callNative("JniMorvaneMockReboot", {ADAPTER});
    const Java rebooted = readConfig();
    EXPECT_EQ(rebooted["rebootRequired"], false);
    EXPECT_EQ(formatProtocols(rebooted["activeConfig"]), "NIC FCoE NIC | NIC FCoE NIC NIC");
    EXPECT_EQ(rebooted["activeConfig"].lastArguments("SetAdapterConfig"),
              createConfigArguments({.profile = 23,
                                     .allPortsHaveSriov = false,
                                     .ports = 2,
                                     .functionsOfFirstPort = 3,
                                     .maxFunctions = 8,
                                     .onlySomePortsHaveSriov = true}));
}

TEST_F(Demo, DividesFunctionsAmongPorts)
{
    // JniSetAriFuncs() sets the number of functions of the adapter. The test uses the demo adapter 8. It has two ports,
    // which share the functions. Each port receives half of them, rounded down.
    const struct {
        int count;  // the argument of JniSetAriFuncs()
        RM_STATUS expectedStatus;
        int storedCount, functionsOfPort;
    } rows[] = {
        {16, RM_STATUS_OK, 16, 8},
        {33, RM_STATUS_OK, 33, 16},
        {7, RM_STATUS_OK, 7, 3},
        {-1, RM_STATUS_OK, 7, 3},  // requests the default, which changes nothing
        {-2, RM_STATUS_ERROR_INVALID_ARG, 7, 3},
        {34, RM_STATUS_ERROR_INVALID_ARG, 7, 3},  // a port has at most 16 functions
    };
    selectAdapter(8);
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << "count " << row.count);
        EXPECT_EQ(callNative("JniSetAriFuncs", {host, ANY_PORT, row.count}), row.expectedStatus);
        const Java info = readConfig(), configured = info["rebootConfig"];
        EXPECT_EQ(configured["maxFuncCount"], row.storedCount);
        EXPECT_EQ(configured["iplMaxFunctionCount"], 8) << "this number must not change";
        EXPECT_EQ(configured["functionCount"], row.functionsOfPort);
        EXPECT_EQ(getFunctions(configured, 1).size(), row.functionsOfPort);
        EXPECT_EQ(info["rebootRequired"], false);
    }
}
