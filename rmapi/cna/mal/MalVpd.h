// Vital product data as raw bytes. length is the room (7 below 1024 bytes, for the controller below 1536), then the
// number of bytes written, also with 7.
#pragma once

#include "RmTypes.h"

RM_API RM_STATUS MAL_GetVPD(int32_t function, uint8_t* data, uint32_t* length);
RM_API RM_STATUS MAL_GetFRUVPD(int32_t controller, uint8_t* data, uint32_t* length);  // 251: it has none
