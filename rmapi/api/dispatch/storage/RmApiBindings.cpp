// Persistent bindings: where the calls run.
#include "RmBindings.h"
#include "rmapi/api/dispatch/Dispatch.h"
#include "rmapi/remote/requests/storage/RrmApiBindings.h"

RM_STATUS RM_GetBindingCapability(HBA_NAME host, HBA_NAME port, uint32_t* capability)
{
    return dispatch(
        host, port, [&] { return LRM_GetBindingCapability(port, capability); },
        [&] { return RRM_GetBindingCapability(host, port, capability); }, RM_STATUS_ERROR_NOT_SUPPORTED);
}

RM_STATUS RM_GetBindingSupport(HBA_NAME host, HBA_NAME port, int source, int32_t* support)
{
    const auto unknown = [&]() -> RM_STATUS {
        if (!support)
            return RM_STATUS_ERROR_INVALID_ARG;
        *support = -1;
        return RM_STATUS_OK;
    };
    return dispatch(
        host, port, [&] { return LRM_GetBindingSupport(port, source, support); },
        [&] { return RRM_GetBindingSupport(host, port, source, support); }, unknown);
}

RM_STATUS RM_SetBindingSupport(HBA_NAME host, HBA_NAME port, uint32_t support)
{
    return dispatch(
        host, port, [&] { return LRM_SetBindingSupport(port, support); },
        [&] { return RRM_SetBindingSupport(host, port, support); }, RM_STATUS_ERROR_NOT_SUPPORTED);
}

RM_STATUS RM_GetPersistentBinding(HBA_NAME host, HBA_NAME port, int source, RM_BindingList* list)
{
    const auto none = [&]() -> RM_STATUS {
        if (!list)
            return RM_STATUS_ERROR_NULL_BUFFER;
        list->NumberOfEntries = 0;
        return RM_STATUS_OK;
    };
    return dispatch(
        host, port, [&] { return LRM_GetPersistentBinding(port, source, list); },
        [&] { return RRM_GetPersistentBinding(host, port, source, list); }, none);
}

RM_STATUS RM_SetPersistentBinding(HBA_NAME host, HBA_NAME port, uint32_t mode, RM_BindingList* list)
{
    return dispatch(
        port, [&] { return LRM_SetPersistentBinding(port, mode, list); },
        [&] { return RRM_SetPersistentBinding(host, port, mode, list); });
}

RM_STATUS RM_RemovePersistentBinding(HBA_NAME host, HBA_NAME port, RM_BindingList* list)
{
    return dispatch(
        host, port, [&] { return LRM_RemovePersistentBinding(port, list); },
        [&] { return RRM_RemovePersistentBinding(host, port, list); }, RM_STATUS_ERROR_NOT_SUPPORTED);
}

RM_STATUS RM_RemoveAllPersistentBindings(HBA_NAME host, HBA_NAME port)
{
    return dispatch(
        host, port, [&] { return LRM_RemoveAllPersistentBindings(port); },
        [&] { return RRM_RemoveAllPersistentBindings(host, port); }, RM_STATUS_ERROR_NOT_SUPPORTED);
}

RM_STATUS RM_GetRangeValue(HBA_NAME host, HBA_NAME port, RM_BindingRange* range)
{
    return dispatch(
        port, [&] { return LRM_GetRangeValue(port, range); }, [&] { return RRM_GetRangeValue(host, port, range); });
}

RM_STATUS RM_AutoPBConfigure(HBA_NAME host, HBA_NAME port, uint32_t value)
{
    return dispatch(
        port, [&] { return LRM_AutoPBConfigure(port, value); }, [&] { return RRM_AutoPBConfigure(host, port, value); });
}

RM_STATUS RM_AutoPBState(HBA_NAME host, HBA_NAME port, int32_t* state)
{
    return dispatch(
        host, port, [&] { return LRM_AutoPBState(port, state); }, [&] { return RRM_AutoPBState(host, port, state); },
        RM_STATUS_OK);
}
