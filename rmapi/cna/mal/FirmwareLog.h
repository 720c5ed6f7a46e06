// What the firmware of a converged controller logs, and its dumps, in the records and numbers of the library.
#pragma once

#include <cstdio>

#include "RmDiag.h"
#include "rmapi/cna/mal/MalLogging.h"

using EventLogConfigAll = RM_EVENTLOG_CONFIG_ALL;
using EventLogModuleConfig = RM_EVENTLOG_MODULE;

// How many PCI functions a mask tells apart.
enum EventLogMaskMode { MASK_OF_4_FUNCTIONS = 2, MASK_OF_8_FUNCTIONS = 3 };
enum SnapshotMode { SNAPSHOT_FLASH = 0, SNAPSHOT_RAM = 1, SNAPSHOT_DDR = 2 };

// A trace level that the other side does not know is 1, in both directions.
RM_STATUS GetBcEventLogConfigDataAll(int32_t controller, EventLogConfigAll* all, int maskMode);
// Both put the names of the modes into upper case, and give 21 for a module that is not valid.
RM_STATUS ValidateConfigDataModule(int32_t controller, EventLogModuleConfig* module, int* valid, int maskMode);
RM_STATUS SetBcEventLogConfigDataModule(int32_t controller, EventLogModuleConfig* module, int maskMode);
// For all modules; level 1 ends their logging. 21 without any destination.
RM_STATUS SetBcEventLogTraceLevel(int32_t controller, int32_t level, int first, int second, int third, int fourth);
RM_STATUS SetBcDefaultLoggingConfig(int32_t controller);

RM_STATUS GenerateEfdDump(int32_t controller, int snapshotMode, const char* path, int unused = 0);
RM_STATUS GenerateCoreDump(int32_t controller, const char* option, const char* path);
RM_STATUS Dmp_DizaReport(uint32_t value, FILE* report);  // a dump's report has nothing on converged adapters: 0

RM_STATUS Dmp_CopyToMal_SnapshotMode(char* text, uint32_t size, int snapshotMode);
RM_STATUS Dmp_MapFromMal_TraceLevel(int32_t* level, int32_t serviceLevel);
RM_STATUS Dmp_MapToMal_TraceLevel(int32_t* serviceLevel, int32_t level);
RM_STATUS Dmp_CopyFromMal_ConfigDataModule(int maskMode, EventLogModuleConfig* module,
                                           const MalExtFatModule* serviceModule);
RM_STATUS Dmp_CopyToMal_ConfigDataModule(MalExtFatModule* serviceModule, const EventLogModuleConfig* module);
