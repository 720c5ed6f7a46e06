// Parses the lines of the files that list other hosts. discovery/HostFiles.h describes these files.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "RmCim.h"

// These files are in the install directory.
constexpr char HOST_LIST_FILE_NAME[] = "hbahosts.lst", CIM_HOSTS_FILE_NAME[] = "tvxhbacimhosts.so";

constexpr char BLANKS[] = " \t";
std::string_view withoutLeadingBlanks(std::string_view text);
std::string RemoveAllWhiteSpaces(std::string_view text);

// Checks a line with the login for a CIM host. Its fields are described at ParseCimHostEntry(). Returns false if a
// field is empty, except for the name space. The password may contain commas, and the parts between the first few
// commas must not be empty either.
bool ValidateCredentialsString(std::string_view text);
// Parses a line with these fields, separated by commas: address, port, user, name space, host name, password. Returns
// nothing for an empty line, a comment, or a line with an empty field. The password in the result is masked (see
// PasswordMask.h).
std::optional<CIMCredentials> ParseCimHostEntry(std::string_view line);
