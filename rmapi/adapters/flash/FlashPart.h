#pragma once

#include "RmTypes.h"

// Reads which flash chip (flash part) an adapter has. *id receives the number by which the adapter identifies the chip.
// Acquires the semaphore of the port, and returns the status of the semaphore if this fails.
RM_API RM_STATUS CRM_GetFlashPart(HBA_NAME port, int32_t* id);
