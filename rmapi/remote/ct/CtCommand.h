// Sends CT requests and writes them to the log. CtExchange and IssueMgmtCmd() are built on these functions.
#pragma once

#include "rmapi/remote/ct/CtFrame.h"

// A request, and the buffer for its reply. The header of the request is in host order.
struct CtCommand {
    HBA_NAME host;
    HBA_NAME port;
    uint8_t* request;
    uint32_t requestSize;
    uint32_t hostOrderPayloadWords;  // how many words at the beginning of the payload are also in host order
    uint8_t* reply;
    uint32_t* replySize;  // before the call: the size of the buffer; afterwards: the length of the reply
    uint32_t timeoutSeconds;
};

// Like IssueMgmtCmd() (see CtFrame.h), but does not convert the reply: the whole reply is in network order.
RM_STATUS sendCtCommand(const CtCommand& command);

// ---- Trace

void traceCtCommand(const CtCommand& command);
// Writes a request or a reply to the log, without passwords and keys. The message must be in network order. The trace
// flags decide how much is written.
void traceCtMessage(const char* caption, uint16_t opcode, bool isReply, const uint8_t* message, uint32_t size);
// Writes one line with the address of the agent and the result of the request to the log.
void logCtOutcome(const CtCommand& command, const RM_IP_INFO& peer, RM_STATUS status);
