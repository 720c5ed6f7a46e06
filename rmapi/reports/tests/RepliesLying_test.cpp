// run: simhost --scenario none --net reportlying=10.77.2.1
#include "rmapi/reports/tests/BadReplies.h"

class ReportOfTooLargeCounts : public BadRepliesTest {};

TEST_F(ReportOfTooLargeCounts, LacksOnlySectionsThatNeedBadReplies)
{
    // All numbers in the replies are very large, also the counts of entries.
    checkWithBadReplies(
        "reportlying=10.77.2.2",
        [](const std::string& opcode) { return formatAcceptOrder(opcode, std::string(128, '7')); },
        AffectedParts::SOME);
}
