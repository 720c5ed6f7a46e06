// Dumps of local ports, written into the dump directory: when a user asks, when the driver tells that one is due, and
// when an adapter gets hot. Several may be under way, each on its thread. None may be called with a semaphore held.
//
// 0 tells that the files are whole; a section that could not be read is missing in them. 64: the adapter stayed busy
// for ten minutes. 33, 34, 179: the files could not be made, closed, written. 12: the adapter did not come back. 37: a
// forced dump did not come. 5 and the statuses of the HBA API: the port's attributes cannot be read.
//
// A dump that could not be written whole leaves no files, but for a whole image that the adapter may have deleted, and
// for what the text of a temperature event already tells.
#pragma once

#include <cstdio>

#include "RmTypes.h"

// 9 for a port in target mode, 251 for one that has no dumps.
RM_API RM_STATUS CRM_GenerateDump(HBA_NAME host, HBA_NAME port);

// An older adapter is out of service meanwhile. On a newer one each dump that waits gets its own files, and then a new
// one is forced. A stream takes the place of the files, and stays open. 2: the driver library is too old.
RM_API RM_STATUS Dump_UserInitiatedEpt(HBA_NAME host, HBA_NAME port, FILE* text);
RM_API RM_STATUS Dump_UserInitiatedEptV2(HBA_NAME host, HBA_NAME port, FILE* text, uint32_t force);  // one of them

// For an event of the driver (KDL_EVENT_DUMP), with its data. An older adapter is left warm-started, for the driver.
// RM_STATUS_ERROR_PARTIAL_DATA: a whole dump was written, but the adapter may still hold one, be it the same.
RM_API RM_STATUS Dump_DriverDumpEpt(int board, void* data, uint32_t size);
RM_API RM_STATUS Dump_DriverDumpEptV2(int board, void* data, uint32_t size);  // one of those that wait

// kind: KDL_TEMPERATURE_CRITICAL and its kin. Only a text; the adapter stays as it is.
RM_API RM_STATUS Dump_TemperatureDumpEpt(int board, uint32_t kind, uint32_t celsius);

// What the service of converged adapters reports into a stream; the number of its nodes.
RM_API uint32_t Dump_DizaReport(uint32_t value, FILE* text);
RM_API uint32_t CRM_DumpDizaReport(uint32_t value, void* text);
