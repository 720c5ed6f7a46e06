/* The network side of iSCSI ports: addresses, ARP and route tables, iSNS servers, limits. Records and lists follow the
 * rules of RmIscsi.h. */
#ifndef RM_ISCSI_NETWORK_H
#define RM_ISCSI_NETWORK_H

#include "RmHost.h"

typedef struct _RM_NIC_CONFIG {
    uint8_t value[8];
    RM_IP_INFO IPAddress;
    RM_IP_INFO SubnetMask;
    RM_IP_INFO Gateway;
    uint16_t value2;
    uint16_t VLANID;
    uint8_t reserved;
    uint8_t VLANEnabled;
    uint8_t nicByteA; /* shown by the front end as it is; as the next */
    uint8_t nicByteB;
    uint8_t value3;
    uint8_t VLANPriority;
    uint8_t DHCPEnabled;
    uint8_t value4;
    uint8_t Ipv4Available; /* does not travel between hosts */
    uint8_t Ipv6Available; /* 0: what follows is not valid */
    uint8_t Ipv6AutoAssign;
    uint8_t padding;
    RM_IP_INFO Ipv6LinkLocalAddress;
    RM_IP_INFO Ipv6RoutableAddress1;
    RM_IP_INFO Ipv6RoutableAddress2;
    RM_IP_INFO Ipv6Gateway;
} _RM_NIC_CONFIG;

static_assert(sizeof(_RM_NIC_CONFIG) == 164 && offsetof(_RM_NIC_CONFIG, Ipv6Available) == 81 &&
                  offsetof(_RM_NIC_CONFIG, Ipv6LinkLocalAddress) == 84,
              "travels between hosts");

/* Limits of one of two kinds. */
typedef struct _RM_QOS_INFO {
    uint16_t valid;            /* 1: the values of the kind are there */
    uint16_t kind;             /* 1 or 2 */
    uint16_t MaxBitsPerSecond; /* of kind 1; as the next */
    uint16_t value;
    uint16_t MaxBytesPerSecond; /* of kind 2; as the next */
    uint16_t MaxIOsPerSecond;
} _RM_QOS_INFO;

typedef struct _RM_ROUTE_TABLE_ENTRY {
    uint32_t isIpv6; /* 0: the addresses are IPv4, in their first 4 bytes */
    uint8_t IPAddress[16];
    uint8_t SubNetMask[16];
    uint8_t Gateway[16];
} _RM_ROUTE_TABLE_ENTRY;

static_assert(sizeof(_RM_QOS_INFO) == 12 && sizeof(_RM_ROUTE_TABLE_ENTRY) == 52, "travels between hosts");

typedef struct _RM_ROUTE_TABLE {
    uint32_t num_entries;
    uint32_t max_entries;
    _RM_ROUTE_TABLE_ENTRY entries[];
} _RM_ROUTE_TABLE;

typedef struct _RM_MAC_INFO {
    uint8_t address[6];
    uint8_t reserved[2];
} _RM_MAC_INFO;

typedef struct _RM_ARP_TABLE_ENTRY {
    RM_IP_INFO IPAddress;
    _RM_MAC_INFO MACAddress;
} _RM_ARP_TABLE_ENTRY;

typedef struct _RM_ARP_TABLE {
    uint32_t num_entries;
    uint32_t max_entries;
    _RM_ARP_TABLE_ENTRY entries[];
} _RM_ARP_TABLE;

typedef struct _RM_ISNS_SERVER_LIST {
    uint32_t num_entries;
    uint32_t reserved;
    RM_IP_INFO entries[];
} _RM_ISNS_SERVER_LIST;

static_assert(sizeof(_RM_ARP_TABLE_ENTRY) == 28, "travels between hosts");

/* ---- Calls. The records are the caller's; 186 when one is missing. Ports of this host answer 2, and hosts that are
 * not reached out of band 106. ---- */

/* result: what the other host's agent tells of the answer; 0 when there was no reply. */
RM_API RM_STATUS RM_Ping(HBA_NAME host, HBA_NAME port, const RM_IP_INFO* address, uint8_t* result);
/* RM_Ini_GetNetworkProperties sets Ipv6Available to 0 if the port has no IPv6, or if the agent of its host cannot
 * report IPv6. The fields behind Ipv6Available then keep their values. RM_Ini_SetNetworkProperties does not send the
 * IPv6 fields. */
RM_API RM_STATUS RM_Ini_GetNetworkProperties(HBA_NAME host, HBA_NAME port, _RM_NIC_CONFIG* config);
RM_API RM_STATUS RM_Ini_SetNetworkProperties(HBA_NAME host, HBA_NAME port, const _RM_NIC_CONFIG* config);

