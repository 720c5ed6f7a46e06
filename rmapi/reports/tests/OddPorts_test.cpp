// run: simhost --scenario none --net reportodd=10.75.0.1
#include "rmapi/reports/tests/ReportTest.h"

class ReportOfOddPorts : public PlainReportTest {};

TEST_F(ReportOfOddPorts, AnOverheatedPortStaysAndATargetPortHasItsCounters)
{
    const sim::TestAgent agent("reportodd=10.75.0.2", "adapterctl temperature 0 110 overheated", "two_adapters.scn");
    listHosts("10.75.0.2 # hot\n");
    agent.tell("target-mode 100002d0f0200001");
    const Document csv = report(CSV);
    EXPECT_THAT(csv.cells("AdapterInformation row", {"Model", "HBA Temperature"}),
                ElementsAre("KZ64000|Exceeded operational range - Adapter stopped. See the product documentation.",
                            "KZ8000|Normal"));
    const Items rows = csv.at("PortStatistics row");
    ASSERT_THAT(rows, SizeIs(2));
    EXPECT_THAT(rows[0].cells, SizeIs(31));
    EXPECT_THAT(rows[1].cells, SizeIs(46));
    EXPECT_EQ(rows[1]({"ReadKBCount", "WriteIOCount", "DroppedIOCount", "ScsiSenseErrors"}),
              "4194304|68719476872|103|115");
}
