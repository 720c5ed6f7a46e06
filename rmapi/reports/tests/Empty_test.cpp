// CTest runs this file on a simulated host: --scenario none
#include "rmapi/reports/tests/ReportTest.h"

class ReportOfNothing : public PlainReportTest {};

TEST_F(ReportOfNothing, HasAllSectionsAndTitles)
{
    // The host has no adapters. The CSV document still contains all sections with their header rows.
    const Document csv = createReport(CSV);
    const struct {
        const char* title;
        size_t columnCount;  // the number of titles in the header row, or 0 if there is no header row
    } sections[] = {
        {"DiscoveryInformation", 5},
        {"HostInformation", 11},
        {"AdapterInformation", 28},
        {"PortInformation", 19},
        {"PortStatistics", 46},
        {"Firmware", 15},
        {"QuostinFirmware", 7},
        {"WWNManagement", 13},
        {"DriverParameters", 0},
        {"Diagnostics", 0},
        {"FlashContents", 12},
        {"TargetInformation", 8},
        {"LUNInformation", 12},
        {"TransceiverData", 17},
        {"VPorts", 8},
        {"VMs", 7},
        {"DHCHAP", 12},
        {"VPD", 10},
        {"CEE-KZ57444 Series", 15},
        {"DCB-Cobalink Series", 35},
        {"DCBFeature-Cobalink Series", 12},
        {"FIP", 8},
        {"QEV", 9},
    };
    Texts titles;
    for (const auto& [title, columnCount] : sections) {
        titles.push_back(title);
        const Items headers = csv.findItems(title + std::string(" header"));
        EXPECT_EQ(headers.empty() ? 0 : headers[0].cells.size(), columnCount) << title;
    }
    EXPECT_EQ(csv.sections(), titles);

    // The only row contains the numbers of hosts, fabrics, adapters, ports and targets.
    EXPECT_THAT(csv.findCells("DiscoveryInformation row"), ElementsAre("0|0|0|0|0"));

    // The XML document consists of the root element and an element with these numbers.
    const Document xml = createReport(XML);
    EXPECT_THAT(xml.items, SizeIs(2));
    EXPECT_THAT(xml.findCells("Hosts/DiscoveryInformation"), ElementsAre("0|0|0|0|0"));
}
