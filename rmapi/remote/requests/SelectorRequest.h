// The requests for boot settings and for the converged FCoE chip begin alike: a selector (the type of record, a
// parameter, a test), a value, the port and the host. Behind that head stands the record, in the reply too.
#pragma once

#include "rmapi/remote/ct/Request.h"

namespace selected {

constexpr uint32_t SELECTOR = 4, VALUE = 8, RECORD = 32;
constexpr uint32_t HEAD_SIZE = CT_GS3_HEADER_SIZE + RECORD;

// room: HEAD_SIZE for a reply without a record.
constexpr RequestRow makeRow(uint16_t opcode, uint32_t replyCapacity)
{
    return {{.rule = rule::vendorByte}, opcode, HEAD_SIZE, replyCapacity, {.port = 16, .host = 24}};
}

}  // namespace selected
