// What is declared and called but not built yet. A real definition replaces the weak one here; what has one goes from
// this list.
#include "rmapi/cna/Iscsi.h"
#include "rmapi/cna/LocalCnaFcoeFuncs.h"
#include "rmapi/cna/mal/MalNic.h"

#define WEAK __attribute__((weak))

// Iscsi.h
WEAK RM_STATUS CRM_iSCSI_GetQoS(HBA_NAME, CRM_iSCSI_QoS*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS CRM_iSCSI_SetBootBiosEnabled(HBA_NAME, uint32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

// LocalCnaFcoeFuncs.h
WEAK RM_STATUS RIZ_CNA_SetPortEnabled(HBA_NAME, uint8_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

// MalNic.h
WEAK RM_STATUS MAL_EnumerateBandcores(uint32_t*, uint32_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_EnumerateHbas(int32_t, int, uint32_t*, uint32_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK int MAL_isControllerAlive(int32_t)
{
    return 1;
}
WEAK RM_STATUS MAL_GetNicPhysicalPropertiesForDiscovery(int32_t, MAL_NicPhysicalProperties*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_GetNicPhysicalProperties(int32_t, MAL_NicPhysicalProperties*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_SetNicPhysicalProperties(int32_t, const MAL_NicPhysicalSettings*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_SetNetbootParams(int32_t, const char*, int)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_EnumNIC_SRIOV_VFs(int32_t, MAL_MacList*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_GetNIC_SRIOV_VFProps(int32_t, HBA_NAME, MAL_VirtualFunction*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_10GBaseT_ClearCounters(int32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
