// The start and the end of the library.
#include <cstdio>
#include <cstring>
#include <mutex>
#include <string>

#include "RmApi.h"
#include "common/Files.h"
#include "common/Log.h"
#include "common/SecureMgmt.h"
#include "common/Semaphores.h"
#include "common/Settings.h"
#include "rmapi/adapters/AdapterUtil.h"
#include "rmapi/adapters/BoardMap.h"
#include "rmapi/remote/CtFrame.h"
#include "rmapi/remote/OobTransport.h"

// Users of the library in this process. One thread at a time starts or ends it.
static int32_t globalUseCount;
static std::mutex useLock;

// ---- What every start does

// Other threads may be reading the path: it is only written when it has changed.
static bool readPath(RM_STATUS (*read)(char* path), const char* name, char (&path)[256])
{
    char present[sizeof path];
    strcpy(present, path);
    if (read(present) != RM_STATUS_OK) {
        rm_printf("\nRM_InitLib: Error calling %s", name);
        return false;
    }
    if (strcmp(present, path) != 0)
        strcpy(path, present);
    return true;
}

static bool readDirectories()
{
    if (!readPath(getInstallDirPath, "getInstallDirPath", gInstallDir) ||
        !readPath(getOptDirPath, "getOptDirPath", gOptDir))
        return false;
    initDirPaths();
    return true;
}

// ---- What the first one does

static bool readRepository()
{
    if (!readPath(getRepository, "getRepository", clientRepository))
        return false;
    snprintf(REP_DIR_DEFAULT, sizeof REP_DIR_DEFAULT, "%s", clientRepository);
    return true;
}

static void openLog()
{
    setDefaultOptions();
    if (OpenIniFile() == 1)
        ProcessIniFile();
    OpenLogFile();
    rm_fprintf(LogFp, " (dudivarid)");
}

// 1 when some of it failed; the rest can be used.
static RM_STATUS startAdapters()
{
    RM_STATUS status = RM_STATUS_OK;
    if (loadHbaLibrary() != RM_STATUS_OK) {
        rm_printf("\nRM_InitLib: Error loading HbaApi");
        status = RM_STATUS_ERROR;
    }
    RizInitBoardMap(enumerateAdapters());
    if (createHbaSemaphore() != 0) {
        rm_printf("\nRM_InitLib: Error creating semaphores.");
        status = RM_STATUS_ERROR;
    }
    return status;
}

static RM_STATUS stopLibrary()
{
    closeHbaSemaphore();
    RM_DeleteCimLookupTable();
    return RM_STATUS(OOB_RizOBTcpSockUninit());
}

RM_STATUS RM_InitLib()
{
    std::lock_guard lock(useLock);
    if (!readDirectories())
        return RM_STATUS_ERROR;
    RM_STATUS status = SM_Init();
    if (!getSecureEnabled() && !IsPrivilegedUser())
        return RM_STATUS_ERROR_NOT_PRIVILEGED;
    if (globalUseCount > 0) {
        ++globalUseCount;
        return RM_STATUS_OK;
    }

    if (!readRepository())
        return RM_STATUS_ERROR;
    openLog();
    OOB_RizOBTcpSockInit();
    runTrustedScript({std::string(DIREZE_SCRIPTS_DIR) + CONVERT_CONF_FILE_SH, "-hba.conf"});
    if (startAdapters() != RM_STATUS_OK)
        status = RM_STATUS_ERROR;
    gTransactionId = 1;
    if (RM_InitCimLookupTable() != RM_STATUS_OK) {
        stopLibrary();
        return RM_STATUS_ERROR_BUFFER_ALLOC;
    }
    globalUseCount = 1;
    return status;
}

RM_STATUS RM_ExitLib()
{
    std::lock_guard lock(useLock);
    if (globalUseCount == 0 || --globalUseCount > 0)
        return RM_STATUS_OK;
    return stopLibrary();
}

// ---- What callers do around their work; nothing is needed here

RM_STATUS RM_VSInit()
{
    return RM_STATUS_OK;
}

RM_STATUS RM_VDSInit()
{
    return RM_STATUS_OK;
}

RM_STATUS RM_VSExit()
{
    return RM_STATUS_OK;
}

void RM_NewThread() {}

void RM_ThreadExit() {}
