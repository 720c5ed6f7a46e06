// Dumps of converged controllers, which their service writes under names of the dump directory, and what their firmware
// logs. No semaphore is taken. 2: the port lacks the capability; else the statuses of the model and of the service.
#pragma once

#include "RmDiag.h"

// ---- Data for the analysis of failures, which the controller then forgets; the log of its processor

RM_API void Dump_Drussels();  // both, of all controllers that have such data
RM_API RM_STATUS Dump_GenerateFATDump(HBA_NAME port);
// With a user's dump of the port as its text.
RM_API RM_STATUS Dump_GenerateEfdDump(HBA_NAME port, int32_t snapshotMode, int32_t unused);
RM_API RM_STATUS CRM_GenerateEfdDump(HBA_NAME port, int32_t snapshotMode, int32_t unused);

// ---- Core dumps. A file gets the extension ".core" only when it is whole: with 0 or 247; 33 when it cannot.

// Options that begin with "dead" stop the agent's watcher. 190: the port is not known, as those of dead controllers
// are.
RM_API RM_STATUS Dump_GenerateCoreDump(HBA_NAME port, const char* options);
RM_API RM_STATUS CRM_GenerateCoreDump(HBA_NAME port, const char* options);
RM_API RM_STATUS Dump_RetrieveCoreDump(int32_t controller, const char* options);
// 249: no dead controller has a NIC function with that address.
RM_API RM_STATUS Dump_RetrieveCoreFromDeadBoard(HBA_NAME port, const char* options);

// For a thread of the agent: looks at the controllers once a minute, and dumps one that is dead twice in a row, once.
// It takes SIGUSR2 for the process, which sets the flag and so ends it at its next look, for good.
RM_API void Dump_BCAutoDump();
RM_API void autoDumpSignalHandler(int signal);
RM_API_DATA int32_t g_bStopAutoDumpFlag;

// ---- What the firmware logs, as the calls of RmDiag.h

RM_API RM_STATUS Dump_Get_BC_EventLogConfigDataAll(HBA_NAME port, RM_EVENTLOG_CONFIG_ALL* config);
RM_API RM_STATUS Dump_Set_BC_EventLogConfigDataModule(HBA_NAME port, RM_EVENTLOG_MODULE* module);
RM_API RM_STATUS Dump_Set_BC_EventLogTraceLevel(HBA_NAME port, int32_t level, int32_t uart, int32_t ram, int32_t nvram,
                                                int32_t tftp);
RM_API RM_STATUS Dump_Set_BC_DefaultLoggingConfig(HBA_NAME port);
RM_API RM_STATUS CRM_Get_BC_EventLogConfigDataAll(HBA_NAME port, RM_EVENTLOG_CONFIG_ALL* config);
RM_API RM_STATUS CRM_Set_BC_EventLogConfigDataModule(HBA_NAME port, RM_EVENTLOG_MODULE* module);
RM_API RM_STATUS CRM_Set_BC_EventLogTraceLevel(HBA_NAME port, int32_t level, int32_t uart, int32_t ram, int32_t nvram,
                                               int32_t tftp);
RM_API RM_STATUS CRM_Set_BC_DefaultLoggingConfig(HBA_NAME port);
