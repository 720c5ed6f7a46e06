// The public functions that start and stop the library: RM_InitLib() and RM_ExitLib().
#include <cstdio>
#include <cstring>
#include <string>

#include "RmCim.h"
#include "RmLibrary.h"
#include "common/Files.h"
#include "common/Log.h"
#include "common/Settings.h"
#include "common/security/SecureMgmt.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/api/local/LibraryStart.h"
#include "rmapi/remote/ct/CtFrame.h"
#include "rmapi/remote/transport/OobTransport.h"

// RM_InitLib() increments this count, and RM_ExitLib() decrements it. The library stops when the count is 0.
static int32_t globalUseCount;

static RM_STATUS stopManagementApi()
{
    endWorkAndClosePortSemaphores();
    RM_DeleteCimLookupTable();
    return RM_STATUS(OOB_RizOBTcpSockUninit());
}

RM_STATUS RM_InitLib()
{
    std::lock_guard lock(gUseCountLock);
    // readInstallDirectories() reads the settings of the library. It fails for users who do not have the permission to
    // read them.
    if (!readInstallDirectories(__func__))
        return IsPrivilegedUser() ? RM_STATUS_ERROR : RM_STATUS_ERROR_NOT_PRIVILEGED;
    // SM_Init() reads whether secure management is enabled. If so, users other than root can start the library. If
    // SM_Init() fails, the start continues, and RM_InitLib() returns the failure at the end.
    RM_STATUS status = SM_Init();
    if (!getSecureEnabled() && !IsPrivilegedUser())
        return RM_STATUS_ERROR_NOT_PRIVILEGED;
    if (globalUseCount > 0) {
        ++globalUseCount;
        return RM_STATUS_OK;  // the library is already running, even if SM_Init() has failed this time
    }

    // If another thread calls fork() during the start, LibraryChange sets the use count of the child to 0. The child
    // can then start the library again.
    const LibraryChange duringStart(globalUseCount);
    if (!readFirmwareRepositoryPath(__func__))
        return RM_STATUS_ERROR;
    // If a later start finds no repository in the settings, it uses this one.
    snprintf(REP_DIR_DEFAULT, sizeof REP_DIR_DEFAULT, "%s", clientRepository);
    openLog();
    OOB_RizOBTcpSockInit();
    // The script prepares /etc/hba.conf, from which the HBA API reads the path of the vendor library (see
    // docs/installing.md).
    runTrustedScript({std::string(DIREZE_SCRIPTS_DIR) + CONVERT_CONF_FILE_SH, "-hba.conf"});
    // If one of the next two steps fails, programs can still use parts of the library. So the start continues.
    if (!loadHbaApiAndFindAdapters(__func__))
        status = RM_STATUS_ERROR;
    if (!allowWorkAndCreatePortSemaphores(__func__))
        status = RM_STATUS_ERROR;
    gTransactionId = 1;  // the id of the first request to an agent
    if (RM_InitCimLookupTable() != RM_STATUS_OK) {
        stopManagementApi();
        return RM_STATUS_ERROR_BUFFER_ALLOC;
    }
    globalUseCount = 1;
    return status;
}

RM_STATUS RM_ExitLib()
{
    std::lock_guard lock(gUseCountLock);
    if (globalUseCount == 0)
        return RM_STATUS_OK;
    --globalUseCount;
    if (globalUseCount > 0)
        return RM_STATUS_OK;
    // If another thread calls fork() during the stop, the library of the child process is incomplete. LibraryChange
    // makes sure that the child can start the library again.
    const LibraryChange duringStop(globalUseCount);
    return stopManagementApi();
}
