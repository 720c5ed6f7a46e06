// Reads the type and the parameters of a port's driver. The caller must not hold the port's semaphore. The parameter
// `handle` is not used.
#pragma once

#include "RmParams.h"
#include "rmapi/adapters/boards/HbaApiHelpers.h"

// Sets `type` to LINUX_UP_TO_7 or LINUX_FROM_8, depending on the version of the driver. If the version cannot be read,
// returns the status of this failure, and sets `type` to LINUX_UP_TO_7.
RM_STATUS GetDriverType(HBA_NAME port, HBA_HANDLE handle, uint32_t* type);
// Does the same as GetDriverType(), which calls this function.
RM_STATUS GetLinuxDriverType(HBA_NAME port, HBA_HANDLE handle, uint32_t* type);
// Sets `type` to LINUX_UP_TO_7 for every board, because the function does not read the version of the driver. Use
// GetDriverType() if you need the real type.
RM_STATUS GetDriverTypeByBoard(int board, uint32_t* type);
// Reads the current value of a driver parameter. In `name`, "_" and "-" have the same meaning. Returns
// RM_STATUS_ERROR_PARAM_INTERNAL if the driver has no such parameter.
RM_STATUS GetDriverParamValue(HBA_NAME port, const char* name, uint32_t* value);
// Reads the type of a port's driver, an RM_DriverType. Returns RM_STATUS_ERROR_WWN_FORMAT if there is no such port, or
// RM_STATUS_ERROR_DRIVER_TYPE if the version of the driver cannot be read.
RM_STATUS findDriverType(HBA_NAME port, uint32_t* type);
// Finds the current value of a driver parameter in gDriverParamsBuf1. The pointer is valid until the same thread lists
// parameters again. Returns RM_STATUS_ERROR_NOT_SUPPORTED if the port has no such parameter.
RM_STATUS getDriverParamVal(HBA_NAME port, const char* name, uint32_t** value);
// Returns 1 if the driver parameter `name` is not 0 for another port of the same adapter. Returns 0 if a value cannot
// be read.
RM_API uint32_t IsDrvParamSetOnHBAPorts(HBA_NAME port, const char* name);
// Not supported, because this name only exists on Windows: always returns 1 (a failure), and does not change `name`.
int GetWinDriverNameByBoard(int board, char* name);
