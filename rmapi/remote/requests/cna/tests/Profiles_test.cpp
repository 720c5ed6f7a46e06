// CTest runs this file on a simulated host: --scenario none --net cna-profiles=10.64.0.1
// Tests the functions of the public API for channels, profiles and NIC functions with a remote host.
#include <gmock/gmock.h>

#include "RmCna.h"
#include "rmapi/remote/ct/tests/AgentMessages.h"
#include "simulation/testing/AgentSweep.h"
#include "simulation/testing/ConvergedTest.h"

using testing::ElementsAre;

namespace {

// Flags of a profile: the adapter has 8 functions, and can have up to 16.
constexpr uint32_t FUNCTION_LIMITS = 8 << 2 | 16 << 8;

class ManagedProfiles : public ConvergedTest {
protected:
    ManagedProfiles() : ConvergedTest("cna-profiles=10.64.0.2") {}

    RM_CHANNEL_PORT_INFO readChannels() const
    {
        RM_CHANNEL_PORT_INFO info{};
        EXPECT_EQ(RM_GetChannelMgmtPortInfo(host, FIRST_NIC, &info), RM_STATUS_OK);
        return info;
    }

    // Returns the minimum bandwidths of all channels in percent, such as "10 50 0(off) 40". A channel is off if its
    // link is disabled.
    std::string formatBandwidths() const
    {
        std::string all;
        const RM_CHANNEL_PORT_INFO info = readChannels();
        for (const RM_CHANNEL_ENTRY& channel : std::span(info.channels, info.channelCount))
            all += (all.empty() ? "" : " ") + std::to_string(channel.minBandwidth) +
                   (channel.logicalLinkStatus ? "" : "(off)");
        return all;
    }

    // Returns a record that changes the bandwidths of the four channels. A channel with the minimum 0 is switched off,
    // so its maximum is also 0.
    RM_CHANNEL_PORT_INFO makeBandwidthChange(std::array<uint32_t, 4> minimums) const
    {
        RM_CHANNEL_PORT_INFO info = readChannels();
        info.parameterMask = CHANNEL_BANDWIDTH;
        for (size_t i = 0; i < minimums.size(); ++i) {
            info.channels[i].minBandwidth = minimums[i];
            info.channels[i].maxBandwidth = minimums[i] ? 100 : 0;
        }
        return info;
    }

    // Changes the minimum bandwidths, and checks the status. Returns what each request was for.
    std::vector<std::string> changeBandwidths(std::array<uint32_t, 4> minimums,
                                              RM_STATUS expectedStatus = RM_STATUS_OK) const
    {
        const RM_CHANNEL_PORT_INFO info = makeBandwidthChange(minimums);
        agent.sendOrder("forget");
        EXPECT_EQ(RM_SetChannelMgmtPortInfo(host, FIRST_NIC, &info), expectedStatus);
        // A request that changes channels contains a mask, which says what to change. Other requests are shorter.
        constexpr size_t LAST_BYTE_OF_MASK = 267;
        std::vector<std::string> purposes;
        for (const std::string& request : agent.receivedRequests()) {
            if (request.size() <= LAST_BYTE_OF_MASK)
                purposes.push_back("read a feature");
            else if (request[LAST_BYTE_OF_MASK] == CHANNEL_BANDWIDTH)
                purposes.push_back("change bandwidths");
            else if (request[LAST_BYTE_OF_MASK] == CHANNEL_LINK_STATE)
                purposes.push_back("change links");
            else
                purposes.push_back("unknown");
        }
        return purposes;
    }

    RM_ADAPTER_CONFIG_INFO readConfig() const
    {
        RM_ADAPTER_CONFIG_INFO info{};
        EXPECT_EQ(RM_GetAdapterPortConfig(host, ROCE_NIC, &info), RM_STATUS_OK);
        return info;
    }

