// CTest runs this file on a simulated host: --scenario none --net reportcna=10.74.0.1
#include "RmCna.h"
#include "RmIscsi.h"
#include "rmapi/reports/tests/ReportTest.h"
#include "simulation/testing/ConvergedTest.h"

class ReportOfConverged : public PlainReportTest {
protected:
    ReportOfConverged()
    {
        agent.replyNormally();
        agent.sendOrder("deliver");  // restores the initial state of the adapters
        writeHostList("10.74.0.2 # five\n");
    }
    static const sim::TestAgent& startedOnce()
    {
        static const sim::TestAgent agent("reportcna=10.74.0.2", NO_SETUP, "converged_site.scn");
        return agent;
    }

    const std::string INITIATOR = "iqn.2001-04.com.example:host-five";  // the iSCSI name of the remote host
    // This name consists of the MAC address of the port and the number of the logical HBA.
    static constexpr HBA_NAME SECOND_LOGICAL_HBA = {{0x02, 0xD0, 0xF0, 0x55, 0, 0x52, 1}};
    const sim::TestAgent& agent = startedOnce();
    const HBA_NAME host = agent.host();
};

// If a host has converged adapters, the CSV document has two sections with the title "TransceiverData", and two with
// the title "QEV". read_report.py adds "#2" to the title of the second section.
static constexpr char SECOND_TRANSCEIVER_DATA[] = "TransceiverData#2", SECOND_QEV[] = "QEV#2";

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
    // The remote host has converged adapters of all kinds. The files converged_site.scn and converged_site.tree in
    // simulation/scenarios describe them.
    const Document csv = createReport(CSV), xml = createReport(XML);

    // The CSV document of any host begins with the same 23 sections. The others are only there because this host has
    // converged adapters.
    constexpr int USUAL_SECTIONS = 23;
    const Texts sections = csv.sections();
    EXPECT_THAT(Texts(sections.begin() + USUAL_SECTIONS, sections.end()),
                ElementsAre("iScsiPortAttributes", "RouteTable", "ARPTable", "iScsiPortStatistics", "iScsiiSns",
                            "InitiatorLoginDetails", "Targets", "TargetPortals", "TargetSessions",
                            SECOND_TRANSCEIVER_DATA, "Luns", "DCB", "DCBFeatures", "PCIRegisters", "NIC",
                            "VirtualFunctionList", "PHYData", SECOND_QEV, "ProfileManagement"));

    // KZ10102 has FCoE and iSCSI functions, and so two elements. KZ16204 is a Quostin adapter, which has Fibre Channel
    // ports and NIC functions. KZ14102 has only NIC functions, and KZ10103 is an iSCSI adapter.
    ASSERT_THAT(xml.findCells("/Adapter", {"Name"}),
                ElementsAre("KZ10102", "KZ10102", "KZ16204", "KZ14102", "KZ10103"));
    const std::string adapter = "Hosts/Host/Adapter", ofEachAdapter = "BootCodeVersion AdapterInformation ";
    EXPECT_EQ(listChildren(xml, adapter, 0), ofEachAdapter + "QEV Port ");
    EXPECT_EQ(listChildren(xml, adapter, 1), ofEachAdapter + "QEV Firmware Port ");
    EXPECT_EQ(listChildren(xml, adapter, 2), ofEachAdapter + "Port Port NICFirmware Port ");
    EXPECT_EQ(listChildren(xml, adapter, 3), ofEachAdapter + "ProfileManagement QEV Firmware Port Port ");
    EXPECT_EQ(listChildren(xml, adapter, 4), ofEachAdapter + "QEV Firmware Port ");

    // The child elements of a port depend on its kind. These are the indexes of one port of each kind.
    enum {
        FCOE_PORT = 0,             // of KZ10102, whose iSCSI port has the index 1
        FC_PORT = 2,               // of KZ16204, whose other ports have the indexes 3 and 4
        NIC_WITH_TRANSCEIVER = 5,  // of KZ14102
        NIC_WITH_10GBASE_T = 6,    // of KZ14102
        ISCSI_PORT = 7,            // of KZ10103
    };
    const std::string port = adapter + "/Port", ofNicPort = "DCB NICAttrib VirtualFunctionList PCI ",
                      ofFcPort =
                          "Attributes Status LoopMap Statistics Maintenance DriverParameters Diagnostics Targets "
                          "TranceiverData VPort VPD DHCHAP DCB ";
    EXPECT_EQ(listChildren(xml, port, FCOE_PORT), ofFcPort + "FIP NIC NICPCIRegisters NIC NICPCIRegisters ");
    EXPECT_EQ(listChildren(xml, port, FC_PORT), ofFcPort);
    EXPECT_EQ(listChildren(xml, port, NIC_WITH_TRANSCEIVER), ofNicPort + "TranceiverData ");
    EXPECT_EQ(listChildren(xml, port, NIC_WITH_10GBASE_T), ofNicPort + "PHYData ");
    EXPECT_EQ(listChildren(xml, port, ISCSI_PORT),
              "Attributes iScsiPCIRegisters iSNSServers DCB LogicalHBA LogicalHBA NIC TranceiverData ");

    // KZ10102 counts as one adapter, although it has two elements. The CSV document counts only Fibre Channel and FCoE
    // ports and their targets. The XML document also counts iSCSI ports with their targets, and NIC ports.
    EXPECT_THAT(csv.findCells("HostInformation row", {"NumberOfAdapters"}), ElementsAre("4"));
    EXPECT_THAT(csv.findItems("DiscoveryInformation row").at(0).listFrom("NumberOfHosts"),
                ElementsAre("NumberOfHosts=1", "NumberOfFabrics=1", "NumberOfAdapters=4", "NumberOfAdapterPorts=3",
                            "NumberOfTargetPorts=2"));
    EXPECT_THAT(xml.findItems("/DiscoveryInformation").at(0).listFrom("NumberOfHosts"),
                ElementsAre("NumberOfHosts=1", "NumberOfFabrics=1", "NumberOfAdapters=4", "NumberOfAdapterPorts=8",
                            "NumberOfTargetPorts=4"));

    // The Fibre Channel ports and the NIC functions of KZ16204 have different firmware and drivers.
    EXPECT_THAT(csv.findCells("QuostinFirmware row", {"CurrentVersion"}), ElementsAre("10.6.228.0", "10.6.228.0"));
    EXPECT_THAT(csv.findCells("Firmware row", {"CurrentVersion"}, "AdapterName", "KZ16204"), Each("12.8.351.47"));
    const Texts versionTitles = {"BootVersion", "DriverVersion", "DriverName"};
    EXPECT_THAT(csv.findCells("PortInformation row", versionTitles, "AdapterName", "KZ16204"),
                Each("12.8.351.40|14.0.326.24|frfc"));
    EXPECT_THAT(csv.findCells("QuostinFirmware row", {"BootBiosVersion"}), Each("10.6.210.1"));

    // Converged adapters also have DCB settings, NIC functions and virtual functions.
    EXPECT_THAT(csv.findCells("DCB row", {"Adapter"}), ElementsAre("KZ10102", "KZ16204", "KZ10103"));
    EXPECT_THAT(csv.findCells("NIC row", {"MACAddress", "CurrentMTU"}, "AdapterName", "KZ10102"),
                ElementsAre("02-D0-F0-51-00-10|1500", "02-D0-F0-51-00-11|1500"));
    EXPECT_THAT(xml.findCells("/Port/NIC", {"VNICName", "VNICOuterVlanId"}, "InterfaceName", "backup-network0"),
                ElementsAre("backup|203"));
    EXPECT_THAT(csv.findCells("VirtualFunctionList row", {"MAC", "VLANID", "LinkStatus"}),
                ElementsAre("06-BB-00-00-00-01|301|Up", "06-BB-00-00-00-02|302|Down", "06-BB-00-00-00-05|305|Unknown"));
}

