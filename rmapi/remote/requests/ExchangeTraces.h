// Sends a request with CtExchange, and writes a trace line before and after it.
#pragma once

#include "common/Log.h"
#include "rmapi/remote/ct/CtFrame.h"

struct ExchangeTrace {
    const char* name;                // the name of the function in both lines
    uint32_t bitsBefore, bitsAfter;  // the trace bits that enable each line
    int blanks = 2;                  // how many blanks the second line has behind the name
};

// Returns the status of CtExchange::issue().
inline RM_STATUS issueWithTraces(CtExchange& exchange, const ExchangeTrace& traces, HBA_NAME host, HBA_NAME port,
                                 uint32_t timeoutSeconds)
{
    trace(traces.bitsBefore, "\n%s: Before call IssueMgmtCmd: rSize=%08x", traces.name, CT_REPLY_SIZE);
    const RM_STATUS status = exchange.issue(host, port, timeoutSeconds);
    trace(traces.bitsAfter, "\n%s:%*sAfter call IssueMgmtCmd: rSize=%08x", traces.name, traces.blanks, "",
          exchange.replyLength());
    return status;
}
