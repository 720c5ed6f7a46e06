// The start and the end of the library for this host alone.
#include "RmLocalOnly.h"
#include "common/security/SecureMgmt.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/outofservice/UncutWork.h"
#include "rmapi/api/local/LibraryStart.h"
#include "rmapi/events/PortEvents.h"
#include "rmapi/fabric/CtMessage.h"

static int32_t gLglobalUseCount;  // users of the library in this process

RM_STATUS LRM_InitLib()
{
    if (!IsPrivilegedUser())
        return RM_STATUS_ERROR_NOT_PRIVILEGED;
    const std::lock_guard lock(gUseCountLock);
    if (gLglobalUseCount > 0) {
        ++gLglobalUseCount;
        return RM_STATUS_OK;
    }

    const LibraryChange start(gLglobalUseCount);
    if (!initDirectoryPaths(__func__) || !readRepositoryPath(__func__))
        return RM_STATUS_ERROR;
    const bool areFound = loadHbaApiAndFindAdapters(__func__);
    openLog();
    const bool areOpen = openSemaphores(__func__);
    gTransactionId = 1;
    gLglobalUseCount = 1;
    return areFound && areOpen ? RM_STATUS_OK : RM_STATUS_ERROR;
}

RM_STATUS LRM_ExitLib()
{
    const std::lock_guard lock(gUseCountLock);
    if (gLglobalUseCount == 0 || --gLglobalUseCount > 0)
        return RM_STATUS_OK;
    const LibraryChange end(gLglobalUseCount);
    // The inventory goes with the board map, and these threads use it. A dump of theirs waits for no port any more.
    UncutWork::forbidNewWork();
    stopPortEvents();
    endWorkAndCloseSemaphores();
    RizResetBoardMap();
    return RM_STATUS_OK;
}
