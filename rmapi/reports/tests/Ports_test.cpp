// CTest runs this file on a simulated host: --scenario default.scn --net reportports=10.73.0.1
#include "RmParams.h"
#include "RmVirtualPorts.h"
#include "common/AttributeList.h"
#include "rmapi/reports/tests/ReportTest.h"

class ReportOfPorts : public ReportTest {};

// Replaces the number of the host by "x" in all names and serial numbers of a row. For example,
// "reportports-1|KZ10217001" becomes "reportports-x|KZx0217001".
static std::string maskHostNumber(std::string row, char hostNumber)
{
    const std::string textsBeforeNumber[] = {
        "reportports-",  // in the host name
        "D0:F0:",        // in WWNs
        "DOF0",          // in the serial numbers of transceivers, with the letter O
        "|KZ",           // in the serial numbers of adapters
    };
    for (const std::string& textBefore : textsBeforeNumber) {
        const std::string pattern = textBefore + hostNumber;
        for (size_t at = row.find(pattern); at != row.npos; at = row.find(pattern, at + 1)) {
            // Model names begin with "KZ" too. But only serial numbers have the digits 0217 after the number of the
            // host.
            const bool isModelName = textBefore == "|KZ" && row.compare(at + pattern.size(), 4, "0217") != 0;
            if (!isModelName)
                row[at + textBefore.size()] = 'x';
        }
    }
    return row;
}

// The remote host has the same adapters as the local host. Only the number of the host in their names and serial
// numbers differs. Driver parameters are not compared, because remote hosts do not report the parameter for
// authentication.
TEST_F(ReportOfPorts, ContainsSameValuesForLocalAndRemotePorts)
{
    const sim::TestAgent agent("reportports=10.73.0.2");
    writeHostList("10.73.0.2 # reportports-2\n");
    const Document csv = createReport(CSV);

    // Returns the rows of a section for one host, without the number of the host. Leaves out the old adapter KZ900,
    // whose values differ between a local and a remote host.
    const auto findRowsOfHost = [&](const std::string& section, char hostNumber) {
        Texts rows;
        for (const Item& item : csv.findItems(section + " row")) {
            const std::string& hostName = item.cells[0].second;
            if (hostName.back() == hostNumber && item["AdapterName"] != "KZ900")
                rows.push_back(maskHostNumber(item.join(), hostNumber));
        }
        std::ranges::sort(rows);
        return rows;
    };
    for (const char* section : {"PortInformation", "Firmware", "WWNManagement", "Diagnostics", "FlashContents",
                                "TransceiverData", "LUNInformation", "CEE-KZ57444 Series"}) {
        SCOPED_TRACE(section);
        const Texts localRows = findRowsOfHost(section, '1'), remoteRows = findRowsOfHost(section, '2');
        EXPECT_THAT(localRows, Not(IsEmpty()));
        // The remote host must have each row of the local host. The test does not check whether it has additional rows.
        EXPECT_THAT(remoteRows, testing::IsSupersetOf(localRows));
    }

    // Both hosts see the same two targets through every port.
    EXPECT_THAT(csv.findCells("HostInformation row", {"NumberOfFabrics", "NumberOfTargetPorts"}),
                ElementsAre("1|2", "1|2"));
    EXPECT_THAT(csv.findCells("DiscoveryInformation row", {"NumberOfFabrics", "NumberOfTargetPorts"}),
                ElementsAre("1|2"));
}

