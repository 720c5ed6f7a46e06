// Names in the repository of firmware files. 0; 4 without a file; 31 when its path there would be too long: cut, it
// would mean another file.
#pragma once

#include <string>

#include "RmTypes.h"

// Where the repository keeps a copy of the file; on a read-only root that is the file itself.
RM_STATUS buildRepositoryPath(const char* file, std::string& path);
RM_STATUS buildRepositoryName(const char* file, std::string& name);  // the same without the directory
// The path for a name as callers and other hosts give it. 4 for one that leads out of the repository. On a read-only
// root a name with a directory is the path.
RM_STATUS resolveRepositoryName(const char* name, std::string& path);
