// Each request of a report gets a bad reply in turn. That takes its time, so each kind of reply has a file of its own.
#pragma once

#include "rmapi/reports/tests/ReportTest.h"

class BadRepliesTest : public PlainReportTest {
protected:
    enum Loss { SOME, ALL };  // of the sections and elements that use the request

    // order(opcode) is for the agent. Every file has to parse, and what does not use the request stays as it is.
    void checkWithBadReplies(const std::string& network, std::string (*makeOrder)(const std::string& opcode), Loss loss);
};
