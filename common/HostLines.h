// What discovery and reports both need to read the lines of the files that name other hosts (discovery/HostFiles.h).
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "RmCim.h"

// In the install directory.
constexpr char HOST_LIST_FILE_NAME[] = "hbahosts.lst", CIM_HOSTS_FILE_NAME[] = "tvxhbacimhosts.so";

constexpr char BLANKS[] = " \t";
std::string_view withoutLeadingBlanks(std::string_view text);
std::string RemoveAllWhiteSpaces(std::string_view text);

// Only the fourth field, the name space, may be empty. Of a password the first parts count, too.
bool ValidateCredentialsString(std::string_view text);
// address, port, user, name space, host name, password
std::optional<CIMCredentials> ParseCimHostEntry(std::string_view line);
