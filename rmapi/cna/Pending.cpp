// What is declared and called but not built yet. A real definition replaces the weak one here; what has one goes from
// this list.
#include "rmapi/cna/LocalCnaFcoeFuncs.h"
#include "rmapi/cna/ServiceCalls.h"

#define WEAK __attribute__((weak))

// LocalCnaFcoeFuncs.h
WEAK RM_STATUS RIZ_CNA_SetPortEnabled(HBA_NAME, uint8_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

// ServiceCalls.h
WEAK RM_STATUS CRM_ListDeadNicPorts(RM_DEAD_NIC_PORT*, uint32_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK int CRM_RunningInVM()
{
    return 0;
}
WEAK RM_STATUS CRM_GetDizaPropValFromPath(const char*, char*, uint32_t*, int32_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS CRM_SetDizaPropValFromPath(const char*, const char*, int32_t, int32_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS CRM_DoDizaActionFromPath(const char*, int32_t, const char* const*, int32_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
