// Requests for the boot settings of remote ports. The type (a value of BootType) says which record `params` points to.
// With the functions _V2, the record for EFI is RM_BOOT_PARAMS_EFI_V2.
#pragma once

#include "rmapi/remote/ct/ByteOrderBoot.h"

// Both functions return RM_STATUS_ERROR_INVALID_ARG if `params` is null, and RM_STATUS_ERROR_BAD_DATA if the reply is
// too short. After a failure, the record is unchanged.
RM_API RM_STATUS RRM_GetBootParams(HBA_NAME host, HBA_NAME port, void* params, uint32_t type);
RM_API RM_STATUS RRM_GetBootParams_V2(HBA_NAME host, HBA_NAME port, void* params, uint32_t type);
// Both functions return RM_STATUS_ERROR_INVALID_ARG if `params` is null or the type is unknown.
RM_API RM_STATUS RRM_SetBootParams(HBA_NAME host, HBA_NAME port, const void* params, uint32_t type);
RM_API RM_STATUS RRM_SetBootParams_V2(HBA_NAME host, HBA_NAME port, const void* params, uint32_t type);
