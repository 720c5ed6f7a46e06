// run: simhost --net jni-config=10.88.0.1
#include "RmProfiles.h"
#include "jni/cna/tests/CnaTest.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

enum WriteOpcode { MODE = 0x602, CHANNELS = 0x604, CONFIG = 0x704, DEFAULTS = 0x705, FUNCTIONS = 0x707 };

constexpr size_t EXTENDED_HEADER = 240;  // the size of the header in these requests and their replies

class CnaConfig : public CnaTest {
protected:
    CnaConfig() : CnaTest("jni-config=10.88.0.2") {}

    Java readChannels() const
    {
        const Java info = createObject("ChannelInfo");
        EXPECT_EQ(callNative("JniGetChannelInfo", {host, FIRST_NIC, info, false}), RM_STATUS_OK);
        return info;
    }
    Java writeChannels(const Java& info, int gate = 1, bool locked = false) const
    {
        return callNative("JniSetChannelInfo", {host, FIRST_NIC, info, gate, locked});
    }
    Java setMode(int enable, int mode) const
    {
        return callNative("JniSetChannelMgmtState", {host, FIRST_NIC, createObject("GenericInt").set("value", enable),
                                                     createObject("GenericInt").set("value", mode)});
    }
    RM_CHANNEL_PORT_INFO readStoredChannels() const
    {
        RM_CHANNEL_PORT_INFO info{};
        EXPECT_EQ(RM_GetChannelMgmtPortInfo(host, FIRST_NIC, &info), RM_STATUS_OK);
        return info;
    }
    // Returns which kind of change (RM_ChannelParameter) each write of channels has made since the last call.
    std::vector<int> takeParameterMasks() const
    {
        constexpr size_t KIND = EXTENDED_HEADER + 27;
        const std::vector<std::string> requests = agent.receivedRequests();
        const std::vector<sim::Call> calls = sim::AgentCalls(agent).calls();
        std::vector<int> kinds;
        for (size_t i = 0; i < calls.size(); ++i)
            if (calls[i].command == CHANNELS)
                kinds.push_back(requests.at(i).at(KIND));
        agent.sendOrder("normal");
        return kinds;
    }

    Java readConfig() const
    {
        const Java info = createObject("AdapterConfigInfo");
        EXPECT_EQ(callNative("JniGetAdapterConfigInfo", {host, ROCE_NIC, info}), RM_STATUS_OK);
        return info;
    }
    Java writeConfig(const Java& info) const { return callNative("JniSetAdapterConfigInfo", {host, ROCE_NIC, info}); }
    Java setFunctionCount(int count) const { return callNative("JniSetAriFuncs", {host, ROCE_NIC, count}); }
    Java setDefaults() const { return callNative("JniSetAdapterConfigDefaults", {host, ROCE_NIC}); }
    RM_ADAPTER_CONFIG_INFO readStoredConfig() const
    {
        RM_ADAPTER_CONFIG_INFO info{};
        EXPECT_EQ(RM_GetAdapterPortConfig(host, ROCE_NIC, &info), RM_STATUS_OK);
        return info;
    }
    static Java getFunctions(const Java& config, int port) { return config["portConfigs"][port]["functionConfigs"]; }
};

}  // namespace

