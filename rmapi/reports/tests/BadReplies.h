// Checks reports when the agent sends bad replies to one kind of request. Each kind of bad reply has its own test file,
// so that these long tests can run in parallel.
#pragma once

#include "rmapi/reports/tests/ReportTest.h"

class BadRepliesTest : public PlainReportTest {
protected:
    // Whether the parts of the report with data from bad replies must all change (ALL), or may stay the same (SOME).
    // Other parts must never change.
    enum class AffectedParts { SOME, ALL };

    // Creates a report for each kind of request, while the agent sends bad replies to this kind. makeOrder(opcode)
    // returns the order for the agent. Only parts with data from the bad replies may change.
    void checkWithBadReplies(const std::string& network, std::string (*makeOrder)(const std::string& opcode),
                             AffectedParts affected);
};
