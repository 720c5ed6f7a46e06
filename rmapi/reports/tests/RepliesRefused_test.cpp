// CTest runs this file on a simulated host: --scenario none --net reportrefused=10.77.0.1
#include "rmapi/reports/tests/BadReplies.h"

class ReportOfRefusals : public BadRepliesTest {};

TEST_F(ReportOfRefusals, LacksOnlySectionsWithDataFromRefusedRequests)
{
    // The agent refuses one kind of request at a time. The data of this request must then be missing in all sections
    // that normally show them.
    constexpr char REMOTE_HOST[] = "reportrefused=10.77.0.2";  // its network and address
    checkWithBadReplies(REMOTE_HOST, formatRefuseOrder, AffectedParts::ALL);
}
