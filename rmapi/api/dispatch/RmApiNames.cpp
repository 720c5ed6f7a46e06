// Names and capabilities: where the calls run.
#include "RmAttributes.h"
#include "RmNames.h"
#include "rmapi/api/dispatch/Dispatch.h"
#include "rmapi/remote/cim/CimApi.h"
#include "rmapi/remote/requests/RrmApiNames.h"

RM_STATUS RM_GetWWNCapability(HBA_NAME host, HBA_NAME port, uint32_t* capability)
{
    return dispatch(
        host, port, [&] { return LRM_GetWWNCapability(port, capability); },
        [&] { return RRM_GetWWNCapability(host, port, capability); },
        [&] { return CIM_GetWWNCapability(host, port, capability); });
}

RM_STATUS RM_ReadWWN(HBA_NAME host, HBA_NAME port, uint32_t kind, HBA_NAME* wwpn, HBA_NAME* wwnn, RM_WWN_STATUS* status)
{
    return dispatch(
        host, port, [&] { return LRM_ReadWWN(port, kind, wwpn, wwnn, status); },
        [&] { return RRM_ReadWWN(host, port, kind, wwpn, wwnn, status); },
        [&] { return CIM_ReadWWN(host, port, kind, wwpn, wwnn, status); });
}

RM_STATUS RM_ChangeWWN(HBA_NAME host, HBA_NAME port, HBA_NAME wwpn, HBA_NAME wwnn, uint32_t kind, RM_WWN_STATUS* status)
{
    return dispatch(
        host, port, [&] { return LRM_ChangeWWN(port, wwpn, wwnn, kind, status); },
        [&] { return RRM_ChangeWWN(host, port, wwpn, wwnn, kind, status); },
        [&] { return CIM_ChangeWWN(host, port, wwpn, wwnn, kind, status); });
}

RM_STATUS RM_RestoreWWN(HBA_NAME host, HBA_NAME port, uint32_t kind, RM_WWN_STATUS* status)
{
    return dispatch(
        host, port, [&] { return LRM_RestoreWWN(port, kind, status); },
        [&] { return RRM_RestoreWWN(host, port, kind, status); },
        [&] { return CIM_RestoreWWN(host, port, kind, status); });
}

RM_STATUS RM_GetHBAFeature(HBA_NAME host, HBA_NAME port, uint32_t tag, uint32_t* value)
{
    return dispatch(
        host, port, [&] { return LRM_GetHBAFeature(port, tag, value); },
        [&] { return RRM_GetHBAFeature(host, port, tag, value); },
        [&] { return CIM_GetHbaFeature(host, port, tag, value); });
}

RM_STATUS RM_GetHBAFeatureList(HBA_NAME host, HBA_NAME port, uint32_t count, uint8_t* values)
{
    return dispatch(
        host, port, [&] { return LRM_GetHBAFeatureList(port, count, values); },
        [&] { return RRM_GetHBAFeatureList(host, port, count, values); },
        [&] { return CIM_GetHbaFeatureList(host, port, count, values); });
}

// ---- What the fabric knows of a node

RM_STATUS RM_GetSymbolicNodeName(HBA_NAME host, HBA_NAME node, char name[256])
{
    return name ? RRM_GetSymbolicNodeName(host, node, name) : RM_STATUS(RM_STATUS_ERROR_NULL_BUFFER);
}
