// Creates dumps of local ports in the dump directory. Several threads may create dumps at the same time. The caller
// must not hold the semaphore of any port. "Ept" in the names of the functions stands for "entry point".
//
// The functions that create dumps return one of these status codes, or the status of a failed read:
//
//   RM_STATUS_OK                     The files contain everything that could be read.
//   RM_STATUS_ERROR_HBA_BUSY         The adapter was busy for ten minutes.
//   RM_STATUS_ERROR_CREATE_DUMP, _WRITING_FILE or _DUMP_NOT_CLOSED
//                                    The files could not be created, written or closed.
//   RM_STATUS_ERROR_LIBKDL           The adapter could not be brought back into service.
//   RM_STATUS_ERROR_DUMP_FAILED      The firmware has not created the requested dump.
//   RM_STATUS_ERROR_WWN_FORMAT, or a status of the HBA API
//                                    The attributes of the port cannot be read.
//
// If a file cannot be written, all files of the dump are removed, with two exceptions: a text about a temperature
// event, and a complete image of the firmware's dump, which the adapter may no longer store.
#pragma once

#include <cstdio>

#include "RmTypes.h"

// Creates a dump on request of a user. Returns RM_STATUS_ERROR_TARGET_MODE if the port is in target mode, and
// RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the adapter does not support dumps.
RM_API RM_STATUS CRM_GenerateDump(HBA_NAME host, HBA_NAME port);

// Like CRM_GenerateDump(), but checks neither for target mode nor for the support of dumps.
//
// An older adapter is out of service during the dump. For a newer adapter, the function first saves each dump that the
// adapter already stores, and then a new dump.
//
// If `text` is not null, the function only writes the text of the dump to this stream, which stays open. Returns
// RM_STATUS_ERROR_NOT_SUPPORTED if the driver library is too old.
RM_API RM_STATUS Dump_UserInitiatedEpt(HBA_NAME host, HBA_NAME port, FILE* text);
// Like Dump_UserInitiatedEpt(), but saves only one dump. If a newer adapter stores no dump, and `force` is not 0, the
// firmware first creates a dump.
RM_API RM_STATUS Dump_UserInitiatedEptV2(HBA_NAME host, HBA_NAME port, FILE* text, uint32_t force);

// Creates the dump that the driver requests by the event KDL_EVENT_DUMP. `data` and `size` only appear in the trace.
// Afterwards, the driver must restart an older adapter.
//
// Returns RM_STATUS_ERROR_PARTIAL_DATA if a dump was saved, but could not be deleted on the adapter, or if a further
// dump could not be saved.
RM_API RM_STATUS Dump_DriverDumpEpt(int board, void* data, uint32_t size);
// Like Dump_DriverDumpEpt(), but saves only one dump, even if the adapter stores several.
RM_API RM_STATUS Dump_DriverDumpEptV2(int board, void* data, uint32_t size);

// Creates a text file about a temperature event. `kind` is one of KDL_TEMPERATURE_.... The adapter stays in service.
RM_API RM_STATUS Dump_TemperatureDumpEpt(int board, uint32_t kind, uint32_t celsius);

// Not supported: writes nothing and returns 0. On other systems, the "DIZA report" lists the nodes of the management
// service for converged adapters.
RM_API uint32_t Dump_DizaReport(uint32_t unused, FILE* text);
RM_API uint32_t CRM_DumpDizaReport(uint32_t unused, void* text);
