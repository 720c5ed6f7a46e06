// The dumps of newer adapters. The firmware stores such a dump as the object /dbg/dump.bin in flash. The caller must
// hold the semaphores of all ports of the adapter, because the dump is about all of them.
//
// The functions return the status codes of ObjectStore.h and DumpWriters.h.
//
// The file with such a dump consists of 32-bit words:
//
//     the byte 0xF0, a text that says who has requested the dump, and zeros up to the next word
//     0x8A
//     the size of the image in bytes
//     the image (the content of the object), and zeros up to the next word
//     0x82
#pragma once

#include <cstdio>

#include "RmTypes.h"

enum DumpInitiator : uint32_t { INITIATED_BY_FIRMWARE = 0, INITIATED_BY_USER = 1 };

// Sets *available to 1 if the adapter stores a dump, and to 0 if not.
RM_API RM_STATUS Dump_IsFFSDumpAvailable(int board, uint32_t* available);
// Makes the firmware create a dump. Returns RM_STATUS_ERROR_DUMP_FAILED if the firmware does not create the dump.
RM_API RM_STATUS Dump_ForceFFSDump(int board);
// Writes the stored dump to a file. If the adapter stores no dump, writes nothing and returns RM_STATUS_OK. `initiator`
// is a DumpInitiator. Returns RM_STATUS_ERROR_INVALID_ARG if the file is null.
RM_API RM_STATUS Dump_GetFFSDump(int board, FILE* file, uint32_t initiator);
RM_API RM_STATUS Dump_DeleteFFSDump(int board);
// Writes an image to a file in the format that the top of this header describes. Returns RM_STATUS_OK or
// RM_STATUS_ERROR_WRITING_FILE.
RM_API RM_STATUS Dump_BuildFFSBinFile(const void* image, uint32_t size, FILE* file, uint32_t initiator);
