// CTest runs this file on a simulated host: --net jni-config=10.88.0.1
// The network "jni-config" connects this host with the remote host of the tests (see docs/testing.md).
#include "RmProfiles.h"
#include "jni/cna/tests/CnaTest.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

constexpr char CHANNELS[] = "604";  // opcode of the request that writes channels

constexpr size_t HEADER_SIZE = 240;  // in bytes, for all requests and replies that these tests read or create
constexpr int MAX_PORTS = 16, MAX_FUNCTIONS = 16, MAX_CHANNELS = 16;
constexpr int FIRST_PORT = 0, SECOND_PORT = 1;  // indexes in the lists of ports

class CnaConfig : public CnaTest {
protected:
    CnaConfig() : CnaTest("jni-config=10.88.0.2") {}

    // ---- Channels. The adapter can divide the bandwidth of a port among its functions. Each function then has a
    // channel. The channel mode says how the bandwidth is divided.

    // The last argument of JniGetChannelInfo()
    static constexpr bool MODE_AND_CHANNELS = false, ONLY_MODE = true;

    Java readChannels() const
    {
        const Java info = createObject("ChannelInfo");
        EXPECT_EQ(callNative("JniGetChannelInfo", {host, FIRST_NIC, info, MODE_AND_CHANNELS}), RM_STATUS_OK);
        return info;
    }
    Java writeChannels(const Java& info, bool canChangeProtocol = true, bool locksProtocolAndLink = false) const
    {
        return callNative("JniSetChannelInfo", {host, FIRST_NIC, info, int(canChangeProtocol), locksProtocolAndLink});
    }
    Java enableChannels(int mode) const { return setChannelState(1, mode); }
    Java disableChannels() const { return setChannelState(0, CHANNEL_MODE_NONE); }
    Java setChannelState(int isEnabled, int mode) const
    {
        return callNative("JniSetChannelMgmtState",
                          {host, FIRST_NIC, createObject("GenericInt").set("value", isEnabled),
                           createObject("GenericInt").set("value", mode)});
    }
    RM_CHANNEL_PORT_INFO readStoredChannels() const
    {
        RM_CHANNEL_PORT_INFO info{};
        EXPECT_EQ(RM_GetChannelMgmtPortInfo(host, FIRST_NIC, &info), RM_STATUS_OK);
        return info;
    }
    // Each request for channels changes only one kind of value. This function returns the kinds of values that were
    // changed since its last call.
    Titles takeChangedValues() const
    {
        constexpr size_t KIND_OFFSET = HEADER_SIZE + 27;
        const std::map<int, std::string> kinds = {
            {0x10, "protocol"}, {0x01, "link state"}, {0x04, "LPVID"}, {0x20, "inner VLAN"}, {0x08, "bandwidth"}};
        const std::vector<std::string> requests = agent.receivedRequests();
        const std::vector<sim::Call> calls = sim::AgentCalls(agent).calls();
        Titles changed;
        for (size_t i = 0; i < calls.size(); ++i)
            if (formatOpcode(calls[i]) == CHANNELS)
                changed.push_back(kinds.at(requests.at(i).at(KIND_OFFSET)));
        agent.replyNormally();
        return changed;
    }

    // ---- The functions of an adapter. Java receives the active configuration, and the one after the next restart.

    Java readConfig() const
    {
        const Java info = createObject("AdapterConfigInfo");
        EXPECT_EQ(callNative("JniGetAdapterConfigInfo", {host, ROCE_NIC, info}), RM_STATUS_OK);
        return info;
    }
    Java writeConfig(const Java& info) const { return callNative("JniSetAdapterConfigInfo", {host, ROCE_NIC, info}); }
    Java setFunctionCount(int count) const { return callNative("JniSetAriFuncs", {host, ROCE_NIC, count}); }
    Java restoreDefaults() const { return callNative("JniSetAdapterConfigDefaults", {host, ROCE_NIC}); }
    RM_ADAPTER_CONFIG_INFO readStoredConfig() const
    {
        RM_ADAPTER_CONFIG_INFO info{};
        EXPECT_EQ(RM_GetAdapterPortConfig(host, ROCE_NIC, &info), RM_STATUS_OK);
        return info;
    }
    static Java getFunctions(const Java& config, int port) { return config["portConfigs"][port]["functionConfigs"]; }
    // Returns the number of the function, its protocol, and the names of the flags that are set.
    static std::string describeFunction(const Java& function)
    {
        constexpr const char* PROTOCOLS[] = {"no protocol", "NIC", "iSCSI", "FCoE", "RoCE"};
        std::string text = "function " + std::to_string(function["functionNumber"].number()) + ": " +
                           PROTOCOLS[function["functionProtocol"].number()] + "; flags:";
        for (const char* flag : {"mayBeNone", "nic", "roce", "iscsi", "fcoe", "sriovEnabled"})
            if (function[flag] == true)
                text += std::string(" ") + flag;
        return text;
    }

