// The common local layer behind the calls of RmServices.h that need more than one step.
#pragma once

#include "RmParams.h"

// The driver's value, then the fabric's levels. 248 for all but SLI-4 Fibre Channel adapters; else as getDriverParamVal
// and GetFabricObject.
RM_API RM_STATUS CRM_GetPriorityLevelList(HBA_NAME port, _RM_PRIORITY_LEVEL_LIST* list);
// 2 for a port without converged functions, else the service's status.
RM_API RM_STATUS CRM_RunFwCli(HBA_NAME port, const char* command, const char* output);
RM_API RM_STATUS CRM_UpdateTargetMode(HBA_NAME port);  // 0: no port of this platform is a target

// Not supported: 2.
RM_API RM_STATUS CRM_GetQFPAPriorityList(HBA_NAME port, void* list);
RM_API RM_STATUS CRM_GetVMIDMapping(HBA_NAME port, void* mapping);
RM_API RM_STATUS CRM_UpdateVMIDMapping(HBA_NAME port, void* mapping);