    // Returns the ID of the profile, and the protocol of each function as a digit (see RM_FunctionProtocol). "21 40000
    // 10000" is profile 21, with RoCE (4) on the first port and a NIC (1) on the second port.
    static std::string formatProtocols(const RM_PROFILE_CONFIG& profile)
    {
        std::string all = std::to_string(profile.profileId);
        for (const RM_PORT_CONFIG& port : std::span(profile.PortList.Port, profile.PortList.count)) {
            all += ' ';
            for (const RM_FUNCTION_CONFIG& function : std::span(port.funcConfig.Function, port.functionCount))
                all += std::to_string(function.protocol);
        }
        return all;
    }
};

}  // namespace

// ---- Channels

TEST_F(ManagedProfiles, ActivatesANewModeAfterTheRebootAndThenChangesChannels)
{
    // The mode decides which settings of the channels can be changed. In the mode NPAR, this includes the protocol.
    //
    // Configure the new mode. All functions of an adapter have the same mode.
    constexpr uint32_t UNCHANGED = 7;
    const RM_CHANNEL_CNA_INFO wanted{.configuredEnabled = 1, .configuredMode = CHANNEL_MODE_NPAR};
    RM_CHANNEL_CNA_INFO mode{.reserved = {UNCHANGED}};  // the call below must not write this member
    ASSERT_EQ(RM_SetChannelMgmtCNAInfo(host, FCOE_FUNCTION, &wanted), RM_STATUS_OK);
    ASSERT_EQ(RM_GetChannelMgmtCNAInfo(host, ISCSI_FUNCTION, &mode), RM_STATUS_OK);
    // The current mode and the supported modes are those of the simulated adapter.
    const RM_CHANNEL_CNA_INFO expectedMode{.currentMode = CHANNEL_MODE_QEV,
                                           .currentEnabled = 1,
                                           .configuredEnabled = 1,
                                           .supportedModes = 0x17,
                                           .configuredMode = CHANNEL_MODE_NPAR,
                                           .reserved = {UNCHANGED}};
    EXPECT_EQ(bytesOf(mode), bytesOf(expectedMode));

    // After the reboot, the new mode is active.
    agent.sendOrder("adapterctl reboot");
    ASSERT_EQ(RM_GetChannelMgmtCNAInfo(host, FIRST_NIC, &mode), RM_STATUS_OK);
    EXPECT_EQ(mode.currentMode, CHANNEL_MODE_NPAR);

    // Read the channels of a port. In the new mode, their bandwidths and protocols can be changed. The values of the
    // third channel are those of the simulated adapter.
    RM_CHANNEL_PORT_INFO info = readChannels();
    EXPECT_EQ(info.parameterMask, uint32_t(CHANNEL_BANDWIDTH | CHANNEL_PROTOCOL));
    const RM_CHANNEL_ENTRY thirdChannel{.functionType = CHANNEL_NIC,
                                        .functionNumber = 4,
                                        .logicalLinkStatus = 1,
                                        .mac = {2, 0xD0, 0xF0, 0x51, 0, 0x14},
                                        .lpvid = 103,
                                        .minBandwidth = 20,
                                        .maxBandwidth = 40,
                                        .name = "backup"};
    EXPECT_EQ(bytesOf(info.channels[2]), bytesOf(thirdChannel));

    // Change the protocol of the second channel (functionType), and the VLAN of the third one (lpvid). The agent also
    // accepts a VLAN in this mode, although it does not report this.
    info.parameterMask = CHANNEL_PROTOCOL | CHANNEL_LPVID;
    info.channels[1].functionType = CHANNEL_ISCSI;
    info.channels[2].lpvid = 0x102;
    ASSERT_EQ(RM_SetChannelMgmtPortInfo(host, FIRST_NIC, &info), RM_STATUS_OK);
    const RM_CHANNEL_PORT_INFO changed = readChannels();
    for (size_t i = 0; i < std::size(info.channels); ++i)
        EXPECT_EQ(bytesOf(changed.channels[i]), bytesOf(info.channels[i])) << "channel " << i;
}

