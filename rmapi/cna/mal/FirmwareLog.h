// Configures the log that the firmware of a converged controller writes, and saves logs and dumps to files. The records
// and trace levels are those of RmDiag.h. "Bc" stands for "Bandcore", the service's name for a controller.
#pragma once

#include <cstdio>

#include "RmDiag.h"
#include "rmapi/cna/mal/MalLogging.h"

using EventLogConfigAll = RM_EVENTLOG_CONFIG_ALL;
using EventLogModuleConfig = RM_EVENTLOG_MODULE;

// Says whether the masks of PCI functions have bits for 4 or for 8 functions.
enum EventLogMaskMode { MASK_OF_4_FUNCTIONS = 2, MASK_OF_8_FUNCTIONS = 3 };
enum SnapshotMode { SNAPSHOT_FLASH = 0, SNAPSHOT_RAM = 1, SNAPSHOT_DDR = 2 };

// Reads the log settings of all modules of the firmware. Returns RM_STATUS_ERROR if the service reports an unknown
// trace level.
RM_STATUS GetBcEventLogConfigDataAll(int32_t controller, EventLogConfigAll* config, int maskMode);
// The next two functions check the settings in `module`, and change the names of its destinations to upper case. They
// return RM_STATUS_ERROR_PARAM_VALUE if the settings are not valid. SetBcEventLogConfigDataModule() also writes the
// settings, and returns RM_STATUS_ERROR for an unknown trace level.
RM_STATUS ValidateConfigDataModule(int32_t controller, EventLogModuleConfig* module, int* valid, int maskMode);
RM_STATUS SetBcEventLogConfigDataModule(int32_t controller, EventLogModuleConfig* module, int maskMode);
// Sets the trace level of all modules. Level 1 switches their logs off. RM_Set_BC_EventLogTraceLevel() explains the
// flags. Returns RM_STATUS_ERROR_PARAM_VALUE if all flags are 0, and RM_STATUS_ERROR for an unknown level.
RM_STATUS SetBcEventLogTraceLevel(int32_t controller, int32_t level, int uart, int ram, int nvram, int tftp);
RM_STATUS SetBcDefaultLoggingConfig(int32_t controller);

// Saves the log of the controller's ARM processor to a file, which is called an EFD dump. `snapshotMode` is a
// SnapshotMode.
RM_STATUS GenerateEfdDump(int32_t controller, int snapshotMode, const char* path, int unused = 0);
// Saves a core dump to a file. `reason` is a text for the service, see RM_GenerateCoreDump().
RM_STATUS GenerateCoreDump(int32_t controller, const char* reason, const char* path);
// Not supported: writes nothing and returns 0. On other systems, "Diza", the management service for converged adapters,
// writes a report about its nodes to a dump, and the function returns their number.
RM_STATUS Dmp_DizaReport(uint32_t value, FILE* report);

// These functions convert values between the library and the service. They return RM_STATUS_ERROR for an unknown trace
// level.
RM_STATUS Dmp_CopyToMal_SnapshotMode(char* text, uint32_t size, int snapshotMode);
RM_STATUS Dmp_MapFromMal_TraceLevel(int32_t* level, int32_t serviceLevel);
RM_STATUS Dmp_MapToMal_TraceLevel(int32_t* serviceLevel, int32_t level);
RM_STATUS Dmp_CopyFromMal_ConfigDataModule(int maskMode, EventLogModuleConfig* module,
                                           const MalExtFatModule* serviceModule);
RM_STATUS Dmp_CopyToMal_ConfigDataModule(MalExtFatModule* serviceModule, const EventLogModuleConfig* module);
