// Resets of an adapter, as downloads and port control ask for them.
#pragma once

#include "RmTypes.h"

struct RMDL_ResetRequest {
    uint32_t board;
    uint32_t control;  // carried, not interpreted
};

RM_STATUS RMDL_ResetHBA(const HBA_NAME* port, uint32_t control);
RM_STATUS RMDL_Reset(const RMDL_ResetRequest* request);
