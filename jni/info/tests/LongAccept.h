#pragma once

#include "simulation/testing/CtTest.h"

// Like formatAcceptOrder(), for requests whose replies have the long header (240 bytes).
inline std::string formatLongAcceptOrder(const std::string& opcode, const std::string& payload)
{
    const std::string header = parseHex("03000000 0a102400 80024000") + std::string(228, 0);
    return "answer " + opcode + " " + formatHex(header + parseHex(payload));
}
