// Sends CT requests and writes them to the log. CtExchange and IssueMgmtCmd() are built on these functions.
#pragma once

#include "rmapi/remote/ct/CtFrame.h"

// A request, and the buffer for its reply. The words of the request's header are in host order.
struct CtCommand {
    HBA_NAME host;
    HBA_NAME port;
    uint8_t* request;
    uint32_t requestSize;
    uint32_t hostOrderWords;  // number of payload words behind the header that are also in host order
    uint8_t* reply;
    uint32_t* replySize;  // before the call: the size of the buffer; afterwards: the length of the reply
    uint32_t timeoutSeconds;
};

// Like IssueMgmtCmd() (see CtFrame.h), but leaves the whole reply in network order.
RM_STATUS sendCtCommand(const CtCommand& command);

// ---- Trace

void traceCtCommand(const CtCommand& command);
// Writes a message in network order to the log, with zeros in place of passwords and keys. The trace flags decide
// whether the log gets the whole message, its beginning, or nothing.
void traceCtMessage(const char* caption, uint16_t opcode, bool isReply, const uint8_t* message, uint32_t size);
// Writes one line to the log, with the address of the agent and the result of the request.
void logCtOutcome(const CtCommand& command, const RM_IP_INFO& peer, RM_STATUS status);
