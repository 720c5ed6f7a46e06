// The public functions for the names and features of ports. Each function calls its implementation for local ports, for
// remote ports or for CIM hosts (see Dispatch.h).
#include "RmAttributes.h"
#include "RmNames.h"
#include "rmapi/api/dispatch/Call.h"
#include "rmapi/remote/cim/CimApi.h"
#include "rmapi/remote/requests/RrmApiNames.h"

RM_STATUS RM_GetWWNCapability(HBA_NAME host, HBA_NAME port, uint32_t* capability)
{
    return Call(host, port, capability)
        .runLocalRemoteOrCim(LRM_GetWWNCapability, RRM_GetWWNCapability, CIM_GetWWNCapability);
}

// Reads the WWPN and the WWNN of a port. `kind` says which names are read, for example WWN_READ_CURRENT or
// WWN_READ_FACTORY.
RM_STATUS RM_ReadWWN(HBA_NAME host, HBA_NAME port, uint32_t kind, HBA_NAME* wwpn, HBA_NAME* wwnn, RM_WWN_STATUS* status)
{
    return Call(host, port, kind, wwpn, wwnn, status).runLocalRemoteOrCim(LRM_ReadWWN, RRM_ReadWWN, CIM_ReadWWN);
}

// Sets the details to RM_WWN_STATUS_NONE. Callers also read them after a failure, but some failures do not set them.
static void clearDetails(RM_WWN_STATUS* status)
{
    if (status)
        *status = RM_WWN_STATUS_NONE;
}

// Changes the WWPN and the WWNN of a port. `kind` says how long the port keeps the new names: WWN_CHANGE_VOLATILE or
// WWN_CHANGE_NON_VOLATILE.
RM_STATUS RM_ChangeWWN(HBA_NAME host, HBA_NAME port, HBA_NAME wwpn, HBA_NAME wwnn, uint32_t kind, RM_WWN_STATUS* status)
{
    clearDetails(status);
    return Call(host, port, wwpn, wwnn, kind, status).runLocalRemoteOrCim(LRM_ChangeWWN, RRM_ChangeWWN, CIM_ChangeWWN);
}

// Restores earlier names of a port. `kind` says which ones: WWN_RESTORE_FACTORY or WWN_RESTORE_NON_VOLATILE.
RM_STATUS RM_RestoreWWN(HBA_NAME host, HBA_NAME port, uint32_t kind, RM_WWN_STATUS* status)
{
    clearDetails(status);
    return Call(host, port, kind, status).runLocalRemoteOrCim(LRM_RestoreWWN, RRM_RestoreWWN, CIM_RestoreWWN);
}

RM_STATUS RM_GetHBAFeature(HBA_NAME host, HBA_NAME port, uint32_t tag, uint32_t* value)
{
    return Call(host, port, tag, value).runLocalRemoteOrCim(LRM_GetHBAFeature, RRM_GetHBAFeature, CIM_GetHbaFeature);
}

RM_STATUS RM_GetHBAFeatureList(HBA_NAME host, HBA_NAME port, uint32_t count, uint8_t* values)
{
    return Call(host, port, count, values)
        .runLocalRemoteOrCim(LRM_GetHBAFeatureList, RRM_GetHBAFeatureList, CIM_GetHbaFeatureList);
}

// ---- Names in the fabric

// Reads the name that a node has registered with the fabric. RRM_GetSymbolicNodeName() sends the request to the fabric
// through a port of this host. So it works for the nodes of all hosts.
RM_STATUS RM_GetSymbolicNodeName(HBA_NAME host, HBA_NAME node, char name[256])
{
    return name ? RRM_GetSymbolicNodeName(host, node, name) : RM_STATUS_ERROR_NULL_BUFFER;
}
