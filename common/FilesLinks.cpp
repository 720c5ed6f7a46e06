#include "common/FilesLinks.h"

#include <dirent.h>
#include <fcntl.h>
#include <linux/magic.h>
#include <sys/stat.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <memory>
#include <optional>

static constexpr int MAX_LINKS = 40;  // the kernel has the same limit

// Opens the directory in which a path begins: the root directory, or `directory` for a relative path.
static Descriptor openStartDirectoryOfPath(const std::string& path, int directory)
{
    return Descriptor(openat(directory, path.starts_with('/') ? "/" : ".", O_PATH | O_CLOEXEC));
}

// Removes the first name from the path, with all slashes before and after the name, and returns the name. So the path
// is empty after its last name.
static std::string takeFirstPathComponent(std::string& path)
{
    path.erase(0, path.find_first_not_of('/'));
    const std::string name = path.substr(0, path.find('/'));
    path.erase(0, path.find_first_not_of('/', name.size()));
    return name.empty() ? "." : name;
}

// Links in /proc can lead to objects that have no path, such as pipes. /dev/stdout is an example: it leads to
// /proc/self/fd/1. So the kernel must follow these links itself.
static bool isInProc(const Descriptor& directory)
{
    struct statfs system;
    return fstatfs(directory.get(), &system) == 0 && system.f_type == PROC_SUPER_MAGIC;
}

static ResolvedPath setErrnoAndReturnFailure(int error, bool isLinkOfOtherUser = false)
{
    errno = error;
    return {Descriptor(), "", isLinkOfOtherUser};
}

// Returns the path that a symbolic link contains, or nullopt if the link cannot be read.
static std::optional<std::string> readLink(const Descriptor& link)
{
    char target[PATH_MAX];
    const ssize_t length = readlinkat(link.get(), "", target, sizeof target);
    return length < 0 ? std::nullopt : std::optional(std::string(target, length));
}

// Returns the directory to which the path leads, and the last name of the path, which is the name of the file in this
// directory.
ResolvedPath resolvePath(const std::string& path, bool followsLastLink)
{
    if (path.empty())
        return setErrnoAndReturnFailure(ENOENT);
    std::string remainingPath = path;
    Descriptor directory = openStartDirectoryOfPath(remainingPath, AT_FDCWD);
    // Each round opens the next name of the path in `directory`. A link is replaced by the path that it contains.
    for (int links = 0; directory;) {
        const std::string name = takeFirstPathComponent(remainingPath);
        const bool isLastName = remainingPath.empty();
        Descriptor entry(openat(directory.get(), name.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
        const bool isMissing = !entry && errno == ENOENT;
        if (isMissing && isLastName)
            return {std::move(directory), name};  // the caller may want to create this file
        struct stat status;
        if (!entry || fstat(entry.get(), &status) != 0)
            break;
        const bool isLink = S_ISLNK(status.st_mode);
        // Refuse a link of another user even if the caller does not follow it, so that all paths with such links cause
        // the same error.
        const bool isLinkOfOtherUser = isLink && status.st_uid != 0 && status.st_uid != geteuid();
        if (isLinkOfOtherUser)
            return setErrnoAndReturnFailure(EACCES, /* isLinkOfOtherUser */ true);
        // A link in /proc at the end of the path is not followed here. The kernel follows it when the caller opens the
        // file (see isInProc()).
        if (isLastName && (!isLink || !followsLastLink || isInProc(directory)))
            return {std::move(directory), name};
        if (!isLink) {
            directory = std::move(entry);
            continue;
        }
        if (++links > MAX_LINKS)
            return setErrnoAndReturnFailure(ELOOP);
        const std::optional<std::string> target = readLink(entry);
        if (!target)
            break;
        // Continue with the path in the link, and then with the remaining names.
        remainingPath = *target + "/" + remainingPath;
        directory = openStartDirectoryOfPath(remainingPath, directory.get());
    }
    return setErrnoAndReturnFailure(errno);  // the error of the call that has ended the loop
}

bool leadsThroughLinkOfOtherUser(const std::string& path)
{
    return resolvePath(path).isBehindLinkOfOtherUser;
}

Descriptor openUnlessLinkOfOtherUser(const std::string& path, int flags, mode_t mode)
{
    // With one of these flags, open() does not follow a link at the end of the path. So this function does not either.
    const bool followsLastLink = !(flags & (O_NOFOLLOW | O_EXCL));
    const ResolvedPath place = resolvePath(path, followsLastLink);
    if (!place.directory)
        return Descriptor();
    // With O_NOFOLLOW, openat() refuses a link that another user has put here since resolvePath() checked the path.
    // Links in /proc are an exception, because only the kernel can follow them (see isInProc()).
    const int linkFlag = isInProc(place.directory) ? 0 : O_NOFOLLOW;
    return Descriptor(openat(place.directory.get(), place.name.c_str(), flags | linkFlag | O_CLOEXEC, mode));
}

Descriptor openRegularFile(const std::string& path, bool followsLinksOfOthers)
{
    // Opening a pipe can wait, and opening a device can start it. So the file is first opened with O_PATH, to check its
    // type.
    const Descriptor found = followsLinksOfOthers ? Descriptor(open(path.c_str(), O_PATH | O_CLOEXEC))
                                                  : openUnlessLinkOfOtherUser(path, O_PATH);
    struct stat status;
    if (!found || fstat(found.get(), &status) != 0)
        return Descriptor();
    if (!S_ISREG(status.st_mode)) {
        errno = EINVAL;
        return Descriptor();
    }
    // Open the checked file for reading. Its path may lead to another file now.
    return Descriptor(open(("/proc/self/fd/" + std::to_string(found.get())).c_str(), O_RDONLY | O_CLOEXEC));
}

// Creates the directory, unless a part of its path is a symbolic link that belongs neither to root nor to the caller.
bool createDirectoryUnlessLinkOfOtherUser(const std::string& path, mode_t mode)
{
    const ResolvedPath place = resolvePath(path, /* followsLastLink */ false);
    return place.directory && mkdirat(place.directory.get(), place.name.c_str(), mode) == 0;
}

bool readDirectory(const Descriptor& directory, std::vector<std::string>& names)
{
    // The directory may have been opened with O_PATH. Such a descriptor cannot be read, so open the directory again.
    Descriptor readable(openat(directory.get(), ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    const std::unique_ptr<DIR, int (*)(DIR*)> listing(readable ? fdopendir(readable.get()) : nullptr, closedir);
    if (!listing)
        return false;
    readable.release();  // closedir() closes the descriptor
    while (true) {
        errno = 0;  // at the end of the directory, readdir() does not change errno
        const dirent* entry = readdir(listing.get());
        if (!entry)
            return errno == 0;
        if (const std::string_view name = entry->d_name; name != "." && name != "..")
            names.emplace_back(name);
    }
}

std::vector<std::string> listDirectory(const Descriptor& directory)
{
    std::vector<std::string> names;
    readDirectory(directory, names);
    return names;
}
