// The texts of the status codes.
#pragma once

#include "RmTypes.h"

RM_API RM_STATUS CRM_StatusString(RM_STATUS status, char* text, uint32_t size);
