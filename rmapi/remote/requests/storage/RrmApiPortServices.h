// Requests for the boot settings and the priority levels of remote ports.
#pragma once

#include "RmParams.h"

RM_API RM_STATUS RRM_SetBootBiosState(HBA_NAME host, HBA_NAME port, uint32_t state);
RM_API RM_STATUS RRM_SetNetbootParams(HBA_NAME host, HBA_NAME port, uint32_t method, const char* parameter);
RM_API RM_STATUS RRM_GetPriorityLevelList(HBA_NAME host, HBA_NAME port, _RM_PRIORITY_LEVEL_LIST* list);
