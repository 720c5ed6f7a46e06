// run: simhost --scenario none --net reportcna=10.74.0.1
#include "RmCna.h"
#include "RmIscsi.h"
#include "platform/testing/ConvergedTest.h"
#include "rmapi/reports/tests/ReportTest.h"

class ReportOfConverged : public PlainReportTest {
protected:
    ReportOfConverged()
    {
        agent.tell("normal");
        agent.tell("deliver");
        listHosts("10.74.0.2 # five\n");
    }
    static const sim::TestAgent& startedOnce()
    {
        static const sim::TestAgent agent("reportcna=10.74.0.2", "", "converged_site.scn");
        return agent;
    }

    static constexpr HBA_NAME SECOND_LOGICAL_HBA = {{0x02, 0xD0, 0xF0, 0x55, 0, 0x52, 1}};
    const sim::TestAgent& agent = startedOnce();
    const HBA_NAME host = agent.host();
};

// The children of the nth element with this path.
static std::string childrenOf(const Document& xml, const std::string& path, int nth)
{
    std::string names;
    for (const Item& item : xml.items) {
        nth -= item.place == path;
        if (nth == -1 && item.place.starts_with(path + '/') && item.place.rfind('/') == path.size())
            names += item.place.substr(path.size() + 1) + ' ';
    }
    return names;
}

TEST_F(ReportOfConverged, EachKindOfAdapterHasItsLayout)
{
    const Document csv = report(CSV), xml = report(XML);
    const Texts sections = csv.sections();
    EXPECT_THAT(Texts(sections.begin() + 23, sections.end()),
                ElementsAre("iScsiPortAttributes", "RouteTable", "ARPTable", "iScsiPortStatistics", "iScsiiSns",
                            "InitiatorLoginDetails", "Targets", "TargetPortals", "TargetSessions", "TransceiverData#2",
                            "Luns", "DCB", "DCBFeatures", "PCIRegisters", "NIC", "VirtualFunctionList", "PHYData",
                            "QEV#2", "ProfileManagement"));
    // FCoE, Quostin, NIC only, iSCSI
    ASSERT_THAT(xml.cells("/Adapter", {"Name"}), ElementsAre("KZ10102", "KZ16204", "KZ14102", "KZ10103"));
    const std::string adapter = "Hosts/Host/Adapter", head = "BootCodeVersion AdapterInformation ";
    EXPECT_EQ(childrenOf(xml, adapter, 0), head + "QEV Port ");
    EXPECT_EQ(childrenOf(xml, adapter, 1), head + "Port Port NICFirmware Port ");
    EXPECT_EQ(childrenOf(xml, adapter, 2), head + "ProfileManagement QEV Firmware Port Port ");
    EXPECT_EQ(childrenOf(xml, adapter, 3), head + "QEV Firmware Port ");
    const std::string port = adapter + "/Port", nic = "DCB NICAttrib VirtualFunctionList PCI ",
                      fc = "Attributes Status LoopMap Statistics Maintenance DriverParameters Diagnostics Targets "
                           "TranceiverData VPort VPD DHCHAP DCB ";
    EXPECT_EQ(childrenOf(xml, port, 0), fc + "FIP NIC NICPCIRegisters NIC NICPCIRegisters ");
    EXPECT_EQ(childrenOf(xml, port, 1), fc);
    EXPECT_EQ(childrenOf(xml, port, 4), nic + "TranceiverData ");
    EXPECT_EQ(childrenOf(xml, port, 5), nic + "PHYData ");
    EXPECT_EQ(childrenOf(xml, port, 6),
              "Attributes iScsiPCIRegisters iSNSServers DCB LogicalHBA LogicalHBA NIC TranceiverData ");

    EXPECT_THAT(csv.cells("DiscoveryInformation row"), ElementsAre("1|1|4|3|2"));
    EXPECT_THAT(xml.cells("/DiscoveryInformation"), ElementsAre("1|1|4|7|2"));
    EXPECT_THAT(csv.cells("QuostinFirmware row", {"CurrentVersion"}), ElementsAre("10.6.228.0", "10.6.228.0"));
    EXPECT_THAT(csv.cells("Firmware row", {"CurrentVersion"}, "AdapterName", "KZ16204"), Each("12.8.351.47"));
    EXPECT_THAT(csv.cells("DCB row", {"Adapter"}), ElementsAre("KZ16204", "KZ10103"));
    EXPECT_THAT(csv.cells("NIC row", {"MACAddress", "CurrentMTU"}, "AdapterName", "KZ10102"),
                ElementsAre("02-D0-F0-51-00-10|1500"));
    EXPECT_THAT(xml.cells("/Port/NIC", {"VNICName", "VNICOuterVlanId"}, "InterfaceName", "backup-network0"),
                ElementsAre("backup|203"));
    EXPECT_THAT(csv.cells("VirtualFunctionList row", {"MAC", "VLANID", "LinkStatus"}),
                ElementsAre("06-BB-00-00-00-01|301|Up", "06-BB-00-00-00-02|302|Down", "06-BB-00-00-00-05|305|Unknown"));
}

