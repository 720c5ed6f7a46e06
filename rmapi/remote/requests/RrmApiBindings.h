// Requests for persistent bindings.
#pragma once

#include "RmTypes.h"

RM_API RM_STATUS RRM_GetBindingSupport(HBA_NAME host, HBA_NAME port, int source, int32_t* support);
