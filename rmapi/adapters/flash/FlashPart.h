// The chip that holds an adapter's flash.
#pragma once

#include "RmTypes.h"

// As SLI_CFG_GetFlashPart, with the port's semaphore; its status when that cannot be had.
RM_API RM_STATUS CRM_GetFlashPart(HBA_NAME port, int32_t* id);
