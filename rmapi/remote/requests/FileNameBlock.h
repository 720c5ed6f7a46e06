// How file names travel: behind their length and a block of zeros, both of which the length counts, with their NUL.
#pragma once

#include <string>

#include "common/Bytes.h"

constexpr uint32_t NAME_BLOCK_SIZE = 32;

inline void writeFileName(ByteWriter& payload, const std::string& name)
{
    payload.u32be(uint32_t(NAME_BLOCK_SIZE + name.size() + 1));
    payload.zeros(NAME_BLOCK_SIZE - 4);
    payload.bytes(name.c_str(), name.size() + 1);
}
