// Finds the text that describes a status code.
#pragma once

#include "RmTypes.h"

// Copies the text that describes a status code. If the buffer is too small, the text is shortened. Returns
// RM_STATUS_OK, or RM_STATUS_ERROR_INVALID_ARG if there is no text for this code.
RM_API RM_STATUS CRM_StatusString(RM_STATUS status, char* text, uint32_t size);
