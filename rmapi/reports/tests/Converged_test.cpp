// run: simhost --scenario none --net reportcna=10.74.0.1
#include "RmCna.h"
#include "RmIscsi.h"
#include "rmapi/reports/tests/ReportTest.h"
#include "simulation/testing/ConvergedTest.h"

class ReportOfConverged : public PlainReportTest {
protected:
    ReportOfConverged()
    {
        agent.sendOrder("normal");
        agent.sendOrder("deliver");
        writeHostList("10.74.0.2 # five\n");
    }
    static const sim::TestAgent& startedOnce()
    {
        static const sim::TestAgent agent("reportcna=10.74.0.2", "", "converged_site.scn");
        return agent;
    }

    const std::string INITIATOR = "iqn.2001-04.com.example:host-five";
    static constexpr HBA_NAME SECOND_LOGICAL_HBA = {{0x02, 0xD0, 0xF0, 0x55, 0, 0x52, 1}};
    const sim::TestAgent& agent = startedOnce();
    const HBA_NAME host = agent.host();
};

// Returns the names of the child elements of one element. The index selects one of the elements with this path.
static std::string listChildren(const Document& xml, const std::string& path, int index)
{
    std::string names;
    int currentIndex = -1;
    for (const Item& item : xml.items) {
        if (item.place == path)
            ++currentIndex;
        const bool isChild = item.place.starts_with(path + '/') && item.place.rfind('/') == path.size();
        if (currentIndex == index && isChild)
            names += item.place.substr(path.size() + 1) + ' ';
    }
    return names;
}

TEST_F(ReportOfConverged, ContainsSectionsAndElementsForEachKindOfAdapter)
{
    const Document csv = createReport(CSV), xml = createReport(XML);

    // The CSV document has more sections than without converged adapters.
    constexpr int USUAL_SECTIONS = 23;
    const Texts sections = csv.sections();
    EXPECT_THAT(Texts(sections.begin() + USUAL_SECTIONS, sections.end()),
                ElementsAre("iScsiPortAttributes", "RouteTable", "ARPTable", "iScsiPortStatistics", "iScsiiSns",
                            "InitiatorLoginDetails", "Targets", "TargetPortals", "TargetSessions", "TransceiverData#2",
                            "Luns", "DCB", "DCBFeatures", "PCIRegisters", "NIC", "VirtualFunctionList", "PHYData",
                            "QEV#2", "ProfileManagement"));

    // The XML document contains these adapters: one with FCoE and iSCSI functions, which has two elements, a Quostin
    // adapter, an adapter that has only NIC functions, and an iSCSI adapter.
    ASSERT_THAT(xml.findCells("/Adapter", {"Name"}),
                ElementsAre("KZ10102", "KZ10102", "KZ16204", "KZ14102", "KZ10103"));
    const std::string adapter = "Hosts/Host/Adapter", head = "BootCodeVersion AdapterInformation ";
    EXPECT_EQ(listChildren(xml, adapter, 0), head + "QEV Port ");
    EXPECT_EQ(listChildren(xml, adapter, 1), head + "QEV Firmware Port ");
    EXPECT_EQ(listChildren(xml, adapter, 2), head + "Port Port NICFirmware Port ");
    EXPECT_EQ(listChildren(xml, adapter, 3), head + "ProfileManagement QEV Firmware Port Port ");
    EXPECT_EQ(listChildren(xml, adapter, 4), head + "QEV Firmware Port ");

    // Each kind of port has other child elements.
    const std::string port = adapter + "/Port", nic = "DCB NICAttrib VirtualFunctionList PCI ",
                      fc = "Attributes Status LoopMap Statistics Maintenance DriverParameters Diagnostics Targets "
                           "TranceiverData VPort VPD DHCHAP DCB ";
    EXPECT_EQ(listChildren(xml, port, 0), fc + "FIP NIC NICPCIRegisters NIC NICPCIRegisters ");
    EXPECT_EQ(listChildren(xml, port, 2), fc);
    EXPECT_EQ(listChildren(xml, port, 5), nic + "TranceiverData ");
    EXPECT_EQ(listChildren(xml, port, 6), nic + "PHYData ");
    EXPECT_EQ(listChildren(xml, port, 7),
              "Attributes iScsiPCIRegisters iSNSServers DCB LogicalHBA LogicalHBA NIC TranceiverData ");

    // The adapter with FCoE and iSCSI functions is shown twice, but counts only once.
    EXPECT_THAT(csv.findCells("HostInformation row", {"NumberOfAdapters"}), ElementsAre("4"));
    EXPECT_THAT(csv.findCells("DiscoveryInformation row"), ElementsAre("1|1|4|3|2"));
    EXPECT_THAT(xml.findCells("/DiscoveryInformation"), ElementsAre("1|1|4|8|4"));

    // The Fibre Channel ports and the NIC functions of the Quostin adapter have different firmware and drivers.
    EXPECT_THAT(csv.findCells("QuostinFirmware row", {"CurrentVersion"}), ElementsAre("10.6.228.0", "10.6.228.0"));
    EXPECT_THAT(csv.findCells("Firmware row", {"CurrentVersion"}, "AdapterName", "KZ16204"), Each("12.8.351.47"));
    const Texts versionTitles = {"BootVersion", "DriverVersion", "DriverName"};
    EXPECT_THAT(csv.findCells("PortInformation row", versionTitles, "AdapterName", "KZ16204"),
                Each("12.8.351.40|14.0.326.24|frfc"));
    EXPECT_THAT(csv.findCells("QuostinFirmware row", {"BootBiosVersion"}), Each("10.6.210.1"));

    // DCB settings, NIC functions and virtual functions
    EXPECT_THAT(csv.findCells("DCB row", {"Adapter"}), ElementsAre("KZ10102", "KZ16204", "KZ10103"));
    EXPECT_THAT(csv.findCells("NIC row", {"MACAddress", "CurrentMTU"}, "AdapterName", "KZ10102"),
                ElementsAre("02-D0-F0-51-00-10|1500", "02-D0-F0-51-00-11|1500"));
    EXPECT_THAT(xml.findCells("/Port/NIC", {"VNICName", "VNICOuterVlanId"}, "InterfaceName", "backup-network0"),
                ElementsAre("backup|203"));
    EXPECT_THAT(csv.findCells("VirtualFunctionList row", {"MAC", "VLANID", "LinkStatus"}),
                ElementsAre("06-BB-00-00-00-01|301|Up", "06-BB-00-00-00-02|302|Down", "06-BB-00-00-00-05|305|Unknown"));
}

