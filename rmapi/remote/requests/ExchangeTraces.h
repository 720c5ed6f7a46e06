// Sends a request with CtExchange, and writes a trace line before and after it.
#pragma once

#include "common/Log.h"
#include "rmapi/remote/ct/CtFrame.h"

// Pass this constant to the constructor of CtExchange in place of the name of the calling function. Then the object
// writes no trace lines about the request, because the caller writes them.
constexpr const char* TRACED_BY_CALLER = nullptr;

// Describes the trace lines that sendWithTraces() writes before and after a request.
struct ExchangeTrace {
    const char* name;  // the name of the calling function, which both lines contain
    // The trace flags of the first line (before the request) and of the second line (after the request). A line is
    // written if at least one of its flags is enabled.
    uint32_t flagsBefore, flagsAfter;
    // Number of blanks after the name in the second line. File transfers have always written only one blank there, and
    // the texts in the log must not change.
    int blanksAfterName = 2;
};

// Sends the request. Returns the status of CtExchange::send(), which is RM_STATUS_OK if a reply arrived.
inline RM_STATUS sendWithTraces(CtExchange& exchange, const ExchangeTrace& traces, HBA_NAME host, HBA_NAME port,
                                uint32_t timeoutSeconds)
{
    trace(traces.flagsBefore, "\n%s: Before call IssueMgmtCmd: rSize=%08x", traces.name, CT_REPLY_SIZE);
    const RM_STATUS status = exchange.send(host, port, timeoutSeconds);
    trace(traces.flagsAfter, "\n%s:%*sAfter call IssueMgmtCmd: rSize=%08x", traces.name, traces.blanksAfterName, "",
          exchange.replyLength());
    return status;
}
