// The format of a file name in a request: a block of 32 bytes, and then the name with its terminating NUL. The block
// begins with the total length of block and name, and is otherwise zero.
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
