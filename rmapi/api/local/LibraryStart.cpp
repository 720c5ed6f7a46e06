#include "rmapi/api/local/LibraryStart.h"

#include <pthread.h>

#include <atomic>
#include <cstdio>
#include <cstring>
#include <new>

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
// While the library is being started or stopped, this pointer points to the use count of the library. Otherwise the
// pointer is null.
static std::atomic<int32_t*> gChangedUseCount;
// True in a child process that was forked while the library was being started or stopped. The child's board map may
// therefore be incomplete.
static bool gHasIncompleteLibrary;

static void resetLibraryInChild()
{
    // A thread of the parent may have locked the mutex. This thread does not exist in the child, so it can never unlock
    // the mutex. Therefore create the mutex again.
    new (&gUseCountLock) std::mutex;
    if (int32_t* useCount = gChangedUseCount.exchange(nullptr)) {
        *useCount = 0;
        gHasIncompleteLibrary = true;
    }
}

static const int gForkHandlerResult = pthread_atfork(nullptr, nullptr, resetLibraryInChild);

LibraryChange::LibraryChange(int32_t& useCount)
{
    gChangedUseCount = &useCount;  // must be the first step, because another thread can call fork() at any time
    if (gHasIncompleteLibrary) {
        gHasIncompleteLibrary = false;
        UncutWork::discardAfterFork();
        abandonBoardMap();
    }
}

LibraryChange::~LibraryChange()
{
    gChangedUseCount = nullptr;
}

// ---- Steps that run at each start, even if the library is already running

// Reads a path from the settings with the function `read`. If this fails, prints a message that contains callerName and
// readName. Writes to `path` only if the new path is different, because other threads may be reading `path`.
static bool readPathFromSettings(const char* callerName, RM_STATUS (*read)(char* path), const char* readName,
                                 char (&path)[256])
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
    if (!readPathFromSettings(callerName, getInstallDirPath, "getInstallDirPath", gInstallDir) ||
        !readPathFromSettings(callerName, getOptDirPath, "getOptDirPath", gOptDir))
        return false;
    initDirPaths();
    return true;
}

// ---- Steps that run only at the first start

bool readRepositoryPath(const char* callerName)
{
    return readPathFromSettings(callerName, getRepository, "getRepository", clientRepository);
}

void openLog()
{
    setDefaultLogOptions();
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
    // After the library was stopped, the board map still exists, and other threads may be reading it. So create it only
    // if it is empty.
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

// ---- Steps that run only at the last stop

// Ends all work that needs the semaphores of the ports, and then closes the semaphores.
void endWorkAndCloseSemaphores()
{
    UncutWork::forbidNewWork();
    // Stop the diagnostic tests before the semaphores are closed: the tests need the semaphores to bring their ports
    // back into service.
    stopDiagnostics();
    // The process may end after this function. If it ended during a change of port names, a port could have its old
    // WWPN and its new WWNN. So wait until the change has finished.
    stopWWNMgmt();
    UncutWork::forbidNewWorkAndWait();
    closeHbaSemaphore();
}

// ---- Functions that do nothing on Linux. Programs call them on all platforms.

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
