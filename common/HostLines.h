// Parses the lines of the files that list other hosts. discovery/HostFiles.h describes these files.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "RmCim.h"

// The names of the two files in the install directory that list other hosts. Both are text files, also the one whose
// name looks like the name of a shared library.
constexpr char HOST_LIST_FILE_NAME[] = "hbahosts.lst", CIM_HOSTS_FILE_NAME[] = "tvxhbacimhosts.so";

constexpr char BLANKS[] = " \t";
std::string_view withoutLeadingBlanks(std::string_view text);
std::string RemoveAllWhiteSpaces(std::string_view text);

// Checks a line that contains the login for a CIM host. ParseCimHostEntry() explains its fields. Returns false if a
// field other than the name space is empty. Only the first 8 texts between commas are checked. So a line with the
// password "a,,b" is refused, but the password "a,b,c,d,,e" is accepted.
bool ValidateCredentialsString(std::string_view text);
// Parses a line with these fields, separated by commas: address, port, user, name space, host name, password. Returns
// nullopt for an empty line, a comment, or a line that ValidateCredentialsString() refuses. The password in the result
// is masked (see PasswordMask.h).
std::optional<CIMCredentials> ParseCimHostEntry(std::string_view line);
