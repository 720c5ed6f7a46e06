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

    // If another thread calls fork() during the start, LibraryChange sets the use count of the child to 0. The child
    // can then start the library again.
    const LibraryChange duringStart(gLglobalUseCount);
    if (!readInstallDirectories(__func__) || !readFirmwareRepositoryPath(__func__))
        return RM_STATUS_ERROR;
    const bool hasAdapters = loadHbaApiAndFindAdapters(__func__);
    openLog();
    const bool hasSemaphores = allowWorkAndCreatePortSemaphores(__func__);
    gTransactionId = 1;    // the same value as after RM_InitLib(); only requests to remote hosts use this id
    gLglobalUseCount = 1;  // also if adapters or semaphores are missing: programs can still use parts of the library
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
    // If another thread calls fork() during the stop, the library of the child process is incomplete. LibraryChange
    // makes sure that the child can start the library again.
    const LibraryChange duringStop(gLglobalUseCount);

    // The threads for port events use the inventory, so they must end before RizResetBoardMap() deletes it. Such a
    // thread may be waiting for a port, to write a dump. forbidNewUninterruptibleWork() ends this wait.
    UncutWork::forbidNewUninterruptibleWork();
    removeAllPortEventRegistrations();
    endWorkAndClosePortSemaphores();
    RizResetBoardMap();
    return RM_STATUS_OK;
}