TEST_F(ReportOfConverged, ShowsDcbFeaturesAccordingToAdapterFamily)
{
    // The documents show only those DCB features that the family of an adapter can have.
    const Texts features = {"PFCEnabled", "PGEnabled", "TLVEnabled"};

    // At first, all adapters belong to the Brondel family. The section of the CSV document has a row for each of the
    // two iSCSI ports, which have all features.
    EXPECT_THAT(createReport(CSV).findCells("DCBFeatures row", features), ElementsAre("yes|yes|yes", "yes|yes|yes"));
    // KZ16204 is a Quostin adapter, which means that it has Fibre Channel and NIC ports. Such an adapter of the Brondel
    // family does not have the feature TLV.
    EXPECT_THAT(createReport(XML).findCells("/DCB", features, "Adapter", "KZ16204"),
                ElementsAre("yes|yes|(no such cell)"));

    // After this order, no adapter belongs to the Brondel family. Then iSCSI ports do not have the feature PFC.
    agent.sendOrder("lack " + std::to_string(FEATURE_BRONDEL));
    EXPECT_THAT(createReport(CSV).findCells("DCBFeatures row", features), ElementsAre("|yes|yes", "|yes|yes"));
    EXPECT_THAT(createReport(XML).findCells("/DCB", features, "Adapter", "KZ10103"),
                ElementsAre("(no such cell)|yes|yes"));
}

