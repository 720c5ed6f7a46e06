// The driver of a port: its type, and the present values of its parameters.
// None of these may be called with the port's semaphore held. The handle is not used.
#pragma once

#include "RmParams.h"
#include "rmapi/adapters/boards/HbaApiHelpers.h"

// LINUX_UP_TO_7 or LINUX_FROM_8, also when the version cannot be read: then the first.
RM_STATUS GetDriverType(HBA_NAME port, HBA_HANDLE handle, uint32_t* type);
RM_STATUS GetLinuxDriverType(HBA_NAME port, HBA_HANDLE handle, uint32_t* type);
RM_STATUS GetDriverTypeByBoard(int board, uint32_t* type);  // 4
// The present value of a driver parameter; "_" and "-" in its name are the same. 5: no such port, 158: no such name.
RM_STATUS GetDriverParamValue(HBA_NAME port, const char* name, uint32_t* value);
// An RM_DriverType. 5: the port is not here, 185: its driver is not known.
RM_STATUS findDriverType(HBA_NAME port, uint32_t* type);
// The present value of a driver parameter; the pointer leads into a buffer of the calling thread and holds until its
// next list of parameters. 2: it has no such parameter; else as findDriverType or GetDriverParams.
RM_STATUS getDriverParamVal(HBA_NAME port, const char* name, uint32_t** value);
// 1 when it is not 0 on another port of the adapter; 0 also when that cannot be told.
RM_API uint32_t IsDrvParamSetOnHBAPorts(HBA_NAME port, const char* name);
int GetWinDriverNameByBoard(int board, char* name);  // 1: there is none
