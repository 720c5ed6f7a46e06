// Multipath: where the calls run. This host has no such driver.
#include "RmMultipath.h"
#include "rmapi/api/dispatch/Dispatch.h"
#include "rmapi/remote/requests/storage/RrmApiMultipath.h"

RM_STATUS RM_mplGetRouteListCount(HBA_NAME host, HBA_NAME port, int32_t* count)
{
    return dispatch(port, RM_STATUS_ERROR_NOT_SUPPORTED, [&] { return RRM_mplGetRouteListCount(host, port, count); });
}

RM_STATUS RM_mplGetRouteList(HBA_NAME host, HBA_NAME port, _RM_MPL_ROUTE_LIST* list)
{
    return dispatch(port, RM_STATUS_ERROR_NOT_SUPPORTED, [&] { return RRM_mplGetRouteList(host, port, list); });
}

RM_STATUS RM_mplGetFreeRouteList(HBA_NAME host, HBA_NAME port, _RM_MPL_ROUTE_LIST* list)
{
    return dispatch(port, RM_STATUS_ERROR_NOT_SUPPORTED, [&] { return RRM_mplGetFreeRouteList(host, port, list); });
}

RM_STATUS RM_mplDeleteRoute(HBA_NAME host, HBA_NAME port, const _RM_MPL_DEVICE_ID* route)
{
    return dispatch(port, RM_STATUS_ERROR_NOT_SUPPORTED, [&] { return RRM_mplDeleteRoute(host, port, route); });
}

RM_STATUS RM_mplGetRouteControlTypes(HBA_NAME host, HBA_NAME port, _RM_MPL_CONTROL_TYPES* types)
{
    return dispatch(port, RM_STATUS_ERROR_NOT_SUPPORTED,
                    [&] { return RRM_mplGetRouteControlTypes(host, port, types); });
}

RM_STATUS RM_mplGetRouteControl(HBA_NAME host, HBA_NAME port, const _RM_MPL_DEVICE_ID* route,
                                _RM_MPL_ROUTE_CONTROL* control, uint32_t size)
{
    return dispatch(port, RM_STATUS_ERROR_NOT_SUPPORTED,
                    [&] { return RRM_mplGetRouteControl(host, port, route, control, size); });
}

RM_STATUS RM_mplSetRouteControl(HBA_NAME host, HBA_NAME port, const _RM_MPL_DEVICE_ID* route,
                                const _RM_MPL_ROUTE_CONTROL* control)
{
    return dispatch(port, RM_STATUS_ERROR_NOT_SUPPORTED,
                    [&] { return RRM_mplSetRouteControl(host, port, route, control); });
}

RM_STATUS RM_mplGetPathList(HBA_NAME host, HBA_NAME port, _RM_MPL_PATH_LIST* list)
{
    return dispatch(port, RM_STATUS_ERROR_NOT_SUPPORTED, [&] { return RRM_mplGetPathList(host, port, list); });
}

RM_STATUS RM_mplGetFreePathListCount(HBA_NAME host, HBA_NAME port, int32_t* count)
{
    return dispatch(port, RM_STATUS_ERROR_NOT_SUPPORTED,
                    [&] { return RRM_mplGetFreePathListCount(host, port, count); });
}

RM_STATUS RM_mplGetFreePathList(HBA_NAME host, HBA_NAME port, _RM_MPL_PATH_LIST* list)
{
    if (!list)
        return RM_STATUS_ERROR_INVALID_ARG;
    list->routeId = {};
    return dispatch(port, RM_STATUS_ERROR_NOT_SUPPORTED, [&] { return RRM_mplGetFreePathList(host, port, list); });
}

RM_STATUS RM_mplGetExportedPaths(HBA_NAME host, HBA_NAME port, _RM_MPL_PATH_LIST* list)
{
    return dispatch(port, RM_STATUS_ERROR_NOT_SUPPORTED, [&] { return RRM_mplGetExportedPaths(host, port, list); });
}

RM_STATUS RM_mplGetDevicePathListCount(HBA_NAME host, HBA_NAME port, const _RM_MPL_DEVICE_ID* device, int32_t* count,
                                       int32_t selector)
{
    return dispatch(port, RM_STATUS_ERROR_NOT_SUPPORTED,
                    [&] { return RRM_mplGetDevicePathListCount(host, port, device, count, selector); });
}

RM_STATUS RM_mplGetDevicePathList(HBA_NAME host, HBA_NAME port, _RM_MPL_PATH_LIST* list, int32_t selector)
{
    return dispatch(port, RM_STATUS_ERROR_NOT_SUPPORTED,
                    [&] { return RRM_mplGetDevicePathList(host, port, list, selector); });
}

RM_STATUS RM_mplCreateRoute(HBA_NAME host, HBA_NAME port, const _RM_MPL_PATH_LIST* list,
                            const _RM_MPL_ROUTE_CONTROL* control)
{
    return dispatch(port, RM_STATUS_ERROR_NOT_SUPPORTED, [&] { return RRM_mplCreateRoute(host, port, list, control); });
}

