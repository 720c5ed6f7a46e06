// What is declared and called but not built yet. A real definition replaces the weak one here; what has one goes from
// this list.
#include "rmapi/firmware/ChipTransceiver.h"

#define WEAK __attribute__((weak))

// ChipTransceiver.h
WEAK RM_STATUS CRM_GetTamrelSfpData(int, uint8_t*, uint8_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