TEST_F(ReportOfConverged, ShowsOtherDcbFeaturesForBrondelAdapters)
{
    const Texts features = {"PFCEnabled", "PGEnabled", "TLVEnabled"};

    // All adapters are Brondel adapters.
    EXPECT_THAT(createReport(CSV).findCells("DCBFeatures row", features), ElementsAre("yes|yes|yes", "yes|yes|yes"));
    EXPECT_THAT(createReport(XML).findCells("/DCB", features, "Adapter", "KZ16204"),
                ElementsAre("yes|yes|(no such cell)"));

    // No adapter is a Brondel adapter.
    agent.sendOrder("lack " + std::to_string(FEATURE_BRONDEL));
    EXPECT_THAT(createReport(CSV).findCells("DCBFeatures row", features), ElementsAre("|yes|yes", "|yes|yes"));
    EXPECT_THAT(createReport(XML).findCells("/DCB", features, "Adapter", "KZ10103"),
                ElementsAre("(no such cell)|yes|yes"));
}

TEST_F(ReportOfConverged, ShowsSameValuesInBothDocuments)
{
    // The second logical HBA also connects to a target.
    const RM_IP_INFO portal = parseIp("192.168.20.50", 3260);
    ASSERT_EQ(RM_iSCSI_AddTarget(host, SECOND_LOGICAL_HBA, 0, DATABASE_TARGET, &portal, nullptr, nullptr),
              RM_STATUS_OK);
    ASSERT_EQ(RM_iSCSI_TargetLogin(host, SECOND_LOGICAL_HBA, DATABASE_TARGET, 0, nullptr, nullptr, nullptr),
              RM_STATUS_OK);

    const Document csv = createReport(CSV), xml = createReport(XML);
    EXPECT_THAT(xml.findCells("/LogicalHBA"), ElementsAre(INITIATOR, INITIATOR, INITIATOR + "-b"));
    EXPECT_THAT(
        csv.findCells("Targets row", {}, "Adapter", "KZ10103"),
        ElementsAre("five|KZ10103|02-D0-F0-55-00-52|" + std::string(DATABASE_TARGET) + "|Database|Connected|Yes"));
    EXPECT_THAT(xml.findCells("/TargetPortal"),
                ElementsAre("11|192.168.20.50|3260", "12|192.168.20.60|3261", "11|192.168.20.50|3260"));
    EXPECT_THAT(xml.findCells("/TargetSession", {"ConnectionStatus", "SourceIPAddress", "DestinationIPPort"}),
                ElementsAre("Logged-In|192.168.20.5|3260", "Logged-In|192.168.20.5|3260"));
    EXPECT_THAT(xml.findCells("/Luns/LUN", {"SerialNumber", "Capacity"}), Contains("DB-0005|2048 GB"));
    EXPECT_THAT(
        csv.findCells("iScsiPortStatistics row", {"PortalTag", "LoginOtherRedirectResponses"}, "Adapter", "KZ10103"),
        Each("123456789|80"));
    EXPECT_THAT(xml.findCells("/DiscoveryInformation", {"NumberOfTargetPorts"}), ElementsAre("5"));

    // Corresponding rows and elements have the same order. If both have the same title, they also have the same text
    // below it.
    const struct {
        const char* section;
        const char* element;
    } pairs[] = {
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
        {"Targets", "/Targets/Target"},
        {"TargetPortals", "/TargetPortal"},
        {"VirtualFunctionList", "/VirtualFunction"},
    };
    for (const auto& [section, element] : pairs) {
        const Items rows = csv.findItems(section + std::string(" row")), elements = xml.findItems(element);
        ASSERT_EQ(rows.size(), elements.size()) << section;
        int comparedCount = 0;
        for (size_t i = 0; i < rows.size(); ++i)
            for (const auto& [title, text] : elements[i].cells) {
                if (rows[i][title] == NO_SUCH_CELL)
                    continue;
                ++comparedCount;
                EXPECT_EQ(rows[i][title], text) << section << ' ' << title;
            }
        EXPECT_GE(comparedCount, 3) << section << " must have common titles in both documents";
    }
}