TEST_F(ReportOfPorts, ShowsFirmwareOfEachPort)
{
    // The two ports of an older adapter can have different firmware.
    sim::Port &first = port(CASKEL, 0), &second = port(CASKEL, 1);
    copyText(second->firmwareVersion, "2.82a9");
    EXPECT_THAT(createReport(CSV).findCells("PortInformation row", {"FirmwareVersion"}, "AdapterName", "KZ4002"),
                ElementsAre(first->firmwareVersion, "2.82a9"));

    // If only the boot code of the second port cannot be read, the report does not show that of the first port.
    constexpr int READ_FLASH = 0x17;
    sim::injectFault({.board = second->board, .command = READ_FLASH, .times = sim::ALL_CALLS, .result = 1});
    EXPECT_THAT(
        createReport(CSV).findCells("PortInformation row", {"FirmwareVersion", "BootVersion"}, "AdapterName", "KZ4002"),
        ElementsAre("2.82a4|5.12a3", "2.82a9|"));

    // If the programs of the second port cannot be read, the report shows all texts of the first port, not a mixture.
    constexpr int READ_REVISIONS = 0x11;
    sim::injectFault({.board = second->board, .command = READ_REVISIONS, .times = sim::ALL_CALLS, .result = 1});
    const Texts rows =
        createReport(CSV).findCells("Firmware row", {"CurrentVersion", "KernelVersion"}, "AdapterName", "KZ4002");
    ASSERT_THAT(rows, SizeIs(2));
    EXPECT_EQ(rows[1], rows[0]);
}

TEST_F(ReportOfPorts, ShowsLinkOfPortThatWasTakenOutOfService)
{
    // A port that is taken out of service keeps its link until its next restart.
    sim::Port& port = this->port(CASKEL);
    const auto readLinkStatus = [&] {
        return createReport(CSV).findCells("PortInformation row", {"LinkStatus"}, "AdapterName", "KZ4002").at(0);
    };
    port->persistLinkDown = true;
    EXPECT_EQ(readLinkStatus(), "Operational");
    sim::setLink(port, sim::LinkState::Unplugged);
    EXPECT_EQ(readLinkStatus(), "Link Down");

    // The port has restarted.
    port->isLinkHeldDown = true;
    EXPECT_EQ(readLinkStatus(), "User Offline");
}

TEST_F(ReportOfPorts, ContainsFieldsAccordingToAdapterFamily)
{
    // The local host has adapters of all families. Each paragraph below checks a part of the report that differs
    // between the families.
    const Document csv = createReport(CSV), xml = createReport(XML);

    // Newer adapters have more parts of firmware than older ones.
    constexpr char NEWER[] = "KZ16002", OLDER[] = "KZ8000";
    EXPECT_THAT(csv.findItems("Firmware row", "AdapterName", NEWER).at(0).cells, SizeIs(15));
    EXPECT_THAT(csv.findItems("Firmware row", "AdapterName", OLDER).at(0).cells, SizeIs(9));

    // This adapter belongs to the Zevude family. The document shows its device id in hexadecimal digits.
    EXPECT_THAT(csv.findCells("AdapterInformation row", {"DeviceId"}, "Model", "KZ35002"), ElementsAre("F400"));

    // Only FCoE adapters have a row with DCB settings. The settings themselves are not available, because the
    // management service for converged adapters does not run on this host.
    EXPECT_THAT(csv.findCells("DCB-Cobalink Series row", {"DCBXState", "DCBXMode", "PGID"}, "Adapter", "KZ10102"),
                ElementsAre("n/a|n/a|n/a"));

    // Only the adapter KZ4100 has an FCoE chip. Its section has 13 rows: the settings, the priority groups, and FIP.
    Texts chip = csv.findCells("CEE-KZ57444 Series row");
    enum {
        SETTINGS = 0,
        GROUP_NAMES = 1,
        BANDWIDTH_TITLE = 6,
        BANDWIDTH = 7,
        FIP_TITLES = 11,
        FIP_TEXTS = 12,
        ROWS = 13
    };
    ASSERT_THAT(chip, SizeIs(ROWS));
    EXPECT_THAT(chip[SETTINGS], HasSubstr("|KZ4100|"));
    EXPECT_THAT(chip[GROUP_NAMES], testing::StartsWith("group-0|group-1|group-2"));
    EXPECT_EQ(chip[BANDWIDTH_TITLE] + " " + chip[BANDWIDTH],
              "Bandwidth-percent-current " + xml.findCells("/Bandwidth-Percent-current").at(0));
    EXPECT_EQ(chip[FIP_TITLES], "FIPMode|FIPMap|PrimaryFabricName|PrimarySwitchName|SuppAddMode|PrefAddMode|VlanID");
    EXPECT_THAT(xml.findCells("/DCB/FIP"), ElementsAre(chip[FIP_TEXTS]));
}
