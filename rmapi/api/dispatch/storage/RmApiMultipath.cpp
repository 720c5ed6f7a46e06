// The public functions for multipath drivers. Only remote hosts can have such a driver.
#include "RmMultipath.h"
#include "rmapi/api/dispatch/Call.h"
#include "rmapi/remote/requests/storage/RrmApiMultipath.h"

// Most functions return this status for local ports.
static constexpr RM_STATUS NO_LOCAL_MULTIPATH_DRIVER = RM_STATUS_ERROR_NOT_SUPPORTED;

// Counts the routes of the multipath driver. A route combines the paths to a storage device.
RM_STATUS RM_mplGetRouteListCount(HBA_NAME host, HBA_NAME port, int32_t* count)
{
    return Call(host, port, count).runLocalOrRemote(NO_LOCAL_MULTIPATH_DRIVER, RRM_mplGetRouteListCount);
}

// Lists the routes of the multipath driver. A route combines the paths to a storage device.
RM_STATUS RM_mplGetRouteList(HBA_NAME host, HBA_NAME port, _RM_MPL_ROUTE_LIST* list)
{
    return Call(host, port, list).runLocalOrRemote(NO_LOCAL_MULTIPATH_DRIVER, RRM_mplGetRouteList);
}

// Lists the routes that the multipath driver calls "free". Only the documentation of the driver says when a route is
// free.
RM_STATUS RM_mplGetFreeRouteList(HBA_NAME host, HBA_NAME port, _RM_MPL_ROUTE_LIST* list)
{
    return Call(host, port, list).runLocalOrRemote(NO_LOCAL_MULTIPATH_DRIVER, RRM_mplGetFreeRouteList);
}

// Deletes a route of the multipath driver. A route combines the paths to a storage device.
RM_STATUS RM_mplDeleteRoute(HBA_NAME host, HBA_NAME port, const _RM_MPL_DEVICE_ID* route)
{
    return Call(host, port, route).runLocalOrRemote(NO_LOCAL_MULTIPATH_DRIVER, RRM_mplDeleteRoute);
}

// Lists the ways in which a route of the multipath driver can use its paths.
RM_STATUS RM_mplGetRouteControlTypes(HBA_NAME host, HBA_NAME port, _RM_MPL_CONTROL_TYPES* types)
{
    return Call(host, port, types).runLocalOrRemote(NO_LOCAL_MULTIPATH_DRIVER, RRM_mplGetRouteControlTypes);
}

// Reads how a route of the multipath driver uses its paths.
RM_STATUS RM_mplGetRouteControl(HBA_NAME host, HBA_NAME port, const _RM_MPL_DEVICE_ID* route,
                                _RM_MPL_ROUTE_CONTROL* control, uint32_t size)
{
    return Call(host, port, route, control, size).runLocalOrRemote(NO_LOCAL_MULTIPATH_DRIVER, RRM_mplGetRouteControl);
}

// Changes how a route of the multipath driver uses its paths.
RM_STATUS RM_mplSetRouteControl(HBA_NAME host, HBA_NAME port, const _RM_MPL_DEVICE_ID* route,
                                const _RM_MPL_ROUTE_CONTROL* control)
{
    return Call(host, port, route, control).runLocalOrRemote(NO_LOCAL_MULTIPATH_DRIVER, RRM_mplSetRouteControl);
}

// Lists the paths that belong to a route of the multipath driver. The caller sets list->routeId to this route.
RM_STATUS RM_mplGetPathList(HBA_NAME host, HBA_NAME port, _RM_MPL_PATH_LIST* list)
{
    return Call(host, port, list).runLocalOrRemote(NO_LOCAL_MULTIPATH_DRIVER, RRM_mplGetPathList);
}

// Counts the paths that neither the multipath driver nor the operating system uses.
RM_STATUS RM_mplGetFreePathListCount(HBA_NAME host, HBA_NAME port, int32_t* count)
{
    return Call(host, port, count).runLocalOrRemote(NO_LOCAL_MULTIPATH_DRIVER, RRM_mplGetFreePathListCount);
}

