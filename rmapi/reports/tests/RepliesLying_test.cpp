// CTest runs this file on a simulated host: --scenario none --net reportlying=10.77.2.1
#include "rmapi/reports/tests/BadReplies.h"

class ReportOfTooLargeCounts : public BadRepliesTest {};

TEST_F(ReportOfTooLargeCounts, LacksOnlySectionsWithDataFromBadReplies)
{
    // The replies consist of 64 bytes with the value 0x77. So all numbers are very large, also the counts of entries.
    // checkWithBadReplies() creates a report for each kind of request, and lets the agent send such replies to this
    // request. Only the parts of the report with data of this request may change.
    checkWithBadReplies(
        "reportlying=10.77.2.2",
        [](const std::string& opcode) { return formatAcceptOrder(opcode, std::string(128, '7')); },
        AffectedParts::SOME);
}