TEST_F(ReportOfConverged, ShowsIscsiLoginsAndSameValuesInBothDocuments)
{
    // At first, only KZ10102 has logged in to a target. Now KZ10103 logs in to the same target, through its second
    // logical HBA.
    const RM_IP_INFO portal = parseIp("192.168.20.50", 3260);
    ASSERT_EQ(RM_iSCSI_AddTarget(host, SECOND_LOGICAL_HBA, 0, DATABASE_TARGET, &portal, nullptr, nullptr),
              RM_STATUS_OK);
    ASSERT_EQ(RM_iSCSI_TargetLogin(host, SECOND_LOGICAL_HBA, DATABASE_TARGET, 0, nullptr, nullptr, nullptr),
              RM_STATUS_OK);

    // One logical HBA belongs to KZ10102, and two to KZ10103. The expected values come from converged.tree and
    // converged_site.tree in simulation/scenarios. "five" is the name of the remote host.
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
    // The port of KZ10103 has the portal tag 123456789 and 80 redirected logins. The rows of both its logical HBAs show
    // these values.
    EXPECT_THAT(
        csv.findCells("iScsiPortStatistics row", {"PortalTag", "LoginOtherRedirectResponses"}, "Adapter", "KZ10103"),
        Each("123456789|80"));
    // The target of the new login is the fifth target in the report.
    EXPECT_THAT(xml.findCells("/DiscoveryInformation", {"NumberOfTargetPorts"}), ElementsAre("5"));

    // Checks a section (CSV) and an element (XML), which describe the same objects in the same order. Columns and
    // attributes with the same title must have the same text.
    const auto expectSameValues = [&](const std::string& section, const char* element) {
        const Items rows = csv.findItems(section + " row"), elements = xml.findItems(element);
        ASSERT_EQ(rows.size(), elements.size());
        int comparedCount = 0;
        for (size_t i = 0; i < rows.size(); ++i)
            for (const auto& [title, text] : elements[i].cells) {
                if (rows[i][title] == NO_SUCH_CELL)
                    continue;
                ++comparedCount;
                EXPECT_EQ(rows[i][title], text) << title;
            }
        EXPECT_GE(comparedCount, 3) << "the two documents must have common titles";
    };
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
        SCOPED_TRACE(section);
        expectSameValues(section, element);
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

    // At first, the agent lists the FCoE function before the iSCSI function. They are on different physical ports.
    EXPECT_THAT(findFunctions(), ElementsAre(fcoe, iscsi, nic, "02-D0-F0-51-00-11"))
        << "the report must contain the FCoE function, the iSCSI function, and two NIC functions";

    // Now all functions report that they are on the physical port 0: the order "tag" replaces the value of this
    // attribute in all replies.
    constexpr uint16_t PHYSICAL_PORT_NUMBER = CnaHbaAttr559;
    agent.sendOrder("tag " + std::to_string(PHYSICAL_PORT_NUMBER) + "=0");

    // The agent also lists the iSCSI function first, and only one NIC function. The reply with the list of ports
    // contains the number of ports and an unused word before their names.
    const std::string names = formatHex(ISCSI_FUNCTION) + formatHex(FIRST_NIC) + formatHex(FCOE_FUNCTION);
    agent.sendOrder(formatOrderToReplyWithPayload(opcodes::PORT_LIST, SUCCESS + makeWords({3, 0}) + names));
    EXPECT_THAT(findFunctions(), ElementsAre(fcoe, iscsi, nic))
        << "the report must contain the FCoE function, the iSCSI function, and the only NIC function";
}

