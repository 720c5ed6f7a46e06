// The common format of the requests for boot settings and for the FCoE chip. The payload begins with a selector (the
// type of a record, the number of a parameter or of a test), a value, the port and the host. A record can follow at
// offset 32, in the request and in the reply.
#pragma once

#include "rmapi/remote/ct/Request.h"

namespace selected {

constexpr uint32_t SELECTOR = 4, VALUE = 8, RECORD = 32;  // offsets in the payload
constexpr uint32_t HEAD_SIZE = CT_GS3_HEADER_SIZE + RECORD;

// replyCapacity is HEAD_SIZE if the reply contains no record.
constexpr RequestRow makeSelectorRow(uint16_t opcode, uint32_t replyCapacity)
{
    return {{.rule = rule::vendorByte}, opcode, HEAD_SIZE, replyCapacity, {.port = 16, .host = 24}};
}

}  // namespace selected