RM_API RM_STATUS RM_iSCSI_GetiSNSServers(HBA_NAME host, HBA_NAME port, _RM_ISNS_SERVER_LIST* list);
RM_API RM_STATUS RM_iSCSI_AddiSNSServer(HBA_NAME host, HBA_NAME port, const RM_IP_INFO* server);
RM_API RM_STATUS RM_iSCSI_RemoveiSNSServer(HBA_NAME host, HBA_NAME port, const RM_IP_INFO* server);
RM_API RM_STATUS RM_iSCSI_SetiSNSState(HBA_NAME host, HBA_NAME port, uint8_t enabled);
RM_API RM_STATUS RM_iSCSI_GetiSNSState(HBA_NAME host, HBA_NAME port, uint8_t* enabled);
RM_API RM_STATUS RM_iSCSI_DiscoveriSNSServersViaDHCP(HBA_NAME host, HBA_NAME port);

/* The read answers 2 for a CIM host. */
RM_API RM_STATUS RM_GetQoS(HBA_NAME host, HBA_NAME port, _RM_QOS_INFO* qos);
RM_API RM_STATUS RM_SetQoS(HBA_NAME host, HBA_NAME port, const _RM_QOS_INFO* qos);

RM_API RM_STATUS RM_Ini_GetARPTable(HBA_NAME host, HBA_NAME port, _RM_ARP_TABLE* table);
RM_API RM_STATUS RM_Ini_AddARPTableEntry(HBA_NAME host, HBA_NAME port, const _RM_ARP_TABLE_ENTRY* entry);
RM_API RM_STATUS RM_Ini_DeleteARPTableEntry(HBA_NAME host, HBA_NAME port, const _RM_ARP_TABLE_ENTRY* entry);
RM_API RM_STATUS RM_Ini_GetRouteTable(HBA_NAME host, HBA_NAME port, _RM_ROUTE_TABLE* table);
RM_API RM_STATUS RM_Ini_AddRouteTableEntry(HBA_NAME host, HBA_NAME port, const _RM_ROUTE_TABLE_ENTRY* entry);
RM_API RM_STATUS RM_Ini_DeleteRouteTableEntry(HBA_NAME host, HBA_NAME port, const _RM_ROUTE_TABLE_ENTRY* entry);

/* ---- The same for ports of this host ---- */

RM_API RM_STATUS LRM_Ping(HBA_NAME port, const RM_IP_INFO* address, uint8_t* result);
RM_API RM_STATUS LRM_Ini_GetNetworkProperties(HBA_NAME port, _RM_NIC_CONFIG* config);
RM_API RM_STATUS LRM_Ini_SetNetworkProperties(HBA_NAME port, const _RM_NIC_CONFIG* config);
RM_API RM_STATUS LRM_iSCSI_GetiSNSServers(HBA_NAME port, _RM_ISNS_SERVER_LIST* list);
RM_API RM_STATUS LRM_iSCSI_AddiSNSServer(HBA_NAME port, const RM_IP_INFO* server);
RM_API RM_STATUS LRM_iSCSI_RemoveiSNSServer(HBA_NAME port, const RM_IP_INFO* server);
RM_API RM_STATUS LRM_iSCSI_SetiSNSState(HBA_NAME port, uint8_t enabled);
RM_API RM_STATUS LRM_iSCSI_GetiSNSState(HBA_NAME port, uint8_t* enabled);
RM_API RM_STATUS LRM_iSCSI_DiscoveriSNSServersViaDHCP(HBA_NAME port);
RM_API RM_STATUS LRM_GetQoS(HBA_NAME port, _RM_QOS_INFO* qos);
RM_API RM_STATUS LRM_SetQoS(HBA_NAME port, const _RM_QOS_INFO* qos);
RM_API RM_STATUS LRM_Ini_GetARPTable(HBA_NAME port, _RM_ARP_TABLE* table);
RM_API RM_STATUS LRM_Ini_AddARPTableEntry(HBA_NAME port, const _RM_ARP_TABLE_ENTRY* entry);
RM_API RM_STATUS LRM_Ini_DeleteARPTableEntry(HBA_NAME port, const _RM_ARP_TABLE_ENTRY* entry);
RM_API RM_STATUS LRM_Ini_GetRouteTable(HBA_NAME port, _RM_ROUTE_TABLE* table);
RM_API RM_STATUS LRM_Ini_AddRouteTableEntry(HBA_NAME port, const _RM_ROUTE_TABLE_ENTRY* entry);
RM_API RM_STATUS LRM_Ini_DeleteRouteTableEntry(HBA_NAME port, const _RM_ROUTE_TABLE_ENTRY* entry);

#endif
