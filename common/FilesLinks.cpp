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

static constexpr int MAX_LINKS = 40;  // as the kernel has it

static Descriptor startOf(const std::string& path, int directory)
{
    return Descriptor(openat(directory, path.starts_with('/') ? "/" : ".", O_PATH | O_CLOEXEC));
}

// Leaves nothing of the path when that was its last name.
static std::string takeName(std::string& path)
{
    path.erase(0, path.find_first_not_of('/'));
    const std::string name = path.substr(0, path.find('/'));
    path.erase(0, path.find_first_not_of('/', name.size()));
    return name.empty() ? "." : name;
}

// The links of the kernel's own, as behind /dev/stdout, lead to things that have no path.
static bool holdsKernelLinks(const Descriptor& directory)
{
    struct statfs system;
    return fstatfs(directory.get(), &system) == 0 && system.f_type == PROC_SUPER_MAGIC;
}

static ResolvedPath nowhere(int error, bool isBehindForeignLink = false)
{
    errno = error;
    return {Descriptor(), "", isBehindForeignLink};
}

ResolvedPath resolvePath(const std::string& path, bool followsLastLink)
{
    if (path.empty())
        return nowhere(ENOENT);
    std::string rest = path;
    Descriptor directory = startOf(rest, AT_FDCWD);
    for (int links = 0; directory;) {
        const std::string name = takeName(rest);
        Descriptor entry(openat(directory.get(), name.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
        struct stat status {};
        if (entry ? fstat(entry.get(), &status) != 0 : errno != ENOENT || !rest.empty())
            break;
        const bool isLink = S_ISLNK(status.st_mode);
        if (isLink && status.st_uid != 0 && status.st_uid != geteuid())
            return nowhere(EACCES, true);
        if (rest.empty() && (!isLink || !followsLastLink || holdsKernelLinks(directory)))
            return {std::move(directory), name};
        if (!isLink) {
            directory = std::move(entry);
            continue;
        }
        if (++links > MAX_LINKS)
            return nowhere(ELOOP);
        char target[PATH_MAX];
        const ssize_t length = readlinkat(entry.get(), "", target, sizeof target);
        if (length < 0)
            break;
        rest = std::string(target, length) + "/" + rest;
        directory = startOf(rest, directory.get());
    }
    return nowhere(errno);
}

bool leadsThroughForeignLink(const std::string& path)
{
    return resolvePath(path).isBehindForeignLink;
}

Descriptor openWithoutForeignLinks(const std::string& path, int flags, mode_t mode)
{
    const ResolvedPath place = resolvePath(path, !(flags & (O_NOFOLLOW | O_EXCL)));
    if (!place.directory)
        return Descriptor();
    const int follow = holdsKernelLinks(place.directory) ? 0 : O_NOFOLLOW;
    return Descriptor(openat(place.directory.get(), place.name.c_str(), flags | follow | O_CLOEXEC, mode));
}

Descriptor openRegularFile(const std::string& path, bool followsForeignLinks)
{
    // To open a pipe may wait, and to open a device may set it going, so what is there is looked at first.
    const Descriptor found = followsForeignLinks ? Descriptor(open(path.c_str(), O_PATH | O_CLOEXEC))
                                                 : openWithoutForeignLinks(path, O_PATH);
    struct stat status;
    if (!found || fstat(found.get(), &status) != 0)
        return Descriptor();
    if (!S_ISREG(status.st_mode)) {
        errno = EINVAL;
        return Descriptor();
    }
    return Descriptor(open(("/proc/self/fd/" + std::to_string(found.get())).c_str(), O_RDONLY | O_CLOEXEC));
}

bool createDirectoryWithoutForeignLinks(const std::string& path, mode_t mode)
{
    const ResolvedPath place = resolvePath(path, false);
    return place.directory && mkdirat(place.directory.get(), place.name.c_str(), mode) == 0;
}

std::vector<std::string> listDirectory(const Descriptor& directory)
{
    std::vector<std::string> names;
    Descriptor readable(openat(directory.get(), ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    const std::unique_ptr<DIR, int (*)(DIR*)> listing(readable ? fdopendir(readable.get()) : nullptr, closedir);
    if (!listing)
        return names;
    readable.release();
    while (const dirent* entry = readdir(listing.get()))
        if (const std::string_view name = entry->d_name; name != "." && name != "..")
            names.emplace_back(name);
    return names;
}
