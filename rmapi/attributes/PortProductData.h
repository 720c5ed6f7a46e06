// Product data of a local port, as entries. Arguments and statuses are those of RmProductData.h; 4 for a null pointer,
// 190 for a port that is not here.
#pragma once

#include "RmProductData.h"

RM_API RM_STATUS CRM_GetVPD(HBA_NAME port, uint8_t* buffer, uint32_t* length);
RM_API RM_STATUS CRM_GetFRUVPD(HBA_NAME port, uint8_t* buffer, uint32_t* length);
