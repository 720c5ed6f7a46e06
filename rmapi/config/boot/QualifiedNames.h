// Checks the names (NQN) of NVMe subsystems from which a host can boot.
#pragma once

#include "RmTypes.h"

// Returns RM_STATUS_OK if the name has at most 223 characters, and consists of letters, digits and "-.:_". An empty
// name is valid. Otherwise returns RM_STATUS_ERROR_PARAM_VALUE, or RM_STATUS_ERROR_INVALID_ARG if `name` is null.
RM_API RM_STATUS CRM_ValidateNQN(const char* name);
