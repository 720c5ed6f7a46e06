// run: simhost --scenario converged.scn
#include "rmapi/api/local/cna/tests/converged/LocalConverged.h"
#include "rmapi/cna/channels/MalChannels.h"
#include "simulation/simhost/Host.h"

using testing::ElementsAre;
using testing::EndsWith;

namespace {

class LocalChannels : public LocalConverged {
protected:
    static constexpr uint32_t DISABLED = 0, ENABLED = 1, INVALID = 2;

    // Returns five numbers: the current mode and 1 if it is enabled, the configured mode and 1 if it is enabled, and
    // the supported modes, one bit for each.
    static std::array<int32_t, 5> readModes(HBA_NAME port)
    {
        RM_CHANNEL_CNA_INFO info;
        EXPECT_EQ(RM_GetChannelMgmtCNAInfo(LOCAL_HOST, port, &info), RM_STATUS_OK);
        return {info.currentMode, int32_t(info.currentEnabled), info.configuredMode, int32_t(info.configuredEnabled),
                int32_t(info.supportedModes)};
    }
    static RM_STATUS setMode(int32_t mode, uint32_t enabled = ENABLED, HBA_NAME port = FIRST_NIC)
    {
        const RM_CHANNEL_CNA_INFO info{.configuredEnabled = enabled, .configuredMode = mode};
        return RM_SetChannelMgmtCNAInfo(LOCAL_HOST, port, &info);
    }
    static RM_CHANNEL_PORT_INFO readChannels(HBA_NAME port = FIRST_NIC)
    {
        RM_CHANNEL_PORT_INFO info{};
        EXPECT_EQ(RM_GetChannelMgmtPortInfo(LOCAL_HOST, port, &info), RM_STATUS_OK);
        return info;
    }
    // Makes a record that changes the minimum and the maximum bandwidth of the first channels.
    static RM_CHANNEL_PORT_INFO makeBandwidths(const std::vector<std::pair<uint32_t, uint32_t>>& bandwidths)
    {
        RM_CHANNEL_PORT_INFO info{CHANNEL_BANDWIDTH};
        for (const auto& [minimum, maximum] : bandwidths)
            info.channels[info.channelCount++] = {.minBandwidth = minimum, .maxBandwidth = maximum};
        return info;
    }
    static RM_STATUS write(const RM_CHANNEL_PORT_INFO& info, HBA_NAME port = FIRST_NIC)
    {
        return RM_SetChannelMgmtPortInfo(LOCAL_HOST, port, &info);
    }
    // Returns "minimum-maximum " for each channel, in brackets if the logical link is disabled.
    static std::string readBandwidths(HBA_NAME port = FIRST_NIC)
    {
        const RM_CHANNEL_PORT_INFO info = readChannels(port);
        std::string text;
        for (const RM_CHANNEL_ENTRY& entry : std::span(info.channels, info.channelCount)) {
            const std::string range = std::to_string(entry.minBandwidth) + "-" + std::to_string(entry.maxBandwidth);
            text += entry.logicalLinkStatus ? range + " " : "(" + range + ") ";
        }
        return text;
    }
    // Returns the scripts that have been started since the last call.
    static std::string takeStartedScripts()
    {
        std::ifstream file(sim::STARTED_SCRIPTS_FILE);
        const std::string scripts(std::istreambuf_iterator<char>(file), {});
        std::filesystem::resize_file(sim::STARTED_SCRIPTS_FILE, 0);
        return scripts;
    }
    void setCurrentMode(const char* mode)
    {
        management().set("CurrentManagementType", mode);
        management().set("ConfiguredManagementType", mode);
    }
    service::Node& management() { return service.at("Bandcore1/ChannelManagement"); }
};

}  // namespace

