// Dumps of adapters, written into the dump directory when the driver tells that one is due.
#pragma once

#include "RmTypes.h"

// For an event of the driver (KDL_EVENT_DUMP), with its data.
RM_STATUS Dump_DriverDumpEpt(int board, void* data, uint32_t size);
// kind: KDL_TEMPERATURE_CRITICAL and its kin.
RM_STATUS Dump_TemperatureDumpEpt(int board, uint32_t kind, uint32_t celsius);
// Makes the firmware write its dump into the object store. 37: the driver library does not confirm it.
RM_API RM_STATUS Dump_ForceFFSDump(int board);

// Reports the nodes of the management service of converged adapters; how many there were.
RM_API uint32_t CRM_DumpDizaReport(uint32_t value, void* passed);
