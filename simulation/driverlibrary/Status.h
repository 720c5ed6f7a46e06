// Status codes that an adapter or its driver writes into a mailbox. The status has 16 bits, and begins at byte 2.
#pragma once

#include <cstdint>

namespace sim {

enum MailboxStatus : uint16_t {
    MAILBOX_OK = 0,
    MAILBOX_FAILED = 0x01,  // some commands return the reason in their response
    MAILBOX_UNKNOWN_COMMAND = 0x12,
    MAILBOX_NOT_SUPPORTED = 0xE0,
    MAILBOX_NO_SPACE = 0xF1,
    MAILBOX_OVERHEATED = 0xFA,
    MAILBOX_DEAD = 0xFC,
    MAILBOX_BUSY = 0xFD,
    MAILBOX_TIMED_OUT = 0xFE,
    MAILBOX_DRIVER_BUSY = 0xFF,
    MAILBOX_NO_SECURITY = 0xF06,
    MAILBOX_BAD_SIGNATURE = 0xF0B,
    MAILBOX_REGION_MISSING = 0xFFFD,  // -3
    MAILBOX_REGION_EMPTY = 0xFFF7,    // -9
};

}  // namespace sim
