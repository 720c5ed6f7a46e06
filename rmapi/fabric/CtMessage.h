// Creates CT messages. They carry requests to the fabric and to other hosts. This file contains what both kinds of
// requests have in common: the buffers and the preamble.
#pragma once

#include "RmTypes.h"
#include "common/CtHeader.h"

enum CtResponse : uint16_t { CT_REJECT = 0x8001, CT_ACCEPT = 0x8002 };
enum CtReason : uint8_t {
    CT_REASON_UNKNOWN_COMMAND = 0x01,
    CT_REASON_BUSY = 0x05,
    CT_REASON_UNABLE_TO_PERFORM = 0x09,
    CT_REASON_MORE_DATA = 0x16,  // sent by the agents of remote hosts, never by the fabric
    CT_REASON_VENDOR = 0xFF
};

// The types of requests that CT_Prep() can prepare.
enum CtRequestType : uint8_t {
    CT_GS3 = 1,            // to the agent of a remote host
    CT_PLAIN = 2,          // not used
    CT_GS3_FDMI = 3,       // not used
    CT_NAME_SERVER = 4,    // to the name server of the fabric
    CT_GS4 = 5,            // to the agent of a remote host, with the login for secure management
    CT_FABRIC_OBJECT = 6,  // to the fabric, to read its priority levels (see GetFabricObject())
    CT_TRACE_ROUTE = 7,    // to the fabric, to trace a route (see FCTraceRoute())
};

struct CT_Req;
struct CT_Rsp;

// Allocates the buffers for a request and its reply, and writes the preamble of the request. Each buffer is at least as
// large as the longest header.
RM_STATUS CT_Prep(CT_Req** request, CT_Rsp** reply, uint32_t requestSize, uint32_t replySize, uint8_t type);
RM_STATUS CT_Cleanup(CT_Req* request, CT_Rsp* reply);
uint32_t getCtHeaderSize(uint8_t type);

// Reads the preamble of a message that is in network byte order.
CtPreamble parseCtPreamble(const void* message);
// Converts the beginning of a message from host to network byte order, or back. `words` is its number of 32-bit words.
void convertCtByteOrder(void* message, uint32_t words);

extern uint32_t gTransactionId;  // the id of the next request to a remote host
