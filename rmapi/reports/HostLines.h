// The lines of the two host files, as a report reads them.
#pragma once

#include <optional>
#include <string>

#include "common/HostLines.h"

namespace report {

struct HostLine {
    std::string hostName, address;  // the name may be empty
    long long port = 0;             // 0: none. It is not checked
};

// "10.1.2.3:23334 # name", "[fe80::2]:23334 # name" or "fe80::2 # name".
std::optional<HostLine> ParseHostNameAndIP(std::string_view line);

std::optional<CIMCredentials> NewParseCimHostEntry(std::string_view line);
std::optional<HostLine> ParseCIMHostNameAndIP(std::string_view line);

}  // namespace report
