// What is declared and called but not built yet. A real definition replaces the weak one here; what has one goes from
// this list.
#include "rmapi/config/driver/DriverParams.h"

#define WEAK __attribute__((weak))

// DriverParams.h
WEAK RM_STATUS GetDriverParamsGlobalVMware(HBA_NAME, uint32_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
