#include "rmapi/reports/tests/BadReplies.h"

#include "simulation/testing/ConvergedNames.h"

namespace {
// The sections (CSV) and elements (XML) that show data from the replies to a request. An element is given by the end of
// its path. Special forms:
// - "NAME*": the element and all elements inside it
// - "*": all parts of the document
// - "!NAME" before "*": all parts except for this section
struct RequestUse {
    const char* opcode;
    Texts sections, elements;
};
}  // namespace

static const Texts EVERYTHING = {"*"};
static constexpr char SITE[] = "DiscoveryInformation", HOST[] = "HostInformation", ADAPTER[] = "AdapterInformation",
                      CHIP[] = "CEE-KZ57444 Series";

static const RequestUse REQUEST_USES[] = {
    // Without the replies to these requests, the report contains no ports of this host.
    {opcodes::PORT_LIST, EVERYTHING, EVERYTHING},
    {opcodes::DISCOVERY_ATTRIBUTES, EVERYTHING, EVERYTHING},
    // Nearly every row of a report contains the name of the adapter. The device id decides which registers and profiles
    // the report shows.
    {opcodes::ADAPTER_ATTRIBUTES,
     {"!DiscoveryInformation", "!HostInformation", "!QEV", "!VirtualFunctionList", "*"},
     {"Adapter", ADAPTER, "BootCodeVersion", "Adapter/Firmware", "Maintenance/Firmware", "NICFirmware", "Attributes",
      "DCB", "DriverParameters", "NIC", "NICAttrib", "PCIRegisters", "NICPCIRegisters", "iScsiPCIRegisters", "PCI",
      "ProfileManagement*"}},
    // Features decide whether an adapter is a Brondel adapter, whether a port has a 10GBASE-T interface, and which
    // layout the registers have.
    {opcodes::FEATURE,
     {"PortInformation", "DCBFeatures", "PHYData", "Diagnostics", "PCIRegisters"},
     {"BootCodeVersion", "Port/Attributes", "DCB", "PHYData", "TranceiverData*", "PCIRegisters", "NICPCIRegisters",
      "iScsiPCIRegisters", "PCI"}},
    {opcodes::HOST_ATTRIBUTES, {HOST}, {HOST}},
    {opcodes::PORT_ATTRIBUTES,
     {SITE, HOST, "PortInformation", "iScsiPortAttributes", "NIC", "PHYData"},
     {SITE, HOST, "Attributes", "Status", "PortStatus", "NIC", "NICAttrib", "PHYData"}},
    {opcodes::PORT_STATISTICS, {"PortStatistics", "PHYData"}, {"Port/Statistics", "PHYData"}},
    {opcodes::DRIVER_TYPE, {"PortStatistics"}, {"Port/Statistics"}},
    {opcodes::COMSTAR_STATISTICS, {"PortStatistics"}, {"Port/Statistics"}},
    {opcodes::DRIVER_PARAMETERS, {"DriverParameters"}, {"AdapterParameter"}},
    {opcodes::PCI_REGISTERS,
     {"Diagnostics", "PCIRegisters"},
     {"PCIRegisters", "NICPCIRegisters", "iScsiPCIRegisters", "PCI"}},
    {opcodes::FLASH_PROGRAMS, {"FlashContents"}, {"FlashContents/Entry"}},
    {opcodes::PORT_NAMES, {"WWNManagement"}, {"WWNManagement"}},
    {opcodes::VITAL_PRODUCT_DATA, {"VPD"}, {"VPD"}},
    {opcodes::TRANSCEIVER, {"TransceiverData"}, {"TranceiverData*"}},
    // Targets, virtual ports and machines
    {opcodes::TARGET_MAPPING, {SITE, HOST, "TargetInformation", "LUNInformation"}, {SITE, HOST, "TargetId*"}},
    {opcodes::SCSI_REPORT_LUNS, {"LUNInformation"}, {"TargetId/LUN"}},
    {opcodes::LUN_ATTRIBUTES, {"LUNInformation"}, {"TargetId/LUN"}},
    {opcodes::LOOP_MAP, {}, {"LoopMap/Entry"}},
    {opcodes::VIRTUAL_PORTS, {HOST, "VPorts"}, {HOST, "VPort/VPort"}},
    {opcodes::VIRTUAL_PORT_TARGETS, {"VPorts"}, {"VPort/VPort"}},
    {opcodes::VIRTUAL_MACHINES, {HOST, "VMs"}, {HOST, "VM"}},
    {opcodes::VIRTUAL_MACHINE, {HOST, "VMs"}, {HOST, "VM"}},
    // The FCoE chip
    {opcodes::CHIP_SETTINGS,
     {CHIP},
     {"DCB/Firmware", "Configuration", "Priority-Membership-current", "Priority-Membership-config",
      "Bandwidth-Percent-current", "Bandwidth-Percent-config", "DCB/FIP"}},
    {opcodes::CHIP_ADDITIONAL_SETTINGS, {CHIP}, {"Configuration"}},
    {opcodes::CHIP_PRIORITY_GROUPS,
     {CHIP},
     {"Configuration", "Priority-Membership-current", "Priority-Membership-config", "Bandwidth-Percent-current",
      "Bandwidth-Percent-config"}},
    {opcodes::CHIP_FIP, {CHIP}, {"DCB/FIP"}},
    // Converged adapters
    {opcodes::DCB_SETTINGS, {"DCB-Cobalink Series", "DCBFeature-Cobalink Series", "DCB", "DCBFeatures"}, {"DCB", "PG"}},
    {opcodes::FIP_SETTINGS, {"FIP"}, {"Port/FIP"}},
    {opcodes::FCOE_CONNECT_LIST, {"FIP"}, {"Port/FIP"}},
    {opcodes::PERSONALITIES, {ADAPTER}, {"Adapter"}},
    {opcodes::VIRTUAL_FUNCTIONS, {"VirtualFunctionList"}, {"VirtualFunction"}},
    {opcodes::VIRTUAL_FUNCTION, {"VirtualFunctionList"}, {"VirtualFunction"}},
    {opcodes::CHANNEL_MODE, {ADAPTER, "QEV"}, {ADAPTER, "QEV*"}},
    {opcodes::CHANNELS, {ADAPTER, "QEV"}, {ADAPTER, "QEV*"}},
    {opcodes::PORT_CONFIGURATION, {"ProfileManagement"}, {"ProfileManagement*"}},
    // iSCSI
    {opcodes::NETWORK_SETTINGS, {"iScsiPortAttributes"}, {"TCPIPConfiguration"}},
    {opcodes::ISCSI_LIMITS, {"iScsiPortAttributes"}, {"iScsiQos"}},
    {opcodes::ROUTE_TABLE, {"RouteTable"}, {"RouteTable*"}},
    {opcodes::ARP_TABLE, {"ARPTable"}, {"ARPTable*"}},
    {opcodes::ISCSI_STATISTICS, {"iScsiPortStatistics"}, {"LogicalHBA/Statistics"}},
    {opcodes::INITIATOR, {"InitiatorLoginDetails"}, {"LogicalHBA", "InitiatorLoginOptions*"}},
    {opcodes::ISCSI_TARGETS, {"Targets", "TargetPortals", "TargetSessions", "Luns"}, {SITE, "Target*"}},
    {opcodes::TARGET_PORTALS, {"TargetPortals"}, {"TargetPortal"}},
    {opcodes::SESSIONS, {"TargetSessions"}, {"TargetSession"}},
    {opcodes::SESSION, {"TargetSessions"}, {"TargetSession"}},
    {opcodes::ISCSI_LUNS, {"Luns"}, {"Luns/LUN"}},
    {opcodes::ISCSI_LUN, {"Luns"}, {"Luns/LUN"}},
};

