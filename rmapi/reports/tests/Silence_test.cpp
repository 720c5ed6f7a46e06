// run: simhost --speed 3 --scenario small_host.scn --net reportsilence=10.72.0.1
#include "rmapi/reports/tests/ReportTest.h"

class ReportSilence : public ReportTest {};

TEST_F(ReportSilence, AHostThatFallsSilentIsSoonAskedNoMore)
{
    const sim::TestAgent tired("reportsilence=10.72.0.2", "", "many_targets.scn");
    const sim::TestAgent awake("reportsilence=10.72.0.3", "", "small_host2.scn");
    listHosts("10.72.0.2 # tired\n10.72.0.3 # awake\n");
    tired.tell("hush 20");
    const Document with = report(CSV);
    EXPECT_THAT(tired.received(), SizeIs(testing::AllOf(testing::Gt(20u), testing::Le(23u))));
    EXPECT_THAT(with.at("TargetInformation row", "HostName", "tired"), SizeIs(40));

    listHosts("10.72.0.3 # awake\n");
    const Document without = report(CSV);
    for (const char* host : {"awake", "reportsilence-1"}) {
        const auto rowsOf = [&](const Document& csv) {
            Texts rows;
            for (const Item& item : csv.items)
                if (!item.cells.empty() && item.cells[0].second == host && item.place != "PortStatistics row")
                    rows.push_back(item.place + ": " + item());
            return rows;
        };
        EXPECT_EQ(rowsOf(with), rowsOf(without));
        EXPECT_THAT(with.at("LUNInformation row", "HostName", host), Not(IsEmpty()));
    }
}
