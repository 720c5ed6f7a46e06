// Implements the public functions in RmFirmwareLog.h. They do not need the semaphore of the port, because the log is in
// the memory of the driver.
#pragma once

#include "RmTypes.h"

RM_API RM_STATUS CRM_SetFWLog(HBA_NAME port, uint8_t enable, uint8_t level);
RM_API RM_STATUS CRM_GetFWLogConfig(HBA_NAME port, uint8_t* state, uint8_t* level);
RM_API RM_STATUS CRM_GetFWLog(HBA_NAME port);
// Finds an unused file name in the dump directory for the log. `path` receives the path, and must have 256 bytes.
// Returns RM_STATUS_ERROR_CREATE_DUMP if the directory cannot be created.
RM_API RM_STATUS GenerateFWLogFileName(HBA_NAME port, const char* unused, char* path);