// Lists the paths that neither the multipath driver nor the operating system uses.
RM_STATUS RM_mplGetFreePathList(HBA_NAME host, HBA_NAME port, _RM_MPL_PATH_LIST* list)
{
    if (!list)
        return RM_STATUS_ERROR_INVALID_ARG;
    list->routeId = {};  // free paths belong to no route
    return Call(host, port, list).runLocalOrRemote(NO_LOCAL_MULTIPATH_DRIVER, RRM_mplGetFreePathList);
}

// Lists the paths that the operating system uses directly, without the multipath driver.
RM_STATUS RM_mplGetExportedPaths(HBA_NAME host, HBA_NAME port, _RM_MPL_PATH_LIST* list)
{
    return Call(host, port, list).runLocalOrRemote(NO_LOCAL_MULTIPATH_DRIVER, RRM_mplGetExportedPaths);
}

// Counts the paths to a storage device that the multipath driver does not use: the exported paths if `selector` is 0,
// or the free paths if it is 1.
RM_STATUS RM_mplGetDevicePathListCount(HBA_NAME host, HBA_NAME port, const _RM_MPL_DEVICE_ID* device, int32_t* count,
                                       int32_t selector)
{
    return Call(host, port, device, count, selector)
        .runLocalOrRemote(NO_LOCAL_MULTIPATH_DRIVER, RRM_mplGetDevicePathListCount);
}

// Lists the paths that RM_mplGetDevicePathListCount() counts: exported paths, which the operating system uses without
// the multipath driver, or free paths. Despite its name, list->routeId contains the storage device.
RM_STATUS RM_mplGetDevicePathList(HBA_NAME host, HBA_NAME port, _RM_MPL_PATH_LIST* list, int32_t selector)
{
    return Call(host, port, list, selector).runLocalOrRemote(NO_LOCAL_MULTIPATH_DRIVER, RRM_mplGetDevicePathList);
}

// Creates a route: the multipath driver then combines several paths to the same storage device.
RM_STATUS RM_mplCreateRoute(HBA_NAME host, HBA_NAME port, const _RM_MPL_PATH_LIST* list,
                            const _RM_MPL_ROUTE_CONTROL* control)
{
    return Call(host, port, list, control).runLocalOrRemote(NO_LOCAL_MULTIPATH_DRIVER, RRM_mplCreateRoute);
}

// Adds paths to a route of the multipath driver. The caller sets list->routeId to this route.
RM_STATUS RM_mplAddPathListToRoute(HBA_NAME host, HBA_NAME port, const _RM_MPL_PATH_LIST* list)
{
    return Call(host, port, list).runLocalOrRemote(NO_LOCAL_MULTIPATH_DRIVER, RRM_mplAddPathListToRoute);
}

// Removes paths from a route of the multipath driver. The caller sets list->routeId to this route.
RM_STATUS RM_mplRemovePathListFromRoute(HBA_NAME host, HBA_NAME port, const _RM_MPL_PATH_LIST* list)
{
    return Call(host, port, list).runLocalOrRemote(NO_LOCAL_MULTIPATH_DRIVER, RRM_mplRemovePathListFromRoute);
}

// Exports free paths: the operating system then uses them directly, without the multipath driver.
RM_STATUS RM_mplExportPaths(HBA_NAME host, HBA_NAME port, const _RM_MPL_PATH_LIST* list)
{
    return Call(host, port, list).runLocalOrRemote(NO_LOCAL_MULTIPATH_DRIVER, RRM_mplExportPaths);
}

// Takes exported paths away from the operating system, and gives them back to the multipath driver.
RM_STATUS RM_mplImportPaths(HBA_NAME host, HBA_NAME port, const _RM_MPL_PATH_LIST* list)
{
    return Call(host, port, list).runLocalOrRemote(NO_LOCAL_MULTIPATH_DRIVER, RRM_mplImportPaths);
}

