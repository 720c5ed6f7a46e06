// run: simhost --scenario converged.scn
#include "rmapi/api/local/cna/tests/converged/LocalConverged.h"
#include "rmapi/cna/channels/MalChannels.h"
#include "simulation/simhost/Host.h"

using testing::ElementsAre;
using testing::EndsWith;

namespace {

class LocalChannels : public LocalConverged {
protected:
    static std::array<int32_t, 5> modes(HBA_NAME port)
    {
        RM_CHANNEL_CNA_INFO info;
        EXPECT_EQ(RM_GetChannelMgmtCNAInfo(LOCAL_HOST, port, &info), 0u);
        return {info.currentMode, int32_t(info.currentEnabled), info.configuredMode, int32_t(info.configuredEnabled),
                int32_t(info.supportedModes)};
    }
    static RM_STATUS setMode(int32_t mode, uint32_t enabled = 1, HBA_NAME port = FIRST_NIC)
    {
        const RM_CHANNEL_CNA_INFO info{.configuredEnabled = enabled, .configuredMode = mode};
        return RM_SetChannelMgmtCNAInfo(LOCAL_HOST, port, &info);
    }
    static RM_CHANNEL_PORT_INFO channels(HBA_NAME port = FIRST_NIC)
    {
        RM_CHANNEL_PORT_INFO info{};
        EXPECT_EQ(RM_GetChannelMgmtPortInfo(LOCAL_HOST, port, &info), 0u);
        return info;
    }
    static RM_CHANNEL_PORT_INFO withBandwidths(const std::vector<std::pair<uint32_t, uint32_t>>& bandwidths)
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
    // "minimum-maximum" of each, in brackets when its link is disabled.
    static std::string bandwidths(HBA_NAME port = FIRST_NIC)
    {
        const RM_CHANNEL_PORT_INFO info = channels(port);
        std::string text;
        for (const RM_CHANNEL_ENTRY& entry : std::span(info.channels, info.channelCount)) {
            const std::string range = std::to_string(entry.minBandwidth) + "-" + std::to_string(entry.maxBandwidth);
            text += entry.logicalLinkStatus ? range + " " : "(" + range + ") ";
        }
        return text;
    }
    // What has been run since it was last asked.
    static std::string started()
    {
        std::ifstream file(sim::STARTED_SCRIPTS_FILE);
        const std::string runs(std::istreambuf_iterator<char>(file), {});
        std::filesystem::resize_file(sim::STARTED_SCRIPTS_FILE, 0);
        return runs;
    }
    void beIn(const char* mode)
    {
        management().set("CurrentManagementType", mode);
        management().set("ConfiguredManagementType", mode);
    }
    service::Node& management() { return service.at("Bandcore1/ChannelManagement"); }
};

}  // namespace

TEST_F(LocalChannels, ModesAreRead)
{
    EXPECT_THAT(modes(FCOE_FUNCTION), ElementsAre(1, 1, 1, 1, 0x17));
    management().set("SupportedMCTypes", "npar,vNIC1,ZJFlex,ZJQEV");
    for (const auto& [text, code] : {std::pair{"ZJFlexQBG", 8}, {"ZJFLEX", 6}, {"NPAR-EP", 5}, {"Unknown", 0}}) {
        management().set("ConfiguredManagementType", text);
        EXPECT_THAT(modes(FIRST_NIC), ElementsAre(1, 1, code, code != 0, 0x32)) << text;
    }
    service.at("Bandcore3/ProfileManagement/ConfiguredProfile/Port0").set("MCType", "NPAR");
    EXPECT_THAT(modes(ROCE_NIC), ElementsAre(0, 0, 5, 1, 0x11));
    EXPECT_EQ(channels(ROCE_NIC).parameterMask, 0x18u);
}

