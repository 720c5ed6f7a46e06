// Functions for named locks between processes.
#include "RmLibrary.h"
#include "common/locks/Semaphores.h"

// Converts the result of a semaphore function, which is 1 for success.
static RM_STATUS toStatus(int result)
{
    return result == 1 ? RM_STATUS_OK : RM_STATUS_ERROR;
}

RM_STATUS RM_OpenGlobalLock(const char* name, int32_t* handle)
{
    constexpr int UNUSED = 0;
    return name && handle ? toStatus(RM_createSemaphore(UNUSED, name, handle)) : RM_STATUS_ERROR;
}

RM_STATUS RM_GetGlobalLock(int32_t handle)
{
    return toStatus(RM_acquireSemaphore(handle));
}

RM_STATUS RM_ReleaseGlobalLock(int32_t handle)
{
    return toStatus(RM_releaseSemaphore(handle));
}

RM_STATUS RM_CloseGlobalLock(int32_t handle)
{
    return toStatus(RM_closeSemaphore(handle));
}
