// Finds the address and the official name of this host. Both functions look up its host name, for example in DNS.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

// Returns the first IPv4 address of this host, with the first octet in the highest byte. Returns 0 if there is none.
int32_t GetLocalIpAddress();
// Returns the official name of this host, or nothing if its host name cannot be looked up.
std::optional<std::string> findCanonicalHostName();
