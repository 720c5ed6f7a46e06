// Requests that read and change the parameters of the firmware and of the driver on a remote host.
#pragma once

#include "RmParams.h"

RM_API RM_STATUS RRM_GetFwParams(HBA_NAME host, HBA_NAME port, RM_FwParam* params, uint32_t* count);
RM_API RM_STATUS RRM_SetFwParam(HBA_NAME host, HBA_NAME port, RM_FwParam* param);
RM_API RM_STATUS RRM_GetCongestStats(HBA_NAME host, HBA_NAME port, void* buffer, uint32_t* size, uint8_t mode);
RM_API RM_STATUS RRM_GetDriverParams(HBA_NAME host, HBA_NAME port, RM_DriverParam* params, uint32_t* count);
RM_API RM_STATUS RRM_GetDriverParamsGlobal(HBA_NAME host, HBA_NAME port, RM_DriverParam* params, uint32_t* count);
RM_API RM_STATUS RRM_SetDriverParam(HBA_NAME host, HBA_NAME port, const char* request, int flags);
