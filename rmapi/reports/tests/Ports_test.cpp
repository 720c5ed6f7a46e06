// run: simhost --scenario default.scn --net reportports=10.73.0.1
#include "RmParams.h"
#include "RmVirtualPorts.h"
#include "common/AttributeList.h"
#include "rmapi/reports/tests/ReportTest.h"

class ReportOfPorts : public ReportTest {};

// The remote host has the same adapters as the local host. Only their names and serial numbers differ, in the digit
// that is the number of the host. This test does not compare driver parameters, because remote hosts do not report the
// parameter for authentication.
TEST_F(ReportOfPorts, ContainsSameValuesForLocalAndRemotePorts)
{
    const sim::TestAgent agent("reportports=10.73.0.2");
    writeHostList("10.73.0.2 # reportports-2\n");
    const Document csv = createReport(CSV);
    // Returns the rows of a section for one host. Replaces the number of the host by "x" in all names and serial
    // numbers.
    const auto findRowsOfHost = [&](const std::string& section, char hostNumber) {
        Texts rows;
        for (const Item& item : csv.findItems(section + " row")) {
            const bool isOfHost = item.cells[0].second.back() == hostNumber;
            // KZ900 is left out, because the local and the remote rows of this old adapter differ.
            if (!isOfHost || item["AdapterName"] == "KZ900")
                continue;
            std::string row = item.join();
            for (const char* textBeforeNumber : {"reportports-", "D0:F0:", "DOF0", "|KZ"})
                for (size_t at = 0; (at = row.find(textBeforeNumber + std::string(1, hostNumber), at)) != row.npos;
                     ++at)
                    // "|KZ" is also the start of a model name. Serial numbers contain 0217 after the number of the
                    // host.
                    if (textBeforeNumber[0] != '|' || row.compare(at + 4, 4, "0217") == 0)
                        row[at + strlen(textBeforeNumber)] = 'x';
            rows.push_back(row);
        }
        std::ranges::sort(rows);
        return rows;
    };
    for (const char* section : {"PortInformation", "Firmware", "WWNManagement", "Diagnostics", "FlashContents",
                                "TransceiverData", "LUNInformation", "CEE-KZ57444 Series"}) {
        EXPECT_THAT(findRowsOfHost(section, '1'), Not(IsEmpty())) << section;
        EXPECT_THAT(findRowsOfHost(section, '2'), testing::IsSupersetOf(findRowsOfHost(section, '1'))) << section;
    }
    // Both hosts see the same two targets through every port.
    EXPECT_THAT(csv.findCells("HostInformation row", {"NumberOfFabrics", "NumberOfTargetPorts"}),
                ElementsAre("1|2", "1|2"));
    EXPECT_THAT(csv.findCells("DiscoveryInformation row", {"NumberOfFabrics", "NumberOfTargetPorts"}),
                ElementsAre("1|2"));
}

TEST_F(ReportOfPorts, ContainsFieldsAccordingToAdapterFamily)
{
    const Document csv = createReport(CSV), xml = createReport(XML);
    EXPECT_THAT(csv.findItems("Firmware row", "AdapterName", "KZ16002").at(0).cells, SizeIs(15));
    EXPECT_THAT(csv.findItems("Firmware row", "AdapterName", "KZ8000").at(0).cells, SizeIs(9));
    EXPECT_THAT(csv.findCells("AdapterInformation row", {"DeviceId"}, "Model", "KZ35002"), ElementsAre("F400"));
    EXPECT_THAT(csv.findCells("DCB-Cobalink Series row", {"DCBXState", "DCBXMode", "PGID"}, "Adapter", "KZ10102"),
                ElementsAre("n/a|n/a|n/a"));

    // The rows and elements for the FCoE chip
    Texts chip = csv.findCells("CEE-KZ57444 Series row");
    ASSERT_THAT(chip, SizeIs(13));
    EXPECT_THAT(chip[0], HasSubstr("|KZ4100|"));
    EXPECT_THAT(chip[1], testing::StartsWith("group-0|group-1|group-2"));
    EXPECT_EQ(chip[6] + " " + chip[7],
              "Bandwidth-percent-current " + xml.findCells("/Bandwidth-Percent-current").at(0));
    EXPECT_EQ(chip[11], "FIPMode|FIPMap|PrimaryFabricName|PrimarySwitchName|SuppAddMode|PrefAddMode|VlanID");
    EXPECT_THAT(xml.findCells("/DCB/FIP"), ElementsAre(chip[12]));
}
