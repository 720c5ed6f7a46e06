// How an adapter keeps world-wide names: below SLI-4 as two numbers of 32 bits, least significant byte first, so that
// each half lies there reversed; from SLI-4 on as they are.
#pragma once

#include <cstring>

#include "common/Bytes.h"
#include "simulation/adapters/Names.h"

namespace sim {

// From the adapter's order or to it.
inline void convertNameOrder(const Port& port, const uint8_t (&from)[8], uint8_t* to)
{
    const uint32_t halves[] = {loadLe<uint32_t>(from), loadLe<uint32_t>(from + 4)};
    const bool turn = port->sliMode < 4;
    storeLe(to, turn ? byteSwap(halves[0]) : halves[0]);
    storeLe(to + 4, turn ? byteSwap(halves[1]) : halves[1]);
}

inline void storeNvParameters(const Port& port, const NvParameters& parameters, uint8_t* to)
{
    memcpy(to, &parameters, sizeof parameters);
    convertNameOrder(port, parameters.wwpn, to);
    convertNameOrder(port, parameters.wwnn, to + sizeof parameters.wwpn);
}

inline NvParameters loadNvParameters(const Port& port, const uint8_t* from)
{
    NvParameters stored;
    memcpy(&stored, from, sizeof stored);
    NvParameters parameters = stored;
    convertNameOrder(port, stored.wwpn, parameters.wwpn);
    convertNameOrder(port, stored.wwnn, parameters.wwnn);
    return parameters;
}

}  // namespace sim