    struct Change {
        const char* title;
        std::function<Java()> run;
    };
};

}  // namespace

TEST_F(CnaConfig, ReadsChannelsInEachModeAndChangesMode)
{
    constexpr int NOT_ENABLED = 0, ENABLED = 1, LINK_DOWN = 0, LINK_UP = 1, FUNCTION_NUMBER = 4;
    constexpr int SUPPORTED_MODES =
        CHANNEL_OFFERS_QEV | CHANNEL_OFFERS_VNIC1 | CHANNEL_OFFERS_VNIC2 | CHANNEL_OFFERS_NPAR;

    // The arguments of setChannelInfo() are: present mode, configured mode, whether channels will be enabled after the
    // next restart, whether channels are enabled now, and the supported modes.
    const Java info = readChannels();
    EXPECT_EQ(info.lastArguments("setChannelInfo"),
              (JavaList{CHANNEL_MODE_QEV, CHANNEL_MODE_QEV, ENABLED, ENABLED, SUPPORTED_MODES}));

    // The port has four channels. The arguments of SetQEVChannelEntry() are: number of the function, its type, MAC
    // address, link state, VLAN (LPVID), smallest and largest bandwidth in percent.
    EXPECT_EQ(info["channelList"][2].lastArguments("SetQEVChannelEntry"),
              (JavaList{FUNCTION_NUMBER, CHANNEL_NIC, THIRD_NIC, LINK_UP, 103, 20, 40}));
    EXPECT_EQ(collectValues(info["channelList"], "functionType"),
              (JavaList{CHANNEL_NIC, CHANNEL_FCOE, CHANNEL_NIC, CHANNEL_NIC}));
    EXPECT_EQ(collectValues(info["channelList"], "logicalLinkStatus"),
              (JavaList{LINK_UP, LINK_UP, LINK_UP, LINK_DOWN}));

    // Set the mode that the port already has. The native sends no request.
    constexpr char WRITE_MODE[] = "602";  // the opcode of the request that sets the mode
    EXPECT_EQ(enableChannels(CHANNEL_MODE_QEV), RM_STATUS_OK);
    EXPECT_THAT(takeRequests({{WRITE_MODE, "write mode"}}), IsEmpty());

    // In the mode VNIC1, channels also have a name, an inner VLAN (103) and an outer VLAN (203). The mode is configured
    // at once, but active only after a restart.
    EXPECT_EQ(enableChannels(CHANNEL_MODE_VNIC1), RM_STATUS_OK);
    EXPECT_EQ(readChannels()["channelList"][2].lastArguments("SetVNICChannelEntry"),
              (JavaList{FUNCTION_NUMBER, CHANNEL_NIC, THIRD_NIC, LINK_UP, "backup", 103, 203, 20, 40}));
    EXPECT_EQ(readChannels().lastArguments("setChannelInfo"),
              (JavaList{CHANNEL_MODE_QEV, CHANNEL_MODE_VNIC1, ENABLED, ENABLED, SUPPORTED_MODES}));
    agent.sendOrder("reboot");
    RM_CHANNEL_CNA_INFO mode{};
    ASSERT_EQ(RM_GetChannelMgmtCNAInfo(host, FIRST_NIC, &mode), RM_STATUS_OK);
    EXPECT_EQ(mode.currentMode, CHANNEL_MODE_VNIC1);

    // In the mode VOZ, channels have a name, but only the outer VLAN.
    agent.sendOrder("set Bandcore1/ChannelManagement/ConfiguredManagementType=VOZ");
    EXPECT_EQ(readChannels()["channelList"][2].lastArguments("SetVOZChannelEntry"),
              (JavaList{FUNCTION_NUMBER, CHANNEL_NIC, THIRD_NIC, LINK_UP, "backup", 203, 20, 40}));

    // Disable the channels, and read only the mode. The mode VNIC1 remains active until the next restart. Java receives
    // no channels.
    EXPECT_EQ(disableChannels(), RM_STATUS_OK);
    const Java modeOnly = createObject("ChannelInfo");
    EXPECT_EQ(callNative("JniGetChannelInfo", {host, FIRST_NIC, modeOnly, ONLY_MODE}), RM_STATUS_OK);
    EXPECT_EQ(modeOnly.lastArguments("setChannelInfo"),
              (JavaList{CHANNEL_MODE_VNIC1, CHANNEL_MODE_NONE, NOT_ENABLED, ENABLED, SUPPORTED_MODES}));
    EXPECT_EQ(modeOnly["channelList"].size(), 0);
}

