// run: simhost --scenario none --net reportodd=10.75.0.1
#include "rmapi/reports/tests/ReportTest.h"

class ReportOfOddPorts : public PlainReportTest {};

TEST_F(ReportOfOddPorts, AnOverheatedPortStaysAndATargetPortHasItsCounters)
{
    const sim::TestAgent agent("reportodd=10.75.0.2", "adapterctl temperature 0 110 overheated", "two_adapters.scn");
    writeHostList("10.75.0.2 # hot\n");
    agent.sendOrder("target-mode 100002d0f0200001");
    const Document csv = createReport(CSV);
    EXPECT_THAT(csv.findCells("AdapterInformation row", {"AdapterName", "HBA Temperature"}),
                ElementsAre("KZ64000|Exceeded operational range - Adapter stopped. See the product documentation.",
                            "KZ8000|Normal"));
    const BootItems rows = csv.findItems("PortStatistics row");
    ASSERT_THAT(rows, SizeIs(2));
    EXPECT_THAT(rows[0].cells, SizeIs(31));
    EXPECT_THAT(rows[1].cells, SizeIs(46));
    // The wide counters count up from 0x100000001, the narrow ones from 101.
    EXPECT_THAT(rows[1](), testing::EndsWith("|4194304|4194304|68719477128|68719476872|141733921329|"
                                             "103|105|104|110|109|111|112|115|113|114"));
}

TEST_F(ReportOfOddPorts, ALunListThatNeedsASecondReadArrivesFromAnotherHost)
{
    const sim::TestAgent agent("reportodd=10.75.0.3", "", "long_lun_list.scn");
    writeHostList("10.75.0.3 # large\n");
    EXPECT_THAT(createReport(CSV).findCells("LUNInformation row", {"ScsiOsLun"}), testing::AllOf(SizeIs(520), Contains("519")));
}

TEST_F(ReportOfOddPorts, ALunWithoutAttributesIsAskedItself)
{
    const sim::TestAgent agent("reportodd=10.75.0.4", "", "odd_targets.scn");
    writeHostList("10.75.0.4 # odd\n");
    const Texts titles = {"VendorName", "ProductName", "Revision", "LunCapacity", "BlockSize"};
    const Document usual = createReport(CSV);
    EXPECT_THAT(usual.findCells("LUNInformation row", {"OSDeviceName"}), Each(Not(IsEmpty())));
    agent.sendOrder("refuse 10a ff 0 1");
    agent.sendOrder("refuse 164 ff 0 1");
    agent.sendOrder("times 164 1");  // the second try succeeds
    const Document csv = createReport(CSV);
    EXPECT_EQ(csv.findCells("LUNInformation row", titles), usual.findCells("LUNInformation row", titles));
    EXPECT_THAT(csv.findCells("LUNInformation row", {"LunCapacity", "OSDeviceName"}), Contains("4.00 TB|"));
    EXPECT_THAT(csv.findCells("LUNInformation row", {"OSDeviceName"}), Each(""));

    agent.sendOrder(formatAcceptOrder("10a", makeAttributeBlock({{1540, 512}, {1541, 2047}})));
    EXPECT_THAT(createReport(CSV).findCells("LUNInformation row", titles), Each("n/a|n/a|n/a|1 MB|512 Bytes"));
}