TEST_F(ReportOfConverged, ShowsAllValuesOfAnIscsiPort)
{
    // The expected values are in the descriptions of the simulated adapters: converged.tree and the files that it
    // includes, in simulation/scenarios.
    const Document csv = createReport(CSV);
    // Returns the rows of a section for one iSCSI port. Each row is a list of "TITLE=TEXT", from the given title on.
    const auto listRowsOfPort = [&](const std::string& section, const char* firstTitle) {
        const std::string hostAdapterAndPort = "five|KZ10102|02-D0-F0-51-00-13|";
        std::vector<Texts> rows;
        for (const Item& row : csv.findItems(section + " row"))
            if (row.join().starts_with(hostAdapterAndPort))
                rows.push_back(row.listFrom(firstTitle));
        return rows;
    };
    const std::string database = DATABASE_TARGET, archive = ARCHIVE_TARGET, iqn = "iqn.2001-04.com.example:";

    // The port, and its routes and neighbours in the network
    EXPECT_THAT(listRowsOfPort("iScsiPortAttributes", "PermMAC"),
                ElementsAre(ElementsAre(
                    "PermMAC=02-d0-f0-51-00-13", "DriverName=friscsi", "DriverVersion=12.0.1345.1", "DeviceId=0712",
                    "VendorId=FD1F", "SubsystemId=E722", "SubsystemVendorId=FD0F", "PCIFunction=3", "LDTO=25",
                    "DefaultETO=90", "MaximumMTU=8342", "MAXCDBLength=16", "CNAType=iSCSI", "DHCPEnabled=NO",
                    "VLANEnabled=YES", "VLANID=20", "IPAddress=192.168.20.5", "VLANPriority=4",
                    "SubnetMask=255.255.255.0", "Gateway=192.168.20.1", "MAXPortSpeed=10 Gbit/sec",
                    "LinkSpeed=", "LinkStatus=Operational", "MaxBytesPerSecond=1200", "MaxIOsPerSecond=40000")));
    EXPECT_THAT(listRowsOfPort("RouteTable", "IPAddress"),
                ElementsAre(ElementsAre("IPAddress=10.40.0.0", "SubNetMask=255.255.0.0", "Gateway=192.168.20.2")));
    EXPECT_THAT(listRowsOfPort("ARPTable", "IPAddress"),
                ElementsAre(ElementsAre("IPAddress=192.168.20.1", "MACAddress=06-dd-00-00-00-01"),
                            ElementsAre("IPAddress=192.168.20.50", "MACAddress=06-dd-00-00-00-50")));

    // The statistics. Nearly all counters have different values, so a counter with a wrong title is noticed.
    EXPECT_THAT(
        listRowsOfPort("iScsiPortStatistics", "FormatErrors"),
        ElementsAre(ElementsAre(
            "FormatErrors=220", "LastFailureTargetAddress=192.168.20.99", "LastFailureTargetName=" + iqn + "locked",
            "LastFailureTime=10", "LastFailureType=Authentication", "LoginAcceptResponses=21",
            "LoginAuthFailureResponses=30", "LoginAuthFailures=40", "LoginFailures=50", "LoginNegFailures=60",
            "LoginOtherFailureResponses=70", "LoginOtherRedirectResponses=80", "LoginRedirectResponses=80",
            "LogoutNormals=90", "LogoutOthers=100", "LastSessionFailureType=Connection timeout",
            "LastSessionRemoteNodeName=" + iqn + "gone", "NodeCount=110", "NodeRoles=120", "PortalCount=130",
            "PortalProtocol=140", "PortalRole=150", "PortalTag=160", "PortRowStatus=170", "SessionCount=1",
            "SessionFailureCount=210", "SessionConnectionTimeout=180", "SessionDigestErrors=200")));

    // This section is always empty, because reports never call HBA_INFOGetiSNSServers(), which reads the iSNS servers.
    EXPECT_THAT(listRowsOfPort("iScsiiSns", "iSNSState"), IsEmpty());

    EXPECT_THAT(listRowsOfPort("InitiatorLoginDetails", "AuthMethod"),
                ElementsAre(ElementsAre(
                    "AuthMethod=None", "DataDigest=None", "DefaultiScsiName=" + iqn + "02-d0-f0-51-00-13",
                    "HeaderDigest=CRC32C", "ImmediateData=Yes", "InitiatorAlias=Host five",
                    "InitiatorCHAPName=", "InitiatoriScsiName=" + INITIATOR, "IntialR2T=No",
                    "TargetCHAPName=", "DataPDUInOrder=1", "DataSeqInOrder=0", "DefaultTime2Retain=20",
                    "DefaultTime2Wait=5", "ErrorRecoveryCycle=2", "FirstBurstLength=8192", "MaxBurstLength=262144",
                    "MaxConnections=4", "MaxOutstandingR2T=3", "MaxRecvDataSegLength=65536", "TCPWindowSize=")));

    // The port has logged in to the first target when the simulated host started. So this target has a session and
    // LUNs.
    EXPECT_THAT(
        listRowsOfPort("Targets", "Target iScsi Name"),
        ElementsAre(
            ElementsAre("Target iScsi Name=" + database, "Alias Name=Database", "Status=Connected", "Sessions=Yes"),
            ElementsAre("Target iScsi Name=" + archive, "Alias Name=Archive", "Status=Not Connected", "Sessions=No")));
    EXPECT_THAT(listRowsOfPort("TargetSessions", "Target"),
                ElementsAre(ElementsAre(
                    "Target=" + database, "SessionISID=1", "SessionInitiatorName=" + INITIATOR, "Status=0", "TSIH=321",
                    "iScsiBoot=0", "SessionDirection=2", "CmdPDUs=9100", "ResponsePDUs=9098", "TransmitDataOctets=31",
                    "RecievDataOctets=77", "DigestErrors=5", "ConnectionTimeoutErrors=8", "SessionTargetAlias=Database",
                    "iScsiConnectionID=9", "ConnectionStatus=Logged-In", "SourceIPAddress=192.168.20.5",
                    "SourceIPPort=49153", "DestinationIPAddress=192.168.20.50", "DestinationIPPort=3260",
                    "RedirectedDestinationIP Address=0.0.0.0", "RedirectedDestinationIP Port=0", "InitialR2T=0",
                    "ImmediateData=1", "MAXConnections=6", "MAXOutstandingR2T=7", "FirstBurstLength=4096",
                    "MAXBurstLength=131072", "DefaultTimeToWait=3", "DefaulttimeToRetain=15", "ErrorRecoveryLevel=2",
                    "DataPDUInOrder=0", "DataSequnceInOrder=1", "AuthenticationMethod=0", "HeaderDigest=1",
                    "DataDigest=1", "MaxSendDataSegmentLength=32768", "TCPMSS=1460")));
    EXPECT_THAT(
        listRowsOfPort("Luns", "Target"),
        ElementsAre(
            ElementsAre("Target=" + database, "LunNumber=0", "VendorName=EXAMPLE", "ModelNumber=Array 9000",
                        "LunName=0000000000000000", "SerialNumber=LU-0000", "Capacity=512 GB", "BlockSize=512"),
            ElementsAre("Target=" + database, "LunNumber=5", "VendorName=EXAMPLE", "ModelNumber=Array 9000",
                        "LunName=0000000000000500", "SerialNumber=DB-0005", "Capacity=2048 GB", "BlockSize=4096")));

    // The physical port: its DCB settings with eight priority groups (PG), its transceiver and its PCI registers
    EXPECT_THAT(listRowsOfPort("DCB", "DCBXState"),
                ElementsAre(ElementsAre(
                    "DCBXState=Enabled", "DCBXMode=DCB", "LLDPTxState=Enabled", "LLDPRxState=Disabled",
                    "ActiveFCOEPriority=4", "PFCProritiesState=", "ActivePFCPriorities=", "PriorityGroupState=Enabled",
                    "PGID=0", "Priorities=0,1,2,4,6,7", "Bandwidth=15", "PGID=1", "Priorities=3", "Bandwidth=60",
                    "PGID=2", "Priorities=5", "Bandwidth=25", "PGID=3", "Priorities=", "Bandwidth=0", "PGID=4",
                    "Priorities=", "Bandwidth=0", "PGID=5", "Priorities=", "Bandwidth=0", "PGID=6",
                    "Priorities=", "Bandwidth=0", "PGID=7", "Priorities=", "Bandwidth=0")));
    EXPECT_THAT(
        listRowsOfPort(SECOND_TRANSCEIVER_DATA, "Vendor"),
        ElementsAre(ElementsAre("Vendor=DOVOVE OPTICS", "IdentifierType=3h", "ExtIdentifier=4h", "Connector=bh",
                                "WaveLength=1310 nm", "Date=230914", "SerialNumber=KZ50217001-1",
                                "PartNumber=DO-10G-LR", "Revision=B2", "Temperature= 57.00 C", "SupplyVoltage=  3.25 V",
                                "TxBiasCurrent=  6.50 mA", "TxOutputPower=  0.75 mW", "RxInputPower=  0.50 mW")));
    EXPECT_THAT(listRowsOfPort("PCIRegisters", "Vendor ID"),
                ElementsAre(ElementsAre(
                    "Vendor ID=FD1F", "Device ID=0712", "Command=0504", "Status=0706", "Revision=12", "Progif=09",
                    "Sub class=0A", "Base Class=0B", "Cache line Size=0C", "Latency Timer=0D", "Header Type=0E",
                    "BIST=0F", "Base Address 0=13121110", "Base Address 1=17161514", "Base Address 2=1B1A1918",
                    "Base Address 3=1F1E1D1C", "Base Address 4=23222120", "Base Address 5=27262524", "CIS=2B2A2928",
                    "Sub Vendor ID=FD0F", "Sub System ID=E722", "ROM Base Address=33323130", "Capabilities Ptr=34",
                    "Interrupt Line=3C", "Interrupt Pin=3D", "Minimum Grant=3E", "Maximum Latency=3F")));
}

