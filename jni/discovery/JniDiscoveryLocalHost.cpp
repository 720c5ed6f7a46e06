#include "jni/discovery/JniDiscoveryLocalHost.h"

#include <netdb.h>
#include <unistd.h>

#include <memory>

using AddressInfo = std::unique_ptr<addrinfo, decltype(&freeaddrinfo)>;

static AddressInfo lookUpLocalHostAddress()
{
    char name[256] = "";
    const addrinfo hints{.ai_flags = AI_CANONNAME, .ai_family = AF_INET};
    addrinfo* result = nullptr;
    const bool isFound = gethostname(name, sizeof name - 1) == 0 && getaddrinfo(name, nullptr, &hints, &result) == 0;
    return {isFound ? result : nullptr, freeaddrinfo};
}

int32_t GetLocalIpAddress()
{
    const AddressInfo info = lookUpLocalHostAddress();
    return info ? int32_t(ntohl(reinterpret_cast<const sockaddr_in*>(info->ai_addr)->sin_addr.s_addr)) : 0;
}

std::optional<std::string> findCanonicalHostName()
{
    constexpr size_t MAX_LENGTH = 255;
    const AddressInfo info = lookUpLocalHostAddress();
    if (!info || !info->ai_canonname)
        return std::nullopt;
    return std::string(info->ai_canonname).substr(0, MAX_LENGTH);
}
