// Small services of a port: where the calls run.
#include "RmServices.h"
#include "rmapi/api/dispatch/Dispatch.h"
#include "rmapi/remote/cim/CimApi.h"
#include "rmapi/remote/requests/storage/RrmApiPortServices.h"

RM_STATUS RM_SetBootBiosState(HBA_NAME host, HBA_NAME port, uint32_t state)
{
    return dispatch(
        host, port, [&] { return LRM_SetBootBiosState(port, state); },
        [&] { return RRM_SetBootBiosState(host, port, state); },
        [&] { return CIM_SetBootBiosState(host, port, state); });
}

RM_STATUS RM_SetNetbootParams(HBA_NAME host, HBA_NAME port, uint32_t method, const char* parameter)
{
    return dispatch(
        host, port, [&] { return LRM_SetNetbootParams(port, method, parameter); },
        [&] { return RRM_SetNetbootParams(host, port, method, parameter); },
        [&] { return CIM_SetNetbootMethod(host, port, method, parameter); });
}

RM_STATUS RM_GetPriorityLevelList(HBA_NAME host, HBA_NAME port, _RM_PRIORITY_LEVEL_LIST* list)
{
    return dispatch(
        host, port, [&] { return LRM_GetPriorityLevelList(port, list); },
        [&] { return RRM_GetPriorityLevelList(host, port, list); },
        [&] { return CIM_GetPriorityLevelList(host, port, list); });
}
