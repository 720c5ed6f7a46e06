// CMake runs this file on a simulated host: --scenario none --net reportshort=10.77.1.1
#include "rmapi/reports/tests/BadReplies.h"

class ReportOfShortReplies : public BadRepliesTest {};

TEST_F(ReportOfShortReplies, LacksOnlySectionsThatNeedBadReplies)
{
    // The replies contain only two bytes.
    checkWithBadReplies(
        "reportshort=10.77.1.2", [](const std::string& opcode) { return formatAcceptOrder(opcode, "0000"); },
        AffectedParts::SOME);
}
