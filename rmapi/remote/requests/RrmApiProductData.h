// Requests for the product data (VPD) of remote adapters. *length is the size of the buffer, and then the length of the
// data. Both functions return RM_STATUS_ERROR_MORE_DATA if the buffer is too small; *length is then the size that is
// needed. They return RM_STATUS_ERROR_BAD_DATA if the reply contains no data.
#pragma once

#include "RmProductData.h"

RM_API RM_STATUS RRM_GetVPD(HBA_NAME host, HBA_NAME port, uint8_t* buffer, uint32_t* length);
RM_API RM_STATUS RRM_GetVPDV2(HBA_NAME host, HBA_NAME port, int32_t kind, uint8_t* buffer, uint32_t* length);
