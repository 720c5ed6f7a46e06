// The log that the firmware of newer Fibre Channel adapters writes into a ring of the driver. As the calls of
// RmFirmwareLog.h; the ring is the driver's, so no semaphore is held.
#pragma once

#include "RmTypes.h"

RM_API RM_STATUS CRM_SetFWLog(HBA_NAME port, uint8_t enable, uint8_t level);
RM_API RM_STATUS CRM_GetFWLogConfig(HBA_NAME port, uint8_t* state, uint8_t* level);
RM_API RM_STATUS CRM_GetFWLog(HBA_NAME port);
// A path of the dump directory that is not taken; it has 256 bytes. 33 when there is no directory.
RM_API RM_STATUS GenerateFWLogFileName(HBA_NAME port, const char* unused, char* path);
