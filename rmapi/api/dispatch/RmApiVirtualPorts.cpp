// The public functions for virtual ports. Each function calls its implementation for local ports, for remote ports or
// for CIM hosts (see Dispatch.h).
#include "rmapi/api/dispatch/Call.h"
#include "rmapi/remote/cim/CimApi.h"
#include "rmapi/remote/requests/RrmApiVirtualPorts.h"

RM_STATUS RM_VPCreate(HBA_NAME host, HBA_NAME port, RM_VPORT_ATTRIBUTES* attributes, const char* name)
{
    return Call(host, port, attributes, name).requireNonNull(attributes).runLocalOrRemote(LRM_VPCreate, RRM_VPCreate);
}

// Creates a virtual port, and generates its WWPN and its WWNN.
RM_STATUS RM_VPAutoGenCreate(HBA_NAME host, HBA_NAME port, RM_VPORT_ATTRIBUTES* attributes, const char* name)
{
    return Call(host, port, attributes, name).runLocalOrRemote(LRM_VPAutoGenCreate, RRM_VPAutoGenCreate);
}

// Reads the names that RM_VPAutoGenCreate() would give to the next virtual port.
RM_STATUS RM_VPAutoGenGetNext(HBA_NAME host, HBA_NAME port, HBA_NAME* wwpn, HBA_NAME* wwnn)
{
    return Call(host, port, wwpn, wwnn).runLocalOrRemote(LRM_VPAutoGenGetNext, RRM_VPAutoGenGetNext);
}

RM_STATUS RM_VPDelete(HBA_NAME host, HBA_NAME port, HBA_NAME virtualPort)
{
    return Call(host, port, virtualPort).runLocalOrRemote(LRM_VPDelete, RRM_VPDelete);
}

RM_STATUS RM_VPList(HBA_NAME host, HBA_NAME port, RM_VPORT_LIST* list)
{
    return Call(host, port, list).requireNonNull(list).runLocalRemoteOrCim(LRM_VPList, RRM_VPList, CIM_VPList);
}

// Lists the LUNs that a virtual port has found.
RM_STATUS RM_VPListTargets(HBA_NAME host, HBA_NAME port, HBA_NAME virtualPort, RM_VPORT_TARGET_LIST* list)
{
    return Call(host, port, virtualPort, list)
        .requireNonNull(list)
        .runLocalRemoteOrCim(LRM_VPListTargets, RRM_VPListTargets, CIM_VPListTargets);
}

// Reads the names, the state and other attributes of a virtual port.
RM_STATUS RM_VPGetAttributes(HBA_NAME host, HBA_NAME port, HBA_NAME virtualPort, RM_VPORT_ATTRIBUTES* attributes)
{
    return Call(host, port, virtualPort, attributes)
        .runLocalRemoteOrCim(LRM_VPGetAttributes, RRM_VPGetAttributes, CIM_VPGetAttributes);
}

// Reads whether a port can have a new virtual port now.
RM_STATUS RM_VPReadyStatus(HBA_NAME host, HBA_NAME port, uint32_t* readiness, int32_t* supported)
{
    return Call(host, port, readiness, supported).runLocalOrRemote(LRM_VPReadyStatus, RRM_VPReadyStatus);
}
