// Writes a file name into a request. The name has a block of 32 bytes before it, and a NUL after it. The first word of
// the block is the total length of block, name and NUL. The other bytes of the block are zero.
#pragma once

#include <string>

#include "common/Bytes.h"

constexpr uint32_t NAME_BLOCK_SIZE = 32;

inline void writeFileName(ByteWriter& payload, const std::string& name)
{
    payload.u32be(uint32_t(NAME_BLOCK_SIZE + name.size() + 1));
    payload.zeros(NAME_BLOCK_SIZE - sizeof(uint32_t));
    payload.bytes(name.c_str(), name.size() + 1);
}
