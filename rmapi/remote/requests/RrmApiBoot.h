// Requests for boot settings. The record is that of the BootType; in the second version EFI means the long one.
#pragma once

#include "rmapi/remote/ct/ByteOrderBoot.h"

// 4 without a record; 188 when it did not arrive whole, and it stays as it was.
RM_API RM_STATUS RRM_GetBootParams(HBA_NAME host, HBA_NAME port, void* params, uint32_t type);
RM_API RM_STATUS RRM_GetBootParams_V2(HBA_NAME host, HBA_NAME port, void* params, uint32_t type);
// 4 without a record or for an unknown type.
RM_API RM_STATUS RRM_SetBootParams(HBA_NAME host, HBA_NAME port, const void* params, uint32_t type);
RM_API RM_STATUS RRM_SetBootParams_V2(HBA_NAME host, HBA_NAME port, const void* params, uint32_t type);
