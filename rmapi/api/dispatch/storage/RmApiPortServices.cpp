// The public functions for the boot BIOS, network boot and priority levels of a port. Each function calls its
// implementation for local ports, for remote ports or for CIM hosts (see Dispatch.h).
#include "RmServices.h"
#include "rmapi/api/dispatch/Call.h"
#include "rmapi/remote/cim/CimApi.h"
#include "rmapi/remote/requests/storage/RrmApiPortServices.h"

RM_STATUS RM_SetBootBiosState(HBA_NAME host, HBA_NAME port, uint32_t state)
{
    return Call(host, port, state)
        .runLocalRemoteOrCim(LRM_SetBootBiosState, RRM_SetBootBiosState, CIM_SetBootBiosState);
}

RM_STATUS RM_SetNetbootParams(HBA_NAME host, HBA_NAME port, uint32_t method, const char* parameter)
{
    return Call(host, port, method, parameter)
        .runLocalRemoteOrCim(LRM_SetNetbootParams, RRM_SetNetbootParams, CIM_SetNetbootMethod);
}

RM_STATUS RM_GetPriorityLevelList(HBA_NAME host, HBA_NAME port, _RM_PRIORITY_LEVEL_LIST* list)
{
    return Call(host, port, list)
        .runLocalRemoteOrCim(LRM_GetPriorityLevelList, RRM_GetPriorityLevelList, CIM_GetPriorityLevelList);
}
