// Reads the product data (VPD) of a converged adapter as raw bytes.
//
// `length` is the buffer size before the call, and the number of stored bytes afterwards. The functions return
// RM_STATUS_ERROR_MORE_DATA if the buffer is too small. MAL_GetVPD() needs at least 1024 bytes, and MAL_GetFRUVPD() at
// least 1536.
#pragma once

#include "RmTypes.h"

RM_API RM_STATUS MAL_GetVPD(int32_t function, uint8_t* data, uint32_t* length);
// Returns RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the controller has no such data.
RM_API RM_STATUS MAL_GetFRUVPD(int32_t controller, uint8_t* data, uint32_t* length);
