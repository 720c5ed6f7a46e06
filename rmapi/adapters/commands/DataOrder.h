// Converts the byte order of data that adapters and targets send.
#pragma once

#include <cstdint>

// Reverses the bytes of each 32-bit word. Ignores up to 3 bytes at the end that are not a whole word. Returns the
// number of words. Source and destination may be the same buffer.
int SwapDataBlock(void* destination, const void* source, uint32_t size);
// Copies SCSI sense data, which have 18 bytes, and converts their numbers to the byte order of the host. Both buffers
// must have at least 18 bytes. `size` is ignored on little-endian hosts. On big-endian hosts, at most `size` bytes are
// copied.
void SwapScsiSenseBlock(void* destination, const void* source, uint32_t size);
