// Firmware downloads to local adapters, and the resets that follow them. The functions that enable, disable or reset a
// port use the same resets.
#pragma once

#include "RmTypes.h"
#include "rmapi/adapters/outofservice/Restarts.h"

// Writes a firmware file to the adapter of a port, and resets the adapter if necessary. Acquires the semaphores of the
// port, and writes the result to the system log. Returns the status codes of RM_DownloadFirmwareA(), or
// RM_STATUS_ERROR_INVALID_HANDLE or RM_STATUS_ERROR_WWN_FORMAT if this host does not have the port.
RM_STATUS RMDL_DownloadFirmware(const HBA_NAME* port, const char* path);

struct RMDL_DownloadRequest {
    const char* path;
    uint32_t board;
};
// Like RMDL_DownloadFirmware(), for a caller that already holds the semaphores. Writes nothing to the system log.
// Returns RM_STATUS_ERROR_BUFFER_ALLOC if request is null.
RM_STATUS RMDL_Download(const RMDL_DownloadRequest* request);
// Not used: does nothing and returns RM_STATUS_OK. verifyFirmwareFile() (Verification.h) checks firmware files.
RM_STATUS RMDL_VerifyFirmware();

struct RMDL_ResetRequest {
    uint32_t board;
    uint32_t control;  // ignored
};

// Restarts the adapter of a port. Returns
// - RM_STATUS_OK if the adapter has restarted,
// - RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port does not support resets,
// - RM_STATUS_ERROR_INVALID_HANDLE or RM_STATUS_ERROR_WWN_FORMAT if this host does not have the port,
// - RM_STATUS_ERROR_HBA_BUSY if another program uses the port,
// - RM_STATUS_ERROR_LIBKDL if the driver refuses the restart, or if the adapter is half-written (see Restarts.h).
RM_STATUS RMDL_ResetHBA(const HBA_NAME* port, uint32_t control);
// Like RMDL_ResetHBA(), but without the checks of the port, for a caller that already holds its semaphore. `attempts`
// is the number of attempts to bring an older adapter back into service.
RM_STATUS RMDL_Reset(const RMDL_ResetRequest* request, int attempts = ONLINE_ATTEMPTS);

// Reads whether the adapter needs a reset to run new firmware. Byte 0 of the record is the necessary reset, or 0 if
// none is necessary. ObjectStore.h explains the other bytes. The function acquires the semaphore of the port.
RM_API RM_STATUS CRM_GetResetNeededStatus_V1(HBA_NAME port, uint8_t record[4]);
