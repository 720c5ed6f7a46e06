// Converts world-wide names to the byte order of an adapter, and back. A name consists of two words. Adapters below
// SLI-4 reverse the bytes of each word.
#pragma once

#include <cstring>

#include "common/Bytes.h"
#include "simulation/adapters/Names.h"

namespace sim {

// Copies a name, and converts it to the byte order of the adapter. A second call converts the name back.
inline void convertNameByteOrder(const Port& port, const uint8_t (&from)[8], uint8_t* to)
{
    const uint32_t halves[] = {loadLe<uint32_t>(from), loadLe<uint32_t>(from + 4)};
    const bool isReversed = port->sliMode < 4;
    storeLe(to, isReversed ? byteSwap(halves[0]) : halves[0]);
    storeLe(to + 4, isReversed ? byteSwap(halves[1]) : halves[1]);
}

inline void encodeNvParameters(const Port& port, const NvParameters& parameters, uint8_t* to)
{
    memcpy(to, &parameters, sizeof parameters);
    convertNameByteOrder(port, parameters.wwpn, to);
    convertNameByteOrder(port, parameters.wwnn, to + sizeof parameters.wwpn);
}

inline NvParameters decodeNvParameters(const Port& port, const uint8_t* from)
{
    NvParameters stored;
    memcpy(&stored, from, sizeof stored);
    NvParameters parameters = stored;
    convertNameByteOrder(port, stored.wwpn, parameters.wwpn);
    convertNameByteOrder(port, stored.wwnn, parameters.wwnn);
    return parameters;
}

}  // namespace sim
