// Handlers of the simulated mailbox commands and SLI configuration commands. Each command has one handler. A file
// registers its handlers with static objects:
//
//     // Mailbox command 0x17: memory and configuration regions.
//     static uint16_t dumpMemory(sim::Port& port, sim::Mailbox& mailbox) { ... return MAILBOX_OK; }
//     static const sim::MailboxHandler dump(0x17, dumpMemory);
//
// A handler of a mailbox command returns the mailbox status (see Status.h). The port is locked while a handler runs.
#pragma once

#include <cstdint>

#include "simulation/adapters/Store.h"

namespace sim {

// A copy of the mailbox that the caller passed. Its numbers are little-endian. Bytes that the caller did not send are
// 0. Only the first outSize bytes are copied back to the caller.
struct Mailbox {
    uint8_t* bytes;
    size_t size;               // at least 256
    size_t outSize;            // number of bytes that are copied back to the caller
    uint8_t* extra = nullptr;  // separate data buffer, or null if the call has none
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

// An SLI configuration command (mailbox command 0x9B) as its handler sees it. The header of 16 bytes before the payload
// of the request and of the answer is processed in SliConfig.cpp.
//
// If the handler returns a response status other than 0, the mailbox status is MAILBOX_FAILED.
struct ConfigCommand {
    const uint8_t*
        request;  // payload, up to the end of the caller's buffer, even if its header claims a shorter length
    size_t requestSize;
    size_t claimedRequestLength = 0;  // length of the payload according to the header (bytes 8-11)
    uint8_t version = 0;              // version of the command (byte 12 of the header)

    uint8_t* answer;  // payload of the answer, filled with zeros before the handler runs
    size_t answerBufferSize;
    // The handler sets the members below.
    size_t answerSize = 0;          // number of bytes that are returned to the caller
    size_t fullAnswerSize = 0;      // size of the whole answer, reported if it did not fit into the buffer
    uint16_t additionalStatus = 0;  // lower byte: additional status; upper byte: second additional status

    // Data area of a command whose header and payload are in the mailbox itself: the caller's buffer from byte 256.
    uint8_t* extra = nullptr;
    size_t extraSize = 0;
};

using ConfigFunction = uint8_t (*)(Port& port, ConfigCommand& command);  // returns the response status
struct ConfigHandler {
    ConfigHandler(uint8_t subsystem, uint8_t opcode, ConfigFunction function);
};

}  // namespace sim
