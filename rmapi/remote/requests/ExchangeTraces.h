// Sends a request with CtExchange, and writes a trace line before and after it.
#pragma once

#include "common/Log.h"
#include "rmapi/remote/ct/CtFrame.h"

// Describes the trace lines that sendWithTraces() writes before and after a request.
struct ExchangeTrace {
    const char* name;                // the name of the calling function, which both lines contain
    uint32_t bitsBefore, bitsAfter;  // each line is written if one of these trace flags is enabled
    int blanks = 2;                  // number of blanks after the name in the second line
};

// Sends the request. Returns the status of CtExchange::issue(), which is RM_STATUS_OK if a reply arrived.
inline RM_STATUS sendWithTraces(CtExchange& exchange, const ExchangeTrace& traces, HBA_NAME host, HBA_NAME port,
                                uint32_t timeoutSeconds)
{
    trace(traces.bitsBefore, "\n%s: Before call IssueMgmtCmd: rSize=%08x", traces.name, CT_REPLY_SIZE);
    const RM_STATUS status = exchange.issue(host, port, timeoutSeconds);
    trace(traces.bitsAfter, "\n%s:%*sAfter call IssueMgmtCmd: rSize=%08x", traces.name, traces.blanks, "",
          exchange.replyLength());
    return status;
}
