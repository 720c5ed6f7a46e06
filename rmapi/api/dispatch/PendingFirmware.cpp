// What is declared and called but not built yet. A real definition replaces the weak one here.
#include "RmFirmware.h"

#define WEAK __attribute__((weak))

WEAK RM_STATUS RM_VerifyFirmwareA(HBA_NAME, HBA_NAME, const char*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RM_SendHBAFileA(HBA_NAME, HBA_NAME, const char*, const char*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RM_DownloadFirmwareA(HBA_NAME, HBA_NAME, const char*, uint32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
