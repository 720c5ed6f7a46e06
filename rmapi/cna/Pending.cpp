// What is declared and called but not built yet. A real definition replaces the weak one here; what has one goes from
// this list.
#include "rmapi/cna/LocalCnaFcoeFuncs.h"

#define WEAK __attribute__((weak))

// LocalCnaFcoeFuncs.h
WEAK RM_STATUS RIZ_CNA_SetPortEnabled(HBA_NAME, uint8_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
