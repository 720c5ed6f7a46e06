// What is declared and called but not built yet. A real definition replaces the weak one here; what has one goes from
// this list.
#include "rmapi/cna/mal/MalConsole.h"
#include "rmapi/cna/mal/MalPersonality.h"

#define WEAK __attribute__((weak))

// MalConsole.h
WEAK RM_STATUS CRM_MalTest(int, uint32_t, const char*, const char*, const char*, const char*, const char*, const char*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

// MalPersonality.h
WEAK RM_STATUS MAL_GetAdapterPersonalityInfo(int32_t, PersonalityProp*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_ChangeAdapterPersonality(int32_t, const char*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_GetPortLinkReconfigInfo(int32_t, MalLinkReconfigInfo*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_SetPortLinkReConfigInfo(int32_t, uint32_t, uint8_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
