#include "common/locks/RootLock.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <string>
#include <thread>

using Clock = std::chrono::steady_clock;
using namespace std::chrono_literals;

bool lockFileWithin(int fd, std::chrono::milliseconds limit)
{
    constexpr auto PAUSE = 2ms;
    const auto end = Clock::now() + limit;
    while (flock(fd, LOCK_EX | LOCK_NB) != 0) {
        if (errno != EINTR && (errno != EWOULDBLOCK || Clock::now() >= end))
            return false;
        std::this_thread::sleep_for(PAUSE);
    }
    return true;
}

// Returns whether the lock was acquired. Also returns true if the file system does not support locks.
static bool lockFileIfSupported(int fd, std::chrono::milliseconds limit)
{
    return lockFileWithin(fd, limit) || errno != EWOULDBLOCK;
}

// Releases the lock. It is not enough to close the file: a child that was forked while the file was open has a copy of
// the descriptor, and would keep the lock.
static void releaseFileLock(const Descriptor& file)
{
    if (file)
        flock(file.get(), LOCK_UN);
}

RootLock::RootLock(const char* name, std::chrono::milliseconds limit)
{
    if (geteuid() != 0)
        return;
    const std::string path = std::string("/run/dovove-") + name + ".lock";
    m_file.reset(open(path.c_str(), O_RDONLY | O_CREAT | O_NOFOLLOW | O_CLOEXEC, 0600));
    m_isHeld = m_file && lockFileIfSupported(m_file.get(), limit);
}

RootLock::~RootLock()
{
    releaseFileLock(m_file);
}

static std::string getDirectory(const std::string& path)
{
    const size_t slash = path.rfind('/');
    return slash == std::string::npos ? "." : path.substr(0, slash + 1);
}

static bool isSameFile(const char* path, int fd)
{
    struct stat pathStatus, openedStatus;
    return stat(path, &pathStatus) == 0 && fstat(fd, &openedStatus) == 0 && pathStatus.st_dev == openedStatus.st_dev &&
           pathStatus.st_ino == openedStatus.st_ino;
}

static constexpr auto MAX_WAIT = 30s;
static constexpr auto MAX_WAIT_OF_ROOT = 1s;  // how long root waits for the lock of the file itself, see below

// Processes of root exclude each other with m_rootLock. They also try to lock the file itself, because another user may
// be overwriting it. If this fails, they replace the file, so that the other user's change has no effect.
FileChangeLock::FileChangeLock(const char* path) : m_rootLock("settings", MAX_WAIT)
{
    if (m_rootLock.isBusy())
        return;
    const bool hasRootLock = bool(m_rootLock);  // false for all users but root; they need the lock of the file itself
    const bool isFileLocked = lock(path, hasRootLock ? MAX_WAIT_OF_ROOT : MAX_WAIT);
    m_isHeld = isFileLocked || hasRootLock;
}

// Locks the file itself, or its directory if the file is missing. Another process may replace the file during the wait.
// So the function then checks whether the path still leads to the locked file.
//
// Root never locks the directory, because every user could block him there. If the file is missing, only m_rootLock
// protects it.
bool FileChangeLock::lock(const char* path, std::chrono::milliseconds limit)
{
    const auto end = Clock::now() + limit;
    do {
        // With O_NONBLOCK, open() does not wait if another user has put a pipe at this path.
        m_file.reset(open(path, O_RDONLY | O_NONBLOCK | O_CLOEXEC));
        const bool isMissing = !m_file && errno == ENOENT;
        if (isMissing && !m_rootLock)
            m_file.reset(open(getDirectory(path).c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
        if (!m_file ||
            !lockFileIfSupported(m_file.get(), std::chrono::ceil<std::chrono::milliseconds>(end - Clock::now())))
            return false;
        const bool isUnchanged = isMissing ? access(path, F_OK) != 0 : isSameFile(path, m_file.get());
        if (isUnchanged)
            return true;
    } while (Clock::now() < end);
    return false;
}

FileChangeLock::~FileChangeLock()
{
    releaseFileLock(m_file);
}
