// Firmware downloads to local adapters, and the resets that follow them. Port control uses the same resets.
#pragma once

#include "RmTypes.h"
#include "rmapi/adapters/outofservice/Restarts.h"

// Writes a firmware file to the adapter of a port, and resets the adapter if the new firmware needs this. Acquires the
// semaphores of the port, and writes the result to the system log. Returns the status codes of RM_DownloadFirmwareA(),
// and RM_STATUS_ERROR_INVALID_HANDLE or RM_STATUS_ERROR_WWN_FORMAT if this host does not have the port.
RM_STATUS RMDL_DownloadFirmware(const HBA_NAME* port, const char* path);

struct RMDL_DownloadRequest {
    const char* path;
    uint32_t board;
};
// Does the same for a caller that already holds the semaphores, but writes nothing to the system log. Returns
// RM_STATUS_ERROR_BUFFER_ALLOC if request is null.
RM_STATUS RMDL_Download(const RMDL_DownloadRequest* request);
RM_STATUS RMDL_VerifyFirmware();  // checks nothing and returns RM_STATUS_OK; verifyFirmware() does the work

struct RMDL_ResetRequest {
    uint32_t board;
    uint32_t control;  // has no effect
};

// Restarts the adapter of a port. Returns
// - RM_STATUS_OK if the adapter has restarted,
// - RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port does not support resets,
// - RM_STATUS_ERROR_INVALID_HANDLE or RM_STATUS_ERROR_WWN_FORMAT if this host does not have the port,
// - RM_STATUS_ERROR_HBA_BUSY if another program uses the port,
// - RM_STATUS_ERROR_LIBKDL if the driver has refused, or if the adapter must not restart (see Restarts.h).
RM_STATUS RMDL_ResetHBA(const HBA_NAME* port, uint32_t control);
// Restarts an adapter for a caller that already holds the semaphore of the port. Returns RM_STATUS_OK,
// RM_STATUS_ERROR_LIBKDL, or RM_STATUS_ERROR_BUFFER_ALLOC if request is null. attempts limits how often an older
// adapter is brought back into service.
RM_STATUS RMDL_Reset(const RMDL_ResetRequest* request, int attempts = ONLINE_ATTEMPTS);

// Acquires the semaphore of the port and calls SLI_CFG_GetResetNeededStatus_V1(). Returns the status of the semaphore
// if it is not available.
RM_API RM_STATUS CRM_GetResetNeededStatus_V1(HBA_NAME port, uint8_t record[4]);
