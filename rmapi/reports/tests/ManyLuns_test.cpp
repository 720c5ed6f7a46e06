// run: simhost --scenario large_targets.scn
#include "rmapi/reports/tests/ReportTest.h"

class ReportOfManyLuns : public PlainReportTest {};

TEST_F(ReportOfManyLuns, ContainsAllLuns)
{
    const Texts luns = createReport(CSV).findCells("LUNInformation row", {"TargetPortWWN", "ScsiOsLun"});
    EXPECT_THAT(std::set(luns.begin(), luns.end()), SizeIs(3000));
    EXPECT_THAT(createReport(XML).findItems("/LUN"), SizeIs(3000));
}
