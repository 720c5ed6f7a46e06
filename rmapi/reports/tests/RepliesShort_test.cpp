// CTest runs this file on a simulated host: --scenario none --net reportshort=10.77.1.1
#include "rmapi/reports/tests/BadReplies.h"

class ReportOfShortReplies : public BadRepliesTest {};

TEST_F(ReportOfShortReplies, LacksOnlySectionsWithDataFromBadReplies)
{
    constexpr char REMOTE_HOST[] = "reportshort=10.77.1.2";  // its network and address
    static constexpr char TWO_BYTES[] = "0000";
    // The agent replies to one kind of request at a time with only two bytes.
    checkWithBadReplies(
        REMOTE_HOST, [](const std::string& opcode) { return formatOrderToReplyWithPayload(opcode, TWO_BYTES); },
        AffectedParts::SOME);
}
