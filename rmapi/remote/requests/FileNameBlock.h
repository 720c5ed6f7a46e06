// Writes a file name into a request, as a block: a header of 32 bytes, the name, and a NUL. The header consists of the
// length of the whole block and of zeros.
#pragma once

#include <string>

#include "common/Bytes.h"

constexpr uint32_t NAME_HEADER_SIZE = 32;

// Returns the size of the block in which writeFileName() writes the name.
inline size_t getFileNameBlockSize(const std::string& name)
{
    return NAME_HEADER_SIZE + name.size() + 1;
}

inline void writeFileName(ByteWriter& payload, const std::string& name)
{
    payload.u32be(uint32_t(getFileNameBlockSize(name)));
    payload.zeros(NAME_HEADER_SIZE - sizeof(uint32_t));
    payload.bytes(name.c_str(), name.size() + 1);
}
