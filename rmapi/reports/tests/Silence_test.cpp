// run: simhost --speed 10 --scenario small_host.scn --net reportsilence=10.72.0.1
#include "rmapi/reports/tests/ReportTest.h"

class ReportSilence : public ReportTest {};

TEST_F(ReportSilence, AHostThatFallsSilentIsSoonAskedNoMore)
{
    const sim::TestAgent tired("reportsilence=10.72.0.2", "", "many_targets.scn");
    listHosts("10.72.0.2 # tired\n");
    tired.tell("hush 20");
    const Document with = report(CSV);
    EXPECT_THAT(tired.received(), SizeIs(testing::AllOf(testing::Gt(20u), testing::Le(23u))));
    EXPECT_THAT(with.at("TargetInformation row", "HostName", "tired"), SizeIs(40));

    listHosts("");
    const Document without = report(CSV);
    for (const char* rows : {"HostInformation row", "PortInformation row", "LUNInformation row", "WWNManagement row"})
        EXPECT_EQ(with.cells(rows, {}, "HostName", "reportsilence-1"), without.cells(rows));
}
