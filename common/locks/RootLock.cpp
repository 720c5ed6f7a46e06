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

bool lockWithin(int fd, std::chrono::milliseconds limit)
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

// On a file system without locks nobody keeps one.
static bool keepsOthersOut(int fd, std::chrono::milliseconds limit)
{
    return lockWithin(fd, limit) || errno != EWOULDBLOCK;
}

// A child that was forked meanwhile shares the lock and must not keep it.
static void unlock(const Descriptor& file)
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
    m_isHeld = m_file && keepsOthersOut(m_file.get(), limit);
}

RootLock::~RootLock()
{
    unlock(m_file);
}

static std::string directoryOf(const std::string& path)
{
    const size_t slash = path.rfind('/');
    return slash == std::string::npos ? "." : path.substr(0, slash + 1);
}

static bool isBehind(const char* path, int fd)
{
    struct stat named, opened;
    return stat(path, &named) == 0 && fstat(fd, &opened) == 0 && named.st_dev == opened.st_dev &&
           named.st_ino == opened.st_ino;
}

static constexpr auto LONGEST_CHANGE = 30s;
static constexpr auto CHANGE_IN_PLACE = 1s;

// Root's processes exclude each other by a lock that nobody else can take. The lock of the file itself they only need
// against those who rewrite it in place, and a new file does away with it.
FileChangeLock::FileChangeLock(const char* path) : m_rootLock("settings", LONGEST_CHANGE)
{
    if (m_rootLock.isBusy())
        return;
    m_isHeld = lock(path, m_rootLock ? CHANGE_IN_PLACE : LONGEST_CHANGE) || m_rootLock;
}

// Each change may put a new file behind the path: the lock counts only when it is still the one behind it. While there
// is no file, its directory stands in, but not for root, as any account can lock that.
bool FileChangeLock::lock(const char* path, std::chrono::milliseconds limit)
{
    const auto end = Clock::now() + limit;
    do {
        m_file.reset(open(path, O_RDONLY | O_NONBLOCK | O_CLOEXEC));  // a planted pipe must not hold us
        const bool isMissing = !m_file && errno == ENOENT;
        if (isMissing && !m_rootLock)
            m_file.reset(open(directoryOf(path).c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
        if (!m_file || !keepsOthersOut(m_file.get(), std::chrono::ceil<std::chrono::milliseconds>(end - Clock::now())))
            return false;
        if (isMissing ? access(path, F_OK) != 0 : isBehind(path, m_file.get()))
            return true;
    } while (Clock::now() < end);
    return false;
}

FileChangeLock::~FileChangeLock()
{
    unlock(m_file);
}
