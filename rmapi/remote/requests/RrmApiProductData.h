// Requests for product data. The length tells that of the reply's data, also with 7; 188 when it has none.
#pragma once

#include "RmProductData.h"

RM_API RM_STATUS RRM_GetVPD(HBA_NAME host, HBA_NAME port, uint8_t* buffer, uint32_t* length);
RM_API RM_STATUS RRM_GetVPDV2(HBA_NAME host, HBA_NAME port, int32_t kind, uint8_t* buffer, uint32_t* length);
