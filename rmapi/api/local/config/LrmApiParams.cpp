// Functions for the parameters of the firmware and of the driver, for local ports.
#include <strings.h>

#include <algorithm>

#include "RmParams.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/config/driver/Driver.h"
#include "rmapi/config/driver/DriverParams.h"
#include "rmapi/config/port/FwParams.h"

// ---- Firmware

RM_STATUS LRM_GetFwParams(HBA_NAME port, RM_FwParam* params, uint32_t* count)
{
    return GetFwParams(port, params, count);
}

RM_STATUS LRM_SetFwParam(HBA_NAME port, RM_FwParam* param)
{
    return SetFwParam(port, param);
}

// Reads the counters of congestion management if `mode` is 0. All other modes are commands to the driver, which do not
// use the buffer.
RM_STATUS LRM_GetCongestStats(HBA_NAME port, void* buffer, uint32_t* size, uint8_t mode)
{
    return GetCongestStats(port, buffer, size, mode);
}

// ---- Driver

// Checks whether the port has driver parameters, and finds the type of its driver. Returns
// RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port has no driver parameters.
static RM_STATUS requireDriverParamsAndFindDriverType(const HBA_NAME& port, uint32_t& type)
{
    return lacksFeature(port, FEATURE_DRVPARAMS) ? RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED : findDriverType(port, &type);
}

using ReadList = RM_STATUS(HBA_NAME port, uint32_t* count);

// Calls `read`, which writes a list of parameters to gDriverParamsBuf1, and copies this list to the caller's buffer. If
// the buffer is too small, returns RM_STATUS_ERROR_BUFFER_TOO_SMALL, and sets `count` to the necessary capacity.
static RM_STATUS readDriverParamsIntoBuffer(ReadList* read, const HBA_NAME& port, RM_DriverParam* params,
                                            uint32_t* count)
{
    if (!count || (!params && *count))
        return RM_STATUS_ERROR_INVALID_ARG;
    const uint32_t capacity = *count;
    if (const RM_STATUS failed = read(port, count))
        return failed;
    if (*count > capacity)
        return RM_STATUS_ERROR_BUFFER_TOO_SMALL;
    std::copy_n(gDriverParamsBuf1, *count, params);
    return RM_STATUS_OK;
}

// Finds the driver parameter lun-queue-depth in a list. Returns null if the list does not contain it.
static RM_DriverParam* findQueueDepth(RM_DriverParam* params, uint32_t count)
{
    RM_DriverParam* end = params + count;
    RM_DriverParam* found = std::find_if(
        params, end, [](const RM_DriverParam& param) { return strcasecmp(param.name, "lun-queue-depth") == 0; });
    return found == end ? nullptr : found;
}

// Writes the driver's global queue depth to `params`, the list of a port's parameters. Does nothing if each port has
// its own queue depth. This is the case if the queue depth can be changed without a restart (PARAM_AT_ONCE).
static void replaceQueueDepthByGlobalValue(const HBA_NAME& port, RM_DriverParam* params, uint32_t count)
{
    RM_DriverParam* portDepth = findQueueDepth(params, count);
    if (!portDepth || portDepth->activation == PARAM_AT_ONCE)
        return;
    uint32_t globalCount = MAX_DRIVER_PARAMS;
    if (GetDriverParamsGlobal(port, &globalCount) != RM_STATUS_OK)  // writes the list to gDriverParamsBuf1
        return;
    if (const RM_DriverParam* globalDepth = findQueueDepth(gDriverParamsBuf1, globalCount))
        portDepth->current = globalDepth->current;
}

RM_STATUS LRM_GetDriverParams(HBA_NAME port, RM_DriverParam* params, uint32_t* count)
{
    uint32_t driverType = 0;
    if (const RM_STATUS failed = requireDriverParamsAndFindDriverType(port, driverType))
        return failed;
    if (const RM_STATUS failed = readDriverParamsIntoBuffer(GetDriverParams, port, params, count))
        return failed;
    // From version 8 on, the driver can use the same queue depth for all ports.
    if (driverType == LINUX_FROM_8)
        replaceQueueDepthByGlobalValue(port, params, *count);
    return RM_STATUS_OK;
}

RM_STATUS LRM_GetDriverParamsGlobal(HBA_NAME port, RM_DriverParam* params, uint32_t* count)
{
    uint32_t unusedType = 0;  // the call only checks whether the port has driver parameters
    if (const RM_STATUS failed = requireDriverParamsAndFindDriverType(port, unusedType))
        return failed;
    return readDriverParamsIntoBuffer(GetDriverParamsGlobal, port, params, count);
}

// Changes a driver parameter. `request` looks like "lun-queue-depth=30". `flags` can contain SET_PARAM_GLOBAL, for all
// ports of the host, and SET_PARAM_PERMANENT, for a change that remains when the driver is loaded again.
RM_STATUS LRM_SetDriverParam(HBA_NAME port, const char* request, int flags)
{
    return SetDriverParam(port, request, uint32_t(flags));
}
