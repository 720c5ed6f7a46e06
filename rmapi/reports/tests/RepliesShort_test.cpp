// CTest runs this file on a simulated host: --scenario none --net reportshort=10.77.1.1
#include "rmapi/reports/tests/BadReplies.h"

class ReportOfShortReplies : public BadRepliesTest {};

TEST_F(ReportOfShortReplies, LacksOnlySectionsWithDataFromBadReplies)
{
    constexpr char REMOTE_HOST[] = "reportshort=10.77.1.2";  // its network and address
    static constexpr char TWO_BYTES[] = "0000";
    // checkWithBadReplies() creates a report for each kind of request, and lets the agent reply with only two bytes to
    // this request. Only the parts of the report with data of this request may change.
    checkWithBadReplies(
        REMOTE_HOST, [](const std::string& opcode) { return formatOrderToReplyWithPayload(opcode, TWO_BYTES); },
        AffectedParts::SOME);
}
