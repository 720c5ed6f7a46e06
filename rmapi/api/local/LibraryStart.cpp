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
static std::atomic<int32_t*> gUseCountDuringChange;
// True in a child process that was forked while the library was being started or stopped. The child's board map may
// therefore be incomplete.
static bool gWasForkedDuringChange;

static void resetLibraryInForkedChild()
{
    // A thread of the parent may have locked the mutex. This thread does not exist in the child, so it can never unlock
    // the mutex. Therefore create the mutex again.
    new (&gUseCountLock) std::mutex;
    // If the library was being started or stopped, it is incomplete in the child. So the child must start it again.
    if (int32_t* useCount = gUseCountDuringChange.exchange(nullptr)) {
        *useCount = 0;
        gWasForkedDuringChange = true;
    }
}

static const int gForkHandlerResult = pthread_atfork(nullptr, nullptr, resetLibraryInForkedChild);

LibraryChange::LibraryChange(int32_t& useCount)
{
    // If another thread calls fork() from now on, resetLibraryInForkedChild() sets the use count of the child to 0.
    gUseCountDuringChange = &useCount;

    // This process itself may be such a child.
    if (gWasForkedDuringChange) {
        gWasForkedDuringChange = false;
        // During fork(), threads of the parent process may have been changing the board map and the list of
        // uninterruptible work. So this process needs new lists.
        UncutWork::discardAfterFork();
        discardBoardMapAfterFork();
    }
}

LibraryChange::~LibraryChange()
{
    // The change is complete. So a child that is forked from now on keeps its use count.
    gUseCountDuringChange = nullptr;
}

// ---- Steps that run at each start, even if the library is already running

// Reads a path from the settings. After a failure, prints a message with callerName and readName. Writes to `path` only
// if the new path is different, because other threads may be reading `path`.
static bool readPathFromSettings(const char* callerName, RM_STATUS (*read)(char* path), const char* readName,
                                 char (&path)[256])
{
    char newPath[sizeof path];
    strcpy(newPath, path);  // if `read` is getRepository(), it can leave the path unchanged
    if (read(newPath) != RM_STATUS_OK) {
        rm_printf("\n%s: Error calling %s", callerName, readName);
        return false;
    }
    if (strcmp(newPath, path) != 0)
        strcpy(path, newPath);
    return true;
}

bool readInstallDirectories(const char* callerName)
{
    if (!readPathFromSettings(callerName, getInstallDirPath, "getInstallDirPath", gInstallDir) ||
        !readPathFromSettings(callerName, getOptDirPath, "getOptDirPath", gOptDir))
        return false;
    initDirPaths();  // builds the paths of all files in these two directories
    return true;
}

// ---- Steps that run only at the first start

// Sets clientRepository, the path of the directory for firmware files.
bool readFirmwareRepositoryPath(const char* callerName)
{
    return readPathFromSettings(callerName, getRepository, "getRepository", clientRepository);
}

void openLog()
{
    restoreDefaultOptions();  // the ini file need not contain all options
    const bool hasIniFile = OpenIniFile() == 1;
    if (hasIniFile)
        ProcessIniFile();
    OpenLogFile();
    rm_fprintf(LogFp, " (dudivarid)");  // the name of this library, after the version that OpenLogFile() has written
}

bool loadHbaApiAndFindAdapters(const char* callerName)
{
    const bool isLoaded = loadHbaLibrary() == RM_STATUS_OK;
    if (!isLoaded)
        rm_printf("\n%s: Error loading HbaApi", callerName);
    // After the library was stopped, the board map still exists, and other threads may be reading it. So create it only
    // if it is empty.
    if (RizGetDovoveBoardCount() == 0)
        RizInitBoardMap(readAndCountAdapters());
    return isLoaded;
}

bool allowWorkAndCreatePortSemaphores(const char* callerName)
{
    // A killed process can leave a port out of service. The next thread that acquires the semaphore of such a port
    // calls bringPortBackIntoService().
    setPortRecoveryFunction(bringPortBackIntoService);
    // Allow downloads and other work that must not be interrupted. The last stop of the library has forbidden such
    // work.
    UncutWork::allowNewUninterruptibleWork();
    const bool areOpen = createHbaSemaphore() == RM_STATUS_OK;
    if (!areOpen)
        rm_printf("\n%s: Error creating semaphores.", callerName);
    return areOpen;
}

// ---- Steps that run only at the last stop

// Ends all work that needs the semaphores of the ports, and then closes the semaphores.
void endWorkAndClosePortSemaphores()
{
    // Refuse new work that must not be interrupted, such as downloads. Such work that is already running continues.
    UncutWork::forbidNewUninterruptibleWork();
    // Stop the diagnostic tests before the semaphores are closed: the tests need the semaphores to bring their ports
    // back into service.
    stopDiagnostics();
    // If the process ended during a change of port names, a port could have its old WWPN and its new WWNN. So wait
    // until the change has finished.
    stopAndRemoveWwnManager();
    // Wait for the work that must not be interrupted.
    UncutWork::forbidNewWorkAndWaitForRunningWork();
    closeHbaSemaphore();
}

// ---- Functions that do nothing. They exist only because programs call them.

RM_STATUS RM_VSInit()
{
    return RM_STATUS_OK;  // nothing to do: RM_InitLib() starts everything that programs need
}

RM_STATUS RM_VDSInit()
{
    return RM_STATUS_OK;  // nothing to do: RM_InitLib() starts everything that programs need
}

RM_STATUS RM_VSExit()
{
    return RM_STATUS_OK;  // nothing to do: RM_ExitLib() ends everything that RM_InitLib() has started
}

void RM_NewThread() {}  // nothing to do: a new thread can use the library without this call

void RM_ThreadExit() {}  // nothing to do: a thread can end without this call
