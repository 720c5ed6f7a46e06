// Checks reports when the agent sends a bad reply to one kind of request. This takes long, because each kind of request
// is tested. Therefore each kind of bad reply has a test file of its own, and these tests can run in parallel.
#pragma once

#include "rmapi/reports/tests/ReportTest.h"

class BadRepliesTest : public PlainReportTest {
protected:
    // After a bad reply, only the sections and elements that show data of this request may change. SOME means that not
    // all of them have to change. ALL means that each of them must change.
    enum class AffectedParts { SOME, ALL };

    // Creates a report for each kind of request. makeOrder(opcode) returns the order that lets the agent send bad
    // replies to this request. Checks that each report is a valid document, and that the other sections and elements do
    // not change.
    void checkWithBadReplies(const std::string& network, std::string (*makeOrder)(const std::string& opcode),
                             AffectedParts affected);
};
