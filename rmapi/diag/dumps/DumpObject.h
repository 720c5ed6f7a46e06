// The dump that the firmware of a newer adapter keeps in its object store. It concerns all ports, whose semaphores the
// caller holds. Statuses are those of ObjectStore.h and DumpWriters.h.
//
// Its file consists of whole words: 0xF0 and a text that tells who wanted it, 0x8A, the image's size, the image, 0x82.
#pragma once

#include <cstdio>

#include "RmTypes.h"

enum DumpInitiator : uint32_t { INITIATED_BY_FIRMWARE = 0, INITIATED_BY_USER = 1 };

RM_API RM_STATUS Dump_IsFFSDumpAvailable(int board, uint32_t* available);
RM_API RM_STATUS Dump_ForceFFSDump(int board);  // 37: the driver library does not confirm it
// Writes nothing when none waits. 4 without a stream.
RM_API RM_STATUS Dump_GetFFSDump(int board, FILE* file, uint32_t initiator);
RM_API RM_STATUS Dump_DeleteFFSDump(int board);
RM_API RM_STATUS Dump_BuildFFSBinFile(const void* image, uint32_t size, FILE* file, uint32_t initiator);  // 0 or 179
