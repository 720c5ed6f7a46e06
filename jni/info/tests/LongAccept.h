#pragma once

#include "simulation/testing/CtTest.h"

// As acceptWith, for a request with the long header.
inline std::string formatLongAcceptOrder(const std::string& opcode, const std::string& payload)
{
    const std::string header = parseHex("03000000 0a102400 80024000") + std::string(228, 0);
    return "answer " + opcode + " " + formatHex(header + parseHex(payload));
}
