// Implements the named file locks that Semaphores.h declares, such as RM_createSemaphore() and FileLock.
#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <string>

#include "common/FilesLinks.h"
#include "common/Log.h"
#include "common/Settings.h"
#include "common/locks/RootLock.h"
#include "common/locks/Semaphores.h"

using namespace std::chrono_literals;

static constexpr int SUCCESS = 1;
static constexpr int FAILURE = 0;

int RM_createSemaphore(int, const char* name, int* descriptor)
{
    struct stat status {};
    constexpr mode_t ONLY_FOR_ROOT = 0;  // without permission bits, only root can use the directory
    const bool hasDirectory = stat(FLOCK_SEMAPHORE_DIRECTORY, &status) == 0 ||
                              createDirectoryUnlessLinkOfOtherUser(FLOCK_SEMAPHORE_DIRECTORY, ONLY_FOR_ROOT) ||
                              errno == EEXIST;
    // If the path leads through a link of another user, the result must be FAILURE. So the function continues in this
    // case, and fails when it opens the lock file below.
    if (!hasDirectory && !leadsThroughLinkOfOtherUser(FLOCK_SEMAPHORE_DIRECTORY))
        return LOCK_DIRECTORY_MISSING;

    const std::string path = std::string(FLOCK_SEMAPHORE_DIRECTORY) + name + ".sem";
    // This mode makes the file executable, although it is no program. When members of the management groups get access
    // to lock files, createNonExecutableLockFile() changes the mode.
    constexpr mode_t MODE = 0700;
    const int file = openUnlessLinkOfOtherUser(path, O_RDWR | O_CREAT, MODE).release();
    if (file < 0) {
        trace(TRACE_SEMAPHORE, "RM_createSemaphore: ERROR creating semaphore: ");
        return FAILURE;
    }
    *descriptor = file;
    return SUCCESS;
}

static bool lockFileOrTraceFailure(int descriptor, std::chrono::seconds limit)
{
    if (lockFileWithin(descriptor, limit))
        return true;
    trace(TRACE_DETAIL, "RM_acquireSemaphore: timeout or error acquiring semaphore %x.", descriptor);
    return false;
}

int RM_acquireSemaphore(int descriptor)
{
    return lockFileOrTraceFailure(descriptor, 5s) ? SUCCESS : FAILURE;
}

int RM_releaseSemaphore(int descriptor)
{
    if (flock(descriptor, LOCK_UN) == 0)
        return SUCCESS;
    trace(TRACE_DETAIL, "releaseSem: FAILURE releasing security semaphore:");
    return FAILURE;
}

int RM_closeSemaphore(int descriptor)
{
    close(descriptor);
    return SUCCESS;
}

FileLock::FileLock(const char* name)
{
    constexpr int UNUSED = 0;
    m_held = RM_createSemaphore(UNUSED, name, &m_descriptor) == SUCCESS && lockFileOrTraceFailure(m_descriptor, 30s);
}

FileLock::~FileLock()
{
    // It is not enough to close the file: a forked child has a copy of the descriptor, and would keep the lock.
    if (m_held)
        RM_releaseSemaphore(m_descriptor);
    if (m_descriptor >= 0)
        RM_closeSemaphore(m_descriptor);
}