TEST_F(ReportOfConverged, WhatIsNoBrondelAdapterWithholdsItsFeatures)
{
    const Texts features = {"PFCEnabled", "PGEnabled", "TLVEnabled"};
    EXPECT_THAT(report(CSV).cells("DCBFeatures row", features), ElementsAre("yes|yes|yes"));
    EXPECT_THAT(report(XML).cells("/DCB", features, "Adapter", "KZ16204"), ElementsAre("yes|yes|(no such cell)"));
    agent.tell("lack 425");
    EXPECT_THAT(report(CSV).cells("DCBFeatures row", features), ElementsAre("|yes|yes"));
    EXPECT_THAT(report(XML).cells("/DCB", features, "Adapter", "KZ10103"), ElementsAre("(no such cell)|yes|yes"));
}

TEST_F(ReportOfConverged, BothDocumentsTellTheSame)
{
    const RM_IP_INFO portal = ip("192.168.20.50", 3260);
    ASSERT_EQ(RM_iSCSI_AddTarget(host, SECOND_LOGICAL_HBA, 0, DATABASE, &portal, nullptr, nullptr), 0u);
    ASSERT_EQ(RM_iSCSI_TargetLogin(host, SECOND_LOGICAL_HBA, DATABASE, 0, nullptr, nullptr, nullptr), 0u);
    const Document csv = report(CSV), xml = report(XML);
    EXPECT_THAT(xml.cells("/LogicalHBA"),
                ElementsAre("iqn.2001-04.com.example:host-five", "iqn.2001-04.com.example:host-five-b"));
    EXPECT_THAT(csv.cells("Targets row"),
                ElementsAre("five|KZ10103|02-D0-F0-55-00-52|" + std::string(DATABASE) + "|Database|Connected|Yes"));
    EXPECT_THAT(xml.cells("/TargetPortal"), ElementsAre("11|192.168.20.50|3260"));
    EXPECT_THAT(xml.cells("/TargetSession", {"ConnectionStatus", "SourceIPAddress", "DestinationIPPort"}),
                ElementsAre("Logged-In|192.168.20.5|3260"));
    EXPECT_THAT(xml.cells("/Luns/LUN", {"SerialNumber", "Capacity"}), Contains("DB-0005|2048 GB"));
    EXPECT_THAT(csv.cells("iScsiPortStatistics row", {"PortalTag", "LoginOtherRedirectResponses"}),
                Each("123456789|80"));
    EXPECT_THAT(xml.cells("/DiscoveryInformation", {"NumberOfTargetPorts"}), ElementsAre("3"));

    // Rows and elements stand in the same order, and a title that both have has the same text.
    const std::pair<const char*, const char*> pairs[] = {
        {"AdapterInformation", "/AdapterInformation"},
        {"PortInformation", "/Port/Status"},
        {"PortStatistics", "/Port/Statistics"},
        {"WWNManagement", "/WWNManagement"},
        {"DriverParameters", "/AdapterParameter"},
        {"Diagnostics", "/Diagnostics/PCIRegisters"},
        {"LUNInformation", "/TargetId/LUN"},
        {"FIP", "/Port/FIP"},
        {"iScsiPortAttributes", "/TCPIPConfiguration"},
        {"RouteTable", "/RouteTable/Entry"},
        {"iScsiPortStatistics", "/LogicalHBA/Statistics"},
        {"InitiatorLoginDetails", "/InitiatorLoginOptions"},
        {"InitiatorLoginDetails", "/DefaultLoginOptions"},
        {"TargetSessions", "/TargetSession"},
        {"Luns", "/Luns/LUN"},
        {"PHYData", "/PHYData"},
    };
    for (const auto& [section, element] : pairs) {
        const Items rows = csv.at(section + std::string(" row")), elements = xml.at(element);
        ASSERT_EQ(rows.size(), elements.size()) << section;
        int compared = 0;
        for (size_t i = 0; i < rows.size(); ++i)
            for (const auto& [name, text] : elements[i].cells)
                if (rows[i][name] != "(no such cell)" && ++compared) {
                    EXPECT_EQ(rows[i][name], text) << section << ' ' << name;
                }
        EXPECT_GE(compared, 3) << section;
    }
}

