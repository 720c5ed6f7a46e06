// How a CT request travels; what CtExchange and IssueMgmtCmd share.
#pragma once

#include "rmapi/remote/ct/CtFrame.h"

// A request as its builder left it. The words of the header are in host order, and the first payloadWords after it.
struct CtCommand {
    HBA_NAME host;
    HBA_NAME port;
    uint8_t* request;
    uint32_t requestSize;
    uint32_t hostOrderWords;
    uint8_t* reply;
    uint32_t* replySize;  // room, then length
    uint32_t timeoutSeconds;
};

// As IssueMgmtCmd, but the reply stays as it came.
RM_STATUS sendCtCommand(const CtCommand& command);

// ---- Trace

void traceCtCommand(const CtCommand& command);
// Dumps a message in wire order, as much of it as the trace bits want, without the secrets in it.
void traceCtMessage(const char* caption, uint16_t opcode, bool isReply, const uint8_t* message, uint32_t size);
// One line that tells how a request to an agent ended.
void logCtOutcome(const CtCommand& command, const RM_IP_INFO& peer, RM_STATUS status);
