// Starts and stops libadmlocal, the library that manages only this host.
#include "RmLocalOnly.h"
#include "common/security/SecureMgmt.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/outofservice/UncutWork.h"
#include "rmapi/api/local/LibraryStart.h"
#include "rmapi/events/PortEvents.h"
#include "rmapi/fabric/CtMessage.h"

// The use count of this library: how many calls of LRM_InitLib() are not yet followed by a call of LRM_ExitLib().
// libdudivarid has the variable globalUseCount instead, which counts the calls of RM_InitLib().
static int32_t gLglobalUseCount;

RM_STATUS LRM_InitLib()
{
    if (!IsPrivilegedUser())
        return RM_STATUS_ERROR_NOT_PRIVILEGED;
    const std::lock_guard lock(gUseCountLock);
    if (gLglobalUseCount > 0) {
        ++gLglobalUseCount;
        return RM_STATUS_OK;
    }

    const LibraryChange duringStart(gLglobalUseCount);  // prepares the library for a fork() during the start
    if (!readInstallDirectories(__func__) || !readRepositoryPath(__func__))
        return RM_STATUS_ERROR;
    const bool hasAdapters = loadHbaApiAndFindAdapters(__func__);
    openLog();
    const bool hasSemaphores = openSemaphores(__func__);
    gTransactionId = 1;  // the same value as after RM_InitLib(); only requests to remote hosts use this id
    gLglobalUseCount = 1;
    return hasAdapters && hasSemaphores ? RM_STATUS_OK : RM_STATUS_ERROR;
}

RM_STATUS LRM_ExitLib()
{
    const std::lock_guard lock(gUseCountLock);
    if (gLglobalUseCount == 0)
        return RM_STATUS_OK;
    --gLglobalUseCount;
    if (gLglobalUseCount > 0)
        return RM_STATUS_OK;
    const LibraryChange duringStop(gLglobalUseCount);  // prepares the library for a fork() during the stop
    // Before RizResetBoardMap() deletes the inventory, the threads for port events must end, because they use the
    // inventory. These threads can also write dumps. So first cancel all dumps that have not started yet. Otherwise,
    // the threads would wait until the ports are free. UncutWork stands for work that must not be interrupted after it
    // has started, such as a dump.
    UncutWork::forbidNewWork();
    stopPortEvents();
    endWorkAndCloseSemaphores();
    RizResetBoardMap();
    return RM_STATUS_OK;
}
