#include "jni/discovery/JniDiscoveryLocalHost.h"

#include <netdb.h>
#include <unistd.h>

#include <memory>

using Answer = std::unique_ptr<addrinfo, decltype(&freeaddrinfo)>;

static Answer lookUpOwnName()
{
    char name[256] = "";
    const addrinfo hints{.ai_flags = AI_CANONNAME, .ai_family = AF_INET};
    addrinfo* found = nullptr;
    const bool isFound = gethostname(name, sizeof name - 1) == 0 && getaddrinfo(name, nullptr, &hints, &found) == 0;
    return {isFound ? found : nullptr, freeaddrinfo};
}

int32_t GetLocalIpAddress()
{
    const Answer answer = lookUpOwnName();
    return answer ? int32_t(ntohl(reinterpret_cast<const sockaddr_in*>(answer->ai_addr)->sin_addr.s_addr)) : 0;
}

std::optional<std::string> findCanonicalHostName()
{
    constexpr size_t LONGEST = 255;
    const Answer answer = lookUpOwnName();
    if (!answer || !answer->ai_canonname)
        return std::nullopt;
    return std::string(answer->ai_canonname).substr(0, LONGEST);
}
