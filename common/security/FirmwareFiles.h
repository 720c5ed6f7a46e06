// Firmware files in the repository, the directory for firmware files.
//
// While the management groups have access to the installed files, all their members can write to the repository, also
// readers: the members who may not change adapters. So a reader could replace a file that an administrator has imported
// and is about to download.
//
// To prevent this, a process remembers which files it has imported, and refuses such a file if a reader has replaced
// it. All other files in the repository are accepted, whoever owns them. The agent, for example, can receive a new
// version of a file that belongs to a reader, and the file then keeps this owner.
#pragma once

#include <sys/types.h>

#include <string>
#include <string_view>

#include "common/Files.h"

// Writes an imported file to the repository. If readers can write there, the file is always a new one, which all users
// can read, but only the caller can change. A secret file is always a new one that only the caller can read.
bool writeImportedFile(const std::string& path, std::string_view content, bool isSecret);

// Like openRegularFile() (see FilesLinks.h), but fails with EACCES if a reader has replaced the file since this process
// has imported it. The system log then contains the name of the reader.
Descriptor openFirmwareFile(const std::string& path, bool followsLinksOfOthers);

// Returns whether openFirmwareFile() would refuse the file. Use this function only if another process opens the file,
// because the file can also be replaced after this check.
bool hasReaderReplacedImportedFile(const std::string& path);