RM_STATUS RM_mplAddPathListToRoute(HBA_NAME host, HBA_NAME port, const _RM_MPL_PATH_LIST* list)
{
    return dispatch(port, RM_STATUS_ERROR_NOT_SUPPORTED, [&] { return RRM_mplAddPathListToRoute(host, port, list); });
}

RM_STATUS RM_mplRemovePathListFromRoute(HBA_NAME host, HBA_NAME port, const _RM_MPL_PATH_LIST* list)
{
    return dispatch(port, RM_STATUS_ERROR_NOT_SUPPORTED,
                    [&] { return RRM_mplRemovePathListFromRoute(host, port, list); });
}

RM_STATUS RM_mplExportPaths(HBA_NAME host, HBA_NAME port, const _RM_MPL_PATH_LIST* list)
{
    return dispatch(port, RM_STATUS_ERROR_NOT_SUPPORTED, [&] { return RRM_mplExportPaths(host, port, list); });
}

RM_STATUS RM_mplImportPaths(HBA_NAME host, HBA_NAME port, const _RM_MPL_PATH_LIST* list)
{
    return dispatch(port, RM_STATUS_ERROR_NOT_SUPPORTED, [&] { return RRM_mplImportPaths(host, port, list); });
}

RM_STATUS RM_mplGetPathStatus(HBA_NAME host, HBA_NAME port, const _RM_MPL_DEVICE_ID* first,
                              const _RM_MPL_DEVICE_ID* second, _RM_MPL_PATH_STATUS* status)
{
    return dispatch(port, RM_STATUS_ERROR_NOT_SUPPORTED,
                    [&] { return RRM_mplGetPathStatus(host, port, first, second, status); });
}

RM_STATUS RM_mplSetPathStatus(HBA_NAME host, HBA_NAME port, const _RM_MPL_DEVICE_ID* first,
                              const _RM_MPL_DEVICE_ID* second, const _RM_MPL_PATH_STATUS* status)
{
    return dispatch(port, RM_STATUS_ERROR_NOT_SUPPORTED,
                    [&] { return RRM_mplSetPathStatus(host, port, first, second, status); });
}

RM_STATUS RM_mplGetPathInfo(HBA_NAME host, HBA_NAME port, const _RM_MPL_DEVICE_ID* first,
                            const _RM_MPL_DEVICE_ID* second, _RM_MPL_PATH_INFO* info)
{
    return dispatch(port, RM_STATUS_ERROR_NOT_SUPPORTED,
                    [&] { return RRM_mplGetPathInfo(host, port, first, second, info); });
}

RM_STATUS RM_IsHostRendlowEnabled(HBA_NAME host, HBA_NAME port, int32_t* enabled, char* version)
{
    return dispatch(port, RM_STATUS_ERROR_NOT_SUPPORTED,
                    [&] { return RRM_IsHostRendlowEnabled(host, port, enabled, version); });
}

RM_STATUS RM_mplGetPortList(HBA_NAME host, HBA_NAME port, _RM_MPL_PORT_LIST* list)
{
    return dispatch(port, RM_STATUS_ERROR_NOT_SUPPORTED, [&] { return RRM_mplGetPortList(host, port, list); });
}

RM_STATUS RM_mplGetCfgParam(HBA_NAME host, HBA_NAME port, _RM_MPL_CFG_PARAM* params, uint32_t* count)
{
    return dispatch(port, RM_STATUS_ERROR_NOT_SUPPORTED, [&] { return RRM_mplGetCfgParam(host, port, params, count); });
}

RM_STATUS RM_mplSetCfgParam(HBA_NAME host, HBA_NAME port, uint32_t first, uint32_t second)
{
    return dispatch(port, RM_STATUS_ERROR_NOT_SUPPORTED, [&] { return RRM_mplSetCfgParam(host, port, first, second); });
}

RM_STATUS RM_getUdevDeviceName(HBA_NAME host, HBA_NAME port, const char* device, char* udevName)
{
    return dispatch(port, RM_STATUS_ERROR_NOT_SUPPORTED,
                    [&] { return RRM_getUdevDeviceName(host, port, device, udevName); });
}

RM_STATUS RM_mplGetAdapterDriverDeviceInstance(HBA_NAME host, HBA_NAME port, int32_t* instance)
{
    return dispatch(
        port, [&] { return LRM_mplGetAdapterDriverDeviceInstance(port, instance); },
        [&] { return RRM_mplGetAdapterDriverDeviceInstance(host, port, instance); });
}

RM_STATUS RM_mplGetAdapterWwn(HBA_NAME host, HBA_NAME port, int32_t instance, HBA_NAME* name)
{
    return dispatch(
        port, [&] { return LRM_mplGetAdapterWwn(port, instance, name); },
        [&] { return RRM_mplGetAdapterWwn(host, port, instance, name); });
}
