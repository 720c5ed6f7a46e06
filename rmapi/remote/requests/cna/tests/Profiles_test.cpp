// run: simhost --scenario none --net cna-profiles=10.64.0.1
// Tests the functions of the public API for channels, profiles and NIC functions with a remote host.
#include <gmock/gmock.h>

#include "RmCna.h"
#include "simulation/testing/AgentSweep.h"
#include "simulation/testing/ConvergedTest.h"

using testing::ElementsAre;

namespace {

class ManagedProfiles : public ConvergedTest {
protected:
    ManagedProfiles() : ConvergedTest("cna-profiles=10.64.0.2") {}

    RM_CHANNEL_PORT_INFO readChannels() const
    {
        RM_CHANNEL_PORT_INFO info{};
        EXPECT_EQ(RM_GetChannelMgmtPortInfo(host, FIRST_NIC, &info), RM_STATUS_OK);
        return info;
    }

    // Returns the minimum bandwidths of all channels. A "-" marks a channel whose link is disabled.
    std::string formatBandwidths() const
    {
        std::string all;
        const RM_CHANNEL_PORT_INFO info = readChannels();
        for (const RM_CHANNEL_ENTRY& channel : std::span(info.channels, info.channelCount))
            all += std::to_string(channel.minBandwidth) + (channel.logicalLinkStatus ? " " : "- ");
        return all;
    }

    // Returns a record that changes the minimum bandwidths of the four channels.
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

    // Changes the minimum bandwidths, and checks the status. Returns a character for each request that was sent: "?"
    // for a query of a feature, "8" (CHANNEL_BANDWIDTH) for a change of the bandwidth, and "1" (CHANNEL_LINK_STATE) for
    // a change of the link states.
    std::string changeBandwidths(std::array<uint32_t, 4> minimums, RM_STATUS expectedStatus = RM_STATUS_OK) const
    {
        const RM_CHANNEL_PORT_INFO info = makeBandwidthChange(minimums);
        agent.sendOrder("forget");
        EXPECT_EQ(RM_SetChannelMgmtPortInfo(host, FIRST_NIC, &info), expectedStatus);
        constexpr size_t MASK = 267;  // the last byte of the parameter mask in a request that changes channels
        std::string masks;
        for (const std::string& request : agent.receivedRequests())
            masks += request.size() > MASK ? std::to_string(request[MASK]) : "?";
        return masks;
    }

    RM_ADAPTER_CONFIG_INFO readConfig() const
    {
        RM_ADAPTER_CONFIG_INFO info{};
        EXPECT_EQ(RM_GetAdapterPortConfig(host, ROCE_NIC, &info), RM_STATUS_OK);
        return info;
    }

