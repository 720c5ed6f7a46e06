// The handlers of mailbox commands and configuration commands. A handler simulates what an adapter does when it
// receives the command. Static objects register the handlers:
//
//     static uint16_t dumpMemory(sim::Port& port, sim::Mailbox& mailbox) { ... return MAILBOX_OK; }
//     static const sim::MailboxHandler dump(0x17, dumpMemory);
//
// The port is locked while a handler runs.
#pragma once

#include <cstdint>

#include "simulation/adapters/Store.h"

namespace sim {

// A copy of the caller's mailbox, in which a handler replaces the command by the reply. Numbers are little-endian.
// Bytes that the caller did not send are 0.
struct Mailbox {
    uint8_t* bytes;
    size_t size;               // at least 256
    size_t outSize;            // number of bytes that are copied back to the caller
    uint8_t* extra = nullptr;  // a separate buffer for data, or null if the call has none
    size_t extraSize = 0;

    uint8_t& u8(size_t offset) { return bytes[offset]; }
    uint16_t u16(size_t offset) const;
    uint32_t u32(size_t offset) const;
    void put16(size_t offset, uint16_t value);
    void put32(size_t offset, uint32_t value);
};

using MailboxFunction = uint16_t (*)(Port& port, Mailbox& mailbox);
struct MailboxHandler {
    MailboxHandler(uint8_t command, MailboxFunction function);
};

// The payloads of a configuration command and of its response, which mailbox command 0x9B contains.
//
// If the handler returns a response status other than 0, the mailbox status is MAILBOX_FAILED.
struct ConfigCommand {
    // The payload of the request. It extends to the end of the caller's buffer, even if the length in the header is
    // shorter.
    const uint8_t* request;
    size_t requestSize;
    size_t claimedRequestLength = 0;  // length of the payload according to the header (bytes 8-11)
    uint8_t version = 0;              // version of the command (byte 12 of the header)

    uint8_t* response;  // buffer for the payload of the response; contains zeros before the handler runs
    size_t responseCapacity;
    // The handler sets the next three members.
    size_t responseSize = 0;        // number of bytes in `response`
    size_t fullResponseSize = 0;    // size of the whole response, even if it does not fit into the buffer
    uint16_t additionalStatus = 0;  // lower byte: additional status; upper byte: second additional status

    // Some commands, such as those for objects, have additional data. These data follow the mailbox in the caller's
    // buffer, from byte 256 on.
    uint8_t* extra = nullptr;
    size_t extraSize = 0;
};

using ConfigFunction = uint8_t (*)(Port& port, ConfigCommand& command);  // returns the response status
struct ConfigHandler {
    ConfigHandler(uint8_t subsystem, uint8_t opcode, ConfigFunction function);
};

}  // namespace sim