TEST_F(ReportOfConverged, ContainsFcoeAndIscsiFunctionsOfOneAdapterInAnyOrder)
{
    // Returns the names of the FCoE, iSCSI and NIC functions that the report contains for this adapter.
    const auto findFunctions = [&] {
        const Document csv = createReport(CSV);
        Texts names;
        for (const auto& [section, model, name] : {std::tuple("PortInformation row", "AdapterName", "PortWWN"),
                                                   {"iScsiPortAttributes row", "Adapter", "MACAddress"},
                                                   {"NIC row", "AdapterName", "MACAddress"}})
            std::ranges::copy(csv.findCells(section, {name}, model, "KZ10102"), std::back_inserter(names));
        return names;
    };
    const std::string fcoe = "10:00:02:D0:F0:50:00:00", iscsi = "02-D0-F0-51-00-13", nic = "02-D0-F0-51-00-10";

    // The FCoE function comes first, and is on another physical port than the iSCSI function.
    EXPECT_THAT(findFunctions(), ElementsAre(fcoe, iscsi, nic, "02-D0-F0-51-00-11"));

    // The iSCSI function comes first, and both are on the same physical port, together with a NIC function.
    agent.sendOrder("tag " + std::to_string(CnaHbaAttr559) + "=0");  // the number of the physical port
    agent.sendOrder(formatAcceptOrder(opcodes::PORT_LIST, "00000000 00000003 00000000" + formatHex(ISCSI_FUNCTION) +
                                                              formatHex(FIRST_NIC) + formatHex(FCOE_FUNCTION)));
    EXPECT_THAT(findFunctions(), ElementsAre(fcoe, iscsi, nic));
}

