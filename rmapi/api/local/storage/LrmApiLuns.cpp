// Functions for the LUNs of local ports. Masks define which LUNs the host can use. The functions with "OAS" in their
// names define which LUNs have priority (optimised access storage).
#include "RmLuns.h"
#include "rmapi/storage/Luns.h"

// ---- Masks. Only remote hosts support them. For ports of this host, these functions ignore their other arguments, and
// return a failure.

// Not supported for ports of this host: RIZ_GetLunList() reads no LUNs, and always returns a failure.
RM_STATUS LRM_GetLunList(HBA_NAME port, HBA_NAME target, uint32_t selector, RM_LUN_LIST* list)
{
    return RIZ_GetLunList(port, target, int(selector), list);
}

// Not supported for ports of this host: RIZ_SetLunMask() changes nothing, and always returns a failure.
RM_STATUS LRM_SetLunMask(HBA_NAME port, HBA_NAME target, uint32_t scope, uint32_t firstLun, uint32_t count,
                         uint32_t operation)
{
    return RIZ_SetLunMask(port, target, scope, firstLun, count, operation);
}

// Not supported for ports of this host: RIZ_GetLunUnMaskByHba() always returns a failure.
RM_STATUS LRM_GetLunUnMaskByHba(HBA_NAME port, uint32_t selector, int32_t* unmasked)
{
    return RIZ_GetLunUnMaskByHba(port, int(selector), reinterpret_cast<uint32_t*>(unmasked));
}

// Not supported for ports of this host: RIZ_GetLunUnMaskByTarget() always returns a failure.
RM_STATUS LRM_GetLunUnMaskByTarget(HBA_NAME port, HBA_NAME target, uint32_t selector, int32_t* unmasked)
{
    return RIZ_GetLunUnMaskByTarget(port, target, int(selector), reinterpret_cast<uint32_t*>(unmasked));
}

RM_STATUS LRM_RescanLuns(HBA_NAME port, HBA_NAME target)
{
    return RIZ_RescanLuns(port, target);
}

// ---- Priorities

// Lists the LUNs of a target that have priority. `selector` is OAS_CURRENT or OAS_CONFIGURED.
RM_STATUS LRM_GetOASLunList(HBA_NAME port, HBA_NAME initiator, HBA_NAME target, uint32_t selector,
                            RM_OAS_LUN_LIST* list)
{
    if (!list)
        return RM_STATUS_ERROR_NULL_BUFFER;
    return RIZ_GetOASLunList(port, initiator, target, int(selector), list);
}

// Lists the LUNs of a target that have priority, and the level of each priority. `selector` is OAS_CURRENT or
// OAS_CONFIGURED.
RM_STATUS LRM_GetOASLunListV2(HBA_NAME port, HBA_NAME initiator, HBA_NAME target, uint32_t selector,
                              RM_OAS_LUN_LIST_V2* list)
{
    if (!list)
        return RM_STATUS_ERROR_NULL_BUFFER;
    return RIZ_GetOASLunListV2(port, initiator, target, int(selector), list);
}

// Gives priority to a LUN (`state` 1), or takes the priority away (`state` 0). `option` is an OasOption, which says
// when the change takes effect.
RM_STATUS LRM_SetOASLunState(HBA_NAME port, HBA_NAME initiator, HBA_NAME target, uint32_t lun, uint32_t state,
                             uint32_t option)
{
    return RIZ_SetOASLunState(port, initiator, target, lun, int(state), int(option));
}

// Gives priority to a LUN and sets its level, or takes the priority away. `info` contains the LUN and the new values.
// `option` is an OasOption, which says when the change takes effect.
RM_STATUS LRM_SetOASLunInfo(HBA_NAME port, HBA_NAME initiator, HBA_NAME target, uint32_t option,
                            const RM_OAS_LUN_INFO* info)
{
    if (!info)
        return RM_STATUS_ERROR_INVALID_ARG;
    return RIZ_SetOASLunInfo(port, initiator, target, int(option), info);
}
