// The public functions for named locks. Only one process can hold such a lock at a time.
#include "RmLibrary.h"
#include "common/locks/Semaphores.h"

static RM_STATUS convertSemaphoreResultToRmStatus(int result)
{
    constexpr int SUCCESS = 1;
    return result == SUCCESS ? RM_STATUS_OK : RM_STATUS_ERROR;
}

RM_STATUS RM_OpenGlobalLock(const char* name, int32_t* handle)
{
    if (!handle)
        return RM_STATUS_ERROR;
    // A handle is a file descriptor. If the caller ignores a failure, RM_GetGlobalLock() must not lock another file of
    // the program, such as its standard input.
    *handle = -1;
    constexpr int UNUSED = 0;  // RM_createSemaphore() ignores its first argument
    return name ? convertSemaphoreResultToRmStatus(RM_createSemaphore(UNUSED, name, handle)) : RM_STATUS_ERROR;
}

RM_STATUS RM_GetGlobalLock(int32_t handle)
{
    return convertSemaphoreResultToRmStatus(RM_acquireSemaphore(handle));
}

RM_STATUS RM_ReleaseGlobalLock(int32_t handle)
{
    return convertSemaphoreResultToRmStatus(RM_releaseSemaphore(handle));
}

RM_STATUS RM_CloseGlobalLock(int32_t handle)
{
    return convertSemaphoreResultToRmStatus(RM_closeSemaphore(handle));
}
