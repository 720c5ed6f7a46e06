// Lines of the files that name other hosts: hbahosts.lst and the list of CIM hosts. Their readers differ on purpose.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "RmCim.h"

struct HostEntry {
    std::string address;
    uint16_t port;
};
// As discovery reads hbahosts.lst.
std::optional<HostEntry> ParseHostEntry(std::string_view line, uint16_t defaultPort);

struct ListedHost {
    std::string address;  // as it stands in the line, port included
    std::string hostName;
};
// As HBADisc_GetOOBHostList lists it.
std::optional<ListedHost> ParseListedHost(std::string_view line);

std::optional<CIMCredentials> ParseCimHostEntry(std::string_view line);
