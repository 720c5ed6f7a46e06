// What is declared and called but not built yet. A real definition replaces the weak one here.
#include "RmFirmware.h"
#include "rmapi/firmware/Download.h"

#define WEAK __attribute__((weak))

WEAK RM_STATUS RM_ImportHBAFileA(const char*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS LRM_DownloadFirmware(HBA_NAME, const char*, uint32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RMDL_DownloadFirmware(const HBA_NAME*, const char*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