TEST_F(CnaConfig, ReadsChannelsInEachModeAndChangesMode)
{
    constexpr HBA_NAME MAC = {{0x02, 0xD0, 0xF0, 0x51, 0, 0x14}};
    const Java info = readChannels();
    EXPECT_EQ(info.lastArguments("setChannelInfo"), (JavaList{1, 1, 1, 1, 0x17}));
    EXPECT_EQ(info["channelList"][2].lastArguments("SetQEVChannelEntry"), (JavaList{4, 1, MAC, 1, 103, 20, 40}));
    EXPECT_EQ(collectValues(info["channelList"], "functionType"), (JavaList{1, 2, 1, 1}));
    EXPECT_EQ(collectValues(info["channelList"], "logicalLinkStatus"), (JavaList{1, 1, 1, 0}));

    // Setting the present mode sends no request. A new mode is configured at once, and active after a restart.
    EXPECT_EQ(setMode(1, CHANNEL_MODE_QEV), RM_STATUS_OK);
    EXPECT_THAT(takeRequestOpcodes({MODE}), IsEmpty());
    EXPECT_EQ(setMode(1, CHANNEL_MODE_VNIC1), RM_STATUS_OK);
    EXPECT_EQ(readChannels()["channelList"][2].lastArguments("SetVNICChannelEntry"),
              (JavaList{4, 1, MAC, 1, "backup", 103, 203, 20, 40}));
    EXPECT_EQ(readChannels().lastArguments("setChannelInfo"), (JavaList{1, 2, 1, 1, 0x17}));
    agent.sendOrder("reboot");
    RM_CHANNEL_CNA_INFO mode{};
    ASSERT_EQ(RM_GetChannelMgmtCNAInfo(host, FIRST_NIC, &mode), RM_STATUS_OK);
    EXPECT_EQ(mode.currentMode, CHANNEL_MODE_VNIC1);

    // The third mode has another setter in Java.
    agent.sendOrder("set Bandcore1/ChannelManagement/ConfiguredManagementType=VOZ");
    EXPECT_EQ(readChannels()["channelList"][2].lastArguments("SetVOZChannelEntry"),
              (JavaList{4, 1, MAC, 1, "backup", 203, 20, 40}));

    // Disable the channels, and read only the mode.
    EXPECT_EQ(setMode(0, CHANNEL_MODE_NONE), RM_STATUS_OK);
    const Java modeOnly = createObject("ChannelInfo");
    EXPECT_EQ(callNative("JniGetChannelInfo", {host, FIRST_NIC, modeOnly, true}), RM_STATUS_OK);
    EXPECT_EQ(modeOnly.lastArguments("setChannelInfo"), (JavaList{2, 0, 0, 1, 0x17}));
    EXPECT_EQ(modeOnly["channelList"].size(), 0);
}

TEST_F(CnaConfig, WritesChannelsOnceForEachKindOfChange)
{
    const Java info = readChannels(), list = info["channelList"];
    EXPECT_EQ(writeChannels(info), RM_STATUS_OK);
    EXPECT_THAT(takeParameterMasks(), IsEmpty());

    // Change two channels. -1 keeps a bandwidth. The order of the list does not matter, because each channel contains
    // the number of its function.
    list[0].set("lpvid", 77).set("bandwidthMinimumInt", -1).set("bandwidthMaximumInt", 60);
    list[2].set("lpvid", 78).set("bandwidthMinimumInt", 10).set("bandwidthMaximumInt", -1);
    info.set("channelList", JavaList{list[3], list[2], list[1], list[0]});
    EXPECT_EQ(writeChannels(info), RM_STATUS_OK);
    EXPECT_THAT(takeParameterMasks(), ElementsAre(CHANNEL_LPVID, CHANNEL_BANDWIDTH));
    const RM_CHANNEL_PORT_INFO now = readStoredChannels();
    const auto valuesAt = [&](int i) {
        return std::array{now.channels[i].lpvid, now.channels[i].minBandwidth, now.channels[i].maxBandwidth};
    };
    EXPECT_THAT(valuesAt(0), ElementsAre(77, 30, 60));
    EXPECT_THAT(valuesAt(1), ElementsAre(102, 50, 90));
    EXPECT_THAT(valuesAt(2), ElementsAre(78, 10, 40));

    // Change all values of a channel. The caller determines whether the native can change the protocol and the link
    // state.
    list[0].set("functionType", CHANNEL_ISCSI).set("logicalLinkStatus", 0).set("innerVlanID", 5);
    const struct {
        int gate;
        bool locked;
        std::vector<int> kinds;
    } rows[] = {
        {1, false, {CHANNEL_PROTOCOL, CHANNEL_LINK_STATE, CHANNEL_LPVID, CHANNEL_INNER_VLAN, CHANNEL_BANDWIDTH}},
        {0, false, {CHANNEL_LINK_STATE, CHANNEL_LPVID, CHANNEL_INNER_VLAN, CHANNEL_BANDWIDTH}},
        {1, true, {CHANNEL_LPVID, CHANNEL_INNER_VLAN, CHANNEL_BANDWIDTH}},
    };
    for (const auto& [gate, locked, kinds] : rows) {
        resetAdapters();
        EXPECT_EQ(writeChannels(info, gate, locked), RM_STATUS_OK);
        EXPECT_EQ(takeParameterMasks(), kinds);
    }
}

