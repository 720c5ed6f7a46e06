// Implements the public functions in RmDiag.h for the dump directory: they read and write its settings, list its files,
// and send a file to another host.
#pragma once

#include "RmDiag.h"

RM_API RM_STATUS CRM_GetDumpRetentionCount(int32_t* count);
RM_API RM_STATUS CRM_SetDumpRetentionCount(uint32_t count);
RM_API RM_STATUS CRM_GetDumpDirectoryA(char* directory, int32_t size);
// Not supported: always returns RM_STATUS_ERROR.
RM_API RM_STATUS CRM_GetDumpDirectoryW(wchar_t* directory, int32_t size);
// Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED.
RM_API RM_STATUS CRM_SetDumpDirectory(const char* directory);
RM_API RM_STATUS CRM_DeleteDumpFiles(HBA_NAME port);

// Lists the complete dump files of all ports; `port` is ignored. Skips the first skipCount names, and stores at most
// `capacity` names. storedCount receives their number, and list->count the number of all files. Returns
// RM_STATUS_ERROR_FILE_NOT_FOUND if the dump directory does not exist.
RM_API RM_STATUS CRM_GetDumpFileNames(HBA_NAME port, RM_DUMP_FILE_LIST* list, uint32_t capacity, uint32_t skipCount,
                                      uint32_t* storedCount);

// Reads the next piece of a dump file, which the agent sends to another host. The offset 0 opens the file, and stores
// its size in *fileSize. Any other offset continues after the previous piece. A process can read only one file at a
// time.
//
// Before the call, *length is the size of the buffer, and afterwards the number of bytes read. The function stores
// *length and *fileSize as big-endian numbers.
//
// Returns
// - RM_STATUS_ERROR_INVALID_ARG if the name contains a '/', or if a pointer is null,
// - RM_STATUS_ERROR_FILE_NOT_FOUND if the file does not exist or is a link,
// - RM_STATUS_ERROR if the offset is not 0, and no earlier call has opened this file.
RM_API RM_STATUS CRM_GetDumpFile(const char* name, int32_t offset, void* buffer, uint32_t* length, uint32_t* fileSize);
