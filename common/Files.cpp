#include "common/Files.h"

#include <acl/libacl.h>
#include <fcntl.h>
#include <sys/random.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>

#include "common/FilesLinks.h"
#include "common/HexText.h"

void Descriptor::reset(int fd)
{
    if (m_fd >= 0)
        close(m_fd);
    m_fd = fd;
}

// Reads from the current position to the end of the file. Fails with EFBIG if the content is longer than `limit` bytes.
static bool readUntilEnd(int fd, std::string& content, size_t limit)
{
    struct stat status;
    if (fstat(fd, &status) != 0)
        return false;
    // With the additional byte, the last read() can detect the end of the file without a larger buffer. Files in /proc
    // report the size 0.
    constexpr size_t MIN_EXPECTED_SIZE = 4095;
    content.resize(std::min(limit, std::max<size_t>(status.st_size, MIN_EXPECTED_SIZE)) + 1);
    size_t filled = 0;
    bool isAtEnd = false;
    while (!isAtEnd && filled <= limit) {
        if (filled == content.size())
            content.resize(std::min(limit, filled * 2) + 1);
        const ssize_t got = read(fd, content.data() + filled, content.size() - filled);
        if (got < 0 && errno == EINTR)
            continue;
        if (got < 0) {
            content.resize(filled);
            return false;
        }
        isAtEnd = got == 0;
        filled += got;
    }
    content.resize(filled);
    if (!isAtEnd)
        errno = EFBIG;
    return isAtEnd;
}

bool readWholeFile(const char* path, std::string& content, size_t limit)
{
    content.clear();
    // Another user may have put a pipe at this path. With O_NONBLOCK, open() does not wait for a writer of the pipe.
    // Reading then fails, because lseek() does not work on pipes.
    const Descriptor file(open(path, O_RDONLY | O_NONBLOCK | O_CLOEXEC));
    return file && readWholeFile(file.get(), content, limit);
}

bool readWholeFile(int fd, std::string& content, size_t limit)
{
    return lseek(fd, 0, SEEK_SET) == 0 && readUntilEnd(fd, content, limit);
}

std::vector<std::string> listDirectory(const char* path)
{
    return listDirectory(Descriptor(open(path, O_PATH | O_DIRECTORY | O_CLOEXEC)));
}

bool writeAll(int fd, std::string_view content)
{
    while (!content.empty()) {
        const ssize_t written = write(fd, content.data(), content.size());
        if (written < 0 && errno != EINTR)
            return false;
        content.remove_prefix(written > 0 ? written : 0);
    }
    return true;
}

bool tryLock(int fd, short type)
{
    struct flock whole {};
    whole.l_type = type;
    return fcntl(fd, F_OFD_SETLK, &whole) == 0;
}

bool isWriteLocked(int fd)
{
    struct flock whole {};
    whole.l_type = F_RDLCK;  // F_OFD_GETLK reports the lock that would prevent this one; only a write lock does
    return fcntl(fd, F_OFD_GETLK, &whole) == 0 && whole.l_type == F_WRLCK;
}

static Descriptor openInDirectory(const ResolvedPath& place, const std::string& name, int flags)
{
    return Descriptor(openat(place.directory.get(), name.c_str(), flags | O_NOFOLLOW | O_CLOEXEC, 0600));
}

// ---- Temporary files. A process locks its temporary file while it writes. So if a temporary file is not locked, its
// process was killed, and the file can be removed.

static constexpr char TEMPORARY_MARK[] = ".%";  // stands between the name of the file and six random characters
static constexpr size_t TEMPORARY_CHARACTERS = 6;

static void removeAbandonedTemporaryFiles(const ResolvedPath& place)
{
    const std::string prefix = place.name + TEMPORARY_MARK;
    for (const std::string& name : listDirectory(place.directory)) {
        if (!name.starts_with(prefix) || name.size() != prefix.size() + TEMPORARY_CHARACTERS)
            continue;
        // A process locks its temporary file while it writes. So if the file can be locked, its writer was killed.
        if (const Descriptor file = openInDirectory(place, name, O_RDONLY | O_NONBLOCK);
            file && tryLock(file.get(), F_RDLCK))
            unlinkat(place.directory.get(), name.c_str(), 0);
    }
}

// Locks a new temporary file. Returns false if another process removes the file at this moment, because it was not
// locked yet (see removeAbandonedTemporaryFiles()).
static bool lockTemporaryFile(const Descriptor& temporary)
{
    const bool isLockedByOtherProcess = !tryLock(temporary.get(), F_WRLCK) && errno == EAGAIN;
    if (isLockedByOtherProcess)
        return false;
    // If the file system does not support locks, the file can be used without a lock: other processes remove only files
    // that they can lock.
    struct stat status;
    const bool hasStatus = fstat(temporary.get(), &status) == 0;
    return hasStatus && status.st_nlink > 0;  // the link count of a removed file is 0
}

static Descriptor createTemporaryFile(const ResolvedPath& place, std::string& name)
{
    constexpr int ATTEMPTS = 100;
    for (int attempt = 0; attempt < ATTEMPTS; ++attempt) {
        uint8_t random[TEMPORARY_CHARACTERS / 2];
        if (getrandom(random, sizeof random, 0) < 0)
            break;
        name = place.name + TEMPORARY_MARK + hexText(random, sizeof random);
        Descriptor file = openInDirectory(place, name, O_WRONLY | O_CREAT | O_EXCL);
        if (!file && errno != EEXIST)  // the loop tries another name only if the file already exists
            return file;
        if (file && lockTemporaryFile(file))
            return file;
    }
    return Descriptor();
}

