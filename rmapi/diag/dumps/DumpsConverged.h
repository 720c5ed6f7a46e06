// Dumps of converged adapters, and the settings for the event log of their firmware. The management service writes the
// dump files, and these functions choose their names. No semaphore is acquired. A controller is the ASIC of a converged
// adapter.
//
// The functions return RM_STATUS_ERROR_NOT_SUPPORTED if the port does not support the operation, or a status code of
// the management service.
#pragma once

#include "RmDiag.h"

// ---- FAT dumps contain data for the analysis of a failure. EFD dumps contain the log of the controller's processor.

RM_API void Dump_Drussels();  // saves a FAT dump and an EFD dump of each controller that has data about a failure
RM_API RM_STATUS Dump_GenerateFATDump(HBA_NAME port);  // the controller deletes the data after they have been saved
// Saves an EFD dump, and a text file with the same contents as a dump that a user requests.
RM_API RM_STATUS Dump_GenerateEfdDump(HBA_NAME port, int32_t snapshotMode, int32_t unused);
RM_API RM_STATUS CRM_GenerateEfdDump(HBA_NAME port, int32_t snapshotMode, int32_t unused);

// ---- Core dumps
//
// The file has the extension ".core.part" until it is complete, and then ".core". It is complete if the function
// returns RM_STATUS_OK or RM_STATUS_ERROR_REBOOT_REQUIRED. If it cannot be renamed, the function returns
// RM_STATUS_ERROR_CREATE_DUMP.

// If the options begin with "dead", the function also stops Dump_BCAutoDump() in the agent of this host. Returns
// RM_STATUS_ERROR_NOT_DOVOVE_PORT if the port is unknown, for example because its controller no longer works.
RM_API RM_STATUS Dump_GenerateCoreDump(HBA_NAME port, const char* options);
RM_API RM_STATUS CRM_GenerateCoreDump(HBA_NAME port, const char* options);
RM_API RM_STATUS Dump_RetrieveCoreDump(int32_t controller, const char* options);
// Saves a core dump of the dead controller that has a NIC function with this MAC address. A dead controller no longer
// replies to its driver. Returns RM_STATUS_ERROR_INVALID_WWN if there is none.
RM_API RM_STATUS Dump_RetrieveCoreFromDeadBoard(HBA_NAME port, const char* options);

// Checks all controllers once a minute. If a controller is dead in two successive checks, saves one core dump of it. A
// thread of the agent calls this function. It returns when g_bStopAutoDumpFlag is set, at the latest after a minute.
// The function installs a handler for SIGUSR2, which sets the flag.
RM_API void Dump_BCAutoDump();
RM_API void autoDumpSignalHandler(int signal);
RM_API_DATA int32_t g_bStopAutoDumpFlag;

// ---- Settings for the event log of the firmware. The functions implement public functions in RmDiag.h.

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
