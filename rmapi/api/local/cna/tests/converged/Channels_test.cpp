// CTest runs this file on a simulated host: --scenario converged.scn
#include "rmapi/api/local/cna/tests/converged/LocalConverged.h"
#include "rmapi/cna/channels/MalChannels.h"
#include "simulation/simhost/Host.h"

using testing::EndsWith;

namespace {

class LocalChannels : public LocalConverged {
protected:
    static constexpr uint32_t DISABLED = 0, ENABLED = 1;

    // The channel modes of an adapter. If its channels are disabled, the mode is CHANNEL_MODE_NONE.
    struct Modes {
        int32_t current, configured;  // values of RM_ChannelMode
        uint32_t supported;           // bits of RM_ChannelModeBit

        bool operator==(const Modes&) const = default;
        friend void PrintTo(const Modes& modes, std::ostream* out)
        {
            *out << "current mode " << modes.current << ", configured mode " << modes.configured
                 << ", supported modes 0x" << std::hex << modes.supported << std::dec;
        }
    };
    static Modes readModes(HBA_NAME port)
    {
        RM_CHANNEL_CNA_INFO info;
        EXPECT_EQ(RM_GetChannelMgmtCNAInfo(LOCAL_HOST, port, &info), RM_STATUS_OK);
        EXPECT_EQ(info.currentEnabled, info.currentMode == CHANNEL_MODE_NONE ? DISABLED : ENABLED);
        EXPECT_EQ(info.configuredEnabled, info.configuredMode == CHANNEL_MODE_NONE ? DISABLED : ENABLED);
        return {.current = info.currentMode, .configured = info.configuredMode, .supported = info.supportedModes};
    }
    static constexpr uint32_t ALL_MODES_OF_OLDER_ADAPTER =
        CHANNEL_OFFERS_QEV | CHANNEL_OFFERS_VNIC1 | CHANNEL_OFFERS_VNIC2 | CHANNEL_OFFERS_NPAR;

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
    // Makes a record that changes the bandwidth of the first channels. Each element is the minimum and the maximum of a
    // channel, in percent.
    static RM_CHANNEL_PORT_INFO makeBandwidths(const std::vector<std::pair<uint32_t, uint32_t>>& bandwidths)
    {
        RM_CHANNEL_PORT_INFO info{.parameterMask = CHANNEL_BANDWIDTH};
        for (const auto& [minimum, maximum] : bandwidths)
            info.channels[info.channelCount++] = {.minBandwidth = minimum, .maxBandwidth = maximum};
        return info;
    }
    static RM_STATUS writeChannels(const RM_CHANNEL_PORT_INFO& info, HBA_NAME port = FIRST_NIC)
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

TEST_F(LocalChannels, ReportTheirModes)
{
    // The older adapter, to which FCOE_FUNCTION and FIRST_NIC belong, uses the mode QEV, and supports four modes.
    EXPECT_EQ(
        readModes(FCOE_FUNCTION),
        (Modes{.current = CHANNEL_MODE_QEV, .configured = CHANNEL_MODE_QEV, .supported = ALL_MODES_OF_OLDER_ADAPTER}));

    // The texts of the modes are not case-sensitive. An unknown text means that no mode is configured. ZJFlex does not
    // count as a supported mode, because no function can set it.
    management().set("SupportedMCTypes", "npar,vNIC1,ZJFlex,ZJQEV");
    constexpr uint32_t KNOWN_MODES = CHANNEL_OFFERS_NPAR | CHANNEL_OFFERS_VNIC1 | CHANNEL_OFFERS_ZJQEV;
    const std::pair<const char*, int32_t> CONFIGURED_MODES[] = {{"ZJFlexQBG", CHANNEL_MODE_ZJFLEXQBG},
                                                                {"ZJFLEX", CHANNEL_MODE_ZJFLEX},
                                                                {"NPAR-EP", CHANNEL_MODE_NPAR},
                                                                {"Unknown", CHANNEL_MODE_NONE}};
    for (const auto& [text, mode] : CONFIGURED_MODES) {
        management().set("ConfiguredManagementType", text);
        EXPECT_EQ(readModes(FIRST_NIC),
                  (Modes{.current = CHANNEL_MODE_QEV, .configured = mode, .supported = KNOWN_MODES}))
            << text;
    }

    // The newest adapter stores the configured mode in its profile. It also lists ZJFlex, which the library does not
    // report.
    service.at("Bandcore3/ProfileManagement/ConfiguredProfile/Port0").set("MCType", "NPAR");
    EXPECT_EQ(readModes(ROCE_NIC), (Modes{.current = CHANNEL_MODE_NONE,
                                          .configured = CHANNEL_MODE_NPAR,
                                          .supported = CHANNEL_OFFERS_QEV | CHANNEL_OFFERS_NPAR}));
    EXPECT_EQ(readChannels(ROCE_NIC).parameterMask, uint32_t(CHANNEL_PROTOCOL | CHANNEL_BANDWIDTH))
        << "these values can be changed in the mode NPAR";
}

TEST_F(LocalChannels, ChangeTheirModeWithTheNextReboot)
{
    // The adapter uses the mode QEV. Now the mode vNIC1 is configured, which the adapter uses after the next reboot.
    EXPECT_EQ(setMode(CHANNEL_MODE_VNIC1), RM_STATUS_OK);
    EXPECT_EQ(service.takeWritesAndActions(), "ConfigureChannelManagement(Enabled,vNIC1)");
    EXPECT_EQ(readModes(FIRST_NIC), (Modes{.current = CHANNEL_MODE_QEV,
                                           .configured = CHANNEL_MODE_VNIC1,
                                           .supported = ALL_MODES_OF_OLDER_ADAPTER}));
    reboot(service.root());

    // The channels are disabled. The mode in the request has no effect, and the library does not send it to the
    // management service: "~" stands for an absent argument.
    EXPECT_EQ(setMode(CHANNEL_MODE_QEV, DISABLED), RM_STATUS_OK);
    EXPECT_EQ(service.takeWritesAndActions(), "ConfigureChannelManagement(Disabled,~)");
    EXPECT_EQ(readModes(FIRST_NIC), (Modes{.current = CHANNEL_MODE_VNIC1,
                                           .configured = CHANNEL_MODE_NONE,
                                           .supported = ALL_MODES_OF_OLDER_ADAPTER}));

    // Invalid values, and modes that cannot be set, are refused before anything is sent to the management service.
    constexpr uint32_t NEITHER_ENABLED_NOR_DISABLED = 2;
    EXPECT_EQ(setMode(CHANNEL_MODE_QEV, NEITHER_ENABLED_NOR_DISABLED), RM_STATUS_ERROR_PARAM_VALUE);
    constexpr int32_t AFTER_THE_LAST_MODE = CHANNEL_MODE_ZJFLEXQBG + 1;
    constexpr int32_t REFUSED_MODES[] = {CHANNEL_MODE_NONE, CHANNEL_MODE_ZJFLEX, CHANNEL_MODE_ZJQEV,
                                         AFTER_THE_LAST_MODE, -1};
    for (const int32_t mode : REFUSED_MODES)
        EXPECT_EQ(setMode(mode), RM_STATUS_ERROR_PARAM_VALUE) << "mode " << mode;
    const MalChannelMgmtCnaInfo lowerCase{.ConfiguredManagementType = "npar"};
    EXPECT_EQ(MAL_SetChannelMgmtCnaInfo(service.tag(converged::OLDER_ADAPTER), &lowerCase),
              RM_STATUS_ERROR_PARAM_VALUE);
    EXPECT_EQ(service.takeWritesAndActions(), "");

    // This mode is valid, but the adapter does not support it.
    EXPECT_EQ(setMode(CHANNEL_MODE_VOZ), RM_STATUS_ERROR_MAL);
}

TEST_F(LocalChannels, AreNotPossibleOnSlowPorts)
{
    // A port needs at least 10 Gbit/s for channels. If several speeds are configured, the highest one counts. The
    // channels can always be disabled.
    const std::pair<const char*, RM_STATUS> CASES[] = {{"1Gb", RM_STATUS_ERROR_PORT_TOO_SLOW},
                                                       {"100Mb", RM_STATUS_ERROR_PORT_TOO_SLOW},
                                                       {"1Gb/10Gb", RM_STATUS_OK},
                                                       {"40Gb/100Mb", RM_STATUS_OK},
                                                       {"Auto", RM_STATUS_OK},
                                                       {"N/A", RM_STATUS_OK}};
    for (const auto& [speed, status] : CASES) {
        SCOPED_TRACE(speed);
        service.at(converged::SECOND_PORT).set("ConfiguredSpeed", speed);
        EXPECT_EQ(setMode(CHANNEL_MODE_NPAR), status);
        EXPECT_EQ(setMode(CHANNEL_MODE_NPAR, DISABLED), RM_STATUS_OK);
    }

    // A port with this type of interface does not support channels.
    RM_CHANNEL_PORT_INFO info;
    service.at(converged::PORT).set("InterfaceType", "SGMII_TYPE");
    EXPECT_EQ(RM_GetChannelMgmtPortInfo(LOCAL_HOST, FIRST_NIC, &info), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);

    // The management service does not list any channels of the port.
    service.at(converged::PORT).at("ChannelManagement").removeChildrenOfType("Channel");
    EXPECT_EQ(RM_GetChannelMgmtPortInfo(LOCAL_HOST, FIRST_NIC, &info), RM_STATUS_ERROR);

    EXPECT_EQ(RM_GetChannelMgmtPortInfo(LOCAL_HOST, FIRST_NIC, nullptr), RM_STATUS_ERROR_INVALID_ARG);
}

TEST_F(LocalChannels, HaveVlanIdsThatDependOnTheMode)
{
    // The management service reports two VLAN ids of the second channel: LPVID and OUTER_VLAN. The mode decides which
    // of them the library returns, and which values can be changed (parameterMask).
    constexpr uint32_t LPVID = 102, OUTER_VLAN = 202, NONE = 0;
    const struct {
        const char* mode;
        uint32_t parameterMask, lpvid, innerVlanId;
    } CASES[] = {
        {"QEV", CHANNEL_LPVID | CHANNEL_BANDWIDTH, LPVID, NONE},
        {"vNIC1", CHANNEL_INNER_VLAN, OUTER_VLAN, LPVID},
        {"vNIC2", CHANNEL_LPVID | CHANNEL_BANDWIDTH, LPVID, NONE},
        {"VOZ", 0, OUTER_VLAN, NONE},
        {"NPAR", CHANNEL_PROTOCOL | CHANNEL_BANDWIDTH, LPVID, NONE},
        {"ZJQEV", CHANNEL_LPVID | CHANNEL_BANDWIDTH, LPVID, NONE},
        {"N/A", 0, OUTER_VLAN, NONE},
    };
    for (const auto& row : CASES) {
        SCOPED_TRACE(row.mode);
        management().set("ConfiguredManagementType", row.mode);
        const RM_CHANNEL_PORT_INFO info = readChannels();
        EXPECT_EQ(info.parameterMask, row.parameterMask);
        EXPECT_EQ(info.channels[1].lpvid, row.lpvid);
        EXPECT_EQ(info.channels[1].innerVlanId, row.innerVlanId);
    }

    // The port has more channels than the record of the caller can hold.
    service::Node& list = service.at(converged::PORT).at("ChannelManagement");
    while (list.childrenOfType("Channel").size() < 20)
        list.add("Channel").copyPropertiesAndChildrenFrom(list.at("Channel6"));
    EXPECT_EQ(readChannels().channelCount, 16u);
}

TEST_F(LocalChannels, HaveAProtocolThatDependsOnTheirType)
{
    const std::pair<const char*, uint32_t> CASES[] = {
        {"NIC", CHANNEL_NIC}, {"NIC+RoCE", CHANNEL_ROCE}, {"iscsi", CHANNEL_ISCSI}, {"N/A", 0}, {"", 0}};
    for (const auto& [type, protocol] : CASES) {
        service.at(converged::PORT).set("ChannelManagement/Channel0/Type", type);
        EXPECT_EQ(readChannels().channels[0].functionType, protocol) << "type \"" << type << '"';
    }
}

TEST_F(LocalChannels, CanExchangeBandwidthWhenTheyUseAllOfIt)
{
    // The four channels share 100 % of the bandwidth, before and after this change. The management service refuses each
    // step that exceeds 100 %. So the library must first reduce the bandwidth of some channels.
    EXPECT_EQ(writeChannels(makeBandwidths({{60, 70}, {10, 20}, {0, 0}, {30, 30}})), RM_STATUS_OK);
    EXPECT_EQ(readBandwidths(), "60-70 10-20 (0-0) 30-30 ");

    // The request contains only the first channel. The other channels keep their bandwidth.
    EXPECT_EQ(writeChannels(makeBandwidths({{5, 9}})), RM_STATUS_OK);
    EXPECT_EQ(readBandwidths(), "5-9 10-20 (0-0) 30-30 ");

    EXPECT_EQ(writeChannels(makeBandwidths({{70, 70}})), RM_STATUS_ERROR_MAL)
        << "together, the channels would have more than 100 %";
}

TEST_F(LocalChannels, AreDisabledWithoutBandwidth)
{
    // The library removes the bandwidth of a channel in two steps:
    // 1. It reduces the minimum. It does this for all channels first, because the adapter refuses minimums of more than
    //    100 % together.
    // 2. It sets the maximum to 0. The adapter accepts this only while the link is enabled. So the library enables the
    //    link for a moment.
    service.at(converged::PORT).set("ChannelManagement/Channel0/LogicalLinkState", "Disabled");
    EXPECT_EQ(writeChannels(makeBandwidths({{0, 0}})), RM_STATUS_OK);
    EXPECT_EQ(service.takeWritesAndActions(),
              "ConfigureQoS(0,100) LogicalLinkState=Enabled ConfigureQoS(0,0) LogicalLinkState=Disabled");

    // In mode NPAR, the library does not change the link of a channel without bandwidth. So the first link remains
    // disabled, and the second link remains enabled. The other two channels keep their first values.
    management().set("ConfiguredManagementType", "NPAR");
    EXPECT_EQ(writeChannels(makeBandwidths({{0, 0}, {0, 0}})), RM_STATUS_OK);
    EXPECT_EQ(readBandwidths(), "(0-0) 0-0 20-40 (0-0) ");

    // The newest adapter stores the mode NPAR in a profile. The link of its first channel remains enabled.
    service.at("Bandcore3/ProfileManagement/ActiveProfile/Port0").set("MCType", "NPAR");
    EXPECT_EQ(writeChannels(makeBandwidths({{0, 0}}), ROCE_NIC), RM_STATUS_OK);
    EXPECT_EQ(readBandwidths(ROCE_NIC), "0-0 (0-0) (0-0) (0-0) ");
}

TEST_F(LocalChannels, KeepProtocolsThatCannotBeChanged)
{
    // The record has more channels than the port. Only the four channels of the port are written. The third channel
    // keeps its protocol, because RoCE cannot be written.
    constexpr uint32_t TOO_MANY_CHANNELS = 99;
    const RM_CHANNEL_PORT_INFO info{.parameterMask = CHANNEL_PROTOCOL,
                                    .channelCount = TOO_MANY_CHANNELS,
                                    .channels = {{.functionType = CHANNEL_NIC},
                                                 {.functionType = CHANNEL_ISCSI},
                                                 {.functionType = CHANNEL_ROCE},
                                                 {.functionType = CHANNEL_FCOE}}};
    EXPECT_EQ(writeChannels(info), RM_STATUS_OK);
    EXPECT_EQ(service.takeWritesAndActions(), "Type=NIC Type=iSCSI Type=FCoE");

    // In mode NPAR, the adapter has fixed protocols for the first and the fourth channel. So the library does not write
    // them.
    setCurrentMode("NPAR");
    EXPECT_EQ(writeChannels(info), RM_STATUS_OK);
    EXPECT_EQ(service.takeWritesAndActions(), "Type=iSCSI");
}

TEST_F(LocalChannels, RestartTheirInterfaceAfterAChangeOfTheVlan)
{
    // The third channel, which belongs to the network interface "backup-network0", gets another VLAN. The library
    // writes the VLANs of all NIC channels again. The second channel is not a NIC, so the library only enables its
    // link.
    RM_CHANNEL_PORT_INFO info = readChannels();
    info.parameterMask = CHANNEL_LPVID;
    info.channels[2].lpvid = 300;
    takeStartedScripts();  // forgets earlier scripts
    EXPECT_EQ(writeChannels(info), RM_STATUS_OK);
    EXPECT_THAT(service.takeWritesAndActions(), testing::StartsWith("LPVID=101 LogicalLinkState=Enabled LPVID=300 "));
    EXPECT_EQ(takeStartedScripts(), "ifdown backup-network0\nifup backup-network0\n");

    // In mode NPAR, the VLAN of the channel does not concern the interface. So the interface is not restarted.
    // "LPVID=0" belongs to the last channel.
    setCurrentMode("NPAR");
    info.channels[2].lpvid = 301;
    EXPECT_EQ(writeChannels(info), RM_STATUS_OK);
    EXPECT_THAT(service.takeWritesAndActions(), EndsWith("LPVID=301 LogicalLinkState=Enabled LPVID=0"));
    EXPECT_EQ(takeStartedScripts(), "");

    // In mode vNIC1, the inner VLAN matters. The first channel belongs to the interface "enp33s0f0".
    setCurrentMode("vNIC1");
    info = readChannels();  // parameterMask now contains all settings that can be written in this mode
    info.channels[0].innerVlanId = 302;
    EXPECT_EQ(writeChannels(info), RM_STATUS_OK);
    EXPECT_EQ(takeStartedScripts(), "ifdown enp33s0f0\nifup enp33s0f0\n");

    // An interface is not restarted if its name is invalid or missing, or if it has no link.
    const std::pair<const char*, const char*> PROPERTIES_WITHOUT_RESTART[] = {
        {"IfName", "-a"}, {"IfName", ""}, {"LogicalLinkStatus", "Down"}};
    for (const auto& [property, value] : PROPERTIES_WITHOUT_RESTART) {
        SCOPED_TRACE(std::string(property) + " = \"" + value + "\"");
        service.at("Bandcore1/NICPhysicalHBA0").set("IfName", "enp33s0f0");
        service.at("Bandcore1/NICPhysicalHBA0").set(property, value);
        rebuildModel();
        ++info.channels[0].innerVlanId;
        EXPECT_EQ(writeChannels(info), RM_STATUS_OK);
        EXPECT_EQ(takeStartedScripts(), "");
    }
}

TEST_F(LocalChannels, ReportEachFailureOfTheManagementService)
{
    // The first change removes the bandwidth of the first channel, and gives the second channel between 90 % and 95 %.
    // The second channel also gets another protocol and another VLAN.
    RM_CHANNEL_PORT_INFO info = makeBandwidths({{0, 0}, {90, 95}});
    info.parameterMask |= CHANNEL_PROTOCOL | CHANNEL_LPVID;
    info.channels[1].functionType = CHANNEL_NIC;
    info.channels[1].lpvid = 7;
    // Removes the last two of the four channels, so that the test takes less time. In the mode VOZ, the library does
    // not have to restart the network interface after a change of the VLAN.
    const auto keepOnlyTwoChannels = [&] {
        service::Node& list = service.at(converged::PORT).at("ChannelManagement");
        list.remove(list.at("Channel3"));
        list.remove(list.at("Channel6"));
        management().set("CurrentManagementType", "VOZ");
    };
    testWithEachCallFailing(
        converged::PORT,
        {{.title = "channels", .operation = [&] { return writeChannels(info); }, .prepare = keepOnlyTwoChannels}});

    // The second change configures the mode NPAR.
    testWithEachCallFailing(converged::OLDER_ADAPTER,
                            {{.title = "mode", .operation = [] { return setMode(CHANNEL_MODE_NPAR); }}});
}
