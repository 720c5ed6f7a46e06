#include "rmapi/storage/Bindings.h"

#include <string>

#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/boards/Families.h"
#include "rmapi/config/driver/Driver.h"
#include "rmapi/config/driver/DriverParams.h"
#include "rmapi/storage/DriverTypes.h"

// ---- Binding methods, which are set by parameters of the driver

// This type of driver does not report parameters that have their default value.
static constexpr uint32_t DRIVER_WITHOUT_DEFAULTS = SOLARIS_INITIATOR;

static constexpr struct {
    uint32_t parameterValue;  // of fcp-bind-method
    uint32_t flag;            // of RM_BindingSupport
} BIND_METHODS[] = {{1, BIND_TO_WWNN}, {2, BIND_TO_WWPN}, {3, BIND_TO_D_ID}, {4, BIND_TO_AL_PA}};

// Reads by which method the running driver binds targets, for example by their port names. The flags are values of
// RM_BindingSupport.
RM_STATUS GetCurrentBindingSupport(HBA_NAME port, HBA_HANDLE handle, uint32_t* flags)
{
    constexpr uint32_t DEFAULT_METHOD = 2;
    *flags = 0;
    if (RizGetBoardNumber(&port) < 0)
        return RM_STATUS_ERROR_INVALID_HANDLE;
    if (IsTargetModeUsingWWN(&port))
        return RM_STATUS_ERROR_TARGET_MODE;
    uint32_t type = 0;
    if (const RM_STATUS failed = GetDriverType(port, handle, &type))
        return failed;
    // If this type of driver does not support bindings, no flag is set.
    if (getBindingSupportOfDriver(type) != Bindings::InDriver)
        return RM_STATUS_OK;

    // Some drivers do not report parameters that have their default value. For them, any failed read of "automap" means
    // the default value 0. But "fcp-bind-method" only has its default value if the status says that it is missing.
    const bool reportsDefaultValues = type != DRIVER_WITHOUT_DEFAULTS;
    uint32_t automap = 0, method = 0;
    const RM_STATUS failed = GetDriverParamValue(port, "automap", &automap);
    if (failed && reportsDefaultValues)
        return failed;
    RM_STATUS status = GetDriverParamValue(port, "fcp-bind-method", &method);
    const bool isMissing = status == RM_STATUS_ERROR_PARAM_INTERNAL;
    if (isMissing && !reportsDefaultValues) {
        method = DEFAULT_METHOD;
        status = RM_STATUS_OK;
    }
    *flags = automap ? BIND_AUTOMAP : 0;
    for (const auto& bindMethod : BIND_METHODS)
        if (bindMethod.parameterValue == method)
            *flags |= bindMethod.flag;
    return status;  // BIND_AUTOMAP can be set even if the method could not be read
}

