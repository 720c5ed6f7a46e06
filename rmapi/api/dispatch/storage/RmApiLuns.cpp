// Masks and priorities of LUNs: where the calls run.
#include "RmLuns.h"
#include "rmapi/api/dispatch/Dispatch.h"
#include "rmapi/remote/cim/CimApi.h"
#include "rmapi/remote/requests/storage/RrmApiLuns.h"

// ---- Masks

RM_STATUS RM_GetLunList(HBA_NAME host, HBA_NAME port, HBA_NAME target, uint32_t selector, RM_LUN_LIST* list)
{
    if (!list)
        return RM_STATUS_ERROR_NULL_BUFFER;
    if (list->count == 0)
        return RM_STATUS_ERROR_MORE_DATA;
    return dispatch(
        host, port, [&] { return LRM_GetLunList(port, target, selector, list); },
        [&] { return RRM_GetLunList(host, port, target, selector, list); },
        [&] { return CIM_GetLunList(host, port, target, selector, list); });
}

static bool isValidMask(uint32_t firstLun, uint32_t count, uint32_t operation)
{
    constexpr uint64_t LUN_LIMIT = 255;
    if (uint64_t(firstLun) + count > LUN_LIMIT)
        return false;
    switch (operation) {
        case RM_MASKFLAG_MASK_TARGET:
        case RM_MASKFLAG_MASK_HBA:
            return true;
        case RM_MASKFLAG_MASK_LUN:
        case RM_MASKFLAG_UNMASK_LUN:
        case RM_MASKFLAG_UNMASK_TARGET:
        case RM_MASKFLAG_UNMASK_HBA:
            return count != 0;
        default:
            return false;
    }
}

RM_STATUS RM_SetLunMask(HBA_NAME host, HBA_NAME port, HBA_NAME target, uint32_t scope, uint32_t firstLun,
                        uint32_t count, uint32_t operation)
{
    if (!isValidMask(firstLun, count, operation))
        return RM_STATUS_ERROR_PARAM_VALUE;
    return dispatch(
        port, [&] { return LRM_SetLunMask(port, target, scope, firstLun, count, operation); },
        [&] { return RRM_SetLunMask(host, port, target, scope, firstLun, count, operation); });
}

RM_STATUS RM_GetLunUnMaskByHba(HBA_NAME host, HBA_NAME port, uint32_t selector, int32_t* unmasked)
{
    return dispatch(
        port, [&] { return LRM_GetLunUnMaskByHba(port, selector, unmasked); },
        [&] { return RRM_GetLunUnMaskByHba(host, port, selector, unmasked); });
}

RM_STATUS RM_GetLunUnMaskByTarget(HBA_NAME host, HBA_NAME port, HBA_NAME target, uint32_t selector, int32_t* unmasked)
{
    return dispatch(
        port, [&] { return LRM_GetLunUnMaskByTarget(port, target, selector, unmasked); },
        [&] { return RRM_GetLunUnMaskByTarget(host, port, target, selector, unmasked); });
}

RM_STATUS RM_RescanLuns(HBA_NAME host, HBA_NAME port, HBA_NAME target)
{
    return dispatch(
        port, [&] { return LRM_RescanLuns(port, target); }, [&] { return RRM_RescanLuns(host, port, target); });
}

// ---- Priorities

RM_STATUS RM_GetOASLunList(HBA_NAME host, HBA_NAME port, HBA_NAME initiator, HBA_NAME target, uint32_t selector,
                           RM_OAS_LUN_LIST* list)
{
    return dispatch(
        host, port, [&] { return LRM_GetOASLunList(port, initiator, target, selector, list); },
        [&] { return RRM_GetOASLunList(host, port, initiator, target, selector, list); },
        [&] { return CIM_GetOASLunList(host, port, initiator, target, selector, list); });
}

RM_STATUS RM_GetOASLunListV2(HBA_NAME host, HBA_NAME port, HBA_NAME initiator, HBA_NAME target, uint32_t selector,
                             RM_OAS_LUN_LIST_V2* list)
{
    return dispatch(
        host, port, [&] { return LRM_GetOASLunListV2(port, initiator, target, selector, list); },
        [&] { return RRM_GetOASLunListV2(host, port, initiator, target, selector, list); },
        [&] { return CIM_GetOASLunListV2(host, port, initiator, target, selector, list); });
}

RM_STATUS RM_SetOASLunState(HBA_NAME host, HBA_NAME port, HBA_NAME initiator, HBA_NAME target, uint32_t lun,
                            uint32_t state, uint32_t option)
{
    return dispatch(
        host, port, [&] { return LRM_SetOASLunState(port, initiator, target, lun, state, option); },
        [&] { return RRM_SetOASLunState(host, port, initiator, target, lun, state, option); },
        [&] { return CIM_SetOASLunState(host, port, initiator, target, lun, state, option); });
}

RM_STATUS RM_SetOASLunInfo(HBA_NAME host, HBA_NAME port, HBA_NAME initiator, HBA_NAME target, uint32_t option,
                           const RM_OAS_LUN_INFO* info)
{
    return dispatch(
        host, port, [&] { return LRM_SetOASLunInfo(port, initiator, target, option, info); },
        [&] { return RRM_SetOASLunInfo(host, port, initiator, target, option, info); },
        [&] { return CIM_SetOASLunInfo(host, port, initiator, target, option, info); });
}
