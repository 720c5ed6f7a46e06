// run: simhost --scenario none --net cna-profiles=10.64.0.1
// Channels, profiles and NIC functions of another host, through the public calls.
#include <gmock/gmock.h>

#include "RmCna.h"
#include "simulation/testing/AgentSweep.h"
#include "simulation/testing/ConvergedTest.h"

using testing::ElementsAre;

namespace {

class ManagedProfiles : public ConvergedTest {
protected:
    ManagedProfiles() : ConvergedTest("cna-profiles=10.64.0.2") {}

    RM_CHANNEL_PORT_INFO channels() const
    {
        RM_CHANNEL_PORT_INFO info{};
        EXPECT_EQ(RM_GetChannelMgmtPortInfo(host, FIRST_NIC, &info), 0u);
        return info;
    }

    // The minimums, with a "-" behind those whose link is disabled.
    std::string shares() const
    {
        std::string all;
        const RM_CHANNEL_PORT_INFO info = channels();
        for (const RM_CHANNEL_ENTRY& channel : std::span(info.channels, info.channelCount))
            all += std::to_string(channel.minBandwidth) + (channel.logicalLinkStatus ? " " : "- ");
        return all;
    }

    RM_CHANNEL_PORT_INFO shared(std::array<uint32_t, 4> minimums) const
    {
        RM_CHANNEL_PORT_INFO info = channels();
        info.parameterMask = CHANNEL_BANDWIDTH;
        for (size_t i = 0; i < minimums.size(); ++i) {
            info.channels[i].minBandwidth = minimums[i];
            info.channels[i].maxBandwidth = minimums[i] ? 100 : 0;
        }
        return info;
    }

    // The requests that it takes.
    std::string share(std::array<uint32_t, 4> minimums, RM_STATUS expected = 0) const
    {
        const RM_CHANNEL_PORT_INFO info = shared(minimums);
        agent.sendOrder("forget");
        EXPECT_EQ(RM_SetChannelMgmtPortInfo(host, FIRST_NIC, &info), expected);
        std::string masks;
        for (const std::string& request : agent.receivedRequests())
            masks += request.size() > 267 ? std::to_string(request[267]) : "?";
        return masks;
    }

    RM_ADAPTER_CONFIG_INFO config() const
    {
        RM_ADAPTER_CONFIG_INFO info{};
        EXPECT_EQ(RM_GetAdapterPortConfig(host, ROCE_NIC, &info), 0u);
        return info;
    }

