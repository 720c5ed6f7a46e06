#include "rmapi/api/local/LibraryStart.h"

#include <pthread.h>

#include <atomic>
#include <cstdio>
#include <cstring>
#include <new>
#include <utility>

#include "RmLibrary.h"
#include "common/Log.h"
#include "common/Settings.h"
#include "common/locks/Semaphores.h"
#include "common/locks/SemaphoresMarks.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/outofservice/UncutWork.h"
#include "rmapi/api/local/PortRecovery.h"
#include "rmapi/config/names/WwnCalls.h"
#include "rmapi/diag/Diagnostics.h"

// ---- Forks

std::mutex gUseCountLock;
static std::atomic<int32_t*> gChangedUseCount;  // null while the library is up or down
static bool gHasHalfALibrary;                   // from the parent

static void beginAnewInChild()
{
    new (&gUseCountLock) std::mutex;  // a thread that the child does not have may hold it
    if (int32_t* useCount = gChangedUseCount.exchange(nullptr)) {
        *useCount = 0;
        gHasHalfALibrary = true;
    }
}

static const int gForkGuard = pthread_atfork(nullptr, nullptr, beginAnewInChild);

LibraryChange::LibraryChange(int32_t& useCount)
{
    gChangedUseCount = &useCount;  // first: a child may be forked meanwhile, too
    if (std::exchange(gHasHalfALibrary, false)) {
        UncutWork::abandon();
        abandonBoardMap();
    }
}

LibraryChange::~LibraryChange()
{
    gChangedUseCount = nullptr;
}

// ---- What every start does

// Other threads may be reading the path: it is only written when it has changed.
static bool readPath(const char* call, RM_STATUS (*read)(char* path), const char* name, char (&path)[256])
{
    char present[sizeof path];
    strcpy(present, path);
    if (read(present) != RM_STATUS_OK) {
        rm_printf("\n%s: Error calling %s", call, name);
        return false;
    }
    if (strcmp(present, path) != 0)
        strcpy(path, present);
    return true;
}

bool initDirectoryPaths(const char* callerName)
{
    if (!readPath(callerName, getInstallDirPath, "getInstallDirPath", gInstallDir) ||
        !readPath(callerName, getOptDirPath, "getOptDirPath", gOptDir))
        return false;
    initDirPaths();
    return true;
}

// ---- What the first one does

bool readRepositoryPath(const char* callerName)
{
    return readPath(callerName, getRepository, "getRepository", clientRepository);
}

void openLog()
{
    setDefaultOptions();
    if (OpenIniFile() == 1)
        ProcessIniFile();
    OpenLogFile();
    rm_fprintf(LogFp, " (dudivarid)");
}

bool loadHbaApiAndFindAdapters(const char* callerName)
{
    const bool isLoaded = loadHbaLibrary() == RM_STATUS_OK;
    if (!isLoaded)
        rm_printf("\n%s: Error loading HbaApi", callerName);
    // The map outlives the end of the library, and other threads may still read the list of boards that it goes by.
    if (RizGetDovoveBoardCount() == 0)
        RizInitBoardMap(enumerateAdapters());
    return isLoaded;
}

bool openSemaphores(const char* callerName)
{
    setPortRestorer(bringPortBack);
    UncutWork::allowNewWork();
    const bool areOpen = createHbaSemaphore() == 0;
    if (!areOpen)
        rm_printf("\n%s: Error creating semaphores.", callerName);
    return areOpen;
}

// ---- What the last end does

void endWorkAndCloseSemaphores()
{
    UncutWork::forbidNewWork();
    stopDiagnostics();  // its tests need the semaphores to bring their ports back
    stopWWNMgmt();      // the process may end next, and half a change leaves a port with mixed names
    UncutWork::forbidAndWait();
    closeHbaSemaphore();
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