TEST_F(CnaConfig, SendsOneRequestForEachKindOfChangedValue)
{
    // Write the channels back unchanged. The native must not change any value of the port.
    const Java info = readChannels(), list = info["channelList"];
    EXPECT_EQ(writeChannels(info), RM_STATUS_OK);
    EXPECT_THAT(takeChangedValues(), IsEmpty());

    // Change two channels. A bandwidth of -1 means that the old value is kept. The test also reverses the list. This
    // has no effect, because each channel contains the number of its function.
    constexpr int KEEP = -1;
    list[0].set("lpvid", 77).set("bandwidthMinimumInt", KEEP).set("bandwidthMaximumInt", 60);
    list[2].set("lpvid", 78).set("bandwidthMinimumInt", 10).set("bandwidthMaximumInt", KEEP);
    info.set("channelList", JavaList{list[3], list[2], list[1], list[0]});
    EXPECT_EQ(writeChannels(info), RM_STATUS_OK);
    EXPECT_THAT(takeChangedValues(), ElementsAre("LPVID", "bandwidth"));

    // The port has the new values. The first channel still has its minimum of 30 %, and the third channel its maximum
    // of 40 %. The second channel has not changed.
    const RM_CHANNEL_PORT_INFO stored = readStoredChannels();
    const auto getLpvidAndBandwidths = [&](int index) {
        const RM_CHANNEL_ENTRY& channel = stored.channels[index];
        return std::array{channel.lpvid, channel.minBandwidth, channel.maxBandwidth};
    };
    EXPECT_THAT(getLpvidAndBandwidths(0), ElementsAre(77, 30, 60));
    EXPECT_THAT(getLpvidAndBandwidths(1), ElementsAre(102, 50, 90));
    EXPECT_THAT(getLpvidAndBandwidths(2), ElementsAre(78, 10, 40));

    // Change the other values of the first channel as well. Each row restores the old values of the port, and writes
    // all changes again.
    list[0].set("functionType", CHANNEL_ISCSI).set("logicalLinkStatus", 0).set("innerVlanID", 5);
    const struct {
        bool canChangeProtocol, locksProtocolAndLink;
        Titles expected;
    } rows[] = {
        {true, false, {"protocol", "link state", "LPVID", "inner VLAN", "bandwidth"}},  // all can be changed
        {false, false, {"link state", "LPVID", "inner VLAN", "bandwidth"}},             // protocol is locked
        {true, true, {"LPVID", "inner VLAN", "bandwidth"}},                             // protocol and link are locked
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << "canChangeProtocol is " << row.canChangeProtocol
                                        << ", locksProtocolAndLink is " << row.locksProtocolAndLink);
        resetAdapters();
        EXPECT_EQ(writeChannels(info, row.canChangeProtocol, row.locksProtocolAndLink), RM_STATUS_OK);
        EXPECT_EQ(takeChangedValues(), row.expected);
    }
}

