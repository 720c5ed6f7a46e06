// Creates dumps of local ports in the dump directory: when a user requests a dump, when the driver reports that a dump
// is due, and when an adapter gets too hot. Several threads may create dumps at the same time. The caller must not hold
// the semaphore of any port.
//
// The functions that create dumps return one of these status codes, or one of a failed read:
//
//   RM_STATUS_OK                     The files are complete. However, they lack sections that could not be read.
//   RM_STATUS_ERROR_HBA_BUSY         The adapter was busy for ten minutes.
//   RM_STATUS_ERROR_CREATE_DUMP, _WRITING_FILE or _DUMP_NOT_CLOSED
//                                    The files could not be created, written or closed.
//   RM_STATUS_ERROR_LIBKDL           The adapter could not be brought back into service.
//   RM_STATUS_ERROR_DUMP_FAILED      The firmware has not created the requested dump.
//   RM_STATUS_ERROR_WWN_FORMAT, or a status of the HBA API
//                                    The attributes of the port cannot be read.
//
// If the files cannot be written, they are removed, with two exceptions. A complete image stays, because the adapter
// may have deleted its own copy. The text about a temperature event stays as far as it was written.
#pragma once

#include <cstdio>

#include "RmTypes.h"

// Creates a dump on request of a user. Returns RM_STATUS_ERROR_TARGET_MODE if the port is in target mode, and
// RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the adapter does not support dumps.
RM_API RM_STATUS CRM_GenerateDump(HBA_NAME host, HBA_NAME port);

// Like CRM_GenerateDump(), but checks neither for target mode nor for the support of dumps.
//
// An older adapter is out of service during the dump. A newer adapter may already store finished dumps. Each of them is
// saved in its own files. After that, the firmware must create a new dump.
//
// If text is not null, the function writes to this stream instead of creating files, and leaves it open. Returns
// RM_STATUS_ERROR_NOT_SUPPORTED if the driver library is too old.
RM_API RM_STATUS Dump_UserInitiatedEpt(HBA_NAME host, HBA_NAME port, FILE* text);
// Like Dump_UserInitiatedEpt(), but saves only one dump. The firmware of a newer adapter only creates a new dump if
// force is not 0 and the adapter stores none.
RM_API RM_STATUS Dump_UserInitiatedEptV2(HBA_NAME host, HBA_NAME port, FILE* text, uint32_t force);

// Creates the dump that the driver requests by KDL_EVENT_DUMP. The arguments data and size are those of the event.
// Afterwards, an older adapter is in the mode KDL_ENV_WARM_START, so that its driver can restart it. Returns
// RM_STATUS_ERROR_PARTIAL_DATA if a dump was saved, but the adapter may still store this or another dump.
RM_API RM_STATUS Dump_DriverDumpEpt(int board, void* data, uint32_t size);
RM_API RM_STATUS Dump_DriverDumpEptV2(int board, void* data, uint32_t size);  // saves only one of several stored dumps

// Writes a text about a temperature event. The kind is one of KDL_TEMPERATURE_.... The adapter stays in service.
RM_API RM_STATUS Dump_TemperatureDumpEpt(int board, uint32_t kind, uint32_t celsius);

// Writes a report of the management service for converged adapters to a stream. Returns the number of reported nodes.
RM_API uint32_t Dump_DizaReport(uint32_t value, FILE* text);
RM_API uint32_t CRM_DumpDizaReport(uint32_t value, void* text);
