// Named locks between processes.
#include "RmLibrary.h"
#include "common/locks/Semaphores.h"

static RM_STATUS statusOf(int succeeded)
{
    return succeeded == 1 ? RM_STATUS_OK : RM_STATUS_ERROR;
}

RM_STATUS RM_OpenGlobalLock(const char* name, int32_t* handle)
{
    return name && handle ? statusOf(RM_createSemaphore(0, name, handle)) : RM_STATUS_ERROR;
}

RM_STATUS RM_GetGlobalLock(int32_t handle)
{
    return statusOf(RM_acquireSemaphore(handle));
}

RM_STATUS RM_ReleaseGlobalLock(int32_t handle)
{
    return statusOf(RM_releaseSemaphore(handle));
}

RM_STATUS RM_CloseGlobalLock(int32_t handle)
{
    return statusOf(RM_closeSemaphore(handle));
}
