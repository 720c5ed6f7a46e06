// What is declared and called but not built yet. A real definition replaces the weak one here; what has one goes from
// this list.
#include "rmapi/config/links/DebugDump.h"
#include "rmapi/config/links/Transceivers.h"

#define WEAK __attribute__((weak))

// Transceivers.h
WEAK RM_STATUS CRM_GetSffData(HBA_NAME, RM_SFF_DATA*, uint32_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS BFS_ReadLmsd(int, uint8_t*, uint8_t*, RM_SFF_SUMMARY*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

// DebugDump.h
WEAK RM_STATUS CRM_SecretCommand(int, uint32_t, uint32_t, uint32_t, uint32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
