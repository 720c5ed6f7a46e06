// Checks reports when the agent sends a bad reply to one kind of request. This takes long, because each kind of request
// is tested. Therefore each kind of bad reply has a test file of its own, and these tests can run in parallel.
#pragma once

#include "rmapi/reports/tests/ReportTest.h"

class BadRepliesTest : public PlainReportTest {
protected:
    // Bad replies to a request may change only those sections and elements of the report that show data from the
    // replies to this request. With ALL, each of them must change. With SOME, they can also stay the same.
    enum class AffectedParts { SOME, ALL };

    // Creates a report for each kind of request, while the agent sends bad replies to this kind. makeOrder(opcode)
    // returns the order for the agent. Checks that each report is a valid document, and compares it with a report
    // without bad replies: only the sections and elements with data from the bad replies may differ.
    void checkWithBadReplies(const std::string& network, std::string (*makeOrder)(const std::string& opcode),
                             AffectedParts affected);
};
