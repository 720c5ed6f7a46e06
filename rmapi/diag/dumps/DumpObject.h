// The dump that the firmware of a newer adapter creates itself, and stores as the object /dbg/dump.bin in the flash.
// The dump contains all ports of the adapter, so the caller must hold the semaphores of all of them.
//
// The functions return the status codes of ObjectStore.h and DumpWriters.h.
//
// The dump file consists of 32-bit words:
//
//     0xF0 and a text that says who has requested the dump, filled up with zeros
//     0x8A
//     the size of the image in bytes
//     the image, filled up with zeros
//     0x82
#pragma once

#include <cstdio>

#include "RmTypes.h"

enum DumpInitiator : uint32_t { INITIATED_BY_FIRMWARE = 0, INITIATED_BY_USER = 1 };

RM_API RM_STATUS Dump_IsFFSDumpAvailable(int board, uint32_t* available);
// Makes the firmware create a dump. Returns RM_STATUS_ERROR_DUMP_FAILED if the driver library does not confirm this.
RM_API RM_STATUS Dump_ForceFFSDump(int board);
// Writes the stored dump to a file. Writes nothing and returns RM_STATUS_OK if the adapter stores no dump. Returns
// RM_STATUS_ERROR_INVALID_ARG if the file is null.
RM_API RM_STATUS Dump_GetFFSDump(int board, FILE* file, uint32_t initiator);
RM_API RM_STATUS Dump_DeleteFFSDump(int board);
// Writes an image in the format above. Returns RM_STATUS_OK or RM_STATUS_ERROR_WRITING_FILE.
RM_API RM_STATUS Dump_BuildFFSBinFile(const void* image, uint32_t size, FILE* file, uint32_t initiator);
