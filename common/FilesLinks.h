// Opens and creates files in directories where other users can create symbolic links.
//
// Members of the management groups can write the install directory. With a link, a member could make a program of root
// write to another place. So these functions refuse links of other users: they fail with EACCES if a part of the path
// is a symbolic link that belongs neither to root nor to the caller.
#pragma once

#include <string>

#include "common/Files.h"

// The directory and the name to which a path leads after all links are followed. The file may be missing. Do not follow
// a link with this name, because another user may have created it meanwhile.
struct ResolvedPath {
    Descriptor directory;  // opened with O_PATH; empty if the path cannot be resolved, errno then contains the reason
    std::string name;
    bool isBehindLinkOfOtherUser = false;
};
ResolvedPath resolvePath(const std::string& path, bool followsLastLink = true);

// Like open(), but refuses links of other users, and sets O_CLOEXEC. Use this function for files that are not replaced
// as a whole, such as logs and lock files.
Descriptor openUnlessLinkOfOtherUser(const std::string& path, int flags, mode_t mode = 0);

// Opens a regular file for reading. Fails with EINVAL for other files, and so never waits for the writer of a pipe.
// followsLinksOfOthers allows links of other users in the path.
Descriptor openRegularFile(const std::string& path, bool followsLinksOfOthers);

// Like mkdir(), but refuses links of other users. Returns false and sets errno if it fails.
bool createDirectoryUnlessLinkOfOtherUser(const std::string& path, mode_t mode);

// Like replaceFile(), for a directory in which several users write files. A file that the caller may not write is
// replaced by a new file of the caller.
bool replaceFileInSharedDirectory(const char* path, std::string_view content, unsigned mode = 0660);
// Like replaceFile(), but the new file always belongs to the caller, and gets this mode and no access list of the old
// file. Fails if the caller may not write the directory.
bool replaceByNewFile(const char* path, std::string_view content, unsigned mode);

// Adds the names in an open directory to `names`, without "." and "..". The directory may have been opened with O_PATH.
// Returns false and sets errno if the directory cannot be read to its end.
bool readDirectory(const Descriptor& directory, std::vector<std::string>& names);
// Like readDirectory(), but returns the names. The list is empty or incomplete if the directory cannot be read.
std::vector<std::string> listDirectory(const Descriptor& directory);
