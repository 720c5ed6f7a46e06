// What is declared and called but not built yet. A real definition replaces the weak one here; what has one goes from
// this list.
#include "RmVirtualPorts.h"

#define WEAK __attribute__((weak))

WEAK RM_STATUS LRM_VPList(HBA_NAME, RM_VPORT_LIST*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS LRM_VPListTargets(HBA_NAME, HBA_NAME, RM_VPORT_TARGET_LIST*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
