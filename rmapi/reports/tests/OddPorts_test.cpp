// run: simhost --scenario none --net reportodd=10.75.0.1
#include "rmapi/reports/tests/ReportTest.h"

class ReportOfOddPorts : public PlainReportTest {};

TEST_F(ReportOfOddPorts, AnOverheatedPortStaysAndATargetPortHasItsCounters)
{
    const sim::TestAgent agent("reportodd=10.75.0.2", "adapterctl temperature 0 110 overheated", "two_adapters.scn");
    listHosts("10.75.0.2 # hot\n");
    agent.tell("target-mode 100002d0f0200001");
    const Document csv = report(CSV);
    EXPECT_THAT(csv.cells("AdapterInformation row", {"AdapterName", "HBA Temperature"}),
                ElementsAre("KZ64000|Exceeded operational range - Adapter stopped. See the product documentation.",
                            "KZ8000|Normal"));
    const Items rows = csv.at("PortStatistics row");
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
    listHosts("10.75.0.3 # large\n");
    EXPECT_THAT(report(CSV).cells("LUNInformation row", {"ScsiOsLun"}), testing::AllOf(SizeIs(520), Contains("519")));
}

TEST_F(ReportOfOddPorts, ALunWithoutAttributesIsAskedItself)
{
    const sim::TestAgent agent("reportodd=10.75.0.4", "", "odd_targets.scn");
    listHosts("10.75.0.4 # odd\n");
    const Texts titles = {"VendorName", "ProductName", "Revision", "LunCapacity", "BlockSize"};
    const Document usual = report(CSV);
    EXPECT_THAT(usual.cells("LUNInformation row", {"OSDeviceName"}), Each(Not(IsEmpty())));
    agent.tell("refuse 10a ff 0 1");
    agent.tell("refuse 164 ff 0 1");
    agent.tell("times 164 1");  // the second try succeeds
    const Document csv = report(CSV);
    EXPECT_EQ(csv.cells("LUNInformation row", titles), usual.cells("LUNInformation row", titles));
    EXPECT_THAT(csv.cells("LUNInformation row", {"LunCapacity", "OSDeviceName"}), Contains("4.00 TB|"));
    EXPECT_THAT(csv.cells("LUNInformation row", {"OSDeviceName"}), Each(""));

    agent.tell(acceptWith("10a", blockOf({{1540, 512}, {1541, 2047}})));
    EXPECT_THAT(report(CSV).cells("LUNInformation row", titles), Each("n/a|n/a|n/a|1 MB|512 Bytes"));
}
