// Requests for the virtual ports and the virtual PCI functions of a remote port.
#pragma once

#include "RmVirtualPorts.h"

// These two functions create a virtual port. If the name does not fit into RM_VPORT_NAME_SIZE bytes with its NUL, they
// shorten it.
RM_API RM_STATUS RRM_VPCreate(HBA_NAME host, HBA_NAME port, RM_VPORT_ATTRIBUTES* attributes, const char* name);
RM_API RM_STATUS RRM_VPAutoGenCreate(HBA_NAME host, HBA_NAME port, RM_VPORT_ATTRIBUTES* attributes, const char* name);
RM_API RM_STATUS RRM_VPAutoGenGetNext(HBA_NAME host, HBA_NAME port, HBA_NAME* wwpn, HBA_NAME* wwnn);
RM_API RM_STATUS RRM_VPDelete(HBA_NAME host, HBA_NAME port, HBA_NAME virtualPort);
RM_API RM_STATUS RRM_VPGetAttributes(HBA_NAME host, HBA_NAME port, HBA_NAME virtualPort,
                                     RM_VPORT_ATTRIBUTES* attributes);
RM_API RM_STATUS RRM_VPReadyStatus(HBA_NAME host, HBA_NAME port, uint32_t* readiness, int32_t* supported);
RM_API RM_STATUS RRM_VPList(HBA_NAME host, HBA_NAME port, RM_VPORT_LIST* list);
RM_API RM_STATUS RRM_VPListTargets(HBA_NAME host, HBA_NAME port, HBA_NAME virtualPort, RM_VPORT_TARGET_LIST* list);
RM_API RM_STATUS RRM_GetVirtualFunctionList(HBA_NAME host, HBA_NAME function, RM_VF_LIST* list);
