// Downloads of firmware, and resets of an adapter as they and port control ask for them.
#pragma once

#include "RmTypes.h"
#include "rmapi/adapters/outofservice/Restarts.h"

// Writes a file to the adapter of a port and restarts it as far as that takes; with the port's semaphores, and with
// lines in the system log. Statuses as RM_DownloadFirmwareA; 5 or 3: the port is not here.
RM_STATUS RMDL_DownloadFirmware(const HBA_NAME* port, const char* path);

struct RMDL_DownloadRequest {
    const char* path;
    uint32_t board;
};
// The same for whoever holds the semaphores, without the system log. 193 without a request.
RM_STATUS RMDL_Download(const RMDL_DownloadRequest* request);
RM_STATUS RMDL_VerifyFirmware();  // 0; see Verification.h

struct RMDL_ResetRequest {
    uint32_t board;
    uint32_t control;  // carried, not interpreted
};

// Restarts the adapter of a port. 251: it cannot be reset, 5 or 3: it is not here, 64: busy, 12: the driver refused,
// or the adapter must not restart (rmapi/adapters/outofservice/Restarts.h).
RM_STATUS RMDL_ResetHBA(const HBA_NAME* port, uint32_t control);
// The same for whoever holds the port's semaphore: 0, 12, or 193 without a request. Older adapters are brought back
// in so many attempts.
RM_STATUS RMDL_Reset(const RMDL_ResetRequest* request, int attempts = ONLINE_ATTEMPTS);

// As SLI_CFG_GetResetNeededStatus_V1, with the port's semaphore; its status when that cannot be had.
RM_API RM_STATUS CRM_GetResetNeededStatus_V1(HBA_NAME port, uint8_t record[4]);
