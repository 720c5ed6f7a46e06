// run: simhost --scenario none --net reportrefused=10.77.0.1
#include "rmapi/reports/tests/BadReplies.h"

class ReportOfRefusals : public BadRepliesTest {};

TEST_F(ReportOfRefusals, LosesOnlyTheSectionsThatUseThem)
{
    checkWithBadReplies(
        "reportrefused=10.77.0.2", [](const std::string& opcode) { return "refuse " + opcode + " ff 0 1"; }, ALL);
}
