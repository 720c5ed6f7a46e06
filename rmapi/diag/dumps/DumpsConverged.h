// Creates dumps of converged adapters, and changes the settings for the event log of their firmware. The functions do
// not acquire semaphores.
//
// A *controller* is the ASIC of a converged adapter. The management service identifies it by a number.
//
// The functions return RM_STATUS_ERROR_NOT_SUPPORTED if the port does not support the operation, and otherwise the
// status code of the management service.
#pragma once

#include "RmDiag.h"

// ---- FAT dumps and EFD dumps
//
// A FAT dump contains the failure-analysis data of a controller. An EFD dump ("extended firmware dump") contains the
// log of the controller's processor.

// Saves a FAT dump and an EFD dump of each controller that stores failure-analysis data. The function is not only for
// the family Drussel.
RM_API void Dump_Drussels();
// Saves the failure-analysis data of a controller (FAT dump), and then deletes them on the controller.
RM_API RM_STATUS Dump_GenerateFATDump(HBA_NAME port);
// Saves the log of a controller's processor (EFD dump). Also writes a text about the port to a second file, by
// Dump_UserInitiatedEpt().
RM_API RM_STATUS Dump_GenerateEfdDump(HBA_NAME port, int32_t snapshotMode, int32_t unused);
RM_API RM_STATUS CRM_GenerateEfdDump(HBA_NAME port, int32_t snapshotMode, int32_t unused);

// ---- Core dumps
//
// The name of the file ends with ".core.part" until the dump is complete. Then the functions return RM_STATUS_OK or
// RM_STATUS_ERROR_REBOOT_REQUIRED.

// Saves a core dump. Options that begin with "dead" say that the controller no longer works. Then the function first
// stops Dump_BCAutoDump() in the agent, which may be creating the same dump.
//
// Returns RM_STATUS_ERROR_NOT_DOVOVE_PORT for an unknown port. If its controller no longer works, callers then use
// Dump_RetrieveCoreFromDeadBoard().
RM_API RM_STATUS Dump_GenerateCoreDump(HBA_NAME port, const char* options);
RM_API RM_STATUS CRM_GenerateCoreDump(HBA_NAME port, const char* options);
RM_API RM_STATUS Dump_RetrieveCoreDump(int32_t controller, const char* options);
// Saves a core dump of a controller that no longer works. `port` must begin with the MAC address of one of its NIC
// functions. Returns RM_STATUS_ERROR_INVALID_WWN if no such controller has this address.
RM_API RM_STATUS Dump_RetrieveCoreFromDeadBoard(HBA_NAME port, const char* options);

// Runs on a thread of the agent. Checks all controllers once a minute, and saves one core dump of each controller that
// no longer works in two successive checks.
//
// To end the function, send SIGUSR2 to the agent.
RM_API void Dump_BCAutoDump();
RM_API void autoDumpSignalHandler(int signal);
RM_API_DATA int32_t g_bStopAutoDumpFlag;

// ---- Settings for the event log of the firmware
//
// The functions implement public functions in RmDiag.h.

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
