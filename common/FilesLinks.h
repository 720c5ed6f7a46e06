// Opens and creates files in directories where other users can create symbolic links.
//
// Members of the management groups can write the install directory and some directories below it. A member could create
// a link there, to make a program of root write to another place. So these functions refuse the links of other users:
// all symbolic links that belong neither to root nor to the caller. They fail with EACCES if any part of the path is
// such a link, even if the link is created while the function runs.
#pragma once

#include <string>

#include "common/Files.h"

// The directory and the name to which a path leads after all links are followed. The file itself may be missing.
// Another user can create a link with this name at any time, so use the name only with calls that do not follow links.
struct ResolvedPath {
    Descriptor directory;  // opened with O_PATH; empty if the path cannot be resolved, errno then contains the reason
    std::string name;
    bool isBehindLinkOfOtherUser = false;
};
ResolvedPath resolvePath(const std::string& path, bool followsLastLink = true);

// Like open(), but refuses links of other users: it fails with EACCES if a part of the path is a symbolic link that
// belongs neither to root nor to the caller. Use this function for logs, lock files and other files that are not
// replaced as a whole. The descriptor is closed when the process starts another program (O_CLOEXEC).
Descriptor openUnlessLinkOfOtherUser(const std::string& path, int flags, mode_t mode = 0);

// Opens a file for reading. Fails with EINVAL if the file is not a regular file. So the function never waits, while
// open() would wait if the path led to a pipe that no process writes to. followsLinksOfOthers says whether the path may
// lead through symbolic links that belong neither to root nor to the caller.
Descriptor openRegularFile(const std::string& path, bool followsLinksOfOthers);

// Like mkdir(), but refuses links of other users. Returns false and sets errno if it fails.
bool createDirectoryUnlessLinkOfOtherUser(const std::string& path, mode_t mode);

// Like replaceFile(), for a directory in which several users write files. If the caller may write the directory, but
// not the old file, the function replaces the old file by a new one that belongs to the caller.
bool replaceFileInSharedDirectory(const char* path, std::string_view content, unsigned mode = 0660);

// Lists the names in an open directory, without "." and "..". The directory may have been opened with O_PATH. The list
// is empty if the directory cannot be read.
std::vector<std::string> listDirectory(const Descriptor& directory);
