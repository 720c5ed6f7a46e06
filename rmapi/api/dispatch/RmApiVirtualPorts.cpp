// Virtual ports and virtual functions: where the calls run.
#include "RmCna.h"
#include "RmStorage.h"
#include "RmVirtualPorts.h"
#include "rmapi/api/dispatch/Dispatch.h"
#include "rmapi/remote/cim/CimApi.h"
#include "rmapi/remote/requests/RrmApiVirtualPorts.h"

RM_STATUS RM_VPList(HBA_NAME host, HBA_NAME port, RM_VPORT_LIST* list)
{
    if (!list)
        return RM_STATUS_ERROR_NULL_BUFFER;
    return dispatch(
        host, port, [&] { return LRM_VPList(port, list); }, [&] { return RRM_VPList(host, port, list); },
        [&] { return CIM_VPList(host, port, list); });
}

RM_STATUS RM_VPListTargets(HBA_NAME host, HBA_NAME port, HBA_NAME virtualPort, RM_VPORT_TARGET_LIST* list)
{
    if (!list)
        return RM_STATUS_ERROR_NULL_BUFFER;
    return dispatch(
        host, port, [&] { return LRM_VPListTargets(port, virtualPort, list); },
        [&] { return RRM_VPListTargets(host, port, virtualPort, list); },
        [&] { return CIM_VPListTargets(host, port, virtualPort, list); });
}
