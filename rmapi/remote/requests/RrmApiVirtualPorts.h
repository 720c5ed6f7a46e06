// Requests for the virtual ports and the virtual functions of a port.
#pragma once

#include "RmCna.h"
#include "RmStorage.h"

RM_API RM_STATUS RRM_VPList(HBA_NAME host, HBA_NAME port, RM_VPORT_LIST* list);
RM_API RM_STATUS RRM_VPListTargets(HBA_NAME host, HBA_NAME port, HBA_NAME virtualPort, RM_VPORT_TARGET_LIST* list);
RM_API RM_STATUS RRM_GetVirtualFunctionList(HBA_NAME host, HBA_NAME function, RM_VF_LIST* list);
