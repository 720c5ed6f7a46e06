// Resets of an adapter, as downloads and port control ask for them.
#pragma once

#include "RmTypes.h"

struct RMDL_ResetRequest {
    uint32_t board;
    uint32_t control;  // carried, not interpreted
};

// Restarts the adapter of a port. 251: it cannot be reset, 5 or 3: it is not here, 64: busy, 12: the driver refused.
RM_STATUS RMDL_ResetHBA(const HBA_NAME* port, uint32_t control);
// The same for whoever holds the port's semaphore: 0, 12, or 193 without a request.
RM_STATUS RMDL_Reset(const RMDL_ResetRequest* request);

// As SLI_CFG_GetResetNeededStatus_V1, with the port's semaphore; its status when that cannot be had.
RM_API RM_STATUS CRM_GetResetNeededStatus_V1(HBA_NAME port, uint8_t record[4]);