TEST_F(LocalChannels, HaveModes)
{
    EXPECT_THAT(readModes(FCOE_FUNCTION), ElementsAre(CHANNEL_MODE_QEV, 1, CHANNEL_MODE_QEV, 1, 0x17));
    management().set("SupportedMCTypes", "npar,vNIC1,ZJFlex,ZJQEV");
    for (const auto& [text, mode] : {std::pair{"ZJFlexQBG", CHANNEL_MODE_ZJFLEXQBG},
                                     {"ZJFLEX", CHANNEL_MODE_ZJFLEX},
                                     {"NPAR-EP", CHANNEL_MODE_NPAR},
                                     {"Unknown", CHANNEL_MODE_NONE}}) {
        management().set("ConfiguredManagementType", text);
        EXPECT_THAT(readModes(FIRST_NIC), ElementsAre(CHANNEL_MODE_QEV, 1, mode, mode != CHANNEL_MODE_NONE, 0x32))
            << text;
    }
    service.at("Bandcore3/ProfileManagement/ConfiguredProfile/Port0").set("MCType", "NPAR");
    EXPECT_THAT(readModes(ROCE_NIC), ElementsAre(CHANNEL_MODE_NONE, 0, CHANNEL_MODE_NPAR, 1, 0x11));
    EXPECT_EQ(readChannels(ROCE_NIC).parameterMask, uint32_t(CHANNEL_PROTOCOL | CHANNEL_BANDWIDTH));
}

TEST_F(LocalChannels, ChangeTheirModeWithTheNextReboot)
{
    EXPECT_EQ(setMode(CHANNEL_MODE_VNIC1), RM_STATUS_OK);
    EXPECT_EQ(service.takeChanges(), "ConfigureChannelManagement(Enabled,vNIC1)");
    EXPECT_THAT(readModes(FIRST_NIC), ElementsAre(CHANNEL_MODE_QEV, 1, CHANNEL_MODE_VNIC1, 1, 0x17));
    reboot(service.root());
    EXPECT_EQ(setMode(CHANNEL_MODE_QEV, DISABLED), RM_STATUS_OK);
    EXPECT_EQ(service.takeChanges(), "ConfigureChannelManagement(Disabled,~)");
    EXPECT_THAT(readModes(FIRST_NIC), ElementsAre(CHANNEL_MODE_VNIC1, 1, CHANNEL_MODE_NONE, 0, 0x17));

    // These values are refused before anything is sent to the management service.
    EXPECT_EQ(setMode(CHANNEL_MODE_QEV, INVALID), RM_STATUS_ERROR_PARAM_VALUE);
    for (const int32_t mode :
         {int(CHANNEL_MODE_NONE), int(CHANNEL_MODE_ZJFLEX), int(CHANNEL_MODE_ZJQEV), CHANNEL_MODE_ZJFLEXQBG + 1, -1})
        EXPECT_EQ(setMode(mode), RM_STATUS_ERROR_PARAM_VALUE) << "mode " << mode;
    const MalChannelMgmtCnaInfo lowerCase{.ConfiguredManagementType = "npar"};
    EXPECT_EQ(MAL_SetChannelMgmtCnaInfo(service.tag(converged::OLDER_ADAPTER), &lowerCase),
              RM_STATUS_ERROR_PARAM_VALUE);
    EXPECT_EQ(service.takeChanges(), "");
    EXPECT_EQ(setMode(CHANNEL_MODE_VOZ), RM_STATUS_ERROR_MAL);
}

