// Builds paths in the repository, the folder in which this host stores copies of firmware files. If the root file
// system is read-only, there is no repository, and the functions use the path of the original file.
//
// The functions return RM_STATUS_ERROR_INVALID_ARG if the name is null, and RM_STATUS_ERROR_PATH_LENGTH if the path
// would be too long.
#pragma once

#include <string>

#include "RmTypes.h"

// Stores the path that the copy of a file has in the repository.
RM_STATUS buildFirmwareFilePath(const char* file, std::string& path);
// Like buildFirmwareFilePath(), but stores only the last part of the path: the name of the file.
RM_STATUS convertPathToRepositoryFileName(const char* file, std::string& name);
// Converts a name from a caller or from a remote host into a path in the repository. Returns
// RM_STATUS_ERROR_INVALID_ARG for a name with "..", which could lead out of the repository.
//
// If there is no repository, a name with a '/' is the path of the original file, and is not checked for "..".
RM_STATUS convertNameToRepositoryPath(const char* name, std::string& path);
