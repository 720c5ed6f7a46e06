// The traces around an exchange, each under bits of its own.
#pragma once

#include "common/Log.h"
#include "rmapi/remote/ct/CtFrame.h"

struct ExchangeTrace {
    const char* name;
    uint32_t bitsBefore, bitsAfter;
    int blanks = 2;
};

inline RM_STATUS issueWithTraces(CtExchange& exchange, const ExchangeTrace& traces, HBA_NAME host, HBA_NAME port,
                             uint32_t timeoutSeconds)
{
    trace(traces.bitsBefore, "\n%s: Before call IssueMgmtCmd: rSize=%08x", traces.name, CT_REPLY_SIZE);
    const RM_STATUS status = exchange.issue(host, port, timeoutSeconds);
    trace(traces.bitsAfter, "\n%s:%*sAfter call IssueMgmtCmd: rSize=%08x", traces.name, traces.blanks, "",
          exchange.replyLength());
    return status;
}
