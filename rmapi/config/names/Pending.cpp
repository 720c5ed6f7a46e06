// What is declared and called but not built yet. A real definition replaces the weak one here; what has one goes from
// this list.
#include "RmNames.h"
#include "rmapi/config/names/WwnMgmt.h"

#define WEAK __attribute__((weak))

// WwnMgmt.h
WEAK RM_STATUS _IntWWNMgmtGetCapability(HBA_NAME, uint32_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS _IntWWNMgmtRead(HBA_NAME, uint32_t, HBA_NAME*, HBA_NAME*, RM_WWN_STATUS*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS _IntWWNMgmtChange(HBA_NAME, HBA_NAME, HBA_NAME, uint32_t, RM_WWN_STATUS*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS _IntWWNMgmtRestore(HBA_NAME, uint32_t, RM_WWN_STATUS*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
