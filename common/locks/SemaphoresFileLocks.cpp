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
    // A link of another user in the path does not count as a missing directory. openUnlessLinkOfOtherUser() refuses
    // this link below, and the result is FAILURE.
    if (!hasDirectory && !leadsThroughLinkOfOtherUser(FLOCK_SEMAPHORE_DIRECTORY))
        return LOCK_DIRECTORY_MISSING;

    const std::string path = std::string(FLOCK_SEMAPHORE_DIRECTORY) + name + ".sem";
    // The mode includes the permission to execute the file, although nobody needs it. createNonExecutableLockFile()
    // removes this permission before members of the management groups get access to the file.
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

// Closes a lock file that RM_createSemaphore() has opened. Despite their names, these functions use no semaphores.
int RM_closeSemaphore(int descriptor)
{
    close(descriptor);
    return SUCCESS;
}

FileLock::FileLock(const char* name)
{
    constexpr int UNUSED = 0;  // RM_createSemaphore() ignores its first parameter
    // Despite its name, this function opens a lock file, and creates the file if it is missing.
    const bool isOpen = RM_createSemaphore(UNUSED, name, &m_descriptor) == SUCCESS;
    m_held = isOpen && lockFileOrTraceFailure(m_descriptor, 30s);
}

FileLock::~FileLock()
{
    // It is not enough to close the file: a forked child has a copy of the descriptor, and would keep the lock.
    if (m_held)
        RM_releaseSemaphore(m_descriptor);
    if (m_descriptor >= 0)
        RM_closeSemaphore(m_descriptor);
}