// Reads the state and the counters of a path of the multipath driver. `validationId` identifies the storage device.
RM_STATUS RM_mplGetPathStatus(HBA_NAME host, HBA_NAME port, const _RM_MPL_DEVICE_ID* pathId,
                              const _RM_MPL_DEVICE_ID* validationId, _RM_MPL_PATH_STATUS* status)
{
    return Call(host, port, pathId, validationId, status)
        .runLocalOrRemote(NO_LOCAL_MULTIPATH_DRIVER, RRM_mplGetPathStatus);
}

// Changes the state or a counter of a path of the multipath driver. `validationId` identifies the storage device.
RM_STATUS RM_mplSetPathStatus(HBA_NAME host, HBA_NAME port, const _RM_MPL_DEVICE_ID* pathId,
                              const _RM_MPL_DEVICE_ID* validationId, const _RM_MPL_PATH_STATUS* status)
{
    return Call(host, port, pathId, validationId, status)
        .runLocalOrRemote(NO_LOCAL_MULTIPATH_DRIVER, RRM_mplSetPathStatus);
}

// Reads a description of a path of the multipath driver. `validationId` identifies the storage device.
RM_STATUS RM_mplGetPathInfo(HBA_NAME host, HBA_NAME port, const _RM_MPL_DEVICE_ID* pathId,
                            const _RM_MPL_DEVICE_ID* validationId, _RM_MPL_PATH_INFO* info)
{
    return Call(host, port, pathId, validationId, info).runLocalOrRemote(NO_LOCAL_MULTIPATH_DRIVER, RRM_mplGetPathInfo);
}

// Reads whether a host has the multipath driver Rendlow, and its version. `enabled` receives 0 if the host has no
// multipath driver. Any other number says how the driver identifies paths.
RM_STATUS RM_IsHostRendlowEnabled(HBA_NAME host, HBA_NAME port, int32_t* enabled, char* version)
{
    return Call(host, port, enabled, version).runLocalOrRemote(NO_LOCAL_MULTIPATH_DRIVER, RRM_IsHostRendlowEnabled);
}

// Lists the ports that the multipath driver uses.
RM_STATUS RM_mplGetPortList(HBA_NAME host, HBA_NAME port, _RM_MPL_PORT_LIST* list)
{
    return Call(host, port, list).runLocalOrRemote(NO_LOCAL_MULTIPATH_DRIVER, RRM_mplGetPortList);
}

// Reads the parameters of the multipath driver.
RM_STATUS RM_mplGetCfgParam(HBA_NAME host, HBA_NAME port, _RM_MPL_CFG_PARAM* params, uint32_t* count)
{
    return Call(host, port, params, count).runLocalOrRemote(NO_LOCAL_MULTIPATH_DRIVER, RRM_mplGetCfgParam);
}

// Sets the parameters "hbeat-interval" and "hbeat-fail" of the multipath driver.
RM_STATUS RM_mplSetCfgParam(HBA_NAME host, HBA_NAME port, uint32_t heartbeatInterval, uint32_t heartbeatFailures)
{
    return Call(host, port, heartbeatInterval, heartbeatFailures)
        .runLocalOrRemote(NO_LOCAL_MULTIPATH_DRIVER, RRM_mplSetCfgParam);
}

// Reads the udev name of a disk from the multipath driver.
RM_STATUS RM_getUdevDeviceName(HBA_NAME host, HBA_NAME port, const char* device, char* udevName)
{
    return Call(host, port, device, udevName).runLocalOrRemote(NO_LOCAL_MULTIPATH_DRIVER, RRM_getUdevDeviceName);
}

// Reads the number that the adapter's driver has given to a port.
RM_STATUS RM_mplGetAdapterDriverDeviceInstance(HBA_NAME host, HBA_NAME port, int32_t* instance)
{
    return Call(host, port, instance)
        .runLocalOrRemote(LRM_mplGetAdapterDriverDeviceInstance, RRM_mplGetAdapterDriverDeviceInstance);
}

// Finds the port to which the adapter's driver has given a number.
RM_STATUS RM_mplGetAdapterWwn(HBA_NAME host, HBA_NAME port, int32_t instance, HBA_NAME* name)
{
    return Call(host, port, instance, name).runLocalOrRemote(LRM_mplGetAdapterWwn, RRM_mplGetAdapterWwn);
}
