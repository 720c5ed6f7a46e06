// The dump directory as the management calls see it (RmDiag.h): its settings, its names, and its files for other hosts.
#pragma once

#include "RmDiag.h"

RM_API RM_STATUS CRM_GetDumpRetentionCount(int32_t* count);
RM_API RM_STATUS CRM_SetDumpRetentionCount(uint32_t count);
RM_API RM_STATUS CRM_GetDumpDirectoryA(char* directory, int32_t size);
RM_API RM_STATUS CRM_GetDumpDirectoryW(wchar_t* directory, int32_t size);  // 1
RM_API RM_STATUS CRM_SetDumpDirectory(const char* directory);              // 2
RM_API RM_STATUS CRM_DeleteDumpFiles(HBA_NAME port);

// Of all ports, but not of a dump that is still being written. The list counts all files, and holds stored names from
// the one behind skip on. 178: no directory.
RM_API RM_STATUS CRM_GetDumpFileNames(HBA_NAME port, RM_DUMP_FILE_LIST* list, uint32_t capacity, uint32_t skipCount,
                                      uint32_t* storedCount);

// For an agent: the next piece of a file. A process serves one file at a time; offset 0 opens it and tells its size,
// any other goes on where the last piece ended. length: the room, then the bytes read. Both come back big-endian.
// 4 for a name that leads elsewhere, 178 for anything but a file of its own, 1 when another file is open or none.
RM_API RM_STATUS CRM_GetDumpFile(const char* name, int32_t offset, void* buffer, uint32_t* length, uint32_t* fileSize);
