// Parameters of the firmware and of the driver: where the calls run.
#include "RmParams.h"
#include "rmapi/api/dispatch/Dispatch.h"
#include "rmapi/remote/cim/CimApi.h"
#include "rmapi/remote/requests/RrmApiParams.h"

RM_STATUS RM_GetFwParams(HBA_NAME host, HBA_NAME port, RM_FwParam* params, uint32_t* count)
{
    return dispatch(
        host, port, [&] { return LRM_GetFwParams(port, params, count); },
        [&] { return RRM_GetFwParams(host, port, params, count); },
        [&] { return CIM_GetFwParams(host, port, params, count); });
}

RM_STATUS RM_SetFwParam(HBA_NAME host, HBA_NAME port, RM_FwParam* param)
{
    return dispatch(
        host, port, [&] { return LRM_SetFwParam(port, param); }, [&] { return RRM_SetFwParam(host, port, param); },
        [&] { return CIM_SetFwParam(host, port, param); });
}

RM_STATUS RM_GetCongestStats(HBA_NAME host, HBA_NAME port, void* buffer, uint32_t* size, uint8_t mode)
{
    return dispatch(
        host, port, [&] { return LRM_GetCongestStats(port, buffer, size, mode); },
        [&] { return RRM_GetCongestStats(host, port, buffer, size, mode); }, RM_STATUS_ERROR_NOT_SUPPORTED);
}

RM_STATUS RM_GetDriverParams(HBA_NAME host, HBA_NAME port, RM_DriverParam* params, uint32_t* count)
{
    constexpr int OF_PORT = 0;
    return dispatch(
        host, port, [&] { return LRM_GetDriverParams(port, params, count); },
        [&] { return RRM_GetDriverParams(host, port, params, count); },
        [&] { return CIM_GetDriverParameters(host, port, OF_PORT, params, count); });
}

RM_STATUS RM_GetDriverParamsGlobal(HBA_NAME host, HBA_NAME port, RM_DriverParam* params, uint32_t* count)
{
    constexpr int GLOBAL = 1;
    return dispatch(
        host, port, [&] { return LRM_GetDriverParamsGlobal(port, params, count); },
        [&] { return RRM_GetDriverParamsGlobal(host, port, params, count); },
        [&] { return CIM_GetDriverParameters(host, port, GLOBAL, params, count); });
}

RM_STATUS RM_SetDriverParam(HBA_NAME host, HBA_NAME port, const char* request, int flags)
{
    return dispatch(
        host, port, [&] { return LRM_SetDriverParam(port, request, flags); },
        [&] { return RRM_SetDriverParam(host, port, request, flags); },
        [&] { return CIM_SetDriverParam(host, port, request, flags); });
}