TEST_F(ReportOfConverged, SettingsShowAsTheyWereSet)
{
    const uint32_t shares[8] = {10, 70, 20};
    ASSERT_EQ(RM_CNA_SetPGBandwidth(host, FCOE_FUNCTION, shares), 0u);
    RM_CEE_PARAMS cee{};
    ASSERT_EQ(RM_CNA_GetCEE_Params(host, FCOE_FUNCTION, &cee), 0u);
    cee.pgAdministered.feature.bWilling = 0;
    ASSERT_EQ(RM_CNA_SetPGSetting(host, FCOE_FUNCTION, &cee.pgAdministered), 0u);
    agent.tell("set Bandcore1/PortDiscoveryAndConfiguration0/ChannelManagement/Channel0/MaxBandwidth=77");
    agent.tell("set Bandcore3/ProfileManagement/ConfiguredProfile/ProfileId=16");
    agent.tell("set Bandcore3/ProfileManagement/RebootRequired=Yes");

    const Document csv = report(CSV), xml = report(XML);
    const Texts groups = xml.cells("/DCB/PG", {"PGID", "Bandwidth"});
    EXPECT_THAT(Texts(groups.begin(), groups.begin() + 4), ElementsAre("0|10", "1|70", "2|20", "3|0"));
    EXPECT_THAT(csv.cells("QEV row", {"FunctionType", "LPVID", "MaximumBandwidth", "MinimumBandwidth"}),
                ElementsAre("NIC|101|77|30", "FCoE|n/a|90|50", "NIC|103|40|20", "NIC|0|0|0"));
    EXPECT_THAT(csv.cells("ProfileManagement row", {"RebootRequired", "ProfileID", "Port2"}),
                ElementsAre("Yes|(no such cell)|(no such cell)", "|21|NIC,", "|16|NIC,"));
    EXPECT_THAT(xml.cells("/RebootCOnfiguration", {"ProfileID", "Port1"}), ElementsAre("16|RoCE,"));
}

TEST_F(ReportOfConverged, TheForwarderOfAnFcoePort)
{
    Room<RM_FCF_LIST> memory(&RM_FCF_LIST::count, 1, &RM_FCF_LIST::entries);
    auto* list = reinterpret_cast<RM_FCF_CONNECT_LIST*>(static_cast<RM_FCF_LIST*>(memory));
    list->version = list->numberOfEntries = list->maxNumOfEntries = 1;
    list->entries[0] = {.flags = FCF_CONNECT_FABRIC_NAME | FCF_CONNECT_SWITCH_NAME,
                        .fabric_name = {{0x10, 1}},
                        .switch_name = {{0x20, 2}}};
    ASSERT_EQ(RM_CNA_FCOE_SetFCFConnectList(host, FCOE_FUNCTION, list), 0u);
    const RM_FCOE_FIP_PARAMS params = {.version = 1, .FCMap = {0x0E, 0xFC, 0x07}, .VLanValid = 1, .VLanId = 1002};
    ASSERT_EQ(RM_CNA_FCOE_SetFIPParams(host, FCOE_FUNCTION, &params), 0u);
    EXPECT_THAT(report(CSV).cells("FIP row"),
                ElementsAre("five|KZ10102|10:00:02:D0:F0:50:00:00|10:01:00:00:00:00:00:00|20:02:00:00:00:00:00:00|"
                            "'Any VLAN ID is valid'|0x0EFC07|1002"));
}
