// Converts the byte order of data that adapters and targets send.
#pragma once

#include <cstdint>

// Reverses the bytes of each 32-bit word, and returns the number of words. Ignores an incomplete word at the end. Both
// buffers may be the same.
int SwapDataBlock(void* destination, const void* source, uint32_t size);
// Copies SCSI sense data, and converts their numbers to the byte order of the host. Both buffers must have at least 18
// bytes, because little-endian hosts ignore `size`.
void SwapScsiSenseBlock(void* destination, const void* source, uint32_t size);
