// Requests that read the driver type of a remote port, clear its link counters, and list all ports of a host.
#pragma once

#include "RmStorage.h"

RM_API RM_STATUS RRM_Clear10GBaseTCounter(HBA_NAME host, HBA_NAME port);
RM_API RM_STATUS RRM_GetDriverType(HBA_NAME host, HBA_NAME port, uint32_t* type);
RM_API RM_STATUS RRM_GetAllNodeAddr(HBA_NAME host, RM_NodeAddrList* list);