    // Returns the ID of the profile, and for each port the protocols of its functions as digits.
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

TEST_F(ManagedProfiles, ActivatesANewModeAfterTheReboot)
{
    // All functions of an adapter have the same mode.
    const RM_CHANNEL_CNA_INFO wanted{.configuredEnabled = 1, .configuredMode = CHANNEL_MODE_NPAR};
    RM_CHANNEL_CNA_INFO mode{.reserved = {7}};
    ASSERT_EQ(RM_SetChannelMgmtCNAInfo(host, FCOE_FUNCTION, &wanted), RM_STATUS_OK);
    ASSERT_EQ(RM_GetChannelMgmtCNAInfo(host, ISCSI_FUNCTION, &mode), RM_STATUS_OK);
    EXPECT_EQ(bytesOf(mode), bytesOf(RM_CHANNEL_CNA_INFO{CHANNEL_MODE_QEV, 1, 1, 0x17, CHANNEL_MODE_NPAR, {7}}));

    // The new mode becomes active.
    agent.sendOrder("reboot");
    ASSERT_EQ(RM_GetChannelMgmtCNAInfo(host, FIRST_NIC, &mode), RM_STATUS_OK);
    EXPECT_EQ(mode.currentMode, CHANNEL_MODE_NPAR);

    // In the new mode, the protocols and VLANs of the channels can be changed.
    RM_CHANNEL_PORT_INFO info = readChannels();
    EXPECT_EQ(info.parameterMask, uint32_t(CHANNEL_BANDWIDTH | CHANNEL_PROTOCOL));
    EXPECT_EQ(
        bytesOf(info.channels[2]),
        bytesOf(RM_CHANNEL_ENTRY{0, CHANNEL_NIC, 4, 1, {2, 0xD0, 0xF0, 0x51, 0, 0x14}, {}, 103, 20, 40, "backup"}));
    info.parameterMask = CHANNEL_PROTOCOL | CHANNEL_LPVID;
    info.channels[1].functionType = CHANNEL_ISCSI;
    info.channels[2].lpvid = 0x102;
    ASSERT_EQ(RM_SetChannelMgmtPortInfo(host, FIRST_NIC, &info), RM_STATUS_OK);
    EXPECT_EQ(bytesOf(readChannels().channels), bytesOf(info.channels));
}

TEST_F(ManagedProfiles, SetsLinkStatesForOlderAgentsWhenTheBandwidthChanges)
{
    // A new agent needs only one request.
    EXPECT_EQ(changeBandwidths({10, 50, 0, 40}), "?8");
    EXPECT_EQ(formatBandwidths(), "10 50 0- 40 ");

    // An older agent needs two more requests, or one more if all channels have bandwidth.
    agent.sendOrder("lack 438");
    EXPECT_EQ(changeBandwidths({0, 50, 30, 20}), "?181");
    EXPECT_EQ(formatBandwidths(), "0- 50 30 20 ");
    EXPECT_EQ(changeBandwidths({0, 60, 30, 20}, RM_STATUS_ERROR_MAL), "?181")
        << "the last request must follow a refusal too";
    EXPECT_EQ(formatBandwidths(), "0- 50 30 20 ");
    EXPECT_EQ(changeBandwidths({25, 25, 25, 25}), "?18");
    EXPECT_EQ(formatBandwidths(), "25 25 25 25 ");

    // If the features cannot be read, only the bandwidth is changed.
    agent.sendOrder("refuse 200 1 0 0");
    EXPECT_EQ(changeBandwidths({10, 20, 30, 40}), "?8");
}

TEST_F(ManagedProfiles, ReportsAllFailuresOfABandwidthChangeExceptForTheLastRequest)
{
    agent.sendOrder("lack 438");
    const RM_CHANNEL_PORT_INFO info = makeBandwidthChange({0, 50, 30, 20});
    sim::AgentCalls requests(agent);
    sim::testWithEachCallFailing({
        .prepare = [&] { agent.sendOrder("deliver"); },
        .operation = [&] { return RM_SetChannelMgmtPortInfo(host, FIRST_NIC, &info); },
        .check =
            [&](const sim::Outcome& outcome) {
                constexpr uint32_t SET_CHANNELS = 0x604;
                const bool isLastRequest = outcome.failedCall.command == SET_CHANNELS && outcome.callsBefore == 2;
                EXPECT_EQ(outcome.status == RM_STATUS_OK, isLastRequest);
                EXPECT_EQ(RM_SetChannelMgmtPortInfo(host, FIRST_NIC, &info), RM_STATUS_OK);
                EXPECT_EQ(formatBandwidths(), "0- 50 30 20 ");
            },
        .sources = {&requests},
    });
}

// ---- Profiles

TEST_F(ManagedProfiles, ConfiguresPortsAndFunctions)
{
    // Read the initial configuration.
    RM_ADAPTER_CONFIG_INFO info = readConfig();
    EXPECT_EQ(formatProtocols(info.Active), "21 40000 10000");
    EXPECT_THAT((std::vector{info.version, info.portCount, info.MaxiSCSIPFCount, info.capabilities, info.Active.flags,
                             info.Configured.flags}),
                ElementsAre(5, 2, 2, 0x46, 0x0001, 0x1021));
    RM_PORT_CONFIG& second = info.Configured.PortList.Port[1];
    EXPECT_EQ(second.portNumber, 2);
    EXPECT_EQ(bytesOf(second.funcConfig.Function[0]),
              bytesOf(RM_FUNCTION_CONFIG{1, 0x33, {}, 1, {2, 0xD0, 0xF0, 0x53, 0, 0x21}}));

    // Change the functions of the second port.
    ASSERT_EQ(RM_SetAriFuncs(host, ROCE_NIC, 16), RM_STATUS_OK);
    second.mcType = CHANNEL_MODE_NPAR;
    second.funcConfig.Function[2].protocol = PROTOCOL_FCOE;
    second.funcConfig.Function[4].protocol = PROTOCOL_NIC;
    ASSERT_EQ(RM_SetAdapterPortConfig(host, ROCE_NIC, &info), RM_STATUS_OK);
    EXPECT_EQ(formatProtocols(readConfig().Configured), "21 40000 10301");
    EXPECT_EQ(readConfig().rebootRequired, 1u);
    EXPECT_EQ(RM_SetAriFuncs(host, ROCE_NIC, 12), RM_STATUS_ERROR_INVALID_ARG);
    ASSERT_EQ(RM_SetAriFuncs(host, ROCE_NIC, -1), RM_STATUS_OK);

    // The reboot activates the configuration.
    agent.sendOrder("reboot");
    EXPECT_EQ(formatProtocols(readConfig().Active), "21 40000 10300");
    EXPECT_EQ(readConfig().Active.PortList.Port[1].mcType, CHANNEL_MODE_NPAR);
    EXPECT_EQ(readConfig().rebootRequired, 0u);

    // Restore the defaults.
    ASSERT_EQ(RM_SetAdapterPortConfigDefaults(host, ROCE_NIC), RM_STATUS_OK);
    EXPECT_EQ(formatProtocols(readConfig().Configured), "16 10000 10000");
}

TEST_F(ManagedProfiles, SupportsOlderVersionsOfTheConfiguration)
{
    for (const int version : {2, 3, 5}) {
        SCOPED_TRACE(version);
        const bool isNew = version == 5;
        agent.sendOrder("deliver");
        agent.sendOrder("config-version " + std::to_string(version));
        RM_ADAPTER_CONFIG_INFO info = readConfig();
        EXPECT_EQ(info.Active.PortList.Port[1].funcConfig.Function[0].flags, isNew ? SRIOV_Enabled : 0);
        EXPECT_EQ(info.Configured.flags, 0x1021u);

        // With older versions, the change is sent twice, and only the second status counts.
        info.Configured.PortList.Port[0].funcConfig.Function[0].protocol = PROTOCOL_NIC;
        agent.sendOrder("forget");
        agent.sendOrder("refuse 704 ff 0 0 112 fb");
        agent.sendOrder("times 704 1");
        EXPECT_EQ(RM_SetAdapterPortConfig(host, ROCE_NIC, &info),
                  isNew ? RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED : RM_STATUS_OK);
        EXPECT_EQ(agent.query("opcodes"), isNew ? "704\n" : "704\n704\n");
        EXPECT_EQ(readConfig().Configured.flags, isNew ? 0x1021u : 0x5020u);
    }

    // The agent refuses only the second request.
    RM_ADAPTER_CONFIG_INFO old{.version = 2};
    agent.sendOrder("heal 704");
    agent.sendOrder("refuse 704 ff 0 0 112 fb");
    agent.sendOrder("after 704 1");
    EXPECT_EQ(RM_SetAdapterPortConfig(host, ROCE_NIC, &old), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
}

TEST_F(ManagedProfiles, SelectsAProfileByIdOrByProtocols)
{
    const auto makeList = [](uint32_t entries) {
        return SizedList(&RM_PROFILE_LIST::count, entries, &RM_PROFILE_LIST::entries);
    };
    const auto smallList = makeList(3), list = makeList(4);

    // By ID: profile 17 exists, and profile 19 does not.
    ASSERT_EQ(RM_SetPortProtocols(host, ROCE_NIC, nullptr, 17), RM_STATUS_OK);
    EXPECT_EQ(RM_SetPortProtocols(host, ROCE_NIC, nullptr, 19), RM_STATUS_ERROR);
    EXPECT_EQ(RM_ListProfiles(host, ROCE_NIC, smallList), RM_STATUS_ERROR_MORE_DATA);
    ASSERT_EQ(RM_ListProfiles(host, ROCE_NIC, list), RM_STATUS_OK);
    EXPECT_THAT((std::vector{smallList->count, list->count, list->activeProfile, list->configuredProfile,
                             list->entries[0].flags}),
                ElementsAre(4, 4, 21, 17, PROFILE_NIC_ONLY));
    EXPECT_EQ(bytesOf(list->entries[3]), bytesOf(RM_PROFILE_ENTRY{21, "NIC with RoCE", PROFILE_OFFERS_ROCE}));

    // By the protocols of the functions: the first combination matches profile 18, and the second matches none.
    RM_PORT_PROTOCOLS mix{2, {{4, {1, 0, 0, 3}}, {3, {1, 1, 3}}}};
    ASSERT_EQ(RM_SetPortProtocols(host, ROCE_NIC, &mix, 0), RM_STATUS_OK);
    EXPECT_EQ(formatProtocols(readConfig().Configured), "18 10030 11300");
    mix.ports[1].functionCount = 2;
    EXPECT_EQ(RM_SetPortProtocols(host, ROCE_NIC, &mix, 0), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
}

TEST_F(ManagedProfiles, ReadsAndChangesLinkConfigurations)
{
    RM_LINK_RECONFIG_INFO info{};

    // An unknown configuration, and then the factory defaults
    EXPECT_EQ(RM_SetPortLinkReConfigInfo(host, ROCE_NIC, 6, 0), RM_STATUS_ERROR_INVALID_ARG);
    ASSERT_EQ(RM_SetPortLinkReConfigInfo(host, ROCE_NIC, 0, 1), RM_STATUS_OK);
    ASSERT_EQ(RM_GetPortLinkReConfigInfo(host, ROCE_NIC, &info), RM_STATUS_OK);
    EXPECT_EQ(bytesOf(info), bytesOf(RM_LINK_RECONFIG_INFO{7, 5, 2, {{5, "1 x 40 Gb"}, {7, "2 x 10 Gb"}}}));

    // An adapter without link configurations, and replies in another format
    EXPECT_EQ(RM_GetPortLinkReConfigInfo(host, FIRST_NIC, &info), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    agent.sendOrder("length 1272");
    EXPECT_EQ(RM_GetPortLinkReConfigInfo(host, ROCE_NIC, &info), RM_STATUS_ERROR_BAD_DATA);
    agent.sendOrder(formatAcceptOrder("741", "000000c9"));
    EXPECT_EQ(RM_GetPortLinkReConfigInfo(host, ROCE_NIC, &info), RM_STATUS_ERROR_NOT_SUPPORTED)
        << "a GS3 reply means that the agent does not support the request";
}

TEST_F(ManagedProfiles, ReadsPersonalitiesInPages)
{
    const auto makeList = [](uint32_t names) {
        return SizedList(&RM_PersonalityInfo::NumberOfEntries, names, &RM_PersonalityInfo::names);
    };
    const auto smallList = makeList(4), info = makeList(8);
    ASSERT_EQ(RM_ChangeAdapterPersonality(host, FIRST_NIC, "iSCSI"), RM_STATUS_OK);
    EXPECT_EQ(RM_ChangeAdapterPersonality(host, FIRST_NIC, "Other"), RM_STATUS_ERROR_PERSONALITY);
    EXPECT_EQ(RM_GetAdapterPersonalityInfo(host, FIRST_NIC, smallList), RM_STATUS_ERROR_MORE_DATA);
    agent.sendOrder("forget");
    ASSERT_EQ(RM_GetAdapterPersonalityInfo(host, FIRST_NIC, info), RM_STATUS_OK);
    EXPECT_THAT((std::vector{smallList->NumberOfEntries, info->NumberOfEntries, info->CurrentPersonalityInd,
                             info->ConfigPersonalityInd}),
                ElementsAre(5, 5, 4, 1));
    EXPECT_STREQ(info->names[4], "NIC+FCoE");

    // Each request contains the index of its first name.
    std::vector<std::string> firstIndices;
    for (const std::string& request : agent.receivedRequests())
        firstIndices.push_back(formatHex(request.substr(264)));
    EXPECT_THAT(firstIndices, ElementsAre("00000000", "02000000", "04000000"));

    // The agent sends a page without names.
    agent.sendOrder("answer 455 " + formatHex(parseHex("03000000 0a102400 80024000") + std::string(236, 0) +
                                              parseHex("00000000 00000003") + std::string(12, 0)));
    EXPECT_EQ(RM_GetAdapterPersonalityInfo(host, FIRST_NIC, info), RM_STATUS_ERROR_BAD_DATA);
}

// ---- NIC functions and target ports

TEST_F(ManagedProfiles, SetsTheSpeedAndReadsVirtualFunctions)
{
    // A fixed speed needs the length of the cable.
    EXPECT_EQ(RM_SetPhyPortSpeedSettings(host, FIRST_NIC, "1Gb", PHY_SPEED_FORCE, -1),
              RM_STATUS_ERROR_CABLE_LENGTH_REQUIRED);
    ASSERT_EQ(RM_SetPhyPortSpeedSettings(host, FIRST_NIC, "1Gb", PHY_SPEED_FORCE, 5), RM_STATUS_OK);
    EXPECT_EQ(agent.query("property Bandcore1/PortDiscoveryAndConfiguration0/DACCableLength"), "5");

    // The agent accepts the request, and reports that a reboot is required.
    agent.sendOrder("answer 12d " + formatHex(parseHex("03000000 0a102400 80024000 00ff0018") + std::string(232, 0)));
    EXPECT_EQ(RM_SetPhyPortSpeedSettings(host, FIRST_NIC, nullptr, PHY_SPEED_DEFAULT, -1),
              RM_STATUS_ERROR_REBOOT_REQUIRED);

    // The third virtual function, and a name that is not a virtual function
    const SizedList list(&RM_VF_LIST::count, 3, &RM_VF_LIST::entries);
    RM_VF_PROPERTIES properties{1};
    ASSERT_EQ(RM_GetVirtualFunctionList(host, SRIOV_NIC, list), RM_STATUS_OK);
    ASSERT_EQ(RM_GetVirtualFunctionProperties(host, SRIOV_NIC, list->entries[2], &properties), RM_STATUS_OK);
    EXPECT_EQ(bytesOf(properties), bytesOf(RM_VF_PROPERTIES{1, {}, 0, 305, -1, "10 Gbit/sec"}));
    EXPECT_EQ(RM_GetVirtualFunctionProperties(host, SRIOV_NIC, FIRST_NIC, &properties),
              RM_STATUS_ERROR_NO_VIRTUAL_FUNCTION);
}

TEST_F(ManagedProfiles, ReadsStatisticsOfATargetPort)
{
    // Without the target-mode driver, the port has no such statistics.
    RM_ComstarPortStats statistics{};
    EXPECT_EQ(RM_GetComstarPortStatistics(host, FC_PORT, &statistics), RM_STATUS_ERROR_TARGET_MODE);

    agent.sendOrder("target-mode " + formatHex(FC_PORT));
    ASSERT_EQ(RM_GetComstarPortStatistics(host, FC_PORT, &statistics), RM_STATUS_OK);
    EXPECT_EQ(formatHex(bytesOf(statistics).substr(0, 8)), "0102030405060708");
    EXPECT_EQ(statistics.totals[COMSTAR_BYTES_READ], 0x100000001u + 34);
    EXPECT_EQ(statistics.counters[ScsiSenseErrors], 101u + 14);
    uint32_t driver = 0;
    EXPECT_EQ(RM_GetDriverType(host, FC_PORT, &driver), RM_STATUS_OK);
    EXPECT_EQ(driver, 9u);
}
