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

// ---- Only for ports of this host

RM_STATUS RM_SecretCommand(HBA_NAME, HBA_NAME port, uint32_t command, uint32_t kind, uint32_t id, uint32_t count)
{
    return dispatch(
        port, [&] { return LRM_SecretCommand(port, command, kind, id, count); }, RM_STATUS_ERROR_NOT_SUPPORTED);
}

RM_STATUS RM_GetPCIConfigInfo(HBA_NAME host, HBA_NAME port, void* buffer, int32_t size, int32_t offset, int32_t count)
{
    return dispatch(
        host, port, [&] { return LRM_GetPCIConfigInfo(port, buffer, size, offset, count); },
        RM_STATUS_ERROR_NOT_SUPPORTED, RM_STATUS_ERROR_NOT_SUPPORTED);
}

RM_STATUS RM_GetQFPAPriorityList(HBA_NAME host, HBA_NAME port, void* list)
{
    return dispatch(
        host, port, [&] { return LRM_GetQFPAPriorityList(port, list); }, RM_STATUS_ERROR_NOT_SUPPORTED,
        RM_STATUS_ERROR_NOT_SUPPORTED);
}

RM_STATUS RM_GetVMIDMapping(HBA_NAME host, HBA_NAME port, void* mapping)
{
    return dispatch(
        host, port, [&] { return LRM_GetVMIDMapping(port, mapping); }, RM_STATUS_ERROR_NOT_SUPPORTED,
        RM_STATUS_ERROR_NOT_SUPPORTED);
}

RM_STATUS RM_UpdateVMIDMapping(HBA_NAME host, HBA_NAME port, void* mapping)
{
    return dispatch(
        host, port, [&] { return LRM_UpdateVMIDMapping(port, mapping); }, RM_STATUS_ERROR_NOT_SUPPORTED,
        RM_STATUS_ERROR_NOT_SUPPORTED);
}

RM_STATUS RM_RunFwCli(HBA_NAME host, HBA_NAME port, const char* command, const char* output)
{
    return dispatch(
        host, port, [&] { return LRM_RunFwCli(port, command, output); }, RM_STATUS_ERROR_NOT_SUPPORTED,
        RM_STATUS_ERROR_NOT_SUPPORTED);
}
