// Byte order of the data that adapters and targets send.
#pragma once

#include <cstdint>

// Changes the byte order of each whole 32-bit word; how many there were. Source and destination may be the same.
int SwapDataBlock(void* destination, const void* source, uint32_t size);
// Brings 18 bytes of SCSI sense data into the host's byte order.
void SwapScsiSenseBlock(void* destination, const void* source, uint32_t size);
