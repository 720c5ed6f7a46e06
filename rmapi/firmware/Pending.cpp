// What is declared and called but not built yet. A real definition replaces the weak one here; what has one goes from
// this list.
#include "rmapi/firmware/Download.h"

#define WEAK __attribute__((weak))

// Download.h
WEAK RM_STATUS RMDL_ResetHBA(const HBA_NAME*, uint32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RMDL_Reset(const RMDL_ResetRequest*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
