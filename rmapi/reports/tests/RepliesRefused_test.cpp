// CTest runs this file on a simulated host: --scenario none --net reportrefused=10.77.0.1
#include "rmapi/reports/tests/BadReplies.h"

class ReportOfRefusals : public BadRepliesTest {};

TEST_F(ReportOfRefusals, LacksOnlySectionsWithDataFromRefusedRequests)
{
    // checkWithBadReplies() creates a report for each kind of request. The agent refuses this kind of request, and
    // accepts all others. Then the data of this request must be missing in all sections that normally show them. No
    // other section may change.
    constexpr char REMOTE_HOST[] = "reportrefused=10.77.0.2";  // its network and address
    checkWithBadReplies(REMOTE_HOST, formatRefuseOrder, AffectedParts::ALL);
}
