// CTest runs this file on a simulated host: --scenario large_targets.scn
#include "rmapi/reports/tests/ReportTest.h"

class ReportOfManyLuns : public PlainReportTest {};

TEST_F(ReportOfManyLuns, ContainsAllLuns)
{
    // Both documents must contain each LUN once.
    constexpr size_t LUNS_OF_SCENARIO = 3000;
    const Texts luns = createReport(CSV).findCells("LUNInformation row", {"TargetPortWWN", "ScsiOsLun"});
    EXPECT_THAT(std::set(luns.begin(), luns.end()), SizeIs(LUNS_OF_SCENARIO)) << "no LUN may be there twice";
    EXPECT_THAT(createReport(XML).findItems("/LUN"), SizeIs(LUNS_OF_SCENARIO));
}