RM_STATUS GetLinuxBindingSupport(HBA_HANDLE, HBA_NAME, uint32_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

// Sets the binding method and automatic mapping in the driver's configuration file. `flags` contains values of
// RM_BindingSupport.
RM_STATUS SetLinuxBindingSupport(HBA_HANDLE, HBA_NAME port, uint32_t flags)
{
    const int board = RizGetBoardNumber(&port);
    if (board < 0 || board >= MAX_BOARDS)
        return RM_STATUS_ERROR_INVALID_HANDLE;
    const uint32_t methodFlag = flags & ~uint32_t{BIND_AUTOMAP};
    // Find the number of the method. 0 means that the flags contain no known method.
    uint32_t method = 0;
    for (const auto& bindMethod : BIND_METHODS)
        if (bindMethod.flag == methodFlag)
            method = bindMethod.parameterValue;
    if (methodFlag && !method)
        return RM_STATUS_ERROR_INVALID_ARG;

    const std::string prefix = "frfc" + std::to_string(adapters[board].driverInstance);
    const std::string methodKey = prefix + "_fcp_bind_method", automapKey = prefix + "_automap";
    const auto formatSetting = [](const std::string& key, uint32_t value) {
        return "int " + key + " = " + std::to_string(value) + ";\n";
    };
    bool methodFound = false, automapFound = false;
    const RM_STATUS failed = changeDriverConfigFile([&](const std::string& option, std::string& line) {
        const bool isMethod = option == methodKey, isAutomap = option == automapKey;
        if (methodFound && automapFound)  // both settings are done, so further lines do not change
            return false;
        if (isMethod && method)  // without a known method in the flags, the present method remains
            line = formatSetting(option, method);
        if (isAutomap)
            line = formatSetting(option, flags & BIND_AUTOMAP ? 1 : 0);
        methodFound |= isMethod;
        automapFound |= isAutomap;
        return isMethod || isAutomap;  // true if this line is one of the wanted settings
    });
    return !failed && methodFound && automapFound ? RM_STATUS_OK : RM_STATUS_ERROR;
}

// ---- Bindings, depending on the type of driver

// Reads the range of SCSI bus numbers and SCSI target numbers that a binding can use.
RM_STATUS GetRangeValue(HBA_NAME port, HBA_HANDLE handle, RM_BindingRange* range)
{
    constexpr uint32_t LAST_BUS = 3, LAST_BUS_OF_LARGE_BOARDS = 7;
    uint32_t type = 0;
    if (const RM_STATUS failed = GetDriverType(port, handle, &type))
        return failed;
    const DriverTraits* driver = findDriverTraits(type);
    if (!driver)  // does not occur on Linux, where all types of driver are known
        return RM_STATUS_OK;
    *range = {.maxTarget = driver->maxTarget};
    if (driver->hasSeveralBuses) {  // only drivers of other operating systems
        const int board = RizGetBoardNumber(&port);
        const bool isLargeBoard = isPellixBlade(board) || IsPellixEnterprise(board) || IsDrusselUsingBoardNum(board);
        range->maxBus = isLargeBoard ? LAST_BUS_OF_LARGE_BOARDS : LAST_BUS;
    }
    return RM_STATUS_OK;
}

RM_STATUS GetCurrentPersistentBindings(HBA_NAME port, HBA_HANDLE handle, RM_BindingList* list)
{
    const int board = RizGetBoardNumber(&port);
    if (board < 0)
        return RM_STATUS_ERROR_INVALID_HANDLE;
    uint32_t type = 0;
    if (const RM_STATUS failed = GetDriverType(port, handle, &type))
        return failed;
    switch (getBindingSupportOfDriver(type)) {
        case Bindings::InDriver:
            return GetUnixCurPersistentBindings(board, list);
        case Bindings::TargetMode:
            return RM_STATUS_ERROR_TARGET_MODE;
        // Drivers of some other operating systems have no bindings. For them, the list stays unchanged. On Linux, this
        // case does not occur.
        default:
            return RM_STATUS_OK;
    }
}

// Adds bindings to the running driver. They are in force immediately. The field nodeState of each entry receives the
// status of this binding.
RM_STATUS SetPersistentBindingsImmediate(HBA_NAME port, RM_BindingList* list)
{
    const LocalAdapterHandle adapter(port);
    if (!adapter)
        return RM_STATUS_ERROR_WWN_FORMAT;
    uint32_t type = 0;
    if (const RM_STATUS failed = GetDriverType(port, adapter.handle(), &type))
        return failed;
    switch (getBindingSupportOfDriver(type)) {
        case Bindings::InDriver:
            return SetUnixPbindingsImmediate(port, adapter.handle(), list);
        case Bindings::TargetMode:
            return RM_STATUS_ERROR_TARGET_MODE;
        // Drivers of some other operating systems have no bindings, so there is nothing to do. On Linux, this case does
        // not occur.
        default:
            return RM_STATUS_OK;
    }
}

// ---- Bindings through the HBA API

template <typename Call, typename... Arguments>
static RM_STATUS callUnlessTargetMode(Call call, HBA_HANDLE handle, const HBA_NAME& port, Arguments... arguments)
{
    return IsTargetModeUsingWWN(&port) ? RM_STATUS_ERROR_TARGET_MODE : call(handle, toHbaWwn(port), arguments...);
}

// Reads by which methods the port can bind targets.
RM_STATUS Riz_GetBindingCapability(HBA_HANDLE handle, HBA_NAME port, uint32_t* capability)
{
    return callUnlessTargetMode(HBA_GetBindingCapability, handle, port, capability);
}

RM_STATUS Riz_GetPersistentBindingV2(HBA_HANDLE handle, HBA_NAME port, HBA_FCPBINDING2* binding)
{
    return callUnlessTargetMode(HBA_GetPersistentBindingV2, handle, port, binding);
}

// Adds persistent bindings to the port through the HBA API.
RM_STATUS Riz_SetPersistentBindingV2(HBA_HANDLE handle, HBA_NAME port, HBA_FCPBINDING2* binding)
{
    return callUnlessTargetMode(HBA_SetPersistentBindingV2, handle, port, binding);
}

RM_STATUS Riz_RemovePersistentBinding(HBA_HANDLE handle, HBA_NAME port, HBA_FCPBINDING2* binding)
{
    return callUnlessTargetMode(HBA_RemovePersistentBinding, handle, port, binding);
}

RM_STATUS Riz_RemoveAllPersistentBindings(HBA_HANDLE handle, HBA_NAME port)
{
    return callUnlessTargetMode(HBA_RemoveAllPersistentBindings, handle, port);
}

// ---- Functions that have no effect on this platform

// Does nothing, and always succeeds. On Linux, GetCurrentBindingSupport() reads the binding method.
RM_STATUS Riz_GetBindingSupport(HBA_HANDLE, HBA_NAME, uint32_t*)
{
    return RM_STATUS_OK;
}

// Does nothing, and always succeeds. On Linux, SetLinuxBindingSupport() changes the binding method.
RM_STATUS Riz_SetBindingSupport(HBA_HANDLE, HBA_NAME, uint32_t)
{
    return RM_STATUS_OK;
}

// Reads the state of automatic persistent bindings (PB), which are not supported.
RM_STATUS AutoPBState(uint32_t* state)
{
    constexpr uint32_t NOT_SUPPORTED = 4;
    *state = NOT_SUPPORTED;
    return RM_STATUS_OK;
}

// Returns a failure, because automatic persistent bindings (PB) are not supported.
RM_STATUS AutoPBConfigure(uint32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS RIZ_GetAllFCTargetPorts(HBA_NAME, void*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
