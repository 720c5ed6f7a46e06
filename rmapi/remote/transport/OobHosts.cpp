// Converts names of hosts into IP addresses, and finds the addresses of the local host.
#include <netdb.h>
#include <sys/utsname.h>

#include "common/HostAddress.h"
#include "rmapi/remote/transport/OobSocket.h"

// Converts the name of a host into an IPv4 address.
int RizOBHostStr2Net(const char* host, uint8_t address[4])
{
    int isIpv6;  // not needed, because this buffer can only receive an IPv4 address
    return RIZ_HostAddrStrToIPAddr(host, address, sizeof(in_addr), &isIpv6) ? OOB_OK : OOB_UNRESOLVED;
}

int OOB_RizOBHostStr2Net(const char* host, uint8_t address[4])
{
    return RizOBHostStr2Net(host, address);
}

// Converts the name of a host into an IPv4 or IPv6 address.
int RizOBHostStr2Net6(const char* host, RM_IP_INFO* info)
{
    *info = {};
    int isIpv6;
    if (!RIZ_HostAddrStrToIPAddr(host, info->address, sizeof info->address, &isIpv6))
        return OOB_UNRESOLVED;
    info->flags = isIpv6 ? RM_IP_V6 : 0;
    return OOB_OK;
}

// Finds the IP addresses of the local host, and returns their number. The first parameter has no effect.
int RizGetLocalHostAddrs(int, RM_IP_INFO* addresses)
{
    utsname host;
    addrinfo hints{};
    hints.ai_socktype = SOCK_STREAM;
    hints.ai_protocol = IPPROTO_TCP;
    addrinfo* found;
    if (uname(&host) != 0 || getaddrinfo(host.nodename, nullptr, &hints, &found) != 0)
        return 0;

    int count = 0;
    for (const addrinfo* entry = found; entry && count < OOB_MAX_LOCAL_ADDRESSES; entry = entry->ai_next)
        addresses[count++] = toIpInfo(entry->ai_addr);
    freeaddrinfo(found);
    return count;
}