// Links of channels without bandwidth must be disabled. Newer agents do this themselves. For older agents, the library
// enables all links before the change, and disables these links after it.
TEST_F(ManagedProfiles, SetsLinkStatesForOlderAgentsWhenTheBandwidthChanges)
{
    // A new agent. The library reads a feature to find out how old the agent is.
    EXPECT_THAT(changeBandwidths({10, 50, 0, 40}), ElementsAre("read a feature", "change bandwidths"));
    EXPECT_EQ(formatBandwidths(), "10 50 0(off) 40");

    // An older agent does not have this feature.
    agent.sendOrder("lack " + std::to_string(FEATURE_CNA_CHANNEL_MANAGEMENT));
    EXPECT_THAT(changeBandwidths({0, 50, 30, 20}),
                ElementsAre("read a feature", "change links", "change bandwidths", "change links"));
    EXPECT_EQ(formatBandwidths(), "0(off) 50 30 20");

    // The agent refuses the bandwidths, because their sum is above 100. The library must still send the last request,
    // because this request disables the first channel again.
    EXPECT_THAT(changeBandwidths({0, 60, 30, 20}, RM_STATUS_ERROR_MAL),
                ElementsAre("read a feature", "change links", "change bandwidths", "change links"));
    EXPECT_EQ(formatBandwidths(), "0(off) 50 30 20");

    // All channels have bandwidth, so no link must be disabled after the change.
    EXPECT_THAT(changeBandwidths({25, 25, 25, 25}), ElementsAre("read a feature", "change links", "change bandwidths"));
    EXPECT_EQ(formatBandwidths(), "25 25 25 25");

    // If the feature cannot be read, only the bandwidths are changed.
    agent.sendOrder(formatRefuseOrder(opcodes::FEATURE, {.reason = REASON_UNKNOWN_COMMAND}));
    EXPECT_THAT(changeBandwidths({10, 20, 30, 40}), ElementsAre("read a feature", "change bandwidths"));
}

TEST_F(ManagedProfiles, ReportsAllFailuresOfABandwidthChangeExceptForTheLastRequest)
{
    // With an older agent, the change needs four requests: read a feature, enable all links, change the bandwidths, and
    // disable links. Each request fails once. Only a failure of the last one is not reported.
    agent.sendOrder("lack " + std::to_string(FEATURE_CNA_CHANNEL_MANAGEMENT));
    const RM_CHANNEL_PORT_INFO info = makeBandwidthChange({0, 50, 30, 20});
    const auto changeChannels = [&] { return RM_SetChannelMgmtPortInfo(host, FIRST_NIC, &info); };
    const auto checkOutcome = [&](const sim::Outcome& outcome) {
        // The last three requests have the same opcode. callsBefore counts only the earlier requests with this opcode.
        constexpr int SET_CHANNELS = 0x604;
        const bool isLastRequest = outcome.failedCall.command == SET_CHANNELS && outcome.callsBefore == 2;
        EXPECT_EQ(outcome.status == RM_STATUS_OK, isLastRequest);

        // The change succeeds if it is repeated.
        EXPECT_EQ(changeChannels(), RM_STATUS_OK);
        EXPECT_EQ(formatBandwidths(), "0(off) 50 30 20");
    };
    sim::AgentCalls requests(agent);
    sim::testWithEachCallFailing({
        .prepare = [&] { agent.sendOrder("deliver"); },  // restores the initial channels
        .operation = changeChannels,
        .check = checkOutcome,
        .sources = {&requests},
    });
}

