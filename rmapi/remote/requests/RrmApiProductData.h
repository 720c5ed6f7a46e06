// Requests for the product data (VPD) of remote adapters. Before the call, *length is the size of the buffer.
// Afterwards, it is the length of the data. If the buffer is too small, the functions return RM_STATUS_ERROR_MORE_DATA,
// and *length is the needed size. If the reply contains no data, they return RM_STATUS_ERROR_BAD_DATA.
#pragma once

#include "RmProductData.h"

RM_API RM_STATUS RRM_GetVPD(HBA_NAME host, HBA_NAME port, uint8_t* buffer, uint32_t* length);
RM_API RM_STATUS RRM_GetVPDV2(HBA_NAME host, HBA_NAME port, int32_t kind, uint8_t* buffer, uint32_t* length);
