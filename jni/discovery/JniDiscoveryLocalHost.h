// This host, as the look-up of its own name tells it.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

int32_t GetLocalIpAddress();  // its first IPv4 address, the first octet in the highest byte; 0 when it has none
std::optional<std::string> findCanonicalHostName();
