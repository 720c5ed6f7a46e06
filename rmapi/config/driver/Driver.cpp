#include "rmapi/config/driver/Driver.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <string>
#include <vector>

#include "common/FieldText.h"
#include "common/Log.h"
#include "rmapi/adapters/boards/LocalPort.h"
#include "rmapi/adapters/readings/Readings.h"
#include "rmapi/config/driver/DriverParams.h"

// ---- Driver type

RM_STATUS GetDriverType(HBA_NAME port, HBA_HANDLE handle, uint32_t* type)
{
    return GetLinuxDriverType(port, handle, type);
}

RM_STATUS GetLinuxDriverType(HBA_NAME port, HBA_HANDLE, uint32_t* type)
{
    constexpr size_t MAX_VERSION_LENGTH = 64;
    constexpr int LAST_LEGACY_MAJOR = 7;
    *type = LINUX_UP_TO_7;
    std::string version;
    if (const RM_STATUS failed = readDriverVersion(port, version)) {
        trace(TRACE_DETAIL, "error back from  buildHbaAttributes; status = %x\n", failed);
        return failed;
    }
    // The major number ends at the first dot. If the first 64 characters contain no dot, the text is not a version.
    const bool hasMajorNumber = version.find('.') < MAX_VERSION_LENGTH;
    if (hasMajorNumber && atoi(version.c_str()) > LAST_LEGACY_MAJOR)
        *type = LINUX_FROM_8;
    return RM_STATUS_OK;
}

// Does not read the version of the driver: always returns the type of the older drivers. GetDriverType() reads the real
// type.
RM_STATUS GetDriverTypeByBoard(int, uint32_t* type)
{
    *type = LINUX_UP_TO_7;
    return RM_STATUS_OK;
}

RM_STATUS findDriverType(HBA_NAME port, uint32_t* type)
{
    const LocalAdapterHandle adapter(port);
    if (!adapter)  // this host has no port with this name
        return RM_STATUS_ERROR_WWN_FORMAT;
    const RM_STATUS status = GetDriverType(port, adapter.handle(), type);
    return status == RM_STATUS_OK ? RM_STATUS_OK : RM_STATUS_ERROR_DRIVER_TYPE;
}

// Returns 1 if the parameter is not 0 for another port of the same adapter. Returns 0 if it is 0 for all other ports,
// or if a value cannot be read.
uint32_t IsDrvParamSetOnHBAPorts(HBA_NAME port, const char* name)
{
    const int boardOfPort = RizGetBoardNumber(&port);
    std::vector<int> otherBoards;
    if (boardOfPort < 0 || findBoardsOfAdapter(boardOfPort, otherBoards) != RM_STATUS_OK)
        return 0;
    std::erase(otherBoards, boardOfPort);
    for (const int board : otherBoards) {
        HBA_NAME otherPort;
        uint32_t* value = nullptr;
        if (RizGetWwpn(board, &otherPort) != RM_STATUS_OK || getDriverParamVal(otherPort, name, &value) != RM_STATUS_OK)
            return 0;
        if (*value)
            return 1;
    }
    return 0;
}

// Not supported, because this name only exists on Windows.
int GetWinDriverNameByBoard(int, char*)
{
    constexpr int NOT_SUPPORTED = 1;
    return NOT_SUPPORTED;
}

// ---- Driver parameters

// Replaces underscores by hyphens, because callers and the driver may write the same name differently.
static std::string normalizeParamName(std::string name)
{
    std::replace(name.begin(), name.end(), '_', '-');
    return name;
}

// Returns a failure for example if another process holds the port's semaphore.
static RM_STATUS checkPortIsAvailable(HBA_NAME port)
{
    const LocalAdapterHandle adapter(port);
    if (!adapter)
        return RM_STATUS_ERROR_WWN_FORMAT;
    uint32_t unusedType = 0;
    return GetDriverType(port, adapter.handle(), &unusedType);
}

RM_STATUS GetDriverParamValue(HBA_NAME port, const char* name, uint32_t* value)
{
    if (const RM_STATUS failed = checkPortIsAvailable(port))
        return failed;
    std::vector<RM_DriverParam> params(MAX_DRIVER_PARAMS);
    uint32_t count = MAX_DRIVER_PARAMS;
    if (GetCfgParamUnix(BOARD_OF_PORT, port, params.data(), &count) != RM_STATUS_OK)
        return RM_STATUS_ERROR;
    params.resize(std::min<size_t>(count, params.size()));

    const std::string normalizedName = normalizeParamName(name);
    const auto param = std::find_if(params.begin(), params.end(), [&](const RM_DriverParam& candidate) {
        return normalizeParamName(std::string(fieldText(candidate.name))) == normalizedName;
    });
    if (param == params.end())
        return RM_STATUS_ERROR_PARAM_INTERNAL;
    *value = param->current;
    return RM_STATUS_OK;
}

// Writes the parameters of the driver to gDriverParamsBuf1. `count` receives their number.
static RM_STATUS readDriverParamsIntoGlobalBuffer(HBA_NAME port, uint32_t& count)
{
    const RM_STATUS status = GetDriverParams(port, &count);
    // gDriverParamsBuf1 has space for all parameters. But GetDriverParams() also reads the driver version from the HBA
    // API, which can return the first of these two status codes. Then try once again.
    const bool mustRepeat = status == RM_STATUS_ERROR_MORE_DATA || status == RM_STATUS_ERROR_BUFFER_TOO_SMALL;
    return mustRepeat ? GetDriverParams(port, &count) : status;
}

// Finds the current value of a driver parameter. `*value` receives a pointer to the value in gDriverParamsBuf1.
RM_STATUS getDriverParamVal(HBA_NAME port, const char* name, uint32_t** value)
{
    // The type of the driver is not needed. But this call checks whether the port is available. For example, it fails
    // if another process holds the port's semaphore.
    uint32_t unusedType = 0, count = 0;
    if (const RM_STATUS failed = findDriverType(port, &unusedType))
        return failed;
    if (const RM_STATUS failed = readDriverParamsIntoGlobalBuffer(port, count))
        return failed;
    RM_DriverParam* end = gDriverParamsBuf1 + std::min<uint32_t>(count, MAX_DRIVER_PARAMS);
    RM_DriverParam* found =
        std::find_if(gDriverParamsBuf1, end, [&](const RM_DriverParam& param) { return !strcmp(param.name, name); });
    if (found == end) {
        trace(TRACE_DETAIL, "getDriverParamVal: driver param %s not found", name);
        return RM_STATUS_ERROR_NOT_SUPPORTED;
    }
    *value = &found->current;
    return RM_STATUS_OK;
}
