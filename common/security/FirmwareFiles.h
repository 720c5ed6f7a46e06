// Opens firmware files for reading.
//
// If secure management is enabled, the members of all management groups can write to the repository, the directory for
// firmware files. A member who may not change adapters could put another file in the place of an administrator's file.
#pragma once

#include <string>

#include "common/Files.h"

// Like openRegularFile() (see FilesLinks.h). But a file in the repository must belong to root, to an administrator or
// to the caller, and a link of another user is never followed there. Otherwise, the function fails with EACCES.
Descriptor openFirmwareFile(const std::string& path, bool followsLinksOfOthers);