// The texts of the parts of a document. The key is "/SECTION/", or the path of an element such as "/Hosts/Host/".
using Parts = std::map<std::string, std::string>;

static Parts splitIntoSections(const std::string& csv)
{
    Parts sections;
    std::string title;
    std::istringstream lines(csv);
    for (std::string line; std::getline(lines, line);) {
        const bool isSectionTitle = line.starts_with(",\"");  // the rows of a section begin with two commas
        if (isSectionTitle)
            title = line.substr(2, line.size() - 3);  // without the comma and the quotes
        // The key has slashes at both ends, like the path of an XML element.
        sections['/' + title + '/'] += line;
    }
    return sections;
}

static Parts splitIntoElements(const std::string& xml)
{
    Parts elements;
    std::string path = "/";  // of the current element
    // A report contains no text between its tags, so getline() reads one tag at a time. It removes the '>' at the end:
    // the tag of an empty element becomes "<NAME ... /".
    std::istringstream tags(xml.substr(xml.find("<Hosts>")));
    for (std::string tag; std::getline(tags >> std::ws, tag, '>');) {
        const bool isEnd = tag[1] == '/', isEmpty = tag.back() == '/';
        if (!isEnd) {
            // Append the name of the element, which ends before its attributes.
            path += tag.substr(1, tag.find_first_of(" /") - 1) + '/';
            elements[path] += tag.substr(0, tag.size() - isEmpty);  // without the slash of an empty element
        }
        // If the element ends, return to the path of its parent: "/Hosts/Host/" becomes "/Hosts/".
        const size_t lengthOfParentPath = path.rfind('/', path.size() - 2) + 1;
        if (isEnd || isEmpty)
            path.resize(lengthOfParentPath);
    }
    return elements;
}

