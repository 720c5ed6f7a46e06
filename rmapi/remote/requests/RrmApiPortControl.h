// Requests that restart remote ports, take them out of service, put them back into service, and read their state.
#pragma once

#include "RmTypes.h"

RM_API RM_STATUS RRM_ResetHBA(HBA_NAME host, HBA_NAME port, int type);
RM_API RM_STATUS RRM_SetPortEnabled(HBA_NAME host, HBA_NAME port, int enable, uint8_t* activation);
RM_API RM_STATUS RRM_QueryHBA(HBA_NAME host, HBA_NAME port);
// valueForAgent is sent with the request. Pass 0: only the agent knows the meaning of other values.
RM_API RM_STATUS RRM_GetStatus(HBA_NAME host, HBA_NAME port, uint32_t valueForAgent);
RM_API RM_STATUS RRM_getKdlLibraryVersion(HBA_NAME host, HBA_NAME port, int32_t* first, int32_t* second);
