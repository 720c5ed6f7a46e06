// Reads the product data of a local port as a list of entries. RmProductData.h describes the arguments and status
// codes. The functions also return RM_STATUS_ERROR_INVALID_ARG for a null pointer, and RM_STATUS_ERROR_NOT_DOVOVE_PORT
// if this host does not have the port.
#pragma once

#include "RmProductData.h"

RM_API RM_STATUS CRM_GetVPD(HBA_NAME port, uint8_t* buffer, uint32_t* length);
RM_API RM_STATUS CRM_GetFRUVPD(HBA_NAME port, uint8_t* buffer, uint32_t* length);
