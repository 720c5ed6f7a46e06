// The public functions that build the addresses of remote hosts, and that change settings of the connections to them.
#include <algorithm>

#include "RmHost.h"
#include "common/Bytes.h"
#include "rmapi/remote/ct/CtFrame.h"
#include "rmapi/remote/transport/AddressTable.h"
#include "rmapi/remote/transport/OobTransport.h"

// TCP ports up to this number are reserved for the operating system. An agent never listens on them.
constexpr uint16_t LAST_RESERVED_PORT = 1023;

// ---- Addresses from host names

// Builds the address of a host in the format HBA_NAME, which has space only for an IPv4 address. Refuses reserved TCP
// ports, because no agent listens on them.
static RM_STATUS buildHostAddress(const char* host, uint16_t port, uint8_t kind, HBA_NAME* address)
{
    constexpr size_t PORT_OFFSET = 2, IPV4_OFFSET = 4;
    uint8_t ipv4[4];
    if (!address || port <= LAST_RESERVED_PORT || OOB_RizOBHostStr2Net(host, ipv4) != OOB_OK)
        return RM_STATUS_ERROR_INVALID_ARG;
    *address = {{kind}};
    storeLe(address->wwn + PORT_OFFSET, port);
    std::copy_n(ipv4, sizeof ipv4, address->wwn + IPV4_OFFSET);
    return RM_STATUS_OK;
}

// Builds the address of a host in the format RM_IP_INFO, which can contain an IPv4 or an IPv6 address. Refuses reserved
// TCP ports, because no agent listens on them.
static RM_STATUS buildHostAddress(const char* host, uint16_t port, uint8_t flags, RM_IP_INFO* info)
{
    if (!info || port <= LAST_RESERVED_PORT || RizOBHostStr2Net6(host, info) != OOB_OK)
        return RM_STATUS_ERROR_INVALID_ARG;
    info->port = port;
    info->flags |= flags;
    return RM_STATUS_OK;
}

// Builds the address of a remote host that runs an agent. `host` is its name or its IP address. If `port` is 0, uses
// the default TCP port of agents.
RM_STATUS RM_RemoteOOBHostAddr(const char* host, uint16_t port, HBA_NAME* address)
{
    return buildHostAddress(host, port ? port : DEFAULT_OOB_PORT, HOST_OUT_OF_BAND, address);
}

// Builds the address of a CIM host. `host` is its name or its IP address. If `port` is 0, uses the default TCP port of
// CIM servers.
RM_STATUS RM_RemoteCimHostAddr(const char* host, uint16_t port, HBA_NAME* address)
{
    return buildHostAddress(host, port ? port : DEFAULT_CIM_PORT, HOST_CIM, address);
}

// Like RM_RemoteOOBHostAddr(), but also supports IPv6 addresses.
RM_STATUS RM_RemoteOOBHostAddrV2(const char* host, uint16_t port, RM_IP_INFO* info)
{
    constexpr uint8_t NO_FLAGS = 0;
    return buildHostAddress(host, port ? port : DEFAULT_OOB_PORT, NO_FLAGS, info);
}

// Like RM_RemoteCimHostAddr(), but also supports IPv6 addresses.
RM_STATUS RM_RemoteCimHostAddrV2(const char* host, uint16_t port, RM_IP_INFO* info)
{
    return buildHostAddress(host, port ? port : DEFAULT_CIM_PORT, RM_IP_CIM, info);
}

// Finds the IP address of a host. `host` is its name, or an IPv4 or IPv6 address as text.
RM_STATUS RM_Str2Net6(const char* host, RM_IP_INFO* info)
{
    return info ? RizOBHostStr2Net6(host, info) : RM_STATUS_ERROR_INVALID_ARG;
}

// ---- The table of addresses

// Adds an IP address to the table of this process. `address` receives an HBA_NAME that stands for the IP address. Pass
// it to other functions as `host`.
RM_STATUS RM_AddOOBAddressToLookupTable(HBA_NAME* address, RM_IP_INFO info)
{
    return IPAddrTbl_AddIpAddress(address, info);
}

// Removes an IP address that RM_AddOOBAddressToLookupTable() has added.
RM_STATUS RM_RemoveOOBAddrFromLookupTable(RM_IP_INFO info)
{
    return IPAddrTbl_RemoveIpAddress(info);
}

// ---- Connections

RM_STATUS RM_SetOOBTimeout(uint32_t seconds)
{
    SetOOBTimeout(seconds);
    return RM_STATUS_OK;
}

// Sets whether connections to remote hosts stay open after a request. `control` contains the new setting, and receives
// the previous one.
RM_STATUS RM_OOBHandleCacheControl(int32_t* control)
{
    if (!control)
        return RM_STATUS_ERROR_INVALID_ARG;
    *control = OOB_RizOBTcpSockOpenCacheControl(*control);
    return RM_STATUS_OK;
}
