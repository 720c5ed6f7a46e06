// Paths in the repository, the folder where this host keeps its firmware files.
//
// The functions return RM_STATUS_OK, RM_STATUS_ERROR_INVALID_ARG if the name is null, or RM_STATUS_ERROR_PATH_LENGTH if
// the path would be too long. They never shorten a path, because it would then name another file.
#pragma once

#include <string>

#include "RmTypes.h"

// Returns the path of the repository's copy of a file. On a read-only root file system there are no copies, so this is
// the path of the file itself.
RM_STATUS buildRepositoryPath(const char* file, std::string& path);
// Returns only the file name of this path, without the directory.
RM_STATUS buildRepositoryName(const char* file, std::string& name);
// Returns the path for a name that a caller or a remote host has sent. Returns RM_STATUS_ERROR_INVALID_ARG if the name
// leads out of the repository. On a read-only root file system, a name with a directory is already the path.
RM_STATUS resolveRepositoryName(const char* name, std::string& path);
