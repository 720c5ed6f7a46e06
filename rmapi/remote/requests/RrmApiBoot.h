// Requests for the boot settings of remote ports. `type` is the BootType of the record `params`. For EFI, only the
// functions with the suffix _V2 use the record RM_BOOT_PARAMS_EFI_V2.
#pragma once

#include "rmapi/remote/ct/ByteOrderBoot.h"

// These two functions return RM_STATUS_ERROR_INVALID_ARG if `params` is null, and RM_STATUS_ERROR_BAD_DATA if the reply
// is too short. If they fail, they do not change the record.
RM_API RM_STATUS RRM_GetBootParams(HBA_NAME host, HBA_NAME port, void* params, uint32_t type);
RM_API RM_STATUS RRM_GetBootParams_V2(HBA_NAME host, HBA_NAME port, void* params, uint32_t type);
// These two functions return RM_STATUS_ERROR_INVALID_ARG if `params` is null, or if the type is unknown.
RM_API RM_STATUS RRM_SetBootParams(HBA_NAME host, HBA_NAME port, const void* params, uint32_t type);
RM_API RM_STATUS RRM_SetBootParams_V2(HBA_NAME host, HBA_NAME port, const void* params, uint32_t type);
