// CTest runs this file on a simulated host: --scenario none --net reportlying=10.77.2.1
#include "rmapi/reports/tests/BadReplies.h"

class ReportOfTooLargeCounts : public BadRepliesTest {};

TEST_F(ReportOfTooLargeCounts, LacksOnlySectionsWithDataFromBadReplies)
{
    constexpr char REMOTE_HOST[] = "reportlying=10.77.2.2";  // its network and address
    // The replies consist of 64 bytes with the value 0x77. So all numbers are very large, also the counts of entries.
    checkWithBadReplies(
        REMOTE_HOST,
        [](const std::string& opcode) {
            constexpr size_t SIZE = 64;  // each byte has two digits
            return formatOrderToReplyWithPayload(opcode, std::string(2 * SIZE, '7'));
        },
        AffectedParts::SOME);
}
