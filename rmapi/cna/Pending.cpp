// What is declared and called but not built yet. A real definition replaces the weak one here; what has one goes from
// this list.
#include "rmapi/cna/Mal.h"

#define WEAK __attribute__((weak))

// Mal.h
WEAK RM_STATUS MAL_get_node_tag(int32_t, const char*, int32_t*, int)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_get_valid_instances(int32_t, const char*, uint32_t*, uint32_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_get_property_val(int32_t, int32_t, char*, uint32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_set_property_val(int32_t, int32_t, const char*, uint32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_refresh_group(int32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_do_action(int32_t, int32_t, const MAL_ActionParams*, MAL_ActionResult*, int32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_do_action_with_status(int32_t, int32_t, const MAL_ActionParams*, MAL_ActionResult*, int32_t*, char*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_get_last_status(int32_t*, char*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_ProcessDIZAStatus(RM_STATUS)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_DIZA_Init(char*, char*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_DIZA_Exit()
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK int MAL_EnterCriticalSection()
{
    return 0;
}
WEAK int MAL_LeaveCriticalSection()
{
    return 0;
}
WEAK void setMalService(const MalService*) {}