TEST_F(ManagedProfiles, RefusesModesAndVlansThatTheAdapterCannotHave)
{
    // No agent can set the mode ZJFLEX, although the newest adapter supports this mode.
    RM_ADAPTER_CONFIG_INFO config = readConfig();
    const auto setMode = [&](RM_ChannelMode mode) {
        for (RM_PORT_CONFIG& port : config.Configured.PortList.Port)
            port.mcType = mode;
        return RM_SetAdapterPortConfig(host, ROCE_NIC, &config);
    };
    EXPECT_EQ(setMode(CHANNEL_MODE_ZJFLEX), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    EXPECT_EQ(setMode(CHANNEL_MODE_NPAR), RM_STATUS_OK);

    // A port with 1 Gbit/s is too slow for channels. The adapter can still disable its channels.
    constexpr int32_t CABLE_LENGTH = 3;
    ASSERT_EQ(RM_SetPhyPortSpeedSettings(host, ROCE_NIC, "1Gb", PHY_SPEED_FORCE, CABLE_LENGTH), RM_STATUS_OK);
    EXPECT_EQ(setMode(CHANNEL_MODE_QEV), RM_STATUS_ERROR_PORT_TOO_SLOW);
    EXPECT_EQ(setMode(CHANNEL_MODE_NONE), RM_STATUS_OK);
    RM_CHANNEL_CNA_INFO mode{.configuredEnabled = 1, .configuredMode = CHANNEL_MODE_QEV};
    EXPECT_EQ(RM_SetChannelMgmtCNAInfo(host, ROCE_NIC, &mode), RM_STATUS_ERROR_PORT_TOO_SLOW);

    // The highest VLAN ID is 4094.
    RM_CHANNEL_PORT_INFO channels = readChannels();
    channels.parameterMask = CHANNEL_LPVID;
    channels.channels[0].lpvid = 4095;
    EXPECT_EQ(RM_SetChannelMgmtPortInfo(host, FIRST_NIC, &channels), RM_STATUS_ERROR_MAL);
}

// ---- Profiles

TEST_F(ManagedProfiles, ConfiguresPortsAndFunctions)
{
    // The initial configuration. In the texts below, the first number is the profile. Each further digit is the
    // protocol of a function: 0 none, 1 NIC, 3 FCoE, 4 RoCE.
    RM_ADAPTER_CONFIG_INFO info = readConfig();
    EXPECT_EQ(formatProtocols(info.Active), "21 40000 10000");
    EXPECT_EQ(info.version, 5u);
    EXPECT_EQ(info.portCount, 2u);
    EXPECT_EQ(info.MaxiSCSIPFCount, 2u);
    EXPECT_EQ(info.capabilities, uint32_t(CONFIG_STORAGE | CONFIG_CONCURRENT_STORAGE | CONFIG_ROCE));
    EXPECT_EQ(info.Active.flags, uint32_t(PROFILE_SRIOV_ENABLED));
    EXPECT_EQ(info.Configured.flags, PROFILE_SRIOV_ENABLED | FUNCTION_LIMITS);
    RM_PORT_CONFIG& secondPort = info.Configured.PortList.Port[1];
    EXPECT_EQ(secondPort.portNumber, 2);
    const RM_FUNCTION_CONFIG firstFunction{
        .protocol = PROTOCOL_NIC,
        .flags = FUNCTION_NIC_AVAILABLE | FUNCTION_ROCE_AVAILABLE | FUNCTION_MAY_BE_OFF | SRIOV_Enabled,
        .functionNumber = 1,
        .mac = {2, 0xD0, 0xF0, 0x53, 0, 0x21}};
    EXPECT_EQ(bytesOf(secondPort.funcConfig.Function[0]), bytesOf(firstFunction));

    // Change the functions of the second port, also the fifth one. For this, the adapter needs more than its default of
    // 8 functions.
    ASSERT_EQ(RM_SetAriFuncs(host, ROCE_NIC, 16), RM_STATUS_OK);
    secondPort.mcType = CHANNEL_MODE_NPAR;
    secondPort.funcConfig.Function[2].protocol = PROTOCOL_FCOE;
    secondPort.funcConfig.Function[4].protocol = PROTOCOL_NIC;
    ASSERT_EQ(RM_SetAdapterPortConfig(host, ROCE_NIC, &info), RM_STATUS_OK);
    EXPECT_EQ(formatProtocols(readConfig().Configured), "21 40000 10301");
    EXPECT_EQ(readConfig().rebootRequired, 1u);

    // The adapter can have 16 functions, but not 12. The value -1 restores the default of 8 functions.
    EXPECT_EQ(RM_SetAriFuncs(host, ROCE_NIC, 12), RM_STATUS_ERROR_INVALID_ARG);
    ASSERT_EQ(RM_SetAriFuncs(host, ROCE_NIC, -1), RM_STATUS_OK);

    // The reboot activates the configuration. The fifth function of the second port is off, because the adapter has
    // only 8 functions again, which are 4 for each port.
    agent.sendOrder("reboot");
    EXPECT_EQ(formatProtocols(readConfig().Active), "21 40000 10300");
    EXPECT_EQ(readConfig().Active.PortList.Port[1].mcType, CHANNEL_MODE_NPAR);
    EXPECT_EQ(readConfig().rebootRequired, 0u);

    // Restore the defaults, which have another profile.
    ASSERT_EQ(RM_SetAdapterPortConfigDefaults(host, ROCE_NIC), RM_STATUS_OK);
    EXPECT_EQ(formatProtocols(readConfig().Configured), "16 10000 10000");
}

TEST_F(ManagedProfiles, SupportsOlderVersionsOfTheConfiguration)
{
    // Older agents use older versions of the configuration record. They expect each change (opcode 704) twice, for an
    // unknown reason. The library returns the status of the second request.
    constexpr RM_STATUS REFUSED = RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
    const struct {
        int version;
        int sriovFlagOfFunction;  // in the active configuration; older versions do not have this flag
        RM_STATUS status;         // of a change whose first request is refused
        const char* requests;
        uint32_t sriovFlagOfProfile;  // after this change, which leaves SR-IOV enabled only for the second port
    } rows[] = {
        {2, 0, RM_STATUS_OK, "704\n704\n", PROFILE_SRIOV_MIXED},
        {3, 0, RM_STATUS_OK, "704\n704\n", PROFILE_SRIOV_MIXED},
        {5, SRIOV_Enabled, REFUSED, "704\n", PROFILE_SRIOV_ENABLED},
    };
    const std::string refuseChange = formatRefuseOrder(opcodes::SET_PORT_CONFIGURATION, {.statusWord = REFUSED});
    const auto refuseOnlyFirstChange = [&] {
        agent.sendOrder(refuseChange);
        agent.sendOrder(formatLimitOrder(opcodes::SET_PORT_CONFIGURATION, 1));
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << "version " << row.version);
        agent.sendOrder("deliver");  // restores the initial configuration
        agent.sendOrder("config-version " + std::to_string(row.version));
        RM_ADAPTER_CONFIG_INFO info = readConfig();
        EXPECT_EQ(info.Active.PortList.Port[1].funcConfig.Function[0].flags, row.sriovFlagOfFunction);
        EXPECT_EQ(info.Configured.flags, PROFILE_SRIOV_ENABLED | FUNCTION_LIMITS);

        // Change the function of the first port.
        info.Configured.PortList.Port[0].funcConfig.Function[0].protocol = PROTOCOL_NIC;
        agent.sendOrder("forget");  // clears the list of received requests
        refuseOnlyFirstChange();
        EXPECT_EQ(RM_SetAdapterPortConfig(host, ROCE_NIC, &info), row.status);
        EXPECT_EQ(agent.query("opcodes"), row.requests);
        EXPECT_EQ(readConfig().Configured.flags, row.sriovFlagOfProfile | FUNCTION_LIMITS);
    }

    // The agent refuses only the second request.
    RM_ADAPTER_CONFIG_INFO old{.version = 2};
    agent.replyNormallyTo(opcodes::SET_PORT_CONFIGURATION);
    agent.sendOrder(refuseChange);
    agent.sendOrder(formatSkipOrder(opcodes::SET_PORT_CONFIGURATION, 1));  // accept the first request
    EXPECT_EQ(RM_SetAdapterPortConfig(host, ROCE_NIC, &old), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
}

TEST_F(ManagedProfiles, SelectsAProfileByIdOrByProtocols)
{
    const auto makeList = [](uint32_t entries) {
        return SizedList(&RM_PROFILE_LIST::count, entries, &RM_PROFILE_LIST::entries);
    };
    const auto smallList = makeList(3), list = makeList(4);
    // IDs of profiles. INITIAL_PROFILE is active when the test begins.
    constexpr uint32_t INITIAL_PROFILE = 21, NIC_AND_ISCSI = 17, UNKNOWN_PROFILE = 19;

    // Select a profile by its ID.
    ASSERT_EQ(RM_SetPortProtocols(host, ROCE_NIC, nullptr, NIC_AND_ISCSI), RM_STATUS_OK);
    EXPECT_EQ(RM_SetPortProtocols(host, ROCE_NIC, nullptr, UNKNOWN_PROFILE), RM_STATUS_ERROR);

    // Read the four profiles. A list that is too small receives only the needed capacity.
    EXPECT_EQ(RM_ListProfiles(host, ROCE_NIC, smallList), RM_STATUS_ERROR_MORE_DATA);
    EXPECT_EQ(smallList->count, 4u);
    ASSERT_EQ(RM_ListProfiles(host, ROCE_NIC, list), RM_STATUS_OK);
    EXPECT_EQ(list->count, 4u);
    EXPECT_EQ(list->activeProfile, INITIAL_PROFILE);
    EXPECT_EQ(list->configuredProfile, NIC_AND_ISCSI);
    EXPECT_EQ(list->entries[0].flags, uint32_t(PROFILE_NIC_ONLY));
    EXPECT_EQ(bytesOf(list->entries[3]),
              bytesOf(RM_PROFILE_ENTRY{INITIAL_PROFILE, "NIC with RoCE", PROFILE_OFFERS_ROCE}));

    // These protocols match profile 18, "NIC and FCoE". In the text below, 1 means a NIC, 3 means FCoE, and 0 means an
    // unused function.
    constexpr uint32_t NONE = PROTOCOL_NONE, NIC = PROTOCOL_NIC, FCOE = PROTOCOL_FCOE, BY_PROTOCOLS = 0;
    RM_PORT_PROTOCOLS protocols{.portCount = 2, .ports = {{4, {NIC, NONE, NONE, FCOE}}, {3, {NIC, NIC, FCOE}}}};
    ASSERT_EQ(RM_SetPortProtocols(host, ROCE_NIC, &protocols, BY_PROTOCOLS), RM_STATUS_OK);
    EXPECT_EQ(formatProtocols(readConfig().Configured), "18 10030 11300");

    // Without the last function, no profile matches.
    protocols.ports[1].functionCount = 2;
    EXPECT_EQ(RM_SetPortProtocols(host, ROCE_NIC, &protocols, BY_PROTOCOLS), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
}

TEST_F(ManagedProfiles, ReadsAndChangesLinkConfigurations)
{
    // A link configuration says whether an adapter has one fast link or two slower ones.
    RM_LINK_RECONFIG_INFO info{};

    // Select an unknown configuration, and then the factory defaults. The default is one link, which becomes active
    // only after a reboot.
    constexpr uint32_t UNKNOWN_ID = 6, ONE_LINK = 5, TWO_LINKS = 7;
    constexpr uint8_t BY_ID = 0, FACTORY_DEFAULTS = 1;
    EXPECT_EQ(RM_SetPortLinkReConfigInfo(host, ROCE_NIC, UNKNOWN_ID, BY_ID), RM_STATUS_ERROR_INVALID_ARG);
    ASSERT_EQ(RM_SetPortLinkReConfigInfo(host, ROCE_NIC, 0, FACTORY_DEFAULTS), RM_STATUS_OK);
    ASSERT_EQ(RM_GetPortLinkReConfigInfo(host, ROCE_NIC, &info), RM_STATUS_OK);
    const RM_LINK_RECONFIG_INFO expected{.activeId = TWO_LINKS,
                                         .configuredId = ONE_LINK,
                                         .count = 2,
                                         .entries = {{ONE_LINK, "1 x 40 Gb"}, {TWO_LINKS, "2 x 10 Gb"}}};
    EXPECT_EQ(bytesOf(info), bytesOf(expected));

    // The older adapter has no link configurations.
    EXPECT_EQ(RM_GetPortLinkReConfigInfo(host, FIRST_NIC, &info), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);

    // Replies with exactly this length contain entries in another format, which the library does not support.
    agent.sendOrder("length 1272");
    EXPECT_EQ(RM_GetPortLinkReConfigInfo(host, ROCE_NIC, &info), RM_STATUS_ERROR_BAD_DATA);

    // formatOrderToReplyWithPayload() writes a reply with a short header. Such a reply means that the agent does not
    // support the request.
    agent.sendOrder(formatOrderToReplyWithPayload(opcodes::LINK_CONFIGURATIONS, PAYLOAD_MARK));
    EXPECT_EQ(RM_GetPortLinkReConfigInfo(host, ROCE_NIC, &info), RM_STATUS_ERROR_NOT_SUPPORTED);
}

TEST_F(ManagedProfiles, ReadsPersonalitiesInPages)
{
    const auto makeList = [](uint32_t names) {
        return SizedList(&RM_PersonalityInfo::NumberOfEntries, names, &RM_PersonalityInfo::names);
    };
    const auto smallList = makeList(4), info = makeList(8);
    // A personality is a set of protocols. Select one by its name. The adapter has no personality "Other".
    ASSERT_EQ(RM_ChangeAdapterPersonality(host, FIRST_NIC, "iSCSI"), RM_STATUS_OK);
    EXPECT_EQ(RM_ChangeAdapterPersonality(host, FIRST_NIC, "Other"), RM_STATUS_ERROR_PERSONALITY);

    // Read the five names. A list that is too small receives only the needed capacity.
    EXPECT_EQ(RM_GetAdapterPersonalityInfo(host, FIRST_NIC, smallList), RM_STATUS_ERROR_MORE_DATA);
    EXPECT_EQ(smallList->NumberOfEntries, 5u);
    agent.sendOrder("forget");  // clears the list of received requests
    ASSERT_EQ(RM_GetAdapterPersonalityInfo(host, FIRST_NIC, info), RM_STATUS_OK);
    EXPECT_EQ(info->NumberOfEntries, 5u);
    // The current personality is "NIC+FCoE" (index 4), and the selected one is "iSCSI" (index 1).
    EXPECT_EQ(info->CurrentPersonalityInd, 4u);
    EXPECT_EQ(info->ConfigPersonalityInd, 1u);
    EXPECT_STREQ(info->names[4], "NIC+FCoE");

    // Each reply contains a page of two names. Each request contains the index of the first name of its page, as a
    // little-endian number.
    constexpr size_t FIRST_INDEX = 264;  // position in the request
    std::vector<std::string> firstIndexes;
    for (const std::string& request : agent.receivedRequests())
        firstIndexes.push_back(formatHex(request.substr(FIRST_INDEX)));
    EXPECT_THAT(firstIndexes, ElementsAre("00000000", "02000000", "04000000"));

    // The agent reports three names, but sends a page without names.
    const std::string unused = formatZeros(8), namesInPage = formatWord(0), allNames = formatWord(3);
    const std::string otherFields = formatZeros(12);
    agent.sendOrder(formatReplyOrder(
        opcodes::PERSONALITIES, {.hasLongHeader = true, .payload = unused + namesInPage + allNames + otherFields}));
    EXPECT_EQ(RM_GetAdapterPersonalityInfo(host, FIRST_NIC, info), RM_STATUS_ERROR_BAD_DATA);
}

// ---- NIC functions and target ports

TEST_F(ManagedProfiles, SetsTheSpeedAndReadsVirtualFunctions)
{
    // A fixed speed needs the length of the cable, which the simulated adapter stores.
    constexpr int32_t NO_CABLE_LENGTH = -1;
    EXPECT_EQ(RM_SetPhyPortSpeedSettings(host, FIRST_NIC, "1Gb", PHY_SPEED_FORCE, NO_CABLE_LENGTH),
              RM_STATUS_ERROR_CABLE_LENGTH_REQUIRED);
    ASSERT_EQ(RM_SetPhyPortSpeedSettings(host, FIRST_NIC, "1Gb", PHY_SPEED_FORCE, 5), RM_STATUS_OK);
    EXPECT_EQ(agent.query("property Bandcore1/PortDiscoveryAndConfiguration0/DACCableLength"), "5");

    // The agent accepts the request, and reports that a reboot is required.
    constexpr uint8_t REBOOT_NEEDED = 0x18;
    agent.sendOrder(formatReplyOrder(
        opcodes::SET_SPEED,
        {.reason = REASON_VENDOR, .vendorByte = REBOOT_NEEDED, .hasLongHeader = true, .payload = formatZeros(8)}));
    EXPECT_EQ(RM_SetPhyPortSpeedSettings(host, FIRST_NIC, nullptr, PHY_SPEED_DEFAULT, NO_CABLE_LENGTH),
              RM_STATUS_ERROR_REBOOT_REQUIRED);

    // Read the properties of the third virtual function. The expected values are those of the simulated adapter.
    const SizedList list(&RM_VF_LIST::count, 3, &RM_VF_LIST::entries);
    RM_VF_PROPERTIES properties{.version = 1};
    ASSERT_EQ(RM_GetVirtualFunctionList(host, SRIOV_NIC, list), RM_STATUS_OK);
    ASSERT_EQ(RM_GetVirtualFunctionProperties(host, SRIOV_NIC, list->entries[2], &properties), RM_STATUS_OK);
    const RM_VF_PROPERTIES expected{
        .version = 1, .flags = 0, .vlanId = 305, .linkStatus = -1, .transmitRate = "10 Gbit/sec"};
    EXPECT_EQ(bytesOf(properties), bytesOf(expected));

    // FIRST_NIC is not a virtual function.
    EXPECT_EQ(RM_GetVirtualFunctionProperties(host, SRIOV_NIC, FIRST_NIC, &properties),
              RM_STATUS_ERROR_NO_VIRTUAL_FUNCTION);
}

TEST_F(ManagedProfiles, ReadsStatisticsOfATargetPort)
{
    // The port has these statistics only if the target-mode driver is running.
    RM_ComstarPortStats statistics{};
    EXPECT_EQ(RM_GetComstarPortStatistics(host, FC_PORT, &statistics), RM_STATUS_ERROR_TARGET_MODE);

    // The first 8 bytes of the record have no known meaning. In the simulated driver, the counters begin with 101, and
    // the totals with 0x100000001. Each following value is larger by 1.
    agent.sendOrder("target-mode " + formatHex(FC_PORT));
    ASSERT_EQ(RM_GetComstarPortStatistics(host, FC_PORT, &statistics), RM_STATUS_OK);
    EXPECT_EQ(formatHex(bytesOf(statistics).substr(0, 8)), "0102030405060708");
    EXPECT_EQ(statistics.totals[COMSTAR_BYTES_READ], 0x100000001u + 34);
    EXPECT_EQ(statistics.counters[ScsiSenseErrors], 101u + 14);

    constexpr uint32_t TARGET_MODE_DRIVER = 9;
    uint32_t driver = 0;
    EXPECT_EQ(RM_GetDriverType(host, FC_PORT, &driver), RM_STATUS_OK);
    EXPECT_EQ(driver, TARGET_MODE_DRIVER);
}