TEST_F(ReportOfConverged, ShowsAllValuesOfAdaptersAndNicFunctions)
{
    // Nearly all expected values are in converged_site.tree and the files that it includes, in simulation/scenarios.
    //
    // The simulated adapters do not have the attributes in this table, so the agent adds them to its replies. "t528" is
    // the text with tag 528, the version of the active firmware. The tags 840 and 841 are flags for the automatic
    // negotiation of the speed.
    const std::pair<RM_AttributeTag, const char*> attributes[] = {
        {OperationalName, "t528"}, {SpFwVersion, "t563"}, {SpFwName, "t564"},    {UlpFwVersion, "t565"},
        {UlpFwName, "t566"},       {VNTagState, "1"},     {CnaPortStat840, "1"}, {CnaPortStat841, "0"},
    };
    for (const auto& [tag, value] : attributes)
        agent.sendOrder("tag " + std::to_string(tag) + "=" + value);
    const Document csv = createReport(CSV), xml = createReport(XML);
    const Items adaptersWithModel = csv.findItems("AdapterInformation row", "Model", "KZ10103");
    ASSERT_THAT(adaptersWithModel, SizeIs(1));
    EXPECT_THAT(adaptersWithModel[0].listFrom("HostName"),
                ElementsAre("HostName=five", "AdapterName=KZ10103", "Manufacturer=Dovove", "Model=KZ10103",
                            "Model Desc=Bandcore 3 1-port 10Gb iSCSI Adapter", "SerialNumber=KZ50217005",
                            "HardwareVersion=E3 B2", "DeviceId=0712", "HBA Temperature=Normal", "FirmwareStatus=Ready",
                            "QEVEnabled=Disable", "NumberofPersonalities=2", "CurrentPersonality=iSCSI",
                            "ConfiguredPersonality=NIC", "SupportedPersonalities=NIC,iSCSI", "IPLFilename=KZIPL031",
                            "NCSIVersion=1.0.1", "FCoEUniversalVersion=10.6.211.2", "FCoEx86BIOSVersion=10.6.212.3",
                            "FCoEEFIVersion=10.6.213.4", "FCoEFCODEVersion=10.6.214.5", "UEFIBIOSVersion=10.6.215.6",
                            "UEFINICVersion=10.6.216.7", "UEFIFCODEVersion=10.6.217.8", "UEFIiSCSIVersion=10.6.218.9",
                            "PCIExpressLinkSpeed=5GT/s", "PCIExpressBusWidth=x8", "VNTagState=Enabled"));

    // The firmware of the FCoE port
    EXPECT_THAT(xml.findItems("/Maintenance/Firmware").at(0).listFrom("ActiveFirmwareVersionOnFlash"),
                ElementsAre("ActiveFirmwareVersionOnFlash=10.6.228.0", "ActiveFirmwareVersion=t528",
                            "ServerProcessorFwName=t564", "ServerProcessorFwVersion=t563", "ULPFwName=t566",
                            "ULPFwVersion=t565"));
    EXPECT_THAT(csv.findCells("Firmware row").at(0), testing::EndsWith(":00|10.6.228.0|t528|t564|t563|t566|t565"));

    // Only iSCSI adapters and adapters with only NIC functions have this element. The order of the versions is:
    // - iSCSI adapters: active firmware, firmware on flash, boot code, boot BIOS
    // - NIC adapter: firmware on flash, active firmware, boot BIOS, boot code
    const std::string iscsi = "t528|10.6.228.0|2.0.281.768|10.6.210.1";
    EXPECT_THAT(xml.findCells("/Adapter/Firmware"),
                ElementsAre(iscsi, "11.4.204.20|t528|10.6.210.1|2.0.281.768", iscsi));

    // The firmware of the NIC functions of the Quostin adapter
    EXPECT_THAT(xml.findCells("/NICFirmware"), ElementsAre("10.6.228.0|t528|10.6.210.1|2.0.281.768"));

    // A virtual NIC. Some values end with a line break. XML parsers convert it to a blank.
    const Items virtualNics = xml.findItems("/Port/NIC", "PCIFunction", "4");
    ASSERT_THAT(virtualNics, SizeIs(1));
    EXPECT_THAT(
        virtualNics[0].listFrom("MACAddress"),
        ElementsAre("MACAddress=02-D0-F0-51-00-14", "DriverName=frnet", "DriverVersion=12.0.1342.0", "DeviceId=0710",
                    "VendorId=FD1F", "SubsystemId=E722 ", "SubsystemVendorId=FD0F ", "PCIFunction=4", "MaximumMTU=9000",
                    "CurrentMTU=1500", "CNAType=NIC", "PXEBoot=1 ", "LinkStatus=", "QOS=0 Bits/sec ",
                    "InterfaceName=backup-network0", "PermMac=02-d0-f0-51-00-14", "VNICEnabled=1", "VNICName=backup",
                    "VNICMinBandwidth=600 Mbit/sec", "VNICMaxBandwidth=4.00 Gbit/sec", "VNICOuterVlanId=203",
                    "SR-IOVState=Disabled"));

    // The only 10GBASE-T port
    const Items phys = xml.findItems("/PHYData");
    ASSERT_THAT(phys, SizeIs(1));
    EXPECT_THAT(
        phys[0].listFrom("LinkSpeedAutoNegotiationState"),
        ElementsAre("LinkSpeedAutoNegotiationState=Enabled", "LinkPartnerAutoNegotiationState=Disabled",
                    "LineRateAdvertised=10 Gbit/sec, 100 Mbit/sec", "TimeLink=5000000008 s", "LengthEstimate=8 m",
                    "PhysicalTemperature=11 C", "PairASnr=14 dB", "PairBSnr=17 dB", "PairCSnr=20 dB", "PairDSnr=23 dB",
                    "PairAMSE=29", "PairBMSE=32", "PairCMSE=35", "PairDMSE=38", "FrameErrors=5000000013",
                    "CRCErrors=5000000014", "CableNVP=47 %", "LinkDownReason=56 %", "MDIPLLEvents=59",
                    "MDILinkUptime=62", "EMIEvents=65", "PHYFrames=5000000022", "MDICRC8Err=71"));

    // Only one adapter has profiles. The report shows what this adapter supports, and its active profile.
    const Items profileManagement = xml.findItems("/ProfileManagement"),
                profiles = xml.findItems("/ActiveConfiguration");
    ASSERT_THAT(profileManagement, SizeIs(1));
    ASSERT_THAT(profiles, SizeIs(1));
    EXPECT_THAT(profileManagement[0].listFrom("NoOfPorts"),
                ElementsAre("NoOfPorts=2", "MaxFCoEFunctions=1", "MaxiSCSIFunctions=2", "MixedModeIOAllowed=Yes",
                            "ConcurrentModeIOAllowed=Yes", "RoCEFunctionAllowed=Yes", "RebootRequired=No"));
    EXPECT_THAT(profiles[0].listFrom("ProfileID"),
                ElementsAre("ProfileID=21", "MCtype=None", "SRIOVState=Yes", "Port1=RoCE,", "Port2=NIC,"));

    // The transceivers of all iSCSI and NIC ports. The 10GBASE-T port, which belongs to the adapter KZ50217003, has
    // none.
    EXPECT_THAT(csv.findCells(SECOND_TRANSCEIVER_DATA + std::string(" row"), {"SerialNumber"}),
                ElementsAre("KZ50217001-1", "KZ50217006-0", "KZ50217003-0", "KZ50217005-0"));

    // The temperature, voltage, current and power of a transceiver
    EXPECT_THAT(xml.findCells("/DiagnosticData"), Contains(" 63.00 C|  3.25 V|  6.50 mA|  0.75 mW|  0.50 mW"));

    // The name of the element with the PCI registers depends on the kind of function.
    const Texts ids = {"VendorID", "DeviceID", "SubSystID"};
    EXPECT_THAT(xml.findCells("/Port/PCI", ids), ElementsAre("FD1F|0710|FB05", "FD0F|0720|E800", "FD0F|0720|E800"));
    EXPECT_THAT(xml.findCells("/iScsiPCIRegisters", ids), ElementsAre("FD1F|0712|E722", "FD1F|0712|E722"));
    for (const char* element : {"/NICPCIRegisters", "/NIC/PCIRegisters"})
        EXPECT_THAT(xml.findCells(element, ids), ElementsAre("FD1F|0710|E722", "FD1F|0710|E722")) << element;
}