TEST_F(LocalChannels, AModeComesWithTheReboot)
{
    EXPECT_EQ(setMode(CHANNEL_MODE_VNIC1), 0u);
    EXPECT_EQ(service.takeChanges(), "ConfigureChannelManagement(Enabled,vNIC1)");
    EXPECT_THAT(modes(FIRST_NIC), ElementsAre(1, 1, 2, 1, 0x17));
    reboot(service.root());
    EXPECT_EQ(setMode(CHANNEL_MODE_QEV, 0), 0u);
    EXPECT_EQ(service.takeChanges(), "ConfigureChannelManagement(Disabled,~)");
    EXPECT_THAT(modes(FIRST_NIC), ElementsAre(2, 1, 0, 0, 0x17));

    EXPECT_EQ(setMode(CHANNEL_MODE_QEV, 2), 21u);
    for (const int32_t mode : {0, 6, 7, 9, -1})
        EXPECT_EQ(setMode(mode), 21u) << mode;
    const MalChannelMgmtCnaInfo lowerCase{.ConfiguredManagementType = "npar"};
    EXPECT_EQ(MAL_SetChannelMgmtCnaInfo(service.tag(converged::OLDER_ADAPTER), &lowerCase), 21u);
    EXPECT_EQ(service.takeChanges(), "");
    EXPECT_EQ(setMode(CHANNEL_MODE_VOZ), 114u);
}

TEST_F(LocalChannels, SlowPortsHaveNone)
{
    for (const auto& [speed, status] :
         {std::pair{"1Gb", 710u}, {"100Mb", 710u}, {"1Gb/10Gb", 0u}, {"40Gb/100Mb", 0u}, {"Auto", 0u}, {"N/A", 0u}}) {
        service.at(converged::SECOND_PORT).set("ConfiguredSpeed", speed);
        EXPECT_EQ(setMode(CHANNEL_MODE_NPAR), status) << speed;
        EXPECT_EQ(setMode(CHANNEL_MODE_NPAR, 0), 0u);
    }
    RM_CHANNEL_PORT_INFO info;
    service.at(converged::PORT).set("InterfaceType", "SGMII_TYPE");
    EXPECT_EQ(RM_GetChannelMgmtPortInfo(LOCAL_HOST, FIRST_NIC, &info), 251u);
    service.at(converged::PORT).at("ChannelManagement").removeAll("Channel");
    EXPECT_EQ(RM_GetChannelMgmtPortInfo(LOCAL_HOST, FIRST_NIC, &info), 1u);
    EXPECT_EQ(RM_GetChannelMgmtPortInfo(LOCAL_HOST, FIRST_NIC, nullptr), 4u);
}

TEST_F(LocalChannels, TheModeSaysWhichIdsAChannelShows)
{
    const struct {
        const char* mode;
        uint32_t mask, lpvid, inner;
    } CASES[] = {{"QEV", 0x0C, 102, 0},  {"vNIC1", 0x20, 202, 102}, {"vNIC2", 0x0C, 102, 0}, {"VOZ", 0, 202, 0},
                 {"NPAR", 0x18, 102, 0}, {"ZJQEV", 0x0C, 102, 0},   {"N/A", 0, 202, 0}};
    for (const auto& one : CASES) {
        management().set("ConfiguredManagementType", one.mode);
        const RM_CHANNEL_PORT_INFO info = channels();
        EXPECT_THAT((std::array{info.parameterMask, info.channels[1].lpvid, info.channels[1].innerVlanId}),
                    ElementsAre(one.mask, one.lpvid, one.inner))
            << one.mode;
    }
    service::Node& list = service.at(converged::PORT).at("ChannelManagement");
    while (list.childrenOfType("Channel").size() < 20)
        list.add("Channel").mergeFrom(list.at("Channel6"));
    EXPECT_EQ(channels().channelCount, 16u);
}

TEST_F(LocalChannels, TheTypeSaysWhichProtocolAChannelShows)
{
    const std::pair<const char*, uint32_t> CASES[] = {
        {"NIC", CHANNEL_NIC}, {"NIC+RoCE", CHANNEL_ROCE}, {"iscsi", CHANNEL_ISCSI}, {"N/A", 0}, {"", 0}};
    for (const auto& [type, protocol] : CASES) {
        service.at(converged::PORT).set("ChannelManagement/Channel0/Type", type);
        EXPECT_EQ(channels().channels[0].functionType, protocol) << type;
    }
}

TEST_F(LocalChannels, BandwidthMovesBetweenChannelsThatUseAllOfIt)
{
    EXPECT_EQ(write(withBandwidths({{60, 70}, {10, 20}, {0, 0}, {30, 30}})), 0u);
    EXPECT_EQ(bandwidths(), "60-70 10-20 (0-0) 30-30 ");
    EXPECT_EQ(write(withBandwidths({{5, 9}})), 0u);
    EXPECT_EQ(bandwidths(), "5-9 10-20 (0-0) 30-30 ");
    EXPECT_EQ(write(withBandwidths({{70, 70}})), 114u);
}

