// CT messages: the buffers and the preamble that requests to the fabric and to other hosts have in common.
#pragma once

#include "RmTypes.h"
#include "common/CtHeader.h"

enum CtResponse : uint16_t { CT_REJECT = 0x8001, CT_ACCEPT = 0x8002 };
enum CtReason : uint8_t {
    CT_REASON_UNKNOWN_COMMAND = 0x01,
    CT_REASON_BUSY = 0x05,
    CT_REASON_UNABLE_TO_PERFORM = 0x09,
    CT_REASON_MORE_DATA = 0x16,  // of agents only
    CT_REASON_VENDOR = 0xFF
};

// Kinds of request of CT_Prep.
enum CtRequestType : uint8_t {
    CT_GS3 = 1,
    CT_PLAIN = 2,
    CT_GS3_FDMI = 3,
    CT_NAME_SERVER = 4,
    CT_GS4 = 5,
    CT_FABRIC_OBJECT = 6,
    CT_TRACE_ROUTE = 7,
};

struct CT_Req;
struct CT_Rsp;

// A zeroed pair of buffers with the preamble of the type; each has room for the longest header. 0 or 193.
RM_STATUS CT_Prep(CT_Req** request, CT_Rsp** reply, uint32_t requestSize, uint32_t replySize, uint8_t type);
RM_STATUS CT_Cleanup(CT_Req* request, CT_Rsp* reply);
uint32_t ctHeaderSize(uint8_t type);

// The preamble of a message in wire order.
CtPreamble parseCtPreamble(const void* message);
// Brings the first words of a message from host order into that of the wire, or back.
void convertCtByteOrder(void* message, uint32_t words);

extern uint32_t gTransactionId;
