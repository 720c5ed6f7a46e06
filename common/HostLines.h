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

// Checks a line that contains the login for a CIM host. Returns false if one of the first 8 texts between commas is
// empty, except for the name space.
bool ValidateCredentialsString(std::string_view text);
// Parses a line with the fields "address,port,user,name space,host name,password". Returns nullopt for an empty line, a
// comment or an invalid line. Masks the password (see PasswordMask.h).
std::optional<CIMCredentials> ParseCimHostEntry(std::string_view line);
