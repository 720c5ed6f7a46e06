// CTest runs this file on a simulated host: --scenario none --net reportrefused=10.77.0.1
#include "rmapi/reports/tests/BadReplies.h"

class ReportOfRefusals : public BadRepliesTest {};

TEST_F(ReportOfRefusals, LacksOnlySectionsWithDataFromRefusedRequests)
{
    // The agent refuses one kind of request in each report. Then all parts with the data of this request must change.
    checkWithBadReplies("reportrefused=10.77.0.2", formatRefuseOrder, AffectedParts::ALL);
}
