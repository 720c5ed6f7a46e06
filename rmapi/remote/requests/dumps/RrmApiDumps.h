// Requests for the dumps and firmware logs of remote hosts, and for the related settings. RmDiag.h and RmFirmwareLog.h
// describe the arguments and status codes.
#pragma once

#include "RmDiag.h"

// ---- The dump directory of a remote host (RrmApiDumpFiles.cpp)

RM_API RM_STATUS RRM_GetDumpRetentionCount(HBA_NAME host, HBA_NAME port, int32_t* count);
RM_API RM_STATUS RRM_SetDumpRetentionCount(HBA_NAME host, HBA_NAME port, uint32_t count);
RM_API RM_STATUS RRM_GetDumpDirectoryA(HBA_NAME host, HBA_NAME port, char* directory, uint32_t size);
// Not supported: always returns RM_STATUS_ERROR.
RM_API RM_STATUS RRM_GetDumpDirectoryW(HBA_NAME host, HBA_NAME port, wchar_t* directory, uint32_t size);
RM_API RM_STATUS RRM_SetDumpDirectory(HBA_NAME host, HBA_NAME port, const char* directory);
RM_API RM_STATUS RRM_DeleteDumpFiles(HBA_NAME host, HBA_NAME port);
// list->count is the capacity of the list, and afterwards the number of dump files on the remote host, even if only a
// part of the list was read.
RM_API RM_STATUS RRM_GetDumpFileNames(HBA_NAME host, HBA_NAME port, RM_DUMP_FILE_LIST* list);
// Like RRM_GetDumpFileNames(). Also sets `isRejected` to true if the agent rejects the request, and to false if the
// agent accepts the request or does not reply.
RM_STATUS readDumpFileNames(HBA_NAME host, HBA_NAME port, RM_DUMP_FILE_LIST* list, bool& isRejected);
// Copies a dump file into the local dump directory. An older copy is kept until the whole file has arrived. Returns
// RM_STATUS_ERROR_INVALID_ARG if the name contains a path, and RM_STATUS_ERROR_BAD_DATA if the pieces do not match the
// size of the file.
RM_API RM_STATUS RRM_GetDumpFile(HBA_NAME host, HBA_NAME port, const char* name);

// ---- Creating dumps and firmware logs (RrmApiDumps.cpp). The remote host creates the files, and keeps them.

RM_API RM_STATUS RRM_GenerateDump(HBA_NAME host, HBA_NAME port);
RM_API RM_STATUS RRM_GenerateEfdDump(HBA_NAME host, HBA_NAME port, uint32_t mode, uint32_t unused);
// Not supported: always returns RM_STATUS_ERROR_LOCAL_ONLY.
RM_API RM_STATUS RRM_GenerateCoreDump(HBA_NAME host, HBA_NAME port, const char* reason);
RM_API RM_STATUS RRM_SetFWLog(HBA_NAME host, HBA_NAME port, uint8_t enable, uint8_t level);
RM_API RM_STATUS RRM_GetFWLogConfig(HBA_NAME host, HBA_NAME port, uint8_t* state, uint8_t* level);
RM_API RM_STATUS RRM_GetFWLog(HBA_NAME host, HBA_NAME port);

// ---- Settings of converged adapters (RrmApiDumpSettings.cpp)

RM_API RM_STATUS RRM_SetAdapterAttribute(HBA_NAME host, HBA_NAME port, uint32_t tag, const void* value, uint32_t size);
// Copies the configuration file info->path to the repository of the remote host, and makes the remote host use it.
RM_API RM_STATUS RRM_SetVNTagConfigInfo(HBA_NAME host, HBA_NAME port, rmvntagconfigInfo* info);
RM_API RM_STATUS RRM_Get_BC_EventLogConfigDataAll(HBA_NAME host, HBA_NAME port, RM_EVENTLOG_CONFIG_ALL* config);
// The next three functions return RM_STATUS_ERROR_ILLEGAL_MAC if `host` is not managed through an agent.
RM_API RM_STATUS RRM_Set_BC_EventLogConfigDataModule(HBA_NAME host, HBA_NAME port, const RM_EVENTLOG_MODULE* module);
RM_API RM_STATUS RRM_Set_BC_EventLogTraceLevel(HBA_NAME host, HBA_NAME port, uint32_t level, uint32_t uart,
                                               uint32_t ram, uint32_t nvram, uint32_t tftp);
RM_API RM_STATUS RRM_Set_BC_DefaultLoggingConfig(HBA_NAME host, HBA_NAME port);
