// Lists and changes driver parameters. The table DRIVERS contains the functions for each type of driver.
#include "rmapi/config/driver/DriverParams.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "common/Bytes.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/commands/Kdl.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/config/driver/Driver.h"
#include "rmapi/config/driver/DriverParamsRecords.h"

// ---- Selection by the type of the driver

namespace {
// The functions for one type of driver.
struct Driver {
    using List = RM_STATUS(HBA_NAME port, uint32_t* count);
    using Setter = RM_STATUS(HBA_NAME port, const char* request, uint32_t flags);

    uint32_t type;
    List* listGlobalParams;
    Setter* setGlobalInFile;
    Setter* setPortInFile;  // null if the configuration file cannot contain values for single ports
};
}  // namespace

static constexpr Driver DRIVERS[] = {
    {LINUX_UP_TO_7, GetDriverParamsGlobalLinuxV1, SdpLinuxPermGlobalV1, SdpLinuxPermSpecific},
    {LINUX_FROM_8, GetDriverParamsGlobalLinuxV2, SdpLinuxPermGlobalV2, nullptr},
    {VMWARE_7, GetDriverParamsGlobalVMware, SdpLinuxPermGlobalV1, SdpLinuxPermSpecific},
    {VMWARE_8, GetDriverParamsGlobalVMware, SdpLinuxPermGlobalV2, SdpLinuxPermSpecific},
    {VMWARE_13, GetDriverParamsGlobalVMware, SdpLinuxPermGlobalV2, SdpLinuxPermSpecific},
};

static const Driver* findDriverByType(uint32_t type)
{
    const Driver* driver =
        std::find_if(std::begin(DRIVERS), std::end(DRIVERS), [=](const Driver& row) { return row.type == type; });
    return driver == std::end(DRIVERS) ? nullptr : driver;
}

static RM_STATUS findDriverByPort(HBA_NAME port, const Driver*& driver)
{
    // If this feature cannot be read, continue with the next steps. They report for example an unknown port.
    uint32_t hasParams = 0;
    if (_IntGetHBAFeature(port, FEATURE_DRVPARAMS, &hasParams) == RM_STATUS_OK && !hasParams)
        return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
    const LocalAdapterHandle adapter(port);
    if (!adapter)
        return RM_STATUS_ERROR_WWN_FORMAT;
    uint32_t type = 0;
    if (const RM_STATUS status = GetDriverType(port, adapter.handle(), &type))
        return status;
    driver = findDriverByType(type);
    return driver ? RM_STATUS_OK : RM_STATUS_ERROR;
}

// Writes the parameters of one port to gDriverParamsBuf1. `count` receives their number.
RM_STATUS GetDriverParams(HBA_NAME port, uint32_t* count)
{
    // All drivers list the parameters of one port in the same way. So `driver` is only used to check the port.
    const Driver* driver;
    const RM_STATUS status = findDriverByPort(port, driver);
    return status != RM_STATUS_OK ? status : GetDriverParamsLinux(port, count);
}

// Writes the global parameters, which apply to all ports, to gDriverParamsBuf1. `count` receives their number.
RM_STATUS GetDriverParamsGlobal(HBA_NAME port, uint32_t* count)
{
    const Driver* driver;
    const RM_STATUS status = findDriverByPort(port, driver);
    return status != RM_STATUS_OK ? status : driver->listGlobalParams(port, count);
}

RM_STATUS SetDriverParam(HBA_NAME port, const char* request, uint32_t flags)
{
    const Driver* driver;
    const RM_STATUS status = findDriverByPort(port, driver);
    return status != RM_STATUS_OK ? status : SetDriverParamLinux(port, request, flags, driver->type);
}

// Writes the parameters of one port to gDriverParamsBuf1. `count` receives their number.
RM_STATUS GetDriverParamsLinux(HBA_NAME port, uint32_t* count)
{
    return listChangeableParams(port, PARAM_PER_PORT, count);
}