TEST_F(ReportOfConverged, StaysValidWithUnusualAliasesAndShowsNoSecret)
{
    // The aliases of the initiator and of a target contain characters with a meaning in CSV or XML, a control character
    // (\x01), and a byte that is not valid UTF-8 (\xE9).
    _RM_ISCSI_INITIATOR_PROPERTIES properties{};
    _RM_ISCSI_DEFAULT_LOGIN_OPTIONS options{};
    ASSERT_EQ(RM_iSCSI_GetInitiatorProperties(host, ISCSI_FUNCTION, &properties, &options), RM_STATUS_OK);
    copyText(properties.InitiatorAlias,
             "a,b\"c<d&e\x01"
             "f\xE9g\nh");
    ASSERT_EQ(RM_iSCSI_SetInitiatorProperties(host, ISCSI_FUNCTION, &properties), RM_STATUS_OK);
    const std::string setOfHba = "set Bandcore1/iSCSIPhysicalHBA3/LogicalHBA0/";  // an order that changes a property
    // The logical HBA has two targets, whose names in the simulation are Target2 and Target5. So Target5 is the second
    // target in the documents.
    agent.sendOrder(setOfHba + "Target5/TargetAlias=,\"<&\x01\xE9");

    // The initiator has names and secrets for mutual CHAP. Only the names may be in the documents.
    for (const char* setting : {"AuthenticationMethod=Mutual CHAP", "InitiatorCHAPName=near", "TargetCHAPName=far",
                                "InitiatorSecret=initiator-secret", "TargetSecret=the-target-secret"})
        agent.sendOrder(setOfHba + "InitiatorLoginOptions/Authentication/" + setting);

    // The CSV document contains the aliases unchanged, up to a line break. The XML document omits quotes, < & and \x01,
    // and replaces \xE9 by "?", and the line break by a blank.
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
    // The bandwidth of the priority groups is changed. A port that is willing to accept the values of its link partner
    // would not use the new values.
    const uint32_t bandwidthShares[8] = {10, 70, 20};
    ASSERT_EQ(RM_CNA_SetPGBandwidth(host, FCOE_FUNCTION, bandwidthShares), RM_STATUS_OK);
    RM_CEE_PARAMS cee{};
    ASSERT_EQ(RM_CNA_GetCEE_Params(host, FCOE_FUNCTION, &cee), RM_STATUS_OK);
    cee.pgAdministered.feature.bWilling = 0;
    ASSERT_EQ(RM_CNA_SetPGSetting(host, FCOE_FUNCTION, &cee.pgAdministered), RM_STATUS_OK);

    // A channel gets another bandwidth. An adapter gets another profile, which needs a reboot.
    agent.sendOrder("set Bandcore1/PortDiscoveryAndConfiguration0/ChannelManagement/Channel0/MaxBandwidth=77");
    agent.sendOrder("set Bandcore3/ProfileManagement/ConfiguredProfile/ProfileId=16");
    agent.sendOrder("set Bandcore3/ProfileManagement/RebootRequired=Yes");

    const Document csv = createReport(CSV), xml = createReport(XML);
    const Texts groups = xml.findCells("/DCB/PG", {"PGID", "Bandwidth"});
    EXPECT_THAT(Texts(groups.begin(), groups.begin() + 4), ElementsAre("0|10", "1|70", "2|20", "3|0"));
    EXPECT_THAT(csv.findCells("QEV row", {"FunctionType", "LPVID", "MaximumBandwidth", "MinimumBandwidth"}),
                ElementsAre("NIC|101|77|30", "FCoE|n/a|90|50", "NIC|103|40|20", "NIC|0|0|0"));

    // The first row describes the adapter, and has no cells for a profile. The other rows are the current and the next
    // profile.
    EXPECT_THAT(csv.findCells("ProfileManagement row", {"RebootRequired", "ProfileID", "Port2"}),
                ElementsAre("Yes|(no such cell)|(no such cell)", "|21|NIC,", "|16|NIC,"));
    constexpr char NEXT_PROFILE[] = "/RebootCOnfiguration";  // the element really has this spelling
    EXPECT_THAT(xml.findCells(NEXT_PROFILE, {"ProfileID", "Port1"}), ElementsAre("16|RoCE,"));
}

