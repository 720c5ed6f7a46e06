// Paths that lead through places where others may write.
//
// Members of the management groups may write in the install directory and in some below it. Root must not be led
// elsewhere from there by a foreign link: a symbolic link that belongs neither to root nor to the caller, in any part
// of a path. The path is walked from one opened directory to the next, so a link that is planted meanwhile is not
// followed either. A foreign link fails each of these calls with EACCES.
#pragma once

#include <string>

#include "common/Files.h"

// Where a path leads, whether something is there or not. A link may be planted under the name at any time: use it
// with calls that follow none.
struct ResolvedPath {
    Descriptor directory;  // O_PATH; none, with errno, when the path leads nowhere
    std::string name;
    bool isBehindForeignLink = false;
};
ResolvedPath resolvePath(const std::string& path, bool followsLastLink = true);

// As open(), with O_CLOEXEC. For logs, lock files and whatever else is written or made in place.
Descriptor openWithoutForeignLinks(const std::string& path, int flags, mode_t mode = 0);

// For reading. Waits for no pipe, and takes nothing but a regular file (EINVAL).
Descriptor openRegularFile(const std::string& path, bool followsForeignLinks);

// As mkdir(); false with errno.
bool createDirectoryWithoutForeignLinks(const std::string& path, mode_t mode);

// As replaceFile, for a directory that several users fill: a file of that name that the caller may not write gives way
// to one of his own, if he may write the directory.
bool replaceSharedFile(const char* path, std::string_view content, unsigned mode = 0660);

// The names in an opened directory (O_PATH will do) but "." and ".."; none when it cannot be read.
std::vector<std::string> listDirectory(const Descriptor& directory);
