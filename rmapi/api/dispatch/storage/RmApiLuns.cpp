// The public functions for the masks and priorities of LUNs. Each function calls its implementation for local ports,
// for remote ports or for CIM hosts (see Dispatch.h).
#include "RmLuns.h"
#include "rmapi/api/dispatch/Call.h"
#include "rmapi/remote/cim/CimApi.h"
#include "rmapi/remote/requests/storage/RrmApiLuns.h"

// ---- Masks

// Lists the LUNs of a target, and which of them are masked. A remote host has two lists of masks, which `selector` 0
// and 1 select. The remote host defines what each list is for.
RM_STATUS RM_GetLunList(HBA_NAME host, HBA_NAME port, HBA_NAME target, uint32_t selector, RM_LUN_LIST* list)
{
    if (!list)
        return RM_STATUS_ERROR_NULL_BUFFER;
    if (list->count == 0)  // the list has no space for entries
        return RM_STATUS_ERROR_MORE_DATA;
    return Call(host, port, target, selector, list).runLocalRemoteOrCim(LRM_GetLunList, RRM_GetLunList, CIM_GetLunList);
}

// Checks the arguments of RM_SetLunMask(). `count` can be 0 if the operation masks a whole target or a whole adapter.
// All other operations need at least one LUN.
static bool areMaskArgumentsValid(uint32_t firstLun, uint32_t count, uint32_t operation)
{
    constexpr uint64_t LAST_LUN = 254;  // LUNs above this number cannot be masked
    const uint64_t lunAfterRange = uint64_t(firstLun) + count;
    if (lunAfterRange > LAST_LUN + 1)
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
    if (!areMaskArgumentsValid(firstLun, count, operation))
        return RM_STATUS_ERROR_PARAM_VALUE;
    return Call(host, port, target, scope, firstLun, count, operation).runLocalOrRemote(LRM_SetLunMask, RRM_SetLunMask);
}

// Reads whether the LUNs behind a port are unmasked. `selector` selects a list of masks, as in RM_GetLunList().
RM_STATUS RM_GetLunUnMaskByHba(HBA_NAME host, HBA_NAME port, uint32_t selector, int32_t* unmasked)
{
    return Call(host, port, selector, unmasked).runLocalOrRemote(LRM_GetLunUnMaskByHba, RRM_GetLunUnMaskByHba);
}

// Like RM_GetLunUnMaskByHba(), but reads whether the LUNs of a target are unmasked.
RM_STATUS RM_GetLunUnMaskByTarget(HBA_NAME host, HBA_NAME port, HBA_NAME target, uint32_t selector, int32_t* unmasked)
{
    return Call(host, port, target, selector, unmasked)
        .runLocalOrRemote(LRM_GetLunUnMaskByTarget, RRM_GetLunUnMaskByTarget);
}

RM_STATUS RM_RescanLuns(HBA_NAME host, HBA_NAME port, HBA_NAME target)
{
    return Call(host, port, target).runLocalOrRemote(LRM_RescanLuns, RRM_RescanLuns);
}

// ---- Priorities

// Lists the LUNs of a target that have priority (OAS: optimised access storage). `initiator` is the port itself, or one
// of its virtual ports. `selector` is OAS_CURRENT or OAS_CONFIGURED.
RM_STATUS RM_GetOASLunList(HBA_NAME host, HBA_NAME port, HBA_NAME initiator, HBA_NAME target, uint32_t selector,
                           RM_OAS_LUN_LIST* list)
{
    return Call(host, port, initiator, target, selector, list)
        .runLocalRemoteOrCim(LRM_GetOASLunList, RRM_GetOASLunList, CIM_GetOASLunList);
}

// Like RM_GetOASLunList(), but also reads the level of priority of each LUN.
RM_STATUS RM_GetOASLunListV2(HBA_NAME host, HBA_NAME port, HBA_NAME initiator, HBA_NAME target, uint32_t selector,
                             RM_OAS_LUN_LIST_V2* list)
{
    return Call(host, port, initiator, target, selector, list)
        .runLocalRemoteOrCim(LRM_GetOASLunListV2, RRM_GetOASLunListV2, CIM_GetOASLunListV2);
}

// Gives priority to a LUN (OAS: optimised access storage) if `state` is 1, or takes the priority away if it is 0.
// `option` says when the change applies (see OasOption).
RM_STATUS RM_SetOASLunState(HBA_NAME host, HBA_NAME port, HBA_NAME initiator, HBA_NAME target, uint32_t lun,
                            uint32_t state, uint32_t option)
{
    return Call(host, port, initiator, target, lun, state, option)
        .runLocalRemoteOrCim(LRM_SetOASLunState, RRM_SetOASLunState, CIM_SetOASLunState);
}

// Like RM_SetOASLunState(), but also sets the LUN's level of priority.
RM_STATUS RM_SetOASLunInfo(HBA_NAME host, HBA_NAME port, HBA_NAME initiator, HBA_NAME target, uint32_t option,
                           const RM_OAS_LUN_INFO* info)
{
    return Call(host, port, initiator, target, option, info)
        .runLocalRemoteOrCim(LRM_SetOASLunInfo, RRM_SetOASLunInfo, CIM_SetOASLunInfo);
}
