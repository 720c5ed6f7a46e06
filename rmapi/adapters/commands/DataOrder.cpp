#include "rmapi/adapters/commands/DataOrder.h"

#include <algorithm>
#include <cstring>

#include "common/Bytes.h"
#include "rmapi/adapters/commands/Mailbox.h"

// Reverses the bytes of each 32-bit word, and returns the number of words.
int SwapDataBlock(void* destination, const void* source, uint32_t size)
{
    constexpr size_t WORD = sizeof(uint32_t);
    const size_t count = size / WORD;
    for (size_t i = 0; i < count; ++i)
        storeBe(static_cast<uint8_t*>(destination) + WORD * i,
                loadLe<uint32_t>(static_cast<const uint8_t*>(source) + WORD * i));
    return int(count);
}

// On most hosts, this function copies all 18 bytes, whatever `size` is.
void SwapScsiSenseBlock(void* destination, const void* source, uint32_t size)
{
    constexpr uint32_t SENSE_SIZE = 18;
    constexpr uint32_t INFORMATION = 3, COMMAND_INFORMATION = 8;  // offsets of the two numbers in the sense data
    const bool isBigEndianHost = gHostEndian != 0;
    if (isBigEndianHost) {  // the sense data already have the byte order of the host
        memmove(destination, source, std::min(size, SENSE_SIZE));
        return;
    }
    uint8_t sense[SENSE_SIZE];
    memcpy(sense, source, SENSE_SIZE);
    SwapDataBlock(sense + INFORMATION, sense + INFORMATION, sizeof(uint32_t));
    SwapDataBlock(sense + COMMAND_INFORMATION, sense + COMMAND_INFORMATION, sizeof(uint32_t));
    memcpy(destination, sense, SENSE_SIZE);
}
