// CTest runs this file on a simulated host: --scenario none --net reportshort=10.77.1.1
#include "rmapi/reports/tests/BadReplies.h"

class ReportOfShortReplies : public BadRepliesTest {};

TEST_F(ReportOfShortReplies, LacksOnlySectionsWithDataFromBadReplies)
{
    // The replies contain only two bytes.
    // checkWithBadReplies() creates a report for each kind of request, and lets the agent send such replies to this
    // request. Only the parts of the report with data of this request may change.
    checkWithBadReplies(
        "reportshort=10.77.1.2", [](const std::string& opcode) { return formatAcceptOrder(opcode, "0000"); },
        AffectedParts::SOME);
}