TEST_F(LocalChannels, AChannelIsSwitchedOff)
{
    service.at(converged::PORT).set("ChannelManagement/Channel0/LogicalLinkState", "Disabled");
    EXPECT_EQ(write(withBandwidths({{0, 0}})), 0u);
    EXPECT_EQ(service.takeChanges(),
              "ConfigureQoS(0,100) LogicalLinkState=Enabled ConfigureQoS(0,0) LogicalLinkState=Disabled");

    management().set("ConfiguredManagementType", "NPAR");
    EXPECT_EQ(write(withBandwidths({{0, 0}, {0, 0}})), 0u);
    EXPECT_EQ(bandwidths(), "(0-0) 0-0 20-40 (0-0) ");

    service.at("Bandcore3/ProfileManagement/ActiveProfile/Port0").set("MCType", "NPAR");
    EXPECT_EQ(write(withBandwidths({{0, 0}}), ROCE_NIC), 0u);
    EXPECT_EQ(bandwidths(ROCE_NIC), "0-0 (0-0) (0-0) (0-0) ");
}

TEST_F(LocalChannels, NparFixesTheProtocolOfTwoChannels)
{
    RM_CHANNEL_PORT_INFO info{
        CHANNEL_PROTOCOL, 99, {{0, CHANNEL_NIC}, {0, CHANNEL_ISCSI}, {0, CHANNEL_ROCE}, {0, CHANNEL_FCOE}}};
    EXPECT_EQ(write(info), 0u);
    EXPECT_EQ(service.takeChanges(), "Type=NIC Type=iSCSI Type=FCoE");
    beIn("NPAR");
    EXPECT_EQ(write(info), 0u);
    EXPECT_EQ(service.takeChanges(), "Type=iSCSI");
}

TEST_F(LocalChannels, AnInterfaceInAnotherVlanIsRestarted)
{
    RM_CHANNEL_PORT_INFO info = channels();
    info.parameterMask = CHANNEL_LPVID;
    info.channels[2].lpvid = 300;
    started();
    EXPECT_EQ(write(info), 0u);
    EXPECT_THAT(service.takeChanges(), testing::StartsWith("LPVID=101 LogicalLinkState=Enabled LPVID=300 "));
    EXPECT_EQ(started(), "ifdown backup-network0\nifup backup-network0\n");

    beIn("NPAR");
    info.channels[2].lpvid = 301;
    EXPECT_EQ(write(info), 0u);
    EXPECT_THAT(service.takeChanges(), EndsWith("LPVID=301 LogicalLinkState=Enabled LPVID=0"));
    EXPECT_EQ(started(), "");

    beIn("vNIC1");
    info = channels();
    info.channels[0].innerVlanId = 302;
    EXPECT_EQ(write(info), 0u);
    EXPECT_EQ(started(), "ifdown enp33s0f0\nifup enp33s0f0\n");

    for (const auto& [property, value] : {std::pair{"IfName", "-a"}, {"IfName", ""}, {"LogicalLinkStatus", "Down"}}) {
        service.at("Bandcore1/NICPhysicalHBA0").set("IfName", "enp33s0f0");
        service.at("Bandcore1/NICPhysicalHBA0").set(property, value);
        rebuildModel();
        ++info.channels[0].innerVlanId;
        EXPECT_EQ(write(info), 0u);
        EXPECT_EQ(started(), "") << value;
    }
}

TEST_F(LocalChannels, EachCallFailsInTurn)
{
    RM_CHANNEL_PORT_INFO info = withBandwidths({{0, 0}, {90, 95}});
    info.parameterMask |= CHANNEL_PROTOCOL | CHANNEL_LPVID;
    info.channels[1].functionType = CHANNEL_NIC;
    info.channels[1].lpvid = 7;
    const auto withTwoChannels = [&] {
        service::Node& list = service.at(converged::PORT).at("ChannelManagement");
        list.remove(list.at("Channel3"));
        list.remove(list.at("Channel6"));
        management().set("CurrentManagementType", "VOZ");
    };
    testWithEachCallFailing(converged::PORT, {{"channels", [&] { return write(info); }, withTwoChannels}});
    testWithEachCallFailing(converged::OLDER_ADAPTER, {{"mode", [] { return setMode(CHANNEL_MODE_NPAR); }}});
}
