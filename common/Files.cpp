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

static bool readAll(int fd, std::string& content, size_t limit)
{
    struct stat status;
    if (fstat(fd, &status) != 0)
        return false;
    // One byte more than the file holds, so that a single read fills it. The kernel's own files tell no size.
    content.resize(std::min(limit, std::max<size_t>(status.st_size, 4095)) + 1);
    size_t filled = 0;
    ssize_t got;
    do {
        if (filled == content.size())
            content.resize(std::min(limit, filled * 2) + 1);
        got = read(fd, content.data() + filled, content.size() - filled);
        filled += got > 0 ? got : 0;
    } while ((got > 0 && filled <= limit) || (got < 0 && errno == EINTR));

    content.resize(filled);
    if (filled > limit)
        errno = EFBIG;
    return got == 0;
}

bool readWholeFile(const char* path, std::string& content, size_t limit)
{
    content.clear();
    // A planted pipe must neither hold us nor pass for an empty file: it cannot be rewound.
    const Descriptor file(open(path, O_RDONLY | O_NONBLOCK | O_CLOEXEC));
    return file && readWholeFile(file.get(), content, limit);
}

bool readWholeFile(int fd, std::string& content, size_t limit)
{
    return lseek(fd, 0, SEEK_SET) == 0 && readAll(fd, content, limit);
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
    whole.l_type = F_RDLCK;
    return fcntl(fd, F_OFD_GETLK, &whole) == 0 && whole.l_type == F_WRLCK;
}

static Descriptor openAt(const ResolvedPath& place, const std::string& name, int flags)
{
    return Descriptor(openat(place.directory.get(), name.c_str(), flags | O_NOFOLLOW | O_CLOEXEC, 0600));
}

// ---- Temporary files. Each is locked by its writer, so one that is not was left by a writer that was killed.

static constexpr char TEMPORARY_MARK[] = ".%";  // between the name of the file and six characters
static constexpr size_t TEMPORARY_CHARACTERS = 6;

static void removeLeftTemporaries(const ResolvedPath& place)
{
    const std::string stem = place.name + TEMPORARY_MARK;
    for (const std::string& name : listDirectory(place.directory)) {
        if (!name.starts_with(stem) || name.size() != stem.size() + TEMPORARY_CHARACTERS)
            continue;
        if (const Descriptor file = openAt(place, name, O_RDONLY | O_NONBLOCK); file && tryLock(file.get(), F_RDLCK))
            unlinkat(place.directory.get(), name.c_str(), 0);
    }
}

// Another writer may take it for a left one before it is locked. A file system without locks has no such writers.
static bool claim(const Descriptor& temporary)
{
    struct stat status;
    return (tryLock(temporary.get(), F_WRLCK) || errno != EAGAIN) && fstat(temporary.get(), &status) == 0 &&
           status.st_nlink;
}

static Descriptor makeTemporary(const ResolvedPath& place, std::string& name)
{
    constexpr int ATTEMPTS = 100;
    for (int attempt = 0; attempt < ATTEMPTS; ++attempt) {
        uint8_t random[TEMPORARY_CHARACTERS / 2];
        if (getrandom(random, sizeof random, 0) < 0)
            break;
        name = place.name + TEMPORARY_MARK + hexText(random, sizeof random);
        Descriptor file = openAt(place, name, O_WRONLY | O_CREAT | O_EXCL);
        if (file ? claim(file) : errno != EEXIST)
            return file;
    }
    return Descriptor();
}

// ---- Replacing a file

// Gives the new file the owner, mode and access list of the old one.
static bool copyAccess(const std::string& path, int from, const std::string& newPath, int to)
{
    struct stat old, fresh;
    if (fstat(from, &old) != 0 || fstat(to, &fresh) != 0)
        return false;
    const bool sameOwner = old.st_uid == fresh.st_uid && old.st_gid == fresh.st_gid;
    return (sameOwner || fchown(to, old.st_uid, old.st_gid) == 0) &&
           perm_copy_fd(path.c_str(), from, newPath.c_str(), to, nullptr) == 0;
}

static bool replaceByRename(const ResolvedPath& place, int old, std::string_view content, unsigned mode)
{
    removeLeftTemporaries(place);
    std::string temporary;
    const Descriptor file = makeTemporary(place, temporary);
    if (!file)
        return false;
    // Closing a copy tells what closing would, and keeps the lock.
    const bool written =
        (old >= 0 ? copyAccess(place.name, old, temporary, file.get()) : fchmod(file.get(), mode) == 0) &&
        writeAll(file.get(), content) && fsync(file.get()) == 0 && close(fcntl(file.get(), F_DUPFD_CLOEXEC, 0)) == 0;
    const int directory = place.directory.get();
    if (written && renameat(directory, temporary.c_str(), directory, place.name.c_str()) == 0)
        return true;
    const int error = errno;
    unlinkat(directory, temporary.c_str(), 0);
    errno = error;
    return false;
}

// Readers may be under way: the text is written in one piece and over the whole old one, so that they never see what
// is left of an old line.
static bool overwrite(int fd, std::string_view content, size_t oldSize)
{
    std::string padded(content);
    padded.resize(std::max(content.size(), oldSize), '\n');
    return lseek(fd, 0, SEEK_SET) == 0 && writeAll(fd, padded) && ftruncate(fd, content.size()) == 0 && fsync(fd) == 0;
}

static bool rewriteInPlace(const ResolvedPath& place, std::string_view content)
{
    const Descriptor file = openAt(place, place.name, O_RDWR);
    std::string old;
    if (!file || !readAll(file.get(), old, SIZE_MAX - 1))
        return false;
    if (overwrite(file.get(), content, old.size()))
        return true;
    const int error = errno;
    overwrite(file.get(), old, 0);
    errno = error;
    return false;
}

// The file may be changed, but not exchanged: the directory or the owner belong to others, or the file is a mount.
static bool exchangeRefused(int error)
{
    return error == EACCES || error == EPERM || error == EBUSY || error == EROFS;
}

bool replaceFile(const char* path, std::string_view content, unsigned mode)
{
    const ResolvedPath target = resolvePath(path);
    if (!target.directory)
        return false;
    // Opening for writing asks whether the caller may change the file at all.
    const Descriptor old = openAt(target, target.name, O_WRONLY | O_NONBLOCK);
    if (!old && errno != ENOENT)
        return false;
    if (struct stat status; old && fstat(old.get(), &status) == 0 && !S_ISREG(status.st_mode)) {
        errno = EINVAL;  // a device or a pipe is no file to be replaced
        return false;
    }
    return replaceByRename(target, old.get(), content, mode) ||
           (old && exchangeRefused(errno) && rewriteInPlace(target, content));
}

bool replaceSharedFile(const char* path, std::string_view content, unsigned mode)
{
    if (replaceFile(path, content, mode))
        return true;
    if (errno != EACCES)
        return false;
    const ResolvedPath target = resolvePath(path);
    return target.directory && replaceByRename(target, -1, content, mode);
}