TEST_F(ReportOfConverged, ShowsAllValuesOfAnIscsiPort)
{
    const Document csv = createReport(CSV);
    // Returns the rows of a section for one iSCSI port, without the cells that identify the port.
    const auto findRowsOfPort = [&](const std::string& section) {
        const std::string firstCells = "five|KZ10102|02-D0-F0-51-00-13|";
        std::string text;
        for (const std::string& row : csv.findCells(section + " row"))
            if (row.starts_with(firstCells))
                text += (text.empty() ? "" : " / ") + row.substr(firstCells.size());
        return text;
    };

    // The port has logged in to the first target when the simulated host started. This is its first session.
    const std::string database = DATABASE_TARGET, iqn = "iqn.2001-04.com.example:";
    const std::pair<const char*, std::string> expected[] = {
        {"iScsiPortAttributes",
         "02-d0-f0-51-00-13|friscsi|12.0.1345.1|0712|FD1F|E722|FD0F|3|25|90|8342|16|iSCSI|NO|YES|20|192.168.20.5|4|"
         "255.255.255.0|192.168.20.1|10 Gbit/sec||Operational|1200|40000"},
        {"RouteTable", "10.40.0.0|255.255.0.0|192.168.20.2"},
        {"ARPTable", "192.168.20.1|06-dd-00-00-00-01 / 192.168.20.50|06-dd-00-00-00-50"},
        {"iScsiPortStatistics", "220|192.168.20.99|" + iqn +
                                    "locked|10|Authentication|21|30|40|50|60|70|80|80|90|100|Connection timeout|" +
                                    iqn + "gone|110|120|130|140|150|160|170|1|210|180|200"},
        {"iScsiiSns", ""},
        {"InitiatorLoginDetails", "None|None|" + iqn + "02-d0-f0-51-00-13|CRC32C|Yes|Host five||" + INITIATOR +
                                      "|No||1|0|20|5|2|8192|262144|4|3|65536|"},
        {"Targets", database + "|Database|Connected|Yes / " + ARCHIVE_TARGET + "|Archive|Not Connected|No"},
        {"TargetSessions",
         database + "|1|" + INITIATOR +
             "|0|321|0|2|9100|9098|31|77|5|8|Database|9|Logged-In|192.168.20.5|49153|192.168.20.50|3260|"
             "0.0.0.0|0|0|1|6|7|4096|131072|3|15|2|0|1|0|1|1|32768|1460"},
        {"Luns", database + "|0|EXAMPLE|Array 9000|0000000000000000|LU-0000|512 GB|512 / " + database +
                     "|5|EXAMPLE|Array 9000|0000000000000500|DB-0005|2048 GB|4096"},
        {"DCB", "Enabled|DCB|Enabled|Disabled|4|||Enabled|0|0,1,2,4,6,7|15|1|3|60|2|5|25|3||0|4||0|5||0|6||0|7||0"},
        {"TransceiverData#2",
         "DOVOVE OPTICS|3h|4h|bh|1310 nm|230914|KZ50217001-1|DO-10G-LR|B2| 57.00 C|  3.25 V|  6.50 mA|  0.75 mW|"
         "  0.50 mW"},
        {"PCIRegisters",
         "FD1F|0712|0504|0706|12|09|0A|0B|0C|0D|0E|0F|13121110|17161514|1B1A1918|1F1E1D1C|23222120|27262524|2B2A2928|"
         "FD0F|E722|33323130|34|3C|3D|3E|3F"},
    };
    for (const auto& [section, text] : expected)
        EXPECT_EQ(findRowsOfPort(section), text) << section;
}

