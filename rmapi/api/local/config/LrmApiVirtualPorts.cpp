// Functions that create, delete and list virtual ports of local ports.
#include "rmapi/config/vports/VirtualPorts.h"

RM_STATUS LRM_VPCreate(HBA_NAME port, RM_VPORT_ATTRIBUTES* attributes, const char* name)
{
    return VPCreate(port, attributes, name);
}

// Creates a virtual port (VP), and generates its WWPN and WWNN.
RM_STATUS LRM_VPAutoGenCreate(HBA_NAME port, RM_VPORT_ATTRIBUTES* attributes, const char* name)
{
    return VPAutoGenCreate(port, attributes, name);
}

// Reads the names that LRM_VPAutoGenCreate() would generate next.
RM_STATUS LRM_VPAutoGenGetNext(HBA_NAME port, HBA_NAME* wwpn, HBA_NAME* wwnn)
{
    return VPAutoGenGetNext(port, wwpn, wwnn);
}

RM_STATUS LRM_VPDelete(HBA_NAME port, HBA_NAME virtualPort)
{
    return VPDelete(port, virtualPort);
}

RM_STATUS LRM_VPList(HBA_NAME port, RM_VPORT_LIST* list)
{
    return VPList(port, list);
}

RM_STATUS LRM_VPListTargets(HBA_NAME port, HBA_NAME virtualPort, RM_VPORT_TARGET_LIST* list)
{
    return VPListTargets(port, virtualPort, list);
}

RM_STATUS LRM_VPGetAttributes(HBA_NAME port, HBA_NAME virtualPort, RM_VPORT_ATTRIBUTES* attributes)
{
    return VPGetAttributes(port, virtualPort, attributes);
}

// Reads whether a port can have a new virtual port now, and what it lacks if it cannot.
RM_STATUS LRM_VPReadyStatus(HBA_NAME port, uint32_t* readiness, int32_t* supported)
{
    return VPReadyStatus(port, readiness, supported);
}
