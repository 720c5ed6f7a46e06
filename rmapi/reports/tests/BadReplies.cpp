#include "rmapi/reports/tests/BadReplies.h"

#include "simulation/testing/ConvergedNames.h"

namespace {
// The sections and elements that show what a request reads. An element goes by the end of its path; with "*" behind it
// all that is inside it counts too. "*" alone is everything but what stands before it with "!".
struct Use {
    const char* opcode;
    Texts sections, elements;
};
}  // namespace

static const Texts EVERYTHING = {"*"};
static constexpr char SITE[] = "DiscoveryInformation", HOST[] = "HostInformation", ADAPTER[] = "AdapterInformation",
                      CHIP[] = "CEE-KZ57444 Series";

static const Use USES[] = {
    // Without these there are no ports.
    {"182", EVERYTHING, EVERYTHING},
    {"1b6", EVERYTHING, EVERYTHING},
    // The adapter's name stands in nearly every row. Its device id decides on registers and profiles.
    {"102",
     {"!DiscoveryInformation", "!HostInformation", "!QEV", "!VirtualFunctionList", "*"},
     {"Adapter", ADAPTER, "BootCodeVersion", "Adapter/Firmware", "Maintenance/Firmware", "NICFirmware", "Attributes",
      "DCB", "DriverParameters", "NIC", "NICAttrib", "PCIRegisters", "NICPCIRegisters", "iScsiPCIRegisters", "PCI",
      "ProfileManagement*"}},
    // Capabilities: Brondel adapters, 10GBASE-T ports, the layout of registers.
    {"200",
     {"PortInformation", "DCBFeatures", "PHYData", "Diagnostics", "PCIRegisters"},
     {"BootCodeVersion", "Port/Attributes", "DCB", "PHYData", "TranceiverData*", "PCIRegisters", "NICPCIRegisters",
      "iScsiPCIRegisters", "PCI"}},
    {"101", {HOST}, {HOST}},
    {"103",
     {SITE, HOST, "PortInformation", "iScsiPortAttributes", "NIC", "PHYData"},
     {SITE, HOST, "Attributes", "Status", "PortStatus", "NIC", "NICAttrib", "PHYData"}},
    {"109", {"PortStatistics", "PHYData"}, {"Port/Statistics", "PHYData"}},
    {"180", {"PortStatistics"}, {"Port/Statistics"}},
    {"106", {"PortStatistics"}, {"Port/Statistics"}},
    {"107", {"DriverParameters"}, {"AdapterParameter"}},
    {"188", {"Diagnostics", "PCIRegisters"}, {"PCIRegisters", "NICPCIRegisters", "iScsiPCIRegisters", "PCI"}},
    {"189", {"FlashContents"}, {"FlashContents/Entry"}},
    {"1f8", {"WWNManagement"}, {"WWNManagement"}},
    {"10d", {"VPD"}, {"VPD"}},
    {"1fe", {"TransceiverData"}, {"TranceiverData*"}},
    // Targets, virtual ports and machines
    {"161", {SITE, HOST, "TargetInformation", "LUNInformation"}, {SITE, HOST, "TargetId*"}},
    {"162", {"LUNInformation"}, {"TargetId/LUN"}},
    {"10a", {"LUNInformation"}, {"TargetId/LUN"}},
    {"185", {}, {"LoopMap/Entry"}},
    {"1d7", {HOST, "VPorts"}, {HOST, "VPort/VPort"}},
    {"1d8", {"VPorts"}, {"VPort/VPort"}},
    {"203", {HOST, "VMs"}, {HOST, "VM"}},
    {"204", {HOST, "VMs"}, {HOST, "VM"}},
    // The FCoE chip
    {"10e",
     {CHIP},
     {"DCB/Firmware", "Configuration", "Priority-Membership-current", "Priority-Membership-config",
      "Bandwidth-Percent-current", "Bandwidth-Percent-config", "DCB/FIP"}},
    {"134", {CHIP}, {"Configuration"}},
    {"135",
     {CHIP},
     {"Configuration", "Priority-Membership-current", "Priority-Membership-config", "Bandwidth-Percent-current",
      "Bandwidth-Percent-config"}},
    {"137", {CHIP}, {"DCB/FIP"}},
    // Converged adapters
    {"415", {"DCB-Cobalink Series", "DCBFeature-Cobalink Series", "DCB", "DCBFeatures"}, {"DCB", "PG"}},
    {"40b", {"FIP"}, {"Port/FIP"}},
    {"40d", {"FIP"}, {"Port/FIP"}},
    {"455", {ADAPTER}, {"Adapter"}},
    {"501", {"VirtualFunctionList"}, {"VirtualFunction"}},
    {"502", {"VirtualFunctionList"}, {"VirtualFunction"}},
    {"601", {ADAPTER, "QEV"}, {ADAPTER, "QEV*"}},
    {"603", {ADAPTER, "QEV"}, {ADAPTER, "QEV*"}},
    {"703", {"ProfileManagement"}, {"ProfileManagement*"}},
    // iSCSI
    {"33c", {"iScsiPortAttributes"}, {"TCPIPConfiguration"}},
    {"32d", {"iScsiPortAttributes"}, {"iScsiQos"}},
    {"338", {"RouteTable"}, {"RouteTable*"}},
    {"335", {"ARPTable"}, {"ARPTable*"}},
    {"32c", {"iScsiPortStatistics"}, {"LogicalHBA/Statistics"}},
    {"302", {"InitiatorLoginDetails"}, {"LogicalHBA", "InitiatorLoginOptions*"}},
    {"301", {"Targets", "TargetPortals", "TargetSessions", "Luns"}, {SITE, "Target*"}},
    {"30c", {"TargetPortals"}, {"TargetPortal"}},
    {"304", {"TargetSessions"}, {"TargetSession"}},
    {"305", {"TargetSessions"}, {"TargetSession"}},
    {"306", {"Luns"}, {"Luns/LUN"}},
    {"307", {"Luns"}, {"Luns/LUN"}},
};