TEST_F(ReportOfConverged, ShowsAllValuesOfAdaptersAndNicFunctions)
{
    // The simulated adapters do not have these attributes. The text attributes contain the number of their tag.
    const std::pair<RM_AttributeTag, const char*> attributes[] = {
        {OperationalName, "t528"}, {SpFwVersion, "t563"}, {SpFwName, "t564"},    {UlpFwVersion, "t565"},
        {UlpFwName, "t566"},       {VNTagState, "1"},     {CnaPortStat840, "1"}, {CnaPortStat841, "0"},
    };
    for (const auto& [tag, value] : attributes)
        agent.sendOrder("tag " + std::to_string(tag) + "=" + value);
    const Document csv = createReport(CSV), xml = createReport(XML);
    EXPECT_THAT(
        csv.findCells("AdapterInformation row", {}, "Model", "KZ10103"),
        ElementsAre("five|KZ10103|Dovove|KZ10103|Bandcore 3 1-port 10Gb iSCSI Adapter|KZ50217005|E3 B2|0712|Normal|"
                    "Ready|Disable|2|iSCSI|NIC|NIC,iSCSI|KZIPL031|1.0.1|10.6.211.2|10.6.212.3|10.6.213.4|"
                    "10.6.214.5|10.6.215.6|10.6.216.7|10.6.217.8|10.6.218.9|5GT/s|x8|Enabled"));

    // The firmware of the FCoE port, then of the iSCSI adapters and of the adapter with only NIC functions, and last of
    // the NIC functions of the Quostin adapter
    EXPECT_EQ(xml.findCells("/Maintenance/Firmware").at(0), "10.6.228.0|t528|t564|t563|t566|t565");
    EXPECT_THAT(csv.findCells("Firmware row").at(0), testing::EndsWith(":00|10.6.228.0|t528|t564|t563|t566|t565"));
    const std::string iscsi = "t528|10.6.228.0|2.0.281.768|10.6.210.1";
    EXPECT_THAT(xml.findCells("/Adapter/Firmware"),
                ElementsAre(iscsi, "11.4.204.20|t528|10.6.210.1|2.0.281.768", iscsi));
    EXPECT_THAT(xml.findCells("/NICFirmware"), ElementsAre("10.6.228.0|t528|10.6.210.1|2.0.281.768"));

    // Some values end with a line break. XML parsers convert it to a blank.
    EXPECT_THAT(xml.findCells("/Port/NIC", {}, "PCIFunction", "4"),
                ElementsAre("02-D0-F0-51-00-14|frnet|12.0.1342.0|0710|FD1F|E722 |FD0F |4|9000|1500|NIC|1 ||0 Bits/sec |"
                            "backup-network0|02-d0-f0-51-00-14|1|backup|600 Mbit/sec|4.00 Gbit/sec|203|Disabled"));
    EXPECT_THAT(
        xml.findCells("/PHYData"),
        ElementsAre("Enabled|Disabled|10 Gbit/sec, 100 Mbit/sec|5000000008 s|8 m|11 C|14 dB|17 dB|20 dB|23 dB|29|32|"
                    "35|38|5000000013|5000000014|47 %|56 %|59|62|65|5000000022|71"));
    EXPECT_THAT(xml.findCells("/ProfileManagement"), ElementsAre("2|1|2|Yes|Yes|Yes|No"));
    EXPECT_THAT(xml.findCells("/ActiveConfiguration"), ElementsAre("21|None|Yes|RoCE,|NIC,"));

    // The 10GBASE-T port has no transceiver.
    EXPECT_THAT(csv.findCells("TransceiverData#2 row", {"SerialNumber"}),
                ElementsAre("KZ50217001-1", "KZ50217006-0", "KZ50217003-0", "KZ50217005-0"));
    EXPECT_THAT(xml.findCells("/DiagnosticData"), Contains(" 63.00 C|  3.25 V|  6.50 mA|  0.75 mW|  0.50 mW"));

    const Texts ids = {"VendorID", "DeviceID", "SubSystID"};
    EXPECT_THAT(xml.findCells("/Port/PCI", ids), ElementsAre("FD1F|0710|FB05", "FD0F|0720|E800", "FD0F|0720|E800"));
    EXPECT_THAT(xml.findCells("/iScsiPCIRegisters", ids), ElementsAre("FD1F|0712|E722", "FD1F|0712|E722"));
    for (const char* element : {"/NICPCIRegisters", "/NIC/PCIRegisters"})
        EXPECT_THAT(xml.findCells(element, ids), ElementsAre("FD1F|0710|E722", "FD1F|0710|E722")) << element;
}

TEST_F(ReportOfConverged, StaysValidWithUnusualAliasesAndShowsNoSecret)
{
    // The aliases of the initiator and of a target contain characters with a meaning in CSV or XML.
    _RM_ISCSI_INITIATOR_PROPERTIES properties{};
    _RM_ISCSI_DEFAULT_LOGIN_OPTIONS options{};
    ASSERT_EQ(RM_iSCSI_GetInitiatorProperties(host, ISCSI_FUNCTION, &properties, &options), RM_STATUS_OK);
    copyText(properties.InitiatorAlias,
             "a,b\"c<d&e\x01"
             "f\xE9g\nh");
    ASSERT_EQ(RM_iSCSI_SetInitiatorProperties(host, ISCSI_FUNCTION, &properties), RM_STATUS_OK);
    const std::string setOfHba = "set Bandcore1/iSCSIPhysicalHBA3/LogicalHBA0/";
    agent.sendOrder(setOfHba + "Target5/TargetAlias=,\"<&\x01\xE9");
    for (const char* setting : {"AuthenticationMethod=Mutual CHAP", "InitiatorCHAPName=near", "TargetCHAPName=far",
                                "InitiatorSecret=initiator-secret", "TargetSecret=the-target-secret"})
        agent.sendOrder(setOfHba + "InitiatorLoginOptions/Authentication/" + setting);

    const Document csv = createReport(CSV), xml = createReport(XML);
    const Texts titles = {"AuthMethod", "ImmediateData", "InitiatorAlias", "InitiatorCHAPName", "TargetCHAPName"};
    EXPECT_EQ(csv.findCells("InitiatorLoginDetails row", titles).at(0),
              "Mutual CHAP|Yes|a,b\"c<d&e\x01"
              "f\xE9g|near|far");
    EXPECT_EQ(xml.findCells("/InitiatorLoginOptions", titles).at(0), "Mutual CHAP|Yes|a,bcdef?g h|near|far");
    EXPECT_EQ(csv.findCells("Targets row", {"Alias Name", "Status"}).at(1), ",\"<&\x01\xE9|Not Connected");
    EXPECT_EQ(xml.findCells("/Targets/Target", {"AliasName", "Status"}).at(1), ",?|Not Connected");
    EXPECT_THAT(csv.text + xml.text, Not(HasSubstr("-secret")));
}

