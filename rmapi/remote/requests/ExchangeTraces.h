// The traces around an exchange, each under bits of its own.
#pragma once

#include "common/Log.h"
#include "rmapi/remote/ct/CtFrame.h"

struct ExchangeTrace {
    const char* name;
    uint32_t before, after;
    int blanks = 2;
};

inline RM_STATUS issueTraced(CtExchange& exchange, const ExchangeTrace& texts, HBA_NAME host, HBA_NAME port,
                             uint32_t timeoutSeconds)
{
    trace(texts.before, "\n%s: Before call IssueMgmtCmd: rSize=%08x", texts.name, CT_REPLY_SIZE);
    const RM_STATUS status = exchange.issue(host, port, timeoutSeconds);
    trace(texts.after, "\n%s:%*sAfter call IssueMgmtCmd: rSize=%08x", texts.name, texts.blanks, "",
          exchange.announced());
    return status;
}
