// The dump directory for the public functions in RmDiag.h: its settings, the list of its files, and sending files to
// other hosts.
#pragma once

#include "RmDiag.h"

RM_API RM_STATUS CRM_GetDumpRetentionCount(int32_t* count);
RM_API RM_STATUS CRM_SetDumpRetentionCount(uint32_t count);
RM_API RM_STATUS CRM_GetDumpDirectoryA(char* directory, int32_t size);
RM_API RM_STATUS CRM_GetDumpDirectoryW(wchar_t* directory, int32_t size);  // always returns RM_STATUS_ERROR
RM_API RM_STATUS CRM_SetDumpDirectory(const char* directory);  // always returns RM_STATUS_ERROR_NOT_SUPPORTED
RM_API RM_STATUS CRM_DeleteDumpFiles(HBA_NAME port);

// Lists the dump files of all ports, except files that are still being written. list->count is the number of all files.
// The function skips the first skipCount names, and stores up to `capacity` of the others. storedCount receives the
// number of stored names. Returns RM_STATUS_ERROR_FILE_NOT_FOUND if the dump directory does not exist.
RM_API RM_STATUS CRM_GetDumpFileNames(HBA_NAME port, RM_DUMP_FILE_LIST* list, uint32_t capacity, uint32_t skipCount,
                                      uint32_t* storedCount);

// Reads the next piece of a dump file. An agent calls this function to send the file to another host. Offset 0 opens
// the file and returns its size. Each other offset continues after the previous piece. A process can read only one file
// at a time.
//
// Before the call, length is the size of the buffer, and afterwards the number of bytes read. The function returns
// length and fileSize as big-endian numbers.
//
// Returns RM_STATUS_ERROR_INVALID_ARG if the name contains a '/' or a pointer is null; RM_STATUS_ERROR_FILE_NOT_FOUND
// if there is no such file, or if it is a link; RM_STATUS_ERROR if the offset is not 0 and this file is not open.
RM_API RM_STATUS CRM_GetDumpFile(const char* name, int32_t offset, void* buffer, uint32_t* length, uint32_t* fileSize);
