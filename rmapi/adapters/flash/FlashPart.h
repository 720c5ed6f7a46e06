#pragma once

#include "RmTypes.h"

// Reads the id of an adapter's flash chip (flash part). Returns the status of the semaphore if the port cannot be
// acquired.
RM_API RM_STATUS CRM_GetFlashPart(HBA_NAME port, int32_t* id);
