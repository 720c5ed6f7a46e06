// Requests to the multipath driver of a remote host. RmMultipath.h describes the arguments and status codes.
#pragma once

#include "RmMultipath.h"

RM_API RM_STATUS RRM_mplGetRouteListCount(HBA_NAME host, HBA_NAME port, int32_t* count);
RM_API RM_STATUS RRM_mplGetRouteList(HBA_NAME host, HBA_NAME port, _RM_MPL_ROUTE_LIST* list);
RM_API RM_STATUS RRM_mplGetFreeRouteList(HBA_NAME host, HBA_NAME port, _RM_MPL_ROUTE_LIST* list);
RM_API RM_STATUS RRM_mplDeleteRoute(HBA_NAME host, HBA_NAME port, const _RM_MPL_DEVICE_ID* route);
RM_API RM_STATUS RRM_mplGetRouteControlTypes(HBA_NAME host, HBA_NAME port, _RM_MPL_CONTROL_TYPES* types);
RM_API RM_STATUS RRM_mplGetRouteControl(HBA_NAME host, HBA_NAME port, const _RM_MPL_DEVICE_ID* route,
                                        _RM_MPL_ROUTE_CONTROL* control, uint32_t size);
RM_API RM_STATUS RRM_mplSetRouteControl(HBA_NAME host, HBA_NAME port, const _RM_MPL_DEVICE_ID* route,
                                        const _RM_MPL_ROUTE_CONTROL* control);
RM_API RM_STATUS RRM_mplGetPathList(HBA_NAME host, HBA_NAME port, _RM_MPL_PATH_LIST* list);
RM_API RM_STATUS RRM_mplGetFreePathListCount(HBA_NAME host, HBA_NAME port, int32_t* count);
RM_API RM_STATUS RRM_mplGetFreePathList(HBA_NAME host, HBA_NAME port, _RM_MPL_PATH_LIST* list);
RM_API RM_STATUS RRM_mplGetExportedPaths(HBA_NAME host, HBA_NAME port, _RM_MPL_PATH_LIST* list);
RM_API RM_STATUS RRM_mplGetDevicePathListCount(HBA_NAME host, HBA_NAME port, const _RM_MPL_DEVICE_ID* device,
                                               int32_t* count, int32_t selector);
RM_API RM_STATUS RRM_mplGetDevicePathList(HBA_NAME host, HBA_NAME port, _RM_MPL_PATH_LIST* list, int32_t selector);
RM_API RM_STATUS RRM_mplCreateRoute(HBA_NAME host, HBA_NAME port, const _RM_MPL_PATH_LIST* list,
                                    const _RM_MPL_ROUTE_CONTROL* control);
RM_API RM_STATUS RRM_mplAddPathListToRoute(HBA_NAME host, HBA_NAME port, const _RM_MPL_PATH_LIST* list);
RM_API RM_STATUS RRM_mplRemovePathListFromRoute(HBA_NAME host, HBA_NAME port, const _RM_MPL_PATH_LIST* list);
RM_API RM_STATUS RRM_mplExportPaths(HBA_NAME host, HBA_NAME port, const _RM_MPL_PATH_LIST* list);
RM_API RM_STATUS RRM_mplImportPaths(HBA_NAME host, HBA_NAME port, const _RM_MPL_PATH_LIST* list);
RM_API RM_STATUS RRM_mplGetPathStatus(HBA_NAME host, HBA_NAME port, const _RM_MPL_DEVICE_ID* path,
                                      const _RM_MPL_DEVICE_ID* device, _RM_MPL_PATH_STATUS* status);
RM_API RM_STATUS RRM_mplSetPathStatus(HBA_NAME host, HBA_NAME port, const _RM_MPL_DEVICE_ID* path,
                                      const _RM_MPL_DEVICE_ID* device, const _RM_MPL_PATH_STATUS* status);
RM_API RM_STATUS RRM_mplGetPathInfo(HBA_NAME host, HBA_NAME port, const _RM_MPL_DEVICE_ID* path,
                                    const _RM_MPL_DEVICE_ID* device, _RM_MPL_PATH_INFO* info);
RM_API RM_STATUS RRM_IsHostRendlowEnabled(HBA_NAME host, HBA_NAME port, int32_t* enabled, char* version);
RM_API RM_STATUS RRM_mplGetPortList(HBA_NAME host, HBA_NAME port, _RM_MPL_PORT_LIST* list);
RM_API RM_STATUS RRM_mplGetCfgParam(HBA_NAME host, HBA_NAME port, _RM_MPL_CFG_PARAM* params, uint32_t* count);
RM_API RM_STATUS RRM_mplSetCfgParam(HBA_NAME host, HBA_NAME port, uint32_t first, uint32_t second);
RM_API RM_STATUS RRM_getUdevDeviceName(HBA_NAME host, HBA_NAME port, const char* device, char* udevName);
RM_API RM_STATUS RRM_mplGetAdapterDriverDeviceInstance(HBA_NAME host, HBA_NAME port, int32_t* instance);
RM_API RM_STATUS RRM_mplGetAdapterWwn(HBA_NAME host, HBA_NAME port, int32_t instance, HBA_NAME* name);
