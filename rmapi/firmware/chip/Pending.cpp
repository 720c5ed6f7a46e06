// What is declared and called but not built yet. A real definition replaces the weak one here; what has one goes from
// this list.
#include "rmapi/firmware/chip/ChipCommands.h"
#include "rmapi/firmware/chip/ChipFirmware.h"

#define WEAK __attribute__((weak))

// ChipCommands.h
WEAK RM_STATUS CRM_ZozoviCmd_SetMode(int, uint32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS CRM_ZozoviCmd_Reset(int, uint32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK uint32_t VerifyZozoviFirmwareFile(const char*, uint32_t*, uint32_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MapZozoviFwDownloadStatus(uint32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
