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

// ---- fork()

std::mutex gUseCountLock;
static std::atomic<int32_t*> gChangedUseCount;  // not null while the library is being started or stopped
// True in a child that was forked while the library was being started or stopped. Its board map may be incomplete.
static bool gHasIncompleteLibrary;

static void resetLibraryInChild()
{
    new (&gUseCountLock) std::mutex;  // the mutex may be locked by a thread that does not exist in the child
    if (int32_t* useCount = gChangedUseCount.exchange(nullptr)) {
        *useCount = 0;
        gHasIncompleteLibrary = true;
    }
}

static const int gForkHandlerResult = pthread_atfork(nullptr, nullptr, resetLibraryInChild);

LibraryChange::LibraryChange(int32_t& useCount)
{
    gChangedUseCount = &useCount;  // comes first, because the process can fork during the next lines
    const bool hasIncompleteLibrary = std::exchange(gHasIncompleteLibrary, false);
    if (hasIncompleteLibrary) {
        UncutWork::abandon();
        abandonBoardMap();
    }
}

LibraryChange::~LibraryChange()
{
    gChangedUseCount = nullptr;
}

// ---- Steps of each start

// Reads a path from the settings. If this fails, prints the names of the caller and of the function `read`. The path is
// only written if it has changed, because other threads may be reading it.
static bool readPath(const char* callerName, RM_STATUS (*read)(char* path), const char* readName, char (&path)[256])
{
    char newPath[sizeof path];
    strcpy(newPath, path);
    if (read(newPath) != RM_STATUS_OK) {
        rm_printf("\n%s: Error calling %s", callerName, readName);
        return false;
    }
    if (strcmp(newPath, path) != 0)
        strcpy(path, newPath);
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

// ---- Steps of the first start

bool readRepositoryPath(const char* callerName)
{
    return readPath(callerName, getRepository, "getRepository", clientRepository);
}

void openLog()
{
    setDefaultOptions();
    const bool hasIniFile = OpenIniFile() == 1;
    if (hasIniFile)
        ProcessIniFile();
    OpenLogFile();
    rm_fprintf(LogFp, " (dudivarid)");
}

bool loadHbaApiAndFindAdapters(const char* callerName)
{
    const bool isLoaded = loadHbaLibrary() == RM_STATUS_OK;
    if (!isLoaded)
        rm_printf("\n%s: Error loading HbaApi", callerName);
    // The board map remains when the library is stopped, and other threads may still be reading it. So it is only
    // created if it is empty.
    if (RizGetDovoveBoardCount() == 0)
        RizInitBoardMap(enumerateAdapters());
    return isLoaded;
}

bool openSemaphores(const char* callerName)
{
    setPortRestorer(bringPortBack);
    UncutWork::allowNewWork();
    const bool areOpen = createHbaSemaphore() == RM_STATUS_OK;
    if (!areOpen)
        rm_printf("\n%s: Error creating semaphores.", callerName);
    return areOpen;
}

// ---- Steps of the last stop

void endWorkAndCloseSemaphores()
{
    UncutWork::forbidNewWork();
    // Diagnostic tests need the semaphores to bring their ports back into service.
    stopDiagnostics();
    // A change of port names must be completed, because the process may end next. Otherwise a port could have an old
    // WWPN and a new WWNN.
    stopWWNMgmt();
    UncutWork::forbidNewWorkAndWait();
    closeHbaSemaphore();
}

// ---- Functions that callers expect, but that have nothing to do on this platform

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
