// What is declared and called but not built yet. A real definition replaces the weak one here; what has one goes from
// this list.
#include "RmNames.h"
#include "rmapi/remote/requests/RrmApiNames.h"

#define WEAK __attribute__((weak))

// RrmApi.h
WEAK RM_STATUS RRM_GetWWNCapability(HBA_NAME, HBA_NAME, uint32_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RRM_ReadWWN(HBA_NAME, HBA_NAME, uint32_t, HBA_NAME*, HBA_NAME*, RM_WWN_STATUS*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RRM_ChangeWWN(HBA_NAME, HBA_NAME, HBA_NAME, HBA_NAME, uint32_t, RM_WWN_STATUS*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RRM_RestoreWWN(HBA_NAME, HBA_NAME, uint32_t, RM_WWN_STATUS*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
