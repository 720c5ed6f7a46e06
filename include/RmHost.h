/* Addresses of hosts. */
#ifndef RM_HOST_H
#define RM_HOST_H

#include "RmTypes.h"

/* An IP address with its port. */
typedef struct _RM_IP_INFO {
    uint8_t address[16]; /* network order; IPv4 in the first four */
    uint16_t port;       /* host order; 0: the default */
    uint8_t flags;       /* RM_IP_* */
    uint8_t spare;
} RM_IP_INFO;

#define RM_IP_V6 0x1
#define RM_IP_CIM 0x2

static_assert(sizeof(RM_IP_INFO) == 20, "travels by value and between hosts");

/* The 8-byte host address that calls take (type HBA_NAME):
 *   0    0 this host, 0xFF out-of-band host, 0xFE CIM host
 *   1    0, or 0xAE: bytes 4-7 are an id in the table of IP addresses (host order)
 *   2-3  TCP port, host order; 0: the default
 *   4-7  IPv4 address, network order */
#define HOST_LOCAL 0x00
#define HOST_OUT_OF_BAND 0xFF
#define HOST_CIM 0xFE
#define HOST_IN_TABLE 0xAE

#define DEFAULT_OOB_PORT 23333
#define DEFAULT_CIM_PORT 5988

/* What RM_OOBHandleCacheControl takes and gives back: connections stay open for the next request; those that no request
 * uses now are closed, which it does not remember. -1 only asks. */
#define OOB_CACHE_KEEP_OPEN 0x1
#define OOB_CACHE_FLUSH 0x2

/* port 0: the default. 4 for a port below 1024 or a name that does not resolve. */
RM_API RM_STATUS RM_RemoteOOBHostAddr(const char* host, uint16_t port, HBA_NAME* address);
RM_API RM_STATUS RM_RemoteCimHostAddr(const char* host, uint16_t port, HBA_NAME* address);
RM_API RM_STATUS RM_RemoteOOBHostAddrV2(const char* host, uint16_t port, RM_IP_INFO* info);
RM_API RM_STATUS RM_RemoteCimHostAddrV2(const char* host, uint16_t port, RM_IP_INFO* info);
RM_API RM_STATUS RM_Str2Net6(const char* host, RM_IP_INFO* info);
/* The same address always gives the same host address. */
RM_API RM_STATUS RM_AddOOBAddressToLookupTable(HBA_NAME* address, RM_IP_INFO info);
RM_API RM_STATUS RM_RemoveOOBAddrFromLookupTable(RM_IP_INFO info);
RM_API char* RM_IPtoStrA(const RM_IP_INFO* info, char* text); /* at least 40 bytes */
RM_API wchar_t* RM_IPtoStrW(const RM_IP_INFO* info, wchar_t* text);
RM_API RM_STATUS RM_SetOOBTimeout(uint32_t seconds); /* does nothing: 0 */
RM_API RM_STATUS RM_OOBHandleCacheControl(int32_t* control);

#endif
