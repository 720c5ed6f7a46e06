// The public functions for parameters of the firmware and of the driver. Each function calls its implementation for
// local ports, for remote ports or for CIM hosts (see Dispatch.h).
#include "RmParams.h"
#include "rmapi/api/dispatch/Call.h"
#include "rmapi/remote/cim/CimApi.h"
#include "rmapi/remote/requests/RrmApiParams.h"

RM_STATUS RM_GetFwParams(HBA_NAME host, HBA_NAME port, RM_FwParam* params, uint32_t* count)
{
    return Call(host, port, params, count)
        .require(isValidBuffer(params, count), RM_STATUS_ERROR_INVALID_ARG)
        .runLocalRemoteOrCim(LRM_GetFwParams, RRM_GetFwParams, CIM_GetFwParams);
}

RM_STATUS RM_SetFwParam(HBA_NAME host, HBA_NAME port, RM_FwParam* param)
{
    return Call(host, port, param)
        .require(param, RM_STATUS_ERROR_INVALID_ARG)
        .runLocalRemoteOrCim(LRM_SetFwParam, RRM_SetFwParam, CIM_SetFwParam);
}

RM_STATUS RM_GetCongestStats(HBA_NAME host, HBA_NAME port, void* buffer, uint32_t* size, uint8_t mode)
{
    return Call(host, port, buffer, size, mode)
        .runLocalRemoteOrCim(LRM_GetCongestStats, RRM_GetCongestStats, NOT_SUPPORTED_FOR_CIM_HOSTS);
}

RM_STATUS RM_GetDriverParams(HBA_NAME host, HBA_NAME port, RM_DriverParam* params, uint32_t* count)
{
    constexpr int PARAMS_OF_PORT = 0;
    if (!isValidBuffer(params, count))
        return RM_STATUS_ERROR_INVALID_ARG;
    return dispatchByPort(
        host, port, [&] { return LRM_GetDriverParams(port, params, count); },
        [&] { return RRM_GetDriverParams(host, port, params, count); },
        [&] { return CIM_GetDriverParameters(host, port, PARAMS_OF_PORT, params, count); });
}

RM_STATUS RM_GetDriverParamsGlobal(HBA_NAME host, HBA_NAME port, RM_DriverParam* params, uint32_t* count)
{
    constexpr int PARAMS_OF_ALL_PORTS = 1;
    if (!isValidBuffer(params, count))
        return RM_STATUS_ERROR_INVALID_ARG;
    return dispatchByPort(
        host, port, [&] { return LRM_GetDriverParamsGlobal(port, params, count); },
        [&] { return RRM_GetDriverParamsGlobal(host, port, params, count); },
        [&] { return CIM_GetDriverParameters(host, port, PARAMS_OF_ALL_PORTS, params, count); });
}

// Changes a parameter of the driver. `request` contains its name and its new value, for example "lun-queue-depth=30".
// `flags` combines SET_PARAM_GLOBAL and SET_PARAM_PERMANENT.
RM_STATUS RM_SetDriverParam(HBA_NAME host, HBA_NAME port, const char* request, int flags)
{
    return Call(host, port, request, flags)
        .require(request, RM_STATUS_ERROR_PARAM_VALUE)
        .runLocalRemoteOrCim(LRM_SetDriverParam, RRM_SetDriverParam, CIM_SetDriverParam);
}
