// The flash chip of an adapter.
#pragma once

#include "RmTypes.h"

// Like SLI_CFG_GetFlashPart, but acquires the semaphore of the port first.
// Returns the status of the semaphore if that fails.
RM_API RM_STATUS CRM_GetFlashPart(HBA_NAME port, int32_t* id);