using Parts = std::map<std::string, std::string>;  // texts by "/SECTION/", or by the path of their elements

static Parts sectionsOf(const std::string& csv)
{
    Parts sections;
    std::string title;
    std::istringstream lines(csv);
    for (std::string line; std::getline(lines, line); sections['/' + title + '/'] += line)
        if (line.starts_with(",\""))
            title = line.substr(2, line.size() - 3);
    return sections;
}

static Parts elementsOf(const std::string& xml)
{
    Parts elements;
    std::string path = "/";
    std::istringstream tags(xml.substr(xml.find("<Hosts>")));
    for (std::string tag; std::getline(tags >> std::ws, tag, '>');) {
        const bool isEnd = tag[1] == '/', isEmpty = tag.back() == '/';
        if (!isEnd) {
            path += tag.substr(1, tag.find_first_of(" /") - 1) + '/';
            elements[path] += tag.substr(0, tag.size() - isEmpty);
        }
        if (isEnd || isEmpty)
            path.resize(path.rfind('/', path.size() - 2) + 1);
    }
    return elements;
}

static Parts partsOf(Format format, const std::string& file)
{
    return (format == CSV ? sectionsOf : elementsOf)(contentOf(file));
}

static bool isMeant(const std::string& place, const std::string& user)
{
    if (!user.ends_with('*'))
        return place.ends_with('/' + user + '/');
    return user == "*" || place.find('/' + user.substr(0, user.size() - 1) + '/') != place.npos;
}

static void expectChanged(const Parts& before, const Parts& after, const Texts& users, bool allOfThem)
{
    std::set<std::string> changed;
    for (const auto& [one, other] : {std::pair(&before, &after), {&after, &before}})
        for (const auto& [place, text] : *one)
            if (!other->contains(place) || other->at(place) != text)
                changed.insert(place);
    for (const std::string& user : users) {
        if (user.starts_with('!')) {
            EXPECT_THAT(changed, Not(Contains('/' + user.substr(1) + '/')));
            continue;
        }
        const size_t meant = std::erase_if(changed, [&](const std::string& place) { return isMeant(place, user); });
        EXPECT_TRUE(meant || !allOfThem) << user << " is as it was";
    }
    EXPECT_THAT(changed, IsEmpty());
}

void BadRepliesTest::checkWithBadReplies(const std::string& network,
                                         std::string (*makeOrder)(const std::string& opcode), Loss loss)
{
    const sim::TestAgent agent(network, "", "report_site.scn");
    writeHostList(network.substr(network.find('=') + 1) + " # five\n");
    addVirtualPort(agent.host(), FC_PORT, 1);
    agent.sendOrder("target-mode " + formatHex(FC_PORT));
    for (const Format format : {CSV, XML}) {
        Texts files;
        const auto write = [&](const std::string& name) {
            EXPECT_EQ(RM_GenerateSANReport(files.emplace_back(folder.path(name)).c_str(), format), 0u);
            return partsOf(format, files.back());
        };
        agent.sendOrder("forget");
        const Parts whole = write("whole");
        std::istringstream received(agent.query("opcodes"));
        std::set<std::string> untried{std::istream_iterator<std::string>(received), {}};
        for (const Use& use : USES) {
            SCOPED_TRACE(use.opcode + std::string(format == CSV ? " in the CSV" : " in the XML"));
            EXPECT_TRUE(untried.erase(use.opcode));
            agent.sendOrder(makeOrder(use.opcode));
            expectChanged(whole, write(use.opcode), format == CSV ? use.sections : use.elements, loss == ALL);
            agent.sendOrder(std::string("heal ") + use.opcode);
        }
        EXPECT_THAT(untried, IsEmpty());
        EXPECT_TRUE(parseReports(format, files));
    }
}
