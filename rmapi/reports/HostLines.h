// Parses the lines of the two files that list remote hosts. One file lists hosts with an agent of this software, the
// other lists hosts with a CIM server.
#pragma once

#include <optional>
#include <string>

#include "common/HostLines.h"

namespace report {

struct HostLine {
    std::string hostName;  // empty if the line has no name
    std::string address;
    long long port = 0;  // 0 if the line has no port. Can be outside the range of port numbers.
};

// Parses a line such as "10.1.2.3:23334 # name", "[fe80::2]:23334 # name" or "fe80::2 # name". Returns nothing if the
// line does not start with an IP address.
std::optional<HostLine> ParseHostNameAndIP(std::string_view line);

// These functions parse a line of the list of CIM hosts. The second function returns only the name, address and port.
// Both return nothing if the line is not valid.
std::optional<CIMCredentials> NewParseCimHostEntry(std::string_view line);
std::optional<HostLine> ParseCIMHostNameAndIP(std::string_view line);

}  // namespace report
