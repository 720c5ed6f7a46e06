// Requests for the dumps and firmware logs of another host, and the settings that go with them. As the calls of
// RmDiag.h and RmFirmwareLog.h.
#pragma once

#include "RmDiag.h"

// ---- Its dump directory (RrmApiDumpFiles.cpp)

RM_API RM_STATUS RRM_GetDumpRetentionCount(HBA_NAME host, HBA_NAME port, int32_t* count);
RM_API RM_STATUS RRM_SetDumpRetentionCount(HBA_NAME host, HBA_NAME port, uint32_t count);
RM_API RM_STATUS RRM_GetDumpDirectoryA(HBA_NAME host, HBA_NAME port, char* directory, uint32_t size);
RM_API RM_STATUS RRM_GetDumpDirectoryW(HBA_NAME host, HBA_NAME port, wchar_t* directory, uint32_t size);  // 1
RM_API RM_STATUS RRM_SetDumpDirectory(HBA_NAME host, HBA_NAME port, const char* directory);
RM_API RM_STATUS RRM_DeleteDumpFiles(HBA_NAME host, HBA_NAME port);
// The list tells how many there are, also when a page fails.
RM_API RM_STATUS RRM_GetDumpFileNames(HBA_NAME host, HBA_NAME port, RM_DUMP_FILE_LIST* list);
// The same. isRefused: the agent is there, and does not tell them.
RM_STATUS readDumpFileNames(HBA_NAME host, HBA_NAME port, RM_DUMP_FILE_LIST* list, bool& isRefused);
// An earlier copy is replaced only by a whole one. 4 for a name that leads elsewhere, 179: it cannot be written here,
// 188: the pieces do not add up to the file.
RM_API RM_STATUS RRM_GetDumpFile(HBA_NAME host, HBA_NAME port, const char* name);

// ---- Dumps and logs; their files stay on that host (RrmApiDumps.cpp)

RM_API RM_STATUS RRM_GenerateDump(HBA_NAME host, HBA_NAME port);
RM_API RM_STATUS RRM_GenerateEfdDump(HBA_NAME host, HBA_NAME port, uint32_t mode, uint32_t unused);
RM_API RM_STATUS RRM_GenerateCoreDump(HBA_NAME host, HBA_NAME port, const char* reason);  // 122
RM_API RM_STATUS RRM_SetFWLog(HBA_NAME host, HBA_NAME port, uint8_t enable, uint8_t level);
RM_API RM_STATUS RRM_GetFWLogConfig(HBA_NAME host, HBA_NAME port, uint8_t* state, uint8_t* level);
RM_API RM_STATUS RRM_GetFWLog(HBA_NAME host, HBA_NAME port);

// ---- Settings of converged adapters (RrmApiDumpSettings.cpp)

RM_API RM_STATUS RRM_SetAdapterAttribute(HBA_NAME host, HBA_NAME port, uint32_t tag, const void* value, uint32_t size);
// The file is sent ahead, through the repositories of both hosts.
RM_API RM_STATUS RRM_SetVNTagConfigInfo(HBA_NAME host, HBA_NAME port, rmvntagconfigInfo* info);
RM_API RM_STATUS RRM_Get_BC_EventLogConfigDataAll(HBA_NAME host, HBA_NAME port, RM_EVENTLOG_CONFIG_ALL* config);
// 106 for a host that is not reached out of band.
RM_API RM_STATUS RRM_Set_BC_EventLogConfigDataModule(HBA_NAME host, HBA_NAME port, const RM_EVENTLOG_MODULE* module);
RM_API RM_STATUS RRM_Set_BC_EventLogTraceLevel(HBA_NAME host, HBA_NAME port, uint32_t level, uint32_t uart,
                                               uint32_t ram, uint32_t nvram, uint32_t tftp);
RM_API RM_STATUS RRM_Set_BC_DefaultLoggingConfig(HBA_NAME host, HBA_NAME port);
