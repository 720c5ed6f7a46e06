// Builds a mailbox command, and sends it through the driver library.
#pragma once

#include <cstdint>

#include "common/Bytes.h"
#include "rmapi/adapters/commands/Kdl.h"
#include "simulation/adapters/Store.h"

struct TestMailbox {
    uint8_t bytes[512] = {};

    explicit TestMailbox(uint8_t command) { bytes[1] = command; }
    TestMailbox& setByte(size_t offset, uint8_t value)
    {
        bytes[offset] = value;
        return *this;
    }
    TestMailbox& setHalfWord(size_t offset, uint16_t value)
    {
        storeLe(bytes + offset, value);
        return *this;
    }
    TestMailbox& setWord(size_t offset, uint32_t value)
    {
        storeLe(bytes + offset, value);
        return *this;
    }

    uint16_t status() const { return loadLe<uint16_t>(bytes + 2); }
    uint32_t word(size_t offset) const { return loadLe<uint32_t>(bytes + offset); }

    // Sends the command with the function that supports this kind of adapter: SLI-3 or SLI-4.
    int send(const sim::Port& port, uint32_t retries = 0, uint32_t delay = 0)
    {
        constexpr uint32_t WORDS = 64;  // length of the command, and of the reply
        return port->sliMode < 4 ? KDL_IssueMboxWithRetry(port->board, bytes, WORDS, WORDS, retries, delay)
                                 : KDL_IssueMboxWithRetryV2(port->board, bytes, WORDS, retries, delay);
    }
};
