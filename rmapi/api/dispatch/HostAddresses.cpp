#include <algorithm>

#include "RmHost.h"
#include "common/Bytes.h"
#include "rmapi/remote/ct/CtFrame.h"
#include "rmapi/remote/transport/AddressTable.h"
#include "rmapi/remote/transport/OobTransport.h"

constexpr uint16_t LAST_RESERVED_PORT = 1023;

// ---- Addresses from names

static RM_STATUS hostAddress(const char* host, uint16_t port, uint8_t kind, HBA_NAME* address)
{
    uint8_t ipv4[4];
    if (!address || port <= LAST_RESERVED_PORT || OOB_RizOBHostStr2Net(host, ipv4) != OOB_OK)
        return RM_STATUS_ERROR_INVALID_ARG;
    *address = {{kind}};
    storeLe(address->wwn + 2, port);
    std::copy_n(ipv4, sizeof ipv4, address->wwn + 4);
    return RM_STATUS_OK;
}

static RM_STATUS hostAddress(const char* host, uint16_t port, uint8_t flags, RM_IP_INFO* info)
{
    if (!info || port <= LAST_RESERVED_PORT || RizOBHostStr2Net6(host, info) != OOB_OK)
        return RM_STATUS_ERROR_INVALID_ARG;
    info->port = port;
    info->flags |= flags;
    return RM_STATUS_OK;
}

RM_STATUS RM_RemoteOOBHostAddr(const char* host, uint16_t port, HBA_NAME* address)
{
    return hostAddress(host, port ? port : DEFAULT_OOB_PORT, HOST_OUT_OF_BAND, address);
}

RM_STATUS RM_RemoteCimHostAddr(const char* host, uint16_t port, HBA_NAME* address)
{
    return hostAddress(host, port ? port : DEFAULT_CIM_PORT, HOST_CIM, address);
}

RM_STATUS RM_RemoteOOBHostAddrV2(const char* host, uint16_t port, RM_IP_INFO* info)
{
    return hostAddress(host, port ? port : DEFAULT_OOB_PORT, 0, info);
}

RM_STATUS RM_RemoteCimHostAddrV2(const char* host, uint16_t port, RM_IP_INFO* info)
{
    return hostAddress(host, port ? port : DEFAULT_CIM_PORT, RM_IP_CIM, info);
}

RM_STATUS RM_Str2Net6(const char* host, RM_IP_INFO* info)
{
    return info ? RizOBHostStr2Net6(host, info) : RM_STATUS_ERROR_INVALID_ARG;
}

// ---- Addresses in the table

RM_STATUS RM_AddOOBAddressToLookupTable(HBA_NAME* address, RM_IP_INFO info)
{
    return IPAddrTbl_AddIpAddress(address, info);
}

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

RM_STATUS RM_OOBHandleCacheControl(int32_t* control)
{
    if (!control)
        return RM_STATUS_ERROR_INVALID_ARG;
    *control = OOB_RizOBTcpSockOpenCacheControl(*control);
    return RM_STATUS_OK;
}
