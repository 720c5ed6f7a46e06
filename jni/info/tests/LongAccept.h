#pragma once

#include "simulation/testing/CtTest.h"

// Like formatOrderToReplyWithPayload(), for requests whose replies have the long header (240 bytes).
inline std::string formatLongAcceptOrder(const std::string& opcode, const std::string& payload)
{
    const std::string header = parseHex("03000000 0a102400 80024000") + std::string(228, 0);
    return "reply " + opcode + " " + formatHex(header + parseHex(payload));
}

// Returns 32-bit numbers in the form that a payload has: as hexadecimal digits, with the highest byte first.
inline std::string formatWords(const std::vector<uint32_t>& words)
{
    std::string digits;
    for (const uint32_t word : words) {
        const uint32_t bigEndian = __builtin_bswap32(word);
        digits += hexText(&bigEndian, sizeof bigEndian);
    }
    return digits;
}