TEST_F(LocalChannels, AreNotPossibleOnSlowPorts)
{
    constexpr RM_STATUS OK = RM_STATUS_OK, TOO_SLOW = RM_STATUS_ERROR_PORT_TOO_SLOW;
    for (const auto& [speed, status] : {std::pair{"1Gb", TOO_SLOW},
                                        {"100Mb", TOO_SLOW},
                                        {"1Gb/10Gb", OK},
                                        {"40Gb/100Mb", OK},
                                        {"Auto", OK},
                                        {"N/A", OK}}) {
        service.at(converged::SECOND_PORT).set("ConfiguredSpeed", speed);
        EXPECT_EQ(setMode(CHANNEL_MODE_NPAR), status) << speed;
        EXPECT_EQ(setMode(CHANNEL_MODE_NPAR, DISABLED), RM_STATUS_OK);
    }

    // A port with this interface type does not support channels. If it has no channels at all, the read fails.
    RM_CHANNEL_PORT_INFO info;
    service.at(converged::PORT).set("InterfaceType", "SGMII_TYPE");
    EXPECT_EQ(RM_GetChannelMgmtPortInfo(LOCAL_HOST, FIRST_NIC, &info), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    service.at(converged::PORT).at("ChannelManagement").removeAll("Channel");
    EXPECT_EQ(RM_GetChannelMgmtPortInfo(LOCAL_HOST, FIRST_NIC, &info), RM_STATUS_ERROR);
    EXPECT_EQ(RM_GetChannelMgmtPortInfo(LOCAL_HOST, FIRST_NIC, nullptr), RM_STATUS_ERROR_INVALID_ARG);
}

TEST_F(LocalChannels, HaveVlanIdsThatDependOnTheMode)
{
    constexpr uint32_t INNER_VLAN = 0x20;
    const struct {
        const char* mode;
        uint32_t parameterMask, lpvid, innerVlanId;
    } CASES[] = {
        {"QEV", CHANNEL_LPVID | CHANNEL_BANDWIDTH, 102, 0},
        {"vNIC1", INNER_VLAN, 202, 102},
        {"vNIC2", CHANNEL_LPVID | CHANNEL_BANDWIDTH, 102, 0},
        {"VOZ", 0, 202, 0},
        {"NPAR", CHANNEL_PROTOCOL | CHANNEL_BANDWIDTH, 102, 0},
        {"ZJQEV", CHANNEL_LPVID | CHANNEL_BANDWIDTH, 102, 0},
        {"N/A", 0, 202, 0},
    };
    for (const auto& one : CASES) {
        management().set("ConfiguredManagementType", one.mode);
        const RM_CHANNEL_PORT_INFO info = readChannels();
        EXPECT_THAT((std::array{info.parameterMask, info.channels[1].lpvid, info.channels[1].innerVlanId}),
                    ElementsAre(one.parameterMask, one.lpvid, one.innerVlanId))
            << one.mode;
    }

    // At most 16 channels are returned.
    service::Node& list = service.at(converged::PORT).at("ChannelManagement");
    while (list.childrenOfType("Channel").size() < 20)
        list.add("Channel").mergeFrom(list.at("Channel6"));
    EXPECT_EQ(readChannels().channelCount, 16u);
}

TEST_F(LocalChannels, HaveAProtocolThatDependsOnTheirType)
{
    const std::pair<const char*, uint32_t> CASES[] = {
        {"NIC", CHANNEL_NIC}, {"NIC+RoCE", CHANNEL_ROCE}, {"iscsi", CHANNEL_ISCSI}, {"N/A", 0}, {"", 0}};
    for (const auto& [type, protocol] : CASES) {
        service.at(converged::PORT).set("ChannelManagement/Channel0/Type", type);
        EXPECT_EQ(readChannels().channels[0].functionType, protocol) << type;
    }
}

TEST_F(LocalChannels, CanExchangeBandwidthWhenTheyUseAllOfIt)
{
    EXPECT_EQ(write(makeBandwidths({{60, 70}, {10, 20}, {0, 0}, {30, 30}})), RM_STATUS_OK);
    EXPECT_EQ(readBandwidths(), "60-70 10-20 (0-0) 30-30 ");
    EXPECT_EQ(write(makeBandwidths({{5, 9}})), RM_STATUS_OK);
    EXPECT_EQ(readBandwidths(), "5-9 10-20 (0-0) 30-30 ");
    EXPECT_EQ(write(makeBandwidths({{70, 70}})), RM_STATUS_ERROR_MAL) << "more than 100 %";
}

TEST_F(LocalChannels, AreDisabledWithoutBandwidth)
{
    service.at(converged::PORT).set("ChannelManagement/Channel0/LogicalLinkState", "Disabled");
    EXPECT_EQ(write(makeBandwidths({{0, 0}})), RM_STATUS_OK);
    EXPECT_EQ(service.takeChanges(),
              "ConfigureQoS(0,100) LogicalLinkState=Enabled ConfigureQoS(0,0) LogicalLinkState=Disabled");

    // In mode NPAR, the link of a channel without bandwidth stays enabled.
    management().set("ConfiguredManagementType", "NPAR");
    EXPECT_EQ(write(makeBandwidths({{0, 0}, {0, 0}})), RM_STATUS_OK);
    EXPECT_EQ(readBandwidths(), "(0-0) 0-0 20-40 (0-0) ");

    service.at("Bandcore3/ProfileManagement/ActiveProfile/Port0").set("MCType", "NPAR");
    EXPECT_EQ(write(makeBandwidths({{0, 0}}), ROCE_NIC), RM_STATUS_OK);
    EXPECT_EQ(readBandwidths(ROCE_NIC), "0-0 (0-0) (0-0) (0-0) ");
}

TEST_F(LocalChannels, KeepTheProtocolOfTwoChannelsInModeNpar)
{
    constexpr uint32_t TOO_MANY_CHANNELS = 99;  // only the channels of the port are written
    RM_CHANNEL_PORT_INFO info{CHANNEL_PROTOCOL,
                              TOO_MANY_CHANNELS,
                              {{0, CHANNEL_NIC}, {0, CHANNEL_ISCSI}, {0, CHANNEL_ROCE}, {0, CHANNEL_FCOE}}};
    EXPECT_EQ(write(info), RM_STATUS_OK);
    EXPECT_EQ(service.takeChanges(), "Type=NIC Type=iSCSI Type=FCoE");
    setCurrentMode("NPAR");
    EXPECT_EQ(write(info), RM_STATUS_OK);
    EXPECT_EQ(service.takeChanges(), "Type=iSCSI");
}

TEST_F(LocalChannels, RestartTheirInterfaceAfterAChangeOfTheVlan)
{
    RM_CHANNEL_PORT_INFO info = readChannels();
    info.parameterMask = CHANNEL_LPVID;
    info.channels[2].lpvid = 300;
    takeStartedScripts();
    EXPECT_EQ(write(info), RM_STATUS_OK);
    EXPECT_THAT(service.takeChanges(), testing::StartsWith("LPVID=101 LogicalLinkState=Enabled LPVID=300 "));
    EXPECT_EQ(takeStartedScripts(), "ifdown backup-network0\nifup backup-network0\n");

    // In mode NPAR, the VLAN of the channel does not concern the interface.
    setCurrentMode("NPAR");
    info.channels[2].lpvid = 301;
    EXPECT_EQ(write(info), RM_STATUS_OK);
    EXPECT_THAT(service.takeChanges(), EndsWith("LPVID=301 LogicalLinkState=Enabled LPVID=0"));
    EXPECT_EQ(takeStartedScripts(), "");

    // In mode vNIC1, the inner VLAN matters.
    setCurrentMode("vNIC1");
    info = readChannels();
    info.channels[0].innerVlanId = 302;
    EXPECT_EQ(write(info), RM_STATUS_OK);
    EXPECT_EQ(takeStartedScripts(), "ifdown enp33s0f0\nifup enp33s0f0\n");

    // An interface is not restarted if its name is invalid or missing, or if it has no link.
    for (const auto& [property, value] : {std::pair{"IfName", "-a"}, {"IfName", ""}, {"LogicalLinkStatus", "Down"}}) {
        service.at("Bandcore1/NICPhysicalHBA0").set("IfName", "enp33s0f0");
        service.at("Bandcore1/NICPhysicalHBA0").set(property, value);
        rebuildModel();
        ++info.channels[0].innerVlanId;
        EXPECT_EQ(write(info), RM_STATUS_OK);
        EXPECT_EQ(takeStartedScripts(), "") << value;
    }
}

TEST_F(LocalChannels, ReportEachFailure)
{
    RM_CHANNEL_PORT_INFO info = makeBandwidths({{0, 0}, {90, 95}});
    info.parameterMask |= CHANNEL_PROTOCOL | CHANNEL_LPVID;
    info.channels[1].functionType = CHANNEL_NIC;
    info.channels[1].lpvid = 7;
    const auto removeTwoChannels = [&] {
        service::Node& list = service.at(converged::PORT).at("ChannelManagement");
        list.remove(list.at("Channel3"));
        list.remove(list.at("Channel6"));
        management().set("CurrentManagementType", "VOZ");
    };
    testWithEachCallFailing(converged::PORT, {{"channels", [&] { return write(info); }, removeTwoChannels}});
    testWithEachCallFailing(converged::OLDER_ADAPTER, {{"mode", [] { return setMode(CHANNEL_MODE_NPAR); }}});
}
