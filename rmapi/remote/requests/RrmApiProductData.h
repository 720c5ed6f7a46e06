// Requests for the product data (VPD) of remote adapters. *length is the buffer size, and afterwards the length of the
// data, or the needed size with RM_STATUS_ERROR_MORE_DATA. They return RM_STATUS_ERROR_BAD_DATA if the reply contains
// no data.
#pragma once

#include "RmProductData.h"

RM_API RM_STATUS RRM_GetVPD(HBA_NAME host, HBA_NAME port, uint8_t* buffer, uint32_t* length);
RM_API RM_STATUS RRM_GetVPDV2(HBA_NAME host, HBA_NAME port, int32_t kind, uint8_t* buffer, uint32_t* length);
