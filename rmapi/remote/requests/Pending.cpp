// What is declared and called but not built yet. A real definition replaces the weak one here; what has one goes from
// this list.
#include "rmapi/remote/requests/RrmApiFirmware.h"

#define WEAK __attribute__((weak))

WEAK RM_STATUS RRM_ZozoviDownload(HBA_NAME, HBA_NAME, const char*, uint32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