// ---- Replacing a file

// Gives the new file the owner, the mode and the access list of the old file.
static bool copyOwnerAndAccess(const std::string& path, int from, const std::string& newPath, int to)
{
    struct stat oldStatus, newStatus;
    if (fstat(from, &oldStatus) != 0 || fstat(to, &newStatus) != 0)
        return false;
    const bool hasSameOwner = oldStatus.st_uid == newStatus.st_uid && oldStatus.st_gid == newStatus.st_gid;
    return (hasSameOwner || fchown(to, oldStatus.st_uid, oldStatus.st_gid) == 0) &&
           perm_copy_fd(path.c_str(), from, newPath.c_str(), to, nullptr) == 0;
}

// Writes a temporary file and renames it. `old` is a descriptor of the old file, or -1 if there is none.
static bool replaceByRename(const ResolvedPath& place, int old, std::string_view content, unsigned mode)
{
    removeAbandonedTemporaryFiles(place);
    std::string temporary;
    const Descriptor file = createTemporaryFile(place, temporary);
    if (!file)
        return false;
    const bool hasRightAccess =
        old >= 0 ? copyOwnerAndAccess(place.name, old, temporary, file.get()) : fchmod(file.get(), mode) == 0;
    // Some write errors are reported only by close(), so close a copy of the descriptor. `file` itself must remain
    // open: its lock protects the temporary file until it is renamed.
    const bool isWritten = hasRightAccess && writeAll(file.get(), content) && fsync(file.get()) == 0 &&
                           close(fcntl(file.get(), F_DUPFD_CLOEXEC, 0)) == 0;
    const int directory = place.directory.get();
    if (isWritten && renameat(directory, temporary.c_str(), directory, place.name.c_str()) == 0)
        return true;
    const int error = errno;
    unlinkat(directory, temporary.c_str(), 0);
    errno = error;
    return false;
}

// Replaces the content of an open file, which other processes may be reading. If the old content was longer
// (paddedSize), the same write() replaces its end by line ends, before the file is shortened.
static bool overwriteFile(int fd, std::string_view content, size_t paddedSize)
{
    std::string padded(content);
    padded.resize(std::max(content.size(), paddedSize), '\n');
    return lseek(fd, 0, SEEK_SET) == 0 && writeAll(fd, padded) && ftruncate(fd, content.size()) == 0 && fsync(fd) == 0;
}

// Writes the content into the existing file, without a temporary file.
static bool rewriteInPlace(const ResolvedPath& place, std::string_view content)
{
    constexpr size_t NO_LIMIT = SIZE_MAX - 1;  // readUntilEnd() adds 1 to the limit, which must not overflow
    const Descriptor file = openInDirectory(place, place.name, O_RDWR);
    std::string old;
    if (!file || !readUntilEnd(file.get(), old, NO_LIMIT))
        return false;
    // The new content is padded to the old size while the file is written (see overwriteFile()).
    if (overwriteFile(file.get(), content, old.size()))
        return true;
    // Restore the old content.
    const int error = errno;
    constexpr size_t NO_PADDING = 0;
    overwriteFile(file.get(), old, NO_PADDING);
    errno = error;
    return false;
}

// Returns whether a file that could not be replaced may still be writable:
// - EACCES, EPERM: The directory or the file belongs to another user.
// - EBUSY: The file is a mount point.
// - EROFS: The directory is read-only, but the file can be a mount point.
static bool isFileReplacementForbidden(int error)
{
    return error == EACCES || error == EPERM || error == EBUSY || error == EROFS;
}

bool replaceFile(const char* path, std::string_view content, unsigned mode)
{
    const ResolvedPath target = resolvePath(path);
    if (!target.directory)
        return false;
    // Open the old file for writing, so that the function fails if the caller has no right to write it.
    const Descriptor old = openInDirectory(target, target.name, O_WRONLY | O_NONBLOCK);
    if (!old && errno != ENOENT)
        return false;
    if (struct stat status; old && fstat(old.get(), &status) == 0 && !S_ISREG(status.st_mode)) {
        errno = EINVAL;  // devices and pipes must not be replaced
        return false;
    }
    if (replaceByRename(target, old.get(), content, mode))
        return true;
    return old && isFileReplacementForbidden(errno) && rewriteInPlace(target, content);
}

bool replaceByNewFile(const char* path, std::string_view content, unsigned mode)
{
    const ResolvedPath target = resolvePath(path);
    if (!target.directory)
        return false;
    if (struct stat old;
        fstatat(target.directory.get(), target.name.c_str(), &old, AT_SYMLINK_NOFOLLOW) == 0 && !S_ISREG(old.st_mode)) {
        errno = EINVAL;  // devices and pipes must not be replaced
        return false;
    }
    constexpr int NO_OLD_FILE = -1;
    return replaceByRename(target, NO_OLD_FILE, content, mode);
}

bool replaceFileInSharedDirectory(const char* path, std::string_view content, unsigned mode)
{
    if (replaceFile(path, content, mode))
        return true;
    // The caller may have no right to write the old file, but the right to replace it.
    const bool isWritingForbidden = errno == EACCES;
    return isWritingForbidden && replaceByNewFile(path, content, mode);
}