TEST_F(CnaConfig, RefusesTooFewOrTooManyChannels)
{
    // The native refuses a list in which a channel of the port is missing. Another channel has a new value, which must
    // not be written.
    const Java info = readChannels();
    JavaList list = info["channelList"].elements();  // a copy, which eraseLastElement() does not change
    list[0].set("lpvid", 77);
    eraseLastElement(info, "channelList");
    EXPECT_EQ(writeChannels(info), RM_STATUS_ERROR_INVALID_ARG);

    // The list has one channel more than a port can have. The additional channels belong to functions that the port
    // does not have.
    constexpr int FIRST_UNKNOWN_FUNCTION = 20;
    for (int function = FIRST_UNKNOWN_FUNCTION; int(list.size()) < MAX_CHANNELS + 1; ++function)
        list.push_back(createObject("ChannelEntry").set("functionNumber", function));
    EXPECT_EQ(writeChannels(info.set("channelList", list)), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_THAT(takeChangedValues(), IsEmpty());

    // Without the last channel, the list has as many channels as a port can have. The native accepts functions that the
    // port does not have.
    eraseLastElement(info, "channelList");
    EXPECT_EQ(writeChannels(info), RM_STATUS_OK);
}

TEST_F(CnaConfig, ReadsConfigurationsAndProfiles)
{
    const Java info = readConfig(), active = info["activeConfig"], configured = info["rebootConfig"];
    EXPECT_EQ(info.lastArguments("SetAdapterConfigInfo"),
              (JavaList{5,                // version
                        2, 2,             // number of ports, in two fields that are always equal
                        1, 2,             // largest numbers of FCoE and of iSCSI functions of a port
                        true, true,       // a port can have iSCSI or FCoE functions, and both at the same time
                        false,            // a port cannot have two functions of the same storage protocol
                        false, false,     // two flags that only the front end uses
                        JavaList(32, 0),  // limits for each protocol; not used, so always 0
                        false,            // no restart is required
                        true}));          // a port can have RoCE functions

    // The user can change the number of functions only for the next restart. So in the active configuration, this
    // number and its largest value are 0.
    EXPECT_EQ(active.lastArguments("SetAdapterConfig"), (JavaList{21,        // profile
                                                                  true,      // SR-IOV is enabled
                                                                  false,     // a flag that is not used
                                                                  2, 5,      // ports, functions of the first port
                                                                  0, 0,      // number of functions, largest number
                                                                  false}));  // true if only some ports have SR-IOV
    // The adapter will have 8 functions, and can have up to 16. These two settings do not depend on the functions in
    // the lists of the ports.
    EXPECT_EQ(configured.lastArguments("SetAdapterConfig"), (JavaList{21, true, false, 2, 5, 8, 16, false}));

    // Compare three of the functions. The last byte of a MAC address contains the number of the function.
    const auto createMac = [](uint8_t lastByte) { return HBA_NAME{{0x02, 0xD0, 0xF0, 0x53, 0, lastByte}}; };
    const Java firstFunction = getFunctions(configured, FIRST_PORT)[0],
               thirdOfSecondPort = getFunctions(configured, SECOND_PORT)[2],
               activeFunction = getFunctions(active, SECOND_PORT)[0];
    EXPECT_EQ(describeFunction(firstFunction), "function 0: RoCE; flags: nic roce");
    EXPECT_EQ(firstFunction["mac"], createMac(0x20));
    EXPECT_EQ(describeFunction(thirdOfSecondPort), "function 5: no protocol; flags: mayBeNone nic iscsi fcoe");
    EXPECT_EQ(thirdOfSecondPort["mac"], createMac(0x25));
    EXPECT_EQ(describeFunction(activeFunction), "function 1: NIC; flags: sriovEnabled");
    EXPECT_EQ(activeFunction["mac"], createMac(0x21));

    // A profile has a number, a description, and two flags: it offers RoCE, or it only offers NICs.
    const Java profiles = info["profileList"];
    EXPECT_EQ(collectValues(profiles, "profileId"), (JavaList{16, 17, 18, 21}));
    EXPECT_EQ(profiles[0].lastArguments("SetProfileConfig"), (JavaList{16, "NIC only", false, true}));
    EXPECT_EQ(profiles[3].lastArguments("SetProfileConfig"), (JavaList{21, "NIC with RoCE", true, false}));
}

TEST_F(CnaConfig, ListsOnlyProfilesForUsers)
{
    // The remote host has the profiles 0 to 19. The description of each profile fills its whole field.
    constexpr uint32_t COUNT = 20;
    constexpr size_t COUNT_OFFSET = HEADER_SIZE + 16, FIRST_PROFILE = COUNT_OFFSET + 4, PROFILE_SIZE = 72;
    constexpr size_t DESCRIPTION_OFFSET = 4, DESCRIPTION_SIZE = 64;  // in a profile
    std::vector<uint8_t> reply(FIRST_PROFILE + COUNT * PROFILE_SIZE);
    storeBe(&reply[COUNT_OFFSET], COUNT);
    for (uint32_t id = 0; id < COUNT; ++id) {
        uint8_t* profile = &reply[FIRST_PROFILE + id * PROFILE_SIZE];
        storeBe(profile, id);
        memset(profile + DESCRIPTION_OFFSET, 'w', DESCRIPTION_SIZE);
    }
    setAcceptReply(opcodes::PROFILES, reply);

    // Profiles with numbers below 16 are not for users. So Java receives only the profiles 16 to 19. The last byte of a
    // description can be replaced by a terminating NUL.
    const Java profiles = readConfig()["profileList"];
    ASSERT_EQ(profiles.size(), 4);
    EXPECT_EQ(profiles[0]["profileId"], 16);
    EXPECT_EQ(profiles[3]["profileId"], 19);
    EXPECT_THAT(profiles[0]["description"].text(), testing::MatchesRegex("w{63,64}"));
}

TEST_F(CnaConfig, IgnoresCountsThatExceedRecords)
{
    // After the header, all bytes of the reply are 0x7F. So all counts are much too large. Java must receive only the
    // entries for which the record has space.
    constexpr size_t MAX_FIELDS_SIZE = 64;  // there are some fields between the header and the configuration
    std::vector<uint8_t> reply(HEADER_SIZE);
    reply.resize(HEADER_SIZE + MAX_FIELDS_SIZE + sizeof(RM_ADAPTER_CONFIG_INFO), 0x7F);
    setAcceptReply(opcodes::PORT_CONFIGURATION, reply);

    const Java info = readConfig();
    // The `key` of each of the 32 limits is invalid (0x7F7F7F7F), so Java receives only zeros.
    EXPECT_EQ(info["protocolLimits"], JavaList(32, 0));
    EXPECT_EQ(info["rebootConfig"]["portConfigs"].size(), MAX_PORTS);
    EXPECT_EQ(getFunctions(info["rebootConfig"], MAX_PORTS - 1).size(), MAX_FUNCTIONS);
}

TEST_F(CnaConfig, WritesConfigurationAndRestoresDefaults)
{
    // Change the profile, the channel mode of the second port, and three functions.
    const Java info = readConfig(), newConfig = info["rebootConfig"];
    newConfig.set("profileID", 17);
    newConfig["portConfigs"][SECOND_PORT].set("mcType", CHANNEL_MODE_NPAR);
    getFunctions(newConfig, FIRST_PORT)[0].set("functionProtocol", PROTOCOL_NIC).set("sriovEnabled", true);
    getFunctions(newConfig, SECOND_PORT)[0].set("sriovEnabled", false);
    getFunctions(newConfig, SECOND_PORT)[2].set("functionProtocol", PROTOCOL_ISCSI);

    // The active configuration does not change before a restart: it still has the profile 21.
    EXPECT_EQ(writeConfig(info), RM_STATUS_OK);
    EXPECT_EQ(readStoredConfig().Active.profileId, 21);
    EXPECT_EQ(readConfig()["rebootRequired"], true);

    // After the restart, all changes are active.
    agent.sendOrder("reboot");
    const RM_PROFILE_CONFIG active = readStoredConfig().Active;
    const auto& ports = active.PortList.Port;
    EXPECT_EQ(active.profileId, 17);
    EXPECT_EQ(ports[SECOND_PORT].mcType, CHANNEL_MODE_NPAR);
    EXPECT_EQ(ports[SECOND_PORT].funcConfig.Function[2].protocol, PROTOCOL_ISCSI);
    EXPECT_EQ(ports[FIRST_PORT].funcConfig.Function[0].flags, SRIOV_Enabled);
    EXPECT_EQ(ports[SECOND_PORT].funcConfig.Function[0].flags, 0);
    EXPECT_EQ(readConfig()["activeConfig"]["sriovMixed"], true) << "only one of the two ports has SR-IOV";

    // Set the number of functions. The adapter stores this number in the bits 2 to 7 of its flags. It allows only 8 and
    // 16 functions.
    EXPECT_EQ(setFunctionCount(16), RM_STATUS_OK);
    EXPECT_EQ(readStoredConfig().Configured.flags & PROFILE_MAX_FUNCTIONS, 16u << 2);
    EXPECT_EQ(setFunctionCount(5), RM_STATUS_ERROR_INVALID_ARG);

    // Restore the default configuration, which has the profile 16.
    EXPECT_EQ(restoreDefaults(), RM_STATUS_OK);
    EXPECT_EQ(readStoredConfig().Configured.profileId, 16);
}

TEST_F(CnaConfig, RefusesTooManyPortsOrFunctions)
{
    // A configuration can have up to MAX_PORTS ports, and a port can have up to MAX_FUNCTIONS functions. Create a
    // configuration with one port too many, and a configuration with one function too many.
    const auto addCopiesOfFirstElement = [](const Java& list, int newSize) {
        while (list.size() < newSize)
            list.call("add", {list[0]});
    };
    const Java withManyPorts = readConfig(), withManyFunctions = readConfig();
    addCopiesOfFirstElement(withManyPorts["rebootConfig"]["portConfigs"], MAX_PORTS + 1);
    addCopiesOfFirstElement(getFunctions(withManyFunctions["rebootConfig"], SECOND_PORT), MAX_FUNCTIONS + 1);
    EXPECT_EQ(writeConfig(withManyPorts), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(writeConfig(withManyFunctions), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_THAT(takeRequests({{opcodes::SET_PORT_CONFIGURATION, "write configuration"}}), IsEmpty());
}

TEST_F(CnaConfig, WritesNothingAfterJavaException)
{
    // Each native must send its request only after it has read all settings from Java. So if a call into Java throws an
    // exception, nothing is written.
    const Java channelInfo = readChannels(), configInfo = readConfig();
    channelInfo["channelList"][0].set("lpvid", 77);  // the native writes channels only if a value has changed
    const Change changes[] = {{"channels", [&] { return writeChannels(channelInfo); }},
                              {"configuration", [&] { return writeConfig(configInfo); }},
                              {"channel mode", [&] { return enableChannels(CHANNEL_MODE_NPAR); }},
                              {"number of functions", [&] { return setFunctionCount(16); }},
                              {"default configuration", [&] { return restoreDefaults(); }}};
    constexpr char SET_CHANNEL_MODE[] = "602", SET_FUNCTION_COUNT[] = "707";  // opcodes
    // Returns the titles of the requests that the remote host has received. Each row contains an opcode and its title.
    const auto takeWrites = [&] {
        return takeRequests({{SET_CHANNEL_MODE, "mode"},
                             {CHANNELS, "channels"},
                             {opcodes::SET_PORT_CONFIGURATION, "configuration"},
                             {opcodes::RESTORE_PORT_CONFIGURATION, "defaults"},
                             {SET_FUNCTION_COUNT, "number of functions"}});
    };
    for (const Change& change : changes) {
        SCOPED_TRACE(change.title);
        const auto expectFailureWithoutWrite = [&](const std::string& failedCall, const Java& result) {
            SCOPED_TRACE("exception in " + failedCall);
            // If the values of a port or a function cannot be read, the front end expects BRIDGE_NO_OBJECT.
            const bool isPortOrFunction =
                failedCall == "PortConfig.getMCType" || failedCall.starts_with("FunctionConfig.");
            EXPECT_EQ(result, isPortOrFunction ? BRIDGE_NO_OBJECT : BRIDGE_EXCEPTION);
            EXPECT_THAT(takeWrites(), IsEmpty());
        };
        EXPECT_EQ(repeatWithEachJavaCallFailing(change.run, expectFailureWithoutWrite), RM_STATUS_OK);
        EXPECT_EQ(takeWrites().size(), 1u) << "without an exception, the native must send one request";
    }
}

TEST_F(CnaConfig, ReportsEachRefusedRequest)
{
    // expectEachFailureIsReported() repeats an operation. Each time, the remote host refuses a different request. The
    // native must report this refusal. Without a refusal, it must succeed.
    const Java channelInfo = readChannels(), configInfo = readConfig();
    channelInfo["channelList"][0].set("lpvid", 77).set("bandwidthMaximumInt", 60);
    const auto readNewChannels = [&] {
        return callNative("JniGetChannelInfo", {host, FIRST_NIC, createObject("ChannelInfo"), MODE_AND_CHANNELS});
    };
    const auto readNewConfig = [&] {
        return callNative("JniGetAdapterConfigInfo", {host, ROCE_NIC, createObject("AdapterConfigInfo")});
    };
    expectEachFailureIsReported([&] { return writeChannels(channelInfo); });
    expectEachFailureIsReported([&] { return enableChannels(CHANNEL_MODE_NPAR); });
    expectEachFailureIsReported([&] { return writeConfig(configInfo); });
    expectEachFailureIsReported([&] { return setFunctionCount(16); });
    expectEachFailureIsReported([&] { return restoreDefaults(); });
    expectEachFailureIsReported(readNewChannels);
    expectEachFailureIsReported(readNewConfig);
}