TEST_F(ReportOfConverged, ShowsForwarderOfFcoePort)
{
    // The memory of a list with one entry
    alignas(RM_FCF_CONNECT_LIST) uint8_t memory[sizeof(RM_FCF_CONNECT_LIST) + sizeof(RM_FCF_CONNECT_ENTRY)] = {};
    auto* list = reinterpret_cast<RM_FCF_CONNECT_LIST*>(memory);
    list->version = list->numberOfEntries = list->maxNumOfEntries = 1;
    // The port may connect only to the forwarder with these names, on any VLAN.
    list->entries[0] = {.flags = FCF_CONNECT_FABRIC_NAME | FCF_CONNECT_SWITCH_NAME,
                        .fabric_name = {{0x10, 1}},
                        .switch_name = {{0x20, 2}}};
    ASSERT_EQ(RM_CNA_FCOE_SetFCFConnectList(host, FCOE_FUNCTION, list), RM_STATUS_OK);

    // The port itself uses this FC-MAP value and this VLAN.
    const RM_FCOE_FIP_PARAMS params = {.version = 1, .FCMap = {0x0E, 0xFC, 0x07}, .VLanValid = 1, .VLanId = 1002};
    ASSERT_EQ(RM_CNA_FCOE_SetFIPParams(host, FCOE_FUNCTION, &params), RM_STATUS_OK);

    const Items rows = createReport(CSV).findItems("FIP row");
    ASSERT_THAT(rows, SizeIs(1));
    EXPECT_THAT(rows[0].listFrom("Host"),
                ElementsAre("Host=five", "AdapterName=KZ10102", "WWPN=10:00:02:D0:F0:50:00:00",
                            "PrimaryFabricName=10:01:00:00:00:00:00:00", "PrimarySwitchName=20:02:00:00:00:00:00:00",
                            "DCBVLANID='Any VLAN ID is valid'", "FCMap=0x0EFC07", "CINVLANID=1002"));
}
