// The common format of the requests for boot settings and for the FCoE chip. The selector is the type of a record, or
// the number of a parameter or a test. A record can follow.
#pragma once

#include "rmapi/remote/ct/Request.h"

namespace selector {

constexpr uint32_t SELECTOR = 4, VALUE = 8, RECORD = 32;  // offsets in the payload
constexpr uint32_t HEAD_SIZE = CT_GS3_HEADER_SIZE + RECORD;

// Returns the format of a request for boot settings or for the FCoE chip. If the reply contains no record,
// replyCapacity must be HEAD_SIZE.
constexpr RequestFormat makeSelectorFormat(uint16_t opcode, uint32_t replyCapacity)
{
    return {{.rule = rule::getVendorByteAsStatus}, opcode, HEAD_SIZE, replyCapacity, {.port = 16, .host = 24}};
}

}  // namespace selector