TEST_F(ReportOfConverged, ShowsChangedSettings)
{
    // DCB settings, a channel and a profile are changed.
    const uint32_t bandwidthShares[8] = {10, 70, 20};
    ASSERT_EQ(RM_CNA_SetPGBandwidth(host, FCOE_FUNCTION, bandwidthShares), RM_STATUS_OK);
    RM_CEE_PARAMS cee{};
    ASSERT_EQ(RM_CNA_GetCEE_Params(host, FCOE_FUNCTION, &cee), RM_STATUS_OK);
    cee.pgAdministered.feature.bWilling = 0;
    ASSERT_EQ(RM_CNA_SetPGSetting(host, FCOE_FUNCTION, &cee.pgAdministered), RM_STATUS_OK);
    agent.sendOrder("set Bandcore1/PortDiscoveryAndConfiguration0/ChannelManagement/Channel0/MaxBandwidth=77");
    agent.sendOrder("set Bandcore3/ProfileManagement/ConfiguredProfile/ProfileId=16");
    agent.sendOrder("set Bandcore3/ProfileManagement/RebootRequired=Yes");

    const Document csv = createReport(CSV), xml = createReport(XML);
    const Texts groups = xml.findCells("/DCB/PG", {"PGID", "Bandwidth"});
    EXPECT_THAT(Texts(groups.begin(), groups.begin() + 4), ElementsAre("0|10", "1|70", "2|20", "3|0"));
    EXPECT_THAT(csv.findCells("QEV row", {"FunctionType", "LPVID", "MaximumBandwidth", "MinimumBandwidth"}),
                ElementsAre("NIC|101|77|30", "FCoE|n/a|90|50", "NIC|103|40|20", "NIC|0|0|0"));
    EXPECT_THAT(csv.findCells("ProfileManagement row", {"RebootRequired", "ProfileID", "Port2"}),
                ElementsAre("Yes|(no such cell)|(no such cell)", "|21|NIC,", "|16|NIC,"));
    EXPECT_THAT(xml.findCells("/RebootCOnfiguration", {"ProfileID", "Port1"}), ElementsAre("16|RoCE,"));
}

TEST_F(ReportOfConverged, ShowsForwarderOfFcoePort)
{
    // The port may connect only to the forwarder with these names, and uses these FIP settings.
    SizedList<RM_FCF_LIST> memory(&RM_FCF_LIST::count, 1, &RM_FCF_LIST::entries);
    auto* list = reinterpret_cast<RM_FCF_CONNECT_LIST*>(static_cast<RM_FCF_LIST*>(memory));
    list->version = list->numberOfEntries = list->maxNumOfEntries = 1;
    list->entries[0] = {.flags = FCF_CONNECT_FABRIC_NAME | FCF_CONNECT_SWITCH_NAME,
                        .fabric_name = {{0x10, 1}},
                        .switch_name = {{0x20, 2}}};
    ASSERT_EQ(RM_CNA_FCOE_SetFCFConnectList(host, FCOE_FUNCTION, list), RM_STATUS_OK);
    const RM_FCOE_FIP_PARAMS params = {.version = 1, .FCMap = {0x0E, 0xFC, 0x07}, .VLanValid = 1, .VLanId = 1002};
    ASSERT_EQ(RM_CNA_FCOE_SetFIPParams(host, FCOE_FUNCTION, &params), RM_STATUS_OK);

    EXPECT_THAT(createReport(CSV).findCells("FIP row"),
                ElementsAre("five|KZ10102|10:00:02:D0:F0:50:00:00|10:01:00:00:00:00:00:00|20:02:00:00:00:00:00:00|"
                            "'Any VLAN ID is valid'|0x0EFC07|1002"));
}