    static std::string protocols(const RM_PROFILE_CONFIG& profile)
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

TEST_F(ManagedProfiles, AModeIsActiveAfterTheReboot)
{
    const RM_CHANNEL_CNA_INFO wanted{.configuredEnabled = 1, .configuredMode = CHANNEL_MODE_NPAR};
    RM_CHANNEL_CNA_INFO mode{.reserved = {7}};
    ASSERT_EQ(RM_SetChannelMgmtCNAInfo(host, FCOE_FUNCTION, &wanted), 0u);
    ASSERT_EQ(RM_GetChannelMgmtCNAInfo(host, ISCSI_FUNCTION, &mode), 0u);
    EXPECT_EQ(bytesOf(mode), bytesOf(RM_CHANNEL_CNA_INFO{CHANNEL_MODE_QEV, 1, 1, 0x17, CHANNEL_MODE_NPAR, {7}}));
    agent.sendOrder("reboot");
    ASSERT_EQ(RM_GetChannelMgmtCNAInfo(host, FIRST_NIC, &mode), 0u);
    EXPECT_EQ(mode.currentMode, CHANNEL_MODE_NPAR);

    RM_CHANNEL_PORT_INFO info = channels();
    EXPECT_EQ(info.parameterMask, uint32_t(CHANNEL_BANDWIDTH | CHANNEL_PROTOCOL));
    EXPECT_EQ(
        bytesOf(info.channels[2]),
        bytesOf(RM_CHANNEL_ENTRY{0, CHANNEL_NIC, 4, 1, {2, 0xD0, 0xF0, 0x51, 0, 0x14}, {}, 103, 20, 40, "backup"}));
    info.parameterMask = CHANNEL_PROTOCOL | CHANNEL_LPVID;
    info.channels[1].functionType = CHANNEL_ISCSI;
    info.channels[2].lpvid = 0x102;
    ASSERT_EQ(RM_SetChannelMgmtPortInfo(host, FIRST_NIC, &info), 0u);
    EXPECT_EQ(bytesOf(channels().channels), bytesOf(info.channels));
}

TEST_F(ManagedProfiles, OlderAgentsAreToldTheLinksAroundABandwidthChange)
{
    EXPECT_EQ(share({10, 50, 0, 40}), "?8");
    EXPECT_EQ(shares(), "10 50 0- 40 ");

    agent.sendOrder("lack 438");
    EXPECT_EQ(share({0, 50, 30, 20}), "?181");
    EXPECT_EQ(shares(), "0- 50 30 20 ");
    EXPECT_EQ(share({0, 60, 30, 20}, 114), "?181") << "the closing one also follows a refusal";
    EXPECT_EQ(shares(), "0- 50 30 20 ");
    EXPECT_EQ(share({25, 25, 25, 25}), "?18");
    EXPECT_EQ(shares(), "25 25 25 25 ");

    agent.sendOrder("refuse 200 1 0 0");
    EXPECT_EQ(share({10, 20, 30, 40}), "?8");
}

TEST_F(ManagedProfiles, OnlyTheClosingRequestOfABandwidthChangeMayFailUnseen)
{
    agent.sendOrder("lack 438");
    const RM_CHANNEL_PORT_INFO info = shared({0, 50, 30, 20});
    sim::AgentCalls requests(agent);
    sim::testWithEachCallFailing({
        .prepare = [&] { agent.sendOrder("deliver"); },
        .operation = [&] { return RM_SetChannelMgmtPortInfo(host, FIRST_NIC, &info); },
        .check =
            [&](const sim::Outcome& outcome) {
                EXPECT_EQ(outcome.status == 0, outcome.failedCall.command == 0x604 && outcome.callsBefore == 2);
                EXPECT_EQ(RM_SetChannelMgmtPortInfo(host, FIRST_NIC, &info), 0u);
                EXPECT_EQ(shares(), "0- 50 30 20 ");
            },
        .sources = {&requests},
    });
}

// ---- Profiles

TEST_F(ManagedProfiles, PortsAndFunctionsAreConfigured)
{
    RM_ADAPTER_CONFIG_INFO info = config();
    EXPECT_EQ(protocols(info.Active), "21 40000 10000");
    EXPECT_THAT((std::vector{info.version, info.portCount, info.MaxiSCSIPFCount, info.capabilities, info.Active.flags,
                             info.Configured.flags}),
                ElementsAre(5, 2, 2, 0x46, 0x0001, 0x1021));
    RM_PORT_CONFIG& second = info.Configured.PortList.Port[1];
    EXPECT_EQ(second.portNumber, 2);
    EXPECT_EQ(bytesOf(second.funcConfig.Function[0]),
              bytesOf(RM_FUNCTION_CONFIG{1, 0x33, {}, 1, {2, 0xD0, 0xF0, 0x53, 0, 0x21}}));

    ASSERT_EQ(RM_SetAriFuncs(host, ROCE_NIC, 16), 0u);
    second.mcType = CHANNEL_MODE_NPAR;
    second.funcConfig.Function[2].protocol = PROTOCOL_FCOE;
    second.funcConfig.Function[4].protocol = PROTOCOL_NIC;
    ASSERT_EQ(RM_SetAdapterPortConfig(host, ROCE_NIC, &info), 0u);
    EXPECT_EQ(protocols(config().Configured), "21 40000 10301");
    EXPECT_EQ(config().rebootRequired, 1u);
    EXPECT_EQ(RM_SetAriFuncs(host, ROCE_NIC, 12), 4u);
    ASSERT_EQ(RM_SetAriFuncs(host, ROCE_NIC, -1), 0u);

    agent.sendOrder("reboot");
    EXPECT_EQ(protocols(config().Active), "21 40000 10300");
    EXPECT_EQ(config().Active.PortList.Port[1].mcType, CHANNEL_MODE_NPAR);
    EXPECT_EQ(config().rebootRequired, 0u);
    ASSERT_EQ(RM_SetAdapterPortConfigDefaults(host, ROCE_NIC), 0u);
    EXPECT_EQ(protocols(config().Configured), "16 10000 10000");
}

TEST_F(ManagedProfiles, RecordsOfOlderVersions)
{
    for (const int version : {2, 3, 5}) {
        SCOPED_TRACE(version);
        agent.sendOrder("deliver");
        agent.sendOrder("config-version " + std::to_string(version));
        RM_ADAPTER_CONFIG_INFO info = config();
        EXPECT_EQ(info.Active.PortList.Port[1].funcConfig.Function[0].flags, version == 5 ? SRIOV_Enabled : 0);
        EXPECT_EQ(info.Configured.flags, 0x1021u);

        info.Configured.PortList.Port[0].funcConfig.Function[0].protocol = PROTOCOL_NIC;
        agent.sendOrder("forget");
        agent.sendOrder("refuse 704 ff 0 0 112 fb");
        agent.sendOrder("times 704 1");
        EXPECT_EQ(RM_SetAdapterPortConfig(host, ROCE_NIC, &info), version == 5 ? 251u : 0u);
        EXPECT_EQ(agent.query("opcodes"), version == 5 ? "704\n" : "704\n704\n");
        EXPECT_EQ(config().Configured.flags, version == 5 ? 0x1021u : 0x5020u);
    }

    RM_ADAPTER_CONFIG_INFO old{.version = 2};
    agent.sendOrder("heal 704");
    agent.sendOrder("refuse 704 ff 0 0 112 fb");
    agent.sendOrder("after 704 1");
    EXPECT_EQ(RM_SetAdapterPortConfig(host, ROCE_NIC, &old), 251u) << "the second result counts";
}

TEST_F(ManagedProfiles, AProfileIsChosenByIdOrByMix)
{
    const auto room = [](uint32_t entries) {
        return SizedList(&RM_PROFILE_LIST::count, entries, &RM_PROFILE_LIST::entries);
    };
    const auto few = room(3), list = room(4);
    ASSERT_EQ(RM_SetPortProtocols(host, ROCE_NIC, nullptr, 17), 0u);
    EXPECT_EQ(RM_SetPortProtocols(host, ROCE_NIC, nullptr, 19), 1u);
    EXPECT_EQ(RM_ListProfiles(host, ROCE_NIC, few), 7u);
    ASSERT_EQ(RM_ListProfiles(host, ROCE_NIC, list), 0u);
    EXPECT_THAT(
        (std::vector{few->count, list->count, list->activeProfile, list->configuredProfile, list->entries[0].flags}),
        ElementsAre(4, 4, 21, 17, PROFILE_NIC_ONLY));
    EXPECT_EQ(bytesOf(list->entries[3]), bytesOf(RM_PROFILE_ENTRY{21, "NIC with RoCE", PROFILE_OFFERS_ROCE}));

    RM_PORT_PROTOCOLS mix{2, {{4, {1, 0, 0, 3}}, {3, {1, 1, 3}}}};
    ASSERT_EQ(RM_SetPortProtocols(host, ROCE_NIC, &mix, 0), 0u);
    EXPECT_EQ(protocols(config().Configured), "18 10030 11300");
    mix.ports[1].functionCount = 2;
    EXPECT_EQ(RM_SetPortProtocols(host, ROCE_NIC, &mix, 0), 251u);
}

TEST_F(ManagedProfiles, LinkConfigurations)
{
    RM_LINK_RECONFIG_INFO info{};
    EXPECT_EQ(RM_SetPortLinkReConfigInfo(host, ROCE_NIC, 6, 0), 4u);
    ASSERT_EQ(RM_SetPortLinkReConfigInfo(host, ROCE_NIC, 0, 1), 0u);
    ASSERT_EQ(RM_GetPortLinkReConfigInfo(host, ROCE_NIC, &info), 0u);
    EXPECT_EQ(bytesOf(info), bytesOf(RM_LINK_RECONFIG_INFO{7, 5, 2, {{5, "1 x 40 Gb"}, {7, "2 x 10 Gb"}}}));
    EXPECT_EQ(RM_GetPortLinkReConfigInfo(host, FIRST_NIC, &info), 251u);
    agent.sendOrder("length 1272");
    EXPECT_EQ(RM_GetPortLinkReConfigInfo(host, ROCE_NIC, &info), 188u);
    agent.sendOrder(formatAcceptOrder("741", "000000c9"));
    EXPECT_EQ(RM_GetPortLinkReConfigInfo(host, ROCE_NIC, &info), 2u) << "not in the extended form";
}

TEST_F(ManagedProfiles, PersonalitiesComeInPages)
{
    const auto room = [](uint32_t names) {
        return SizedList(&RM_PersonalityInfo::NumberOfEntries, names, &RM_PersonalityInfo::names);
    };
    const auto few = room(4), info = room(8);
    ASSERT_EQ(RM_ChangeAdapterPersonality(host, FIRST_NIC, "iSCSI"), 0u);
    EXPECT_EQ(RM_ChangeAdapterPersonality(host, FIRST_NIC, "Other"), 320u);
    EXPECT_EQ(RM_GetAdapterPersonalityInfo(host, FIRST_NIC, few), 7u);
    agent.sendOrder("forget");
    ASSERT_EQ(RM_GetAdapterPersonalityInfo(host, FIRST_NIC, info), 0u);
    EXPECT_THAT((std::vector{few->NumberOfEntries, info->NumberOfEntries, info->CurrentPersonalityInd,
                             info->ConfigPersonalityInd}),
                ElementsAre(5, 5, 4, 1));
    EXPECT_STREQ(info->names[4], "NIC+FCoE");
    std::vector<std::string> firsts;
    for (const std::string& request : agent.receivedRequests())
        firsts.push_back(formatHex(request.substr(264)));
    EXPECT_THAT(firsts, ElementsAre("00000000", "02000000", "04000000"));

    agent.sendOrder("answer 455 " + formatHex(parseHex("03000000 0a102400 80024000") + std::string(236, 0) +
                                              parseHex("00000000 00000003") + std::string(12, 0)));
    EXPECT_EQ(RM_GetAdapterPersonalityInfo(host, FIRST_NIC, info), 188u) << "a page without names";
}

// ---- NIC functions and target ports

TEST_F(ManagedProfiles, SpeedsAndVirtualFunctions)
{
    EXPECT_EQ(RM_SetPhyPortSpeedSettings(host, FIRST_NIC, "1Gb", PHY_SPEED_FORCE, -1), 431u);
    ASSERT_EQ(RM_SetPhyPortSpeedSettings(host, FIRST_NIC, "1Gb", PHY_SPEED_FORCE, 5), 0u);
    EXPECT_EQ(agent.query("property Bandcore1/PortDiscoveryAndConfiguration0/DACCableLength"), "5");
    agent.sendOrder("answer 12d " + formatHex(parseHex("03000000 0a102400 80024000 00ff0018") + std::string(232, 0)));
    EXPECT_EQ(RM_SetPhyPortSpeedSettings(host, FIRST_NIC, nullptr, PHY_SPEED_DEFAULT, -1), 247u);

    const SizedList list(&RM_VF_LIST::count, 3, &RM_VF_LIST::entries);
    RM_VF_PROPERTIES properties{1};
    ASSERT_EQ(RM_GetVirtualFunctionList(host, SRIOV_NIC, list), 0u);
    ASSERT_EQ(RM_GetVirtualFunctionProperties(host, SRIOV_NIC, list->entries[2], &properties), 0u);
    EXPECT_EQ(bytesOf(properties), bytesOf(RM_VF_PROPERTIES{1, {}, 0, 305, -1, "10 Gbit/sec"}));
    EXPECT_EQ(RM_GetVirtualFunctionProperties(host, SRIOV_NIC, FIRST_NIC, &properties), 260u);
}

TEST_F(ManagedProfiles, StatisticsOfATargetPort)
{
    RM_ComstarPortStats statistics{};
    EXPECT_EQ(RM_GetComstarPortStatistics(host, FC_PORT, &statistics), 9u);
    agent.sendOrder("target-mode " + formatHex(FC_PORT));
    ASSERT_EQ(RM_GetComstarPortStatistics(host, FC_PORT, &statistics), 0u);
    EXPECT_EQ(formatHex(bytesOf(statistics).substr(0, 8)), "0102030405060708");
    EXPECT_EQ(statistics.totals[COMSTAR_BYTES_READ], 0x100000001u + 34);
    EXPECT_EQ(statistics.counters[ScsiSenseErrors], 101u + 14);
    uint32_t driver = 0;
    EXPECT_EQ(RM_GetDriverType(host, FC_PORT, &driver), 0u);
    EXPECT_EQ(driver, 9u);
}