RM_STATUS SetDriverParamLinux(HBA_NAME port, const char* request, uint32_t flags, uint32_t driverType)
{
    const Driver* driver = findDriverByType(driverType);
    if (!driver)
        return RM_STATUS_ERROR;
    const bool isPermanent = flags & SET_PARAM_PERMANENT;
    Driver::Setter* setInFile = flags & SET_PARAM_GLOBAL ? driver->setGlobalInFile : driver->setPortInFile;
    if (isPermanent && !setInFile)
        return RM_STATUS_ERROR_NOT_SUPPORTED;

    // Some parameters cannot be changed in the running driver. The configuration file can be changed nevertheless.
    const RM_STATUS status = SdpLinuxDynamic(port, request, flags, driverType);
    if (!isPermanent || (status != RM_STATUS_OK && status != RM_STATUS_ERROR_PARAM_NOT_DYNAMIC))
        return status;
    return setInFile(port, request, flags);
}

// ---- Records

namespace {
// The format in which older drivers report a parameter.
struct ShortDriverParam {
    char name[16];
    uint32_t low;
    uint32_t high;
    uint32_t defaultValue;
    uint32_t current;
    uint16_t flags;
    uint16_t activation;
    char help[80];
};
static_assert(sizeof(ShortDriverParam) == 116);
}  // namespace

// Copies a record. The texts of the copy always end with a null character.
template <typename Param>
static RM_DriverParam copyToDriverParam(const Param& param)
{
    RM_DriverParam copy{.low = param.low,
                        .high = param.high,
                        .defaultValue = param.defaultValue,
                        .current = param.current,
                        .flags = param.flags,
                        .activation = param.activation};
    copyText(copy.name, param.name);
    copyText(copy.help, param.help);
    return copy;
}

int ConvertDriverParamsToGeneralFormat(RM_DriverParam* destination, const void* shortRecords, int count)
{
    const auto* bytes = static_cast<const uint8_t*>(shortRecords);
    for (int i = 0; i < count; ++i) {
        ShortDriverParam param;
        memcpy(&param, bytes + i * sizeof param, sizeof param);
        destination[i] = copyToDriverParam(param);
    }
    return count;
}

int CopyDriverParams(RM_DriverParam* destination, const RM_DriverParam* source, int count)
{
    std::transform(source, source + count, destination, copyToDriverParam<RM_DriverParam>);
    return count;
}

int SwapDriverParams(RM_DriverParam* destination, const RM_DriverParam* source, int count)
{
    std::transform(source, source + count, destination, [](const RM_DriverParam& param) {
        RM_DriverParam swapped = copyToDriverParam(param);
        for (uint32_t* number : {&swapped.low, &swapped.high, &swapped.defaultValue, &swapped.current})
            *number = byteSwap(*number);
        for (uint16_t* number : {&swapped.flags, &swapped.activation})
            *number = byteSwap(*number);
        return swapped;
    });
    return count;
}

// ---- The running driver

// Lists all parameters of a board. If `board` is BOARD_OF_PORT, uses the board of `port`.
RM_STATUS GetCfgParamUnix(int board, HBA_NAME port, RM_DriverParam* params, uint32_t* count)
{
    static_assert(MAX_DRIVER_PARAMS == KDL_MAX_PARAMETERS);
    *count = 0;
    if (board == BOARD_OF_PORT)
        if (const RM_STATUS status = findBoardOfPort(port, board))
            return status;
    KdlParameter listed[KDL_MAX_PARAMETERS];
    const int found = std::clamp(GetCfgParam(board, listed), 0, KDL_MAX_PARAMETERS);
    std::transform(listed, listed + found, params, copyToDriverParam<KdlParameter>);
    *count = static_cast<uint32_t>(found);
    return *count ? RM_STATUS_OK : RM_STATUS_ERROR_PARAM_IOCTL_GET;
}

// Changes a parameter in the running driver. `index` is the position of the parameter in the driver's list.
RM_STATUS SetCfgParamUnix(int board, HBA_NAME port, int index, uint32_t value)
{
    if (board == BOARD_OF_PORT)
        if (const RM_STATUS status = findBoardOfPort(port, board))
            return status;
    const int result = SetCfgParam(board, static_cast<uint32_t>(index), value);
    return result == KDL_OK ? RM_STATUS_OK : RM_STATUS_ERROR_PARAM_IOCTL_SET;
}
