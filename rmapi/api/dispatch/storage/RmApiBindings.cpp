// The public functions for persistent bindings. Each function calls its implementation for local ports, for remote
// ports or for CIM hosts (see Dispatch.h).
#include "RmBindings.h"
#include "rmapi/api/dispatch/Call.h"
#include "rmapi/remote/requests/storage/RrmApiBindings.h"

RM_STATUS RM_GetBindingCapability(HBA_NAME host, HBA_NAME port, uint32_t* capability)
{
    return Call(host, port, capability)
        .runLocalRemoteOrCim(LRM_GetBindingCapability, RRM_GetBindingCapability, NOT_SUPPORTED_FOR_CIM_HOSTS);
}

RM_STATUS RM_GetBindingSupport(HBA_NAME host, HBA_NAME port, int source, int32_t* support)
{
    // The bindings of a CIM host cannot be read. The caller receives a value that means "unknown", and no failure.
    constexpr int32_t UNKNOWN_SUPPORT = -1;
    const auto reportUnknownForCimHost = [&]() -> RM_STATUS {
        if (!support)
            return RM_STATUS_ERROR_INVALID_ARG;
        *support = UNKNOWN_SUPPORT;
        return RM_STATUS_OK;
    };
    return dispatchByPort(
        host, port, [&] { return LRM_GetBindingSupport(port, source, support); },
        [&] { return RRM_GetBindingSupport(host, port, source, support); }, reportUnknownForCimHost);
}

RM_STATUS RM_SetBindingSupport(HBA_NAME host, HBA_NAME port, uint32_t support)
{
    return Call(host, port, support)
        .runLocalRemoteOrCim(LRM_SetBindingSupport, RRM_SetBindingSupport, NOT_SUPPORTED_FOR_CIM_HOSTS);
}

RM_STATUS RM_GetPersistentBinding(HBA_NAME host, HBA_NAME port, int source, RM_BindingList* list)
{
    // The bindings of a CIM host cannot be read. The caller receives an empty list, and no failure.
    const auto reportEmptyListForCimHost = [&]() -> RM_STATUS {
        if (!list)
            return RM_STATUS_ERROR_NULL_BUFFER;
        list->NumberOfEntries = 0;
        return RM_STATUS_OK;
    };
    return dispatchByPort(
        host, port, [&] { return LRM_GetPersistentBinding(port, source, list); },
        [&] { return RRM_GetPersistentBinding(host, port, source, list); }, reportEmptyListForCimHost);
}

RM_STATUS RM_SetPersistentBinding(HBA_NAME host, HBA_NAME port, uint32_t mode, RM_BindingList* list)
{
    return Call(host, port, mode, list).runLocalOrRemote(LRM_SetPersistentBinding, RRM_SetPersistentBinding);
}

RM_STATUS RM_RemovePersistentBinding(HBA_NAME host, HBA_NAME port, RM_BindingList* list)
{
    return Call(host, port, list)
        .runLocalRemoteOrCim(LRM_RemovePersistentBinding, RRM_RemovePersistentBinding, NOT_SUPPORTED_FOR_CIM_HOSTS);
}

RM_STATUS RM_RemoveAllPersistentBindings(HBA_NAME host, HBA_NAME port)
{
    return Call(host, port)
        .runLocalRemoteOrCim(LRM_RemoveAllPersistentBindings, RRM_RemoveAllPersistentBindings,
                             NOT_SUPPORTED_FOR_CIM_HOSTS);
}

// Reads which SCSI bus numbers and target numbers the bindings of a port can use.
RM_STATUS RM_GetRangeValue(HBA_NAME host, HBA_NAME port, RM_BindingRange* range)
{
    return Call(host, port, range).runLocalOrRemote(LRM_GetRangeValue, RRM_GetRangeValue);
}

// Configures whether the driver creates persistent bindings (PB) automatically: `value` is 3 for yes, and 0 for no.
RM_STATUS RM_AutoPBConfigure(HBA_NAME host, HBA_NAME port, uint32_t value)
{
    return Call(host, port, value).runLocalOrRemote(LRM_AutoPBConfigure, RRM_AutoPBConfigure);
}

// Reads whether the driver creates persistent bindings (PB) automatically.
RM_STATUS RM_AutoPBState(HBA_NAME host, HBA_NAME port, int32_t* state)
{
    // For a CIM host, the call does nothing: it returns RM_STATUS_OK, and `state` keeps its value.
    constexpr RM_STATUS IGNORED_FOR_CIM_HOSTS = RM_STATUS_OK;
    return Call(host, port, state).runLocalRemoteOrCim(LRM_AutoPBState, RRM_AutoPBState, IGNORED_FOR_CIM_HOSTS);
}
