// How the simulated driver library answers: one handler for each mailbox command and each SLI configuration command,
// registered in the file of its subject.
//
//     // Mailbox command 0x17: memory and configuration regions.
//     static uint16_t dumpMemory(sim::Port& port, sim::Mailbox& mailbox) { ... return 0; }
//     static const sim::MailboxHandler dump(0x17, dumpMemory);
//
// A handler runs with the port locked and returns the mailbox status.
#pragma once

#include <cstdint>

#include "simulation/adapters/Store.h"

namespace sim {

// A mailbox as the caller passed it, numbers in host order. What he did not send is zero, and what a handler writes
// beyond outSize does not reach him.
struct Mailbox {
    uint8_t* bytes;
    size_t size;               // at least 256
    size_t outSize;            // bytes that go back to the caller
    uint8_t* extra = nullptr;  // separate data buffer of the calls that have one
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

// An SLI configuration command (mailbox 0x9B): the request's payload in, the answer's payload out. Both follow a header
// of 16 bytes, which stands at buffer byte 24 when bit 0 of byte 4 says "embedded", else at byte 256.
//
// When a handler returns a response status other than 0, the call ends with result 2 and mailbox status 1.
struct ConfigCommand {
    const uint8_t* request;  // reaches to the end of what the caller handed over, whatever the lengths in it say
    size_t requestSize;
    size_t claimedRequestLength = 0;  // what the request's header claims (bytes 8-11)
    uint8_t version = 0;              // byte 12

    uint8_t* answer;  // zeroed
    size_t answerBufferSize;
    size_t answerSize = 0;      // set by the handler: so many bytes go back (response length, bytes 8-11)
    size_t fullAnswerSize = 0;  // what a caller with more room gets (actual response length, told when that is more)
    uint16_t additionalStatus = 0;  // additional status, byte 5; in the upper byte the second one, byte 6

    uint8_t* extra = nullptr;  // data area of an embedded command: the caller's buffer from byte 256
    size_t extraSize = 0;
};

using ConfigFunction = uint8_t (*)(Port& port, ConfigCommand& command);  // returns the response status
struct ConfigHandler {
    ConfigHandler(uint8_t subsystem, uint8_t opcode, ConfigFunction function);
};

}  // namespace sim
