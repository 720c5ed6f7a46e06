// The texts that describe the status codes.
#pragma once

#include "RmTypes.h"

// Copies the text of a status code, and shortens the text if the buffer is too small.
// Returns RM_STATUS_ERROR_INVALID_ARG if the code has no text.
RM_API RM_STATUS CRM_StatusString(RM_STATUS status, char* text, uint32_t size);