TEST_F(CnaConfig, RefusesTooFewOrTooManyChannels)
{
    const Java info = readChannels();
    JavaList list = info["channelList"].elements();
    list[0].set("lpvid", 77);
    eraseLastElement(info, "channelList");
    EXPECT_EQ(writeChannels(info), RM_STATUS_ERROR_INVALID_ARG);

    // A port can have 16 channels.
    for (int function = 20; list.size() < 17; ++function)
        list.push_back(createObject("ChannelEntry").set("functionNumber", function));
    EXPECT_EQ(writeChannels(info.set("channelList", list)), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_THAT(takeParameterMasks(), IsEmpty());
    eraseLastElement(info, "channelList");
    EXPECT_EQ(writeChannels(info), RM_STATUS_OK);
}

TEST_F(CnaConfig, ReadsConfigurationsAndProfiles)
{
    const Java info = readConfig(), configured = info["rebootConfig"];
    EXPECT_EQ(info.lastArguments("SetAdapterConfigInfo"),
              (JavaList{5, 2, 2, 1, 2, true, true, false, false, false, JavaList(32, 0), false, true}));
    EXPECT_EQ(info["activeConfig"].lastArguments("SetAdapterConfig"), (JavaList{21, true, false, 2, 5, 0, 0, false}));
    EXPECT_EQ(configured.lastArguments("SetAdapterConfig"), (JavaList{21, true, false, 2, 5, 8, 16, false}));
    const auto mac = [](uint8_t last) { return HBA_NAME{{0x02, 0xD0, 0xF0, 0x53, 0, last}}; };
    EXPECT_EQ(getFunctions(configured, 0)[0].lastArguments("SetFunctionConfig"),
              (JavaList{4, false, true, true, false, false, false, 0, mac(0x20)}));
    EXPECT_EQ(getFunctions(configured, 1)[2].lastArguments("SetFunctionConfig"),
              (JavaList{0, true, true, false, true, true, false, 5, mac(0x25)}));
    EXPECT_EQ(getFunctions(info["activeConfig"], 1)[0].lastArguments("SetFunctionConfig"),
              (JavaList{1, false, false, false, false, false, true, 1, mac(0x21)}));
    EXPECT_EQ(collectValues(info["profileList"], "profileId"), (JavaList{16, 17, 18, 21}));
    EXPECT_EQ(info["profileList"][0].lastArguments("SetProfileConfig"), (JavaList{16, "NIC only", false, true}));
    EXPECT_EQ(info["profileList"][3].lastArguments("SetProfileConfig"), (JavaList{21, "NIC with RoCE", true, false}));
}

TEST_F(CnaConfig, ListsOnlyProfilesForUsers)
{
    constexpr uint32_t COUNT = 20;
    // The remote host has the profiles 0 to 19.
    std::vector<uint8_t> reply(EXTENDED_HEADER + 20 + COUNT * 72);
    storeBe(&reply[EXTENDED_HEADER + 16], COUNT);
    for (uint32_t id = 0; id < COUNT; ++id) {
        uint8_t* entry = &reply[EXTENDED_HEADER + 20 + id * 72];
        storeBe(entry, id);
        memset(entry + 4, 'w', 64);  // the description fills its field
    }
    setAcceptReply("706", reply);
    const Java profiles = readConfig()["profileList"];
    ASSERT_EQ(profiles.size(), 4);
    EXPECT_EQ(profiles[0]["profileId"], 16);
    EXPECT_EQ(profiles[3]["profileId"], 19);
    EXPECT_THAT(profiles[0]["description"].text(), testing::MatchesRegex("w{63,64}"));
}

TEST_F(CnaConfig, IgnoresCountsThatExceedRecords)
{
    // All numbers in the reply are much too large.
    std::vector<uint8_t> reply(EXTENDED_HEADER);
    reply.resize(EXTENDED_HEADER + 64 + sizeof(RM_ADAPTER_CONFIG_INFO), 0x7F);
    setAcceptReply("703", reply);
    const Java info = readConfig();
    EXPECT_EQ(info["protocolLimits"], JavaList(32, 0));
    EXPECT_EQ(info["rebootConfig"]["portConfigs"].size(), 16);
    EXPECT_EQ(getFunctions(info["rebootConfig"], 15).size(), 16);
}

TEST_F(CnaConfig, WritesConfigurationAndRestoresDefaults)
{
    const Java info = readConfig(), newConfig = info["rebootConfig"];
    newConfig.set("profileID", 17);
    newConfig["portConfigs"][1].set("mcType", CHANNEL_MODE_NPAR);
    getFunctions(newConfig, 0)[0].set("functionProtocol", PROTOCOL_NIC).set("sriovEnabled", true);
    getFunctions(newConfig, 1)[0].set("sriovEnabled", false);
    getFunctions(newConfig, 1)[2].set("functionProtocol", PROTOCOL_ISCSI);
    // The active configuration only changes after a restart.
    EXPECT_EQ(writeConfig(info), RM_STATUS_OK);
    EXPECT_EQ(readStoredConfig().Active.profileId, 21);
    EXPECT_EQ(readConfig()["rebootRequired"], true);

    agent.sendOrder("reboot");
    const RM_PROFILE_CONFIG active = readStoredConfig().Active;
    const auto& ports = active.PortList.Port;
    EXPECT_EQ(active.profileId, 17);
    EXPECT_EQ(ports[1].mcType, CHANNEL_MODE_NPAR);
    EXPECT_EQ(ports[1].funcConfig.Function[2].protocol, PROTOCOL_ISCSI);
    EXPECT_EQ(ports[0].funcConfig.Function[0].flags, SRIOV_Enabled);
    EXPECT_EQ(ports[1].funcConfig.Function[0].flags, 0);
    EXPECT_EQ(readConfig()["activeConfig"]["sriovMixed"], true);

    // Set the number of functions, and restore the defaults.
    EXPECT_EQ(setFunctionCount(16), RM_STATUS_OK);
    EXPECT_EQ(readStoredConfig().Configured.flags & PROFILE_MAX_FUNCTIONS, 16u << 2);
    EXPECT_EQ(setFunctionCount(5), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(setDefaults(), RM_STATUS_OK);
    EXPECT_EQ(readStoredConfig().Configured.profileId, 16);
}

TEST_F(CnaConfig, RefusesTooManyPortsOrFunctions)
{
    for (const bool ports : {true, false}) {
        const Java info = readConfig();
        const Java list = ports ? info["rebootConfig"]["portConfigs"] : getFunctions(info["rebootConfig"], 1);
        while (list.size() < 17)
            list.call("add", {list[0]});
        EXPECT_EQ(writeConfig(info), RM_STATUS_ERROR_INVALID_ARG);
    }
    EXPECT_THAT(takeRequestOpcodes({CONFIG}), IsEmpty());
}

TEST_F(CnaConfig, WritesNothingAfterJavaException)
{
    const Java channelInfo = readChannels(), configInfo = readConfig();
    channelInfo["channelList"][0].set("lpvid", 77);
    const std::function<Java()> operations[] = {[&] { return writeChannels(channelInfo); },
                                                [&] { return writeConfig(configInfo); },
                                                [&] { return setMode(1, CHANNEL_MODE_NPAR); },
                                                [&] { return setFunctionCount(16); }, [&] { return setDefaults(); }};
    const auto takeWrites = [&] { return takeRequestOpcodes({MODE, CHANNELS, CONFIG, DEFAULTS, FUNCTIONS}); };
    for (const auto& operation : operations) {
        const auto check = [&](const std::string& call, const Java& result) {
            const bool isPortOrFunctionValue = call == "PortConfig.getMCType" || call.starts_with("FunctionConfig.");
            EXPECT_EQ(result, isPortOrFunctionValue ? BRIDGE_NO_OBJECT : BRIDGE_EXCEPTION) << call;
            EXPECT_THAT(takeWrites(), IsEmpty()) << call;
        };
        EXPECT_EQ(runWithEachCallFailing(operation, check), RM_STATUS_OK);
        EXPECT_EQ(takeWrites().size(), 1u);
    }
}

TEST_F(CnaConfig, ReportsEachRefusedRequest)
{
    const Java channelInfo = readChannels(), configInfo = readConfig();
    channelInfo["channelList"][0].set("lpvid", 77).set("bandwidthMaximumInt", 60);
    expectEachFailureIsReported([&] { return writeChannels(channelInfo); });
    expectEachFailureIsReported([&] { return setMode(1, CHANNEL_MODE_NPAR); });
    expectEachFailureIsReported([&] { return writeConfig(configInfo); });
    expectEachFailureIsReported([&] { return setFunctionCount(16); });
    expectEachFailureIsReported([&] { return setDefaults(); });
    expectEachFailureIsReported([&] {
        return callNative("JniGetChannelInfo", {host, FIRST_NIC, createObject("ChannelInfo"), false});
    });
    expectEachFailureIsReported([&] {
        return callNative("JniGetAdapterConfigInfo", {host, ROCE_NIC, createObject("AdapterConfigInfo")});
    });
}