static Parts readPartsOfDocument(Format format, const std::string& file)
{
    return format == CSV ? splitIntoSections(readFileContent(file)) : splitIntoElements(readFileContent(file));
}

// Returns whether the name selects the part with this key (see RequestUse). For example, "Port", "Adapter/Port",
// "Host*" and "*" select "/Hosts/Host/Adapter/Port/".
static bool isPartSelected(const std::string& key, const std::string& name)
{
    if (!name.ends_with('*'))
        return key.ends_with('/' + name + '/');
    return name == "*" || key.find('/' + name.substr(0, name.size() - 1) + '/') != key.npos;
}

// Checks that only the parts with these names have changed, and if mustAllChange is true, that each of them has
// changed.
static void expectOnlyChangesIn(const Texts& names, const Parts& before, const Parts& after, bool mustAllChange)
{
    // The keys of all parts that are different, or that only one of the documents contains, such as "/Hosts/Host/"
    std::set<std::string> changed;
    for (const auto& [key, text] : before)
        if (!after.contains(key) || after.at(key) != text)
            changed.insert(key);
    for (const auto& [key, text] : after)
        if (!before.contains(key))
            changed.insert(key);

    for (const std::string& name : names) {
        // The name "!QEV" means that the section with the key "/QEV/" must not change.
        if (name.starts_with('!')) {
            EXPECT_THAT(changed, Not(Contains('/' + name.substr(1) + '/')));
            continue;
        }
        const size_t changeCount =
            std::erase_if(changed, [&](const std::string& key) { return isPartSelected(key, name); });
        EXPECT_TRUE(changeCount || !mustAllChange) << name << " must change";
    }
    EXPECT_THAT(changed, IsEmpty()) << "other parts must not change";
}

void BadRepliesTest::checkWithBadReplies(const std::string& network,
                                         std::string (*makeOrder)(const std::string& opcode), AffectedParts affected)
{
    // The report about the remote host has contents in all sections. For this, the host needs a virtual port, and a
    // port in target mode, which has additional statistics.
    const sim::TestAgent agent(network, NO_SETUP, "report_site.scn");
    const std::string address = network.substr(network.find('=') + 1);  // `network` is "NETWORK=ADDRESS"
    writeHostList(address + " # five\n");                               // the name of the host is "five"
    addVirtualPort(agent.host(), FC_PORT, 1);
    agent.sendOrder("target-mode " + formatHex(FC_PORT));

    const bool mustAllChange = affected == AffectedParts::ALL;  // otherwise the parts can also stay the same
    for (const Format format : {CSV, XML}) {
        Texts files;
        const auto createReportParts = [&](const std::string& name) {
            EXPECT_EQ(RM_GenerateSANReport(files.emplace_back(folder.path(name)).c_str(), format), RM_STATUS_OK);
            return readPartsOfDocument(format, files.back());
        };

        // The agent replies normally while the first report is created. Then it lists the opcodes of all requests that
        // it has received for this report.
        agent.sendOrder("forget");  // clears the agent's list of received requests
        const Parts complete = createReportParts("complete");
        std::istringstream received(agent.query("opcodes"));
        std::set<std::string> untestedOpcodes{std::istream_iterator<std::string>(received), {}};
        for (const RequestUse& use : REQUEST_USES) {
            SCOPED_TRACE(use.opcode + std::string(format == CSV ? " in the CSV" : " in the XML"));
            EXPECT_TRUE(untestedOpcodes.erase(use.opcode)) << "the report must send this request";

            // Only the parts that show data of this request may change.
            agent.sendOrder(makeOrder(use.opcode));
            expectOnlyChangesIn(format == CSV ? use.sections : use.elements, complete, createReportParts(use.opcode),
                                mustAllChange);
            agent.replyNormallyTo(use.opcode);
        }
        EXPECT_THAT(untestedOpcodes, IsEmpty()) << "REQUEST_USES must contain each request";
        EXPECT_TRUE(parseReports(format, files)) << "all reports must be valid documents";
    }
}
