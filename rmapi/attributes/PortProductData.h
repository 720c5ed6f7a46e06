// Reads the product data of a local port; see RmProductData.h. The functions also return RM_STATUS_ERROR_INVALID_ARG
// for a null pointer, and RM_STATUS_ERROR_NOT_DOVOVE_PORT if the port is not local.
#pragma once

#include "RmProductData.h"

RM_API RM_STATUS CRM_GetVPD(HBA_NAME port, uint8_t* buffer, uint32_t* length);
RM_API RM_STATUS CRM_GetFRUVPD(HBA_NAME port, uint8_t* buffer, uint32_t* length);
