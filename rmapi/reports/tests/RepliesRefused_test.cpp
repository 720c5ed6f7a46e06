// CTest runs this file with: simhost --scenario none --net reportrefused=10.77.0.1
#include "rmapi/reports/tests/BadReplies.h"

class ReportOfRefusals : public BadRepliesTest {};

TEST_F(ReportOfRefusals, LacksOnlySectionsThatNeedRefusedRequests)
{
    checkWithBadReplies("reportrefused=10.77.0.2", formatRefuseOrder, AffectedParts::ALL);
}
