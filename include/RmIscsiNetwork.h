/**
 * @file
 * The network settings of iSCSI ports: addresses, ARP and route tables, iSNS servers and bandwidth limits.
 *
 * The functions manage ports of remote hosts. They do not support ports of this host.
 *
 * Parameters and records that the functions share:
 * - `host` is the address of a remote host (see RmHost.h).
 * - `port` is the MAC address of the port, followed by two zero bytes.
 * - The caller allocates all records. No pointer may be null.
 * - Numbers are in host byte order.
 * - A list begins with `num_entries`. Before the call, the caller sets this number to the capacity of the list. After
 *   the call, it is the number of entries that the library has stored.
 * - Fields whose names begin with "value" have no known meaning. The library passes them on unchanged.
 *
 * Common failures of most functions:
 * - RM_STATUS_ERROR_NULL_BUFFER if a pointer is null.
 * - RM_STATUS_ERROR_ILLEGAL_MAC if the remote host does not have an iSCSI port with this name, or if `host` is not the
 *   address of an out-of-band host.
 */
#ifndef RM_ISCSI_NETWORK_H
#define RM_ISCSI_NETWORK_H

#include "RmHost.h"

/* ---- Addresses ---- */

typedef struct _RM_NIC_CONFIG {
    uint8_t value[8];
    RM_IP_INFO IPAddress;
    RM_IP_INFO SubnetMask;
    RM_IP_INFO Gateway;
    uint16_t value2;
    uint16_t VLANID;
    uint8_t reserved;
    uint8_t VLANEnabled;
    uint8_t nicByteA; /* meaning not known */
    uint8_t nicByteB; /* meaning not known */
    uint8_t value3;
    uint8_t VLANPriority;
    uint8_t DHCPEnabled;
    uint8_t value4;
    uint8_t Ipv4Available; /* not used: remote hosts do not report it */
    uint8_t Ipv6Available; /* 1 if the port has IPv6 settings; otherwise the fields below are not valid */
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

/**
 * Sends a ping from a port to an IP address.
 *
 * @param result Receives 1 if the address has replied to the ping, or 0 if it has not.
 * @return RM_STATUS_OK if the remote host has sent the ping. `result` says whether there was a reply;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_Ping(HBA_NAME host, HBA_NAME port, const RM_IP_INFO* address, uint8_t* result);

/** Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_Ping(HBA_NAME port, const RM_IP_INFO* address, uint8_t* result);

/**
 * Reads the addresses of a port, its VLAN and its use of DHCP.
 *
 * @param config Set the whole record to zero before the call. If the port has no IPv6 settings, the call leaves
 *        `Ipv6Available` and the fields behind it unchanged.
 * @return RM_STATUS_OK if the record has been filled;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_Ini_GetNetworkProperties(HBA_NAME host, HBA_NAME port, _RM_NIC_CONFIG* config);

/** Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_Ini_GetNetworkProperties(HBA_NAME port, _RM_NIC_CONFIG* config);

/**
 * Changes the IPv4 addresses of a port, its VLAN and its use of DHCP. The call waits up to 60 seconds for the remote
 * host.
 *
 * @param config All IPv4, VLAN and DHCP settings are sent. To change only some of them, read the record first. IPv6
 *        settings are not sent, so the call cannot change them.
 * @return RM_STATUS_OK if the port has the new settings;
 *         RM_STATUS_ERROR_DHCP_NO_ADDRESS if DHCP is now enabled, but the port has not received an address;
 *         RM_STATUS_ERROR_PARAM_VALUE if the gateway is outside the subnet;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_Ini_SetNetworkProperties(HBA_NAME host, HBA_NAME port, const _RM_NIC_CONFIG* config);

/** Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_Ini_SetNetworkProperties(HBA_NAME port, const _RM_NIC_CONFIG* config);

/* ---- iSNS servers, which tell a port the names of targets ---- */

typedef struct _RM_ISNS_SERVER_LIST {
    uint32_t num_entries;
    uint32_t reserved;
    RM_IP_INFO entries[];
} _RM_ISNS_SERVER_LIST;

/**
 * Lists the iSNS servers of a port.
 *
 * @param list `num_entries` is the capacity before the call, and the number of servers after it.
 * @return RM_STATUS_OK if the list is complete;
 *         RM_STATUS_ERROR_MORE_DATA if the list is too small. `num_entries` is then the capacity that is needed;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_iSCSI_GetiSNSServers(HBA_NAME host, HBA_NAME port, _RM_ISNS_SERVER_LIST* list);

/** Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_iSCSI_GetiSNSServers(HBA_NAME port, _RM_ISNS_SERVER_LIST* list);

/**
 * Adds an iSNS server to a port. The call waits up to 60 seconds for the remote host.
 *
 * @return RM_STATUS_OK if the port has the new server;
 *         RM_STATUS_ERROR_DUPLICATE if the port already had this server;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_iSCSI_AddiSNSServer(HBA_NAME host, HBA_NAME port, const RM_IP_INFO* server);

/** Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_iSCSI_AddiSNSServer(HBA_NAME port, const RM_IP_INFO* server);

/**
 * Removes an iSNS server from a port. The call waits up to 60 seconds for the remote host.
 *
 * @return RM_STATUS_OK if the server has been removed;
 *         RM_STATUS_ERROR_NO_ENTITY if the port does not have this server;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_iSCSI_RemoveiSNSServer(HBA_NAME host, HBA_NAME port, const RM_IP_INFO* server);

/** Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_iSCSI_RemoveiSNSServer(HBA_NAME port, const RM_IP_INFO* server);

/**
 * Enables or disables the use of iSNS servers on a port.
 *
 * @param enabled 1 to enable, 0 to disable.
 * @return RM_STATUS_OK if the port has the new setting;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_iSCSI_SetiSNSState(HBA_NAME host, HBA_NAME port, uint8_t enabled);

/** Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_iSCSI_SetiSNSState(HBA_NAME port, uint8_t enabled);

/**
 * Reads whether a port uses iSNS servers.
 *
 * @param enabled Receives 0 if the port does not use them, otherwise another value.
 * @return RM_STATUS_OK if the setting has been read;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_iSCSI_GetiSNSState(HBA_NAME host, HBA_NAME port, uint8_t* enabled);

/** Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_iSCSI_GetiSNSState(HBA_NAME port, uint8_t* enabled);

/**
 * Lets a port ask its DHCP server for iSNS servers. To list them afterwards, use RM_iSCSI_GetiSNSServers().
 *
 * @return RM_STATUS_OK if the search was successful;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_iSCSI_DiscoveriSNSServersViaDHCP(HBA_NAME host, HBA_NAME port);

/** Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_iSCSI_DiscoveriSNSServersViaDHCP(HBA_NAME port);

/* ---- Limits ---- */

/* The limits of a port. `kind` says which of the limits the record contains. Their units are not known. */
typedef struct _RM_QOS_INFO {
    uint16_t valid;             /* 1 if the record contains the limits of its kind */
    uint16_t kind;              /* 1 or 2 */
    uint16_t MaxBitsPerSecond;  /* kind 1 */
    uint16_t value;             /* kind 1 */
    uint16_t MaxBytesPerSecond; /* kind 2 */
    uint16_t MaxIOsPerSecond;   /* kind 2 */
} _RM_QOS_INFO;

/**
 * Reads the limits of a port.
 *
 * @param qos Receives the limits of one kind. The fields of the other kind keep their values.
 * @return RM_STATUS_OK if the record has been filled;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetQoS(HBA_NAME host, HBA_NAME port, _RM_QOS_INFO* qos);

/** Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_GetQoS(HBA_NAME port, _RM_QOS_INFO* qos);

/**
 * Changes the limits of a port.
 *
 * @param qos Set `valid` to 1, `kind` to 1 or 2, and the limits of this kind. The other limits are not sent.
 * @return RM_STATUS_OK if the port has the new limits;
 *         RM_STATUS_ERROR_PARAM_VALUE if `valid` or `kind` has another value;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_SetQoS(HBA_NAME host, HBA_NAME port, const _RM_QOS_INFO* qos);

/** Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_SetQoS(HBA_NAME port, const _RM_QOS_INFO* qos);

/* ---- ARP table and route table ---- */

typedef struct _RM_ROUTE_TABLE_ENTRY {
    uint32_t isIpv6; /* 0 if the addresses are IPv4 addresses; these use only the first 4 bytes */
    uint8_t IPAddress[16];
    uint8_t SubNetMask[16];
    uint8_t Gateway[16];
} _RM_ROUTE_TABLE_ENTRY;

static_assert(sizeof(_RM_QOS_INFO) == 12 && sizeof(_RM_ROUTE_TABLE_ENTRY) == 52, "travels between hosts");

typedef struct _RM_ROUTE_TABLE {
    uint32_t num_entries;
    uint32_t max_entries; /* how many entries the port can have, as the remote host reports it */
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
    uint32_t max_entries; /* how many entries the port can have, as the remote host reports it */
    _RM_ARP_TABLE_ENTRY entries[];
} _RM_ARP_TABLE;

static_assert(sizeof(_RM_ARP_TABLE_ENTRY) == 28, "travels between hosts");

/**
 * Reads the ARP table of a port.
 *
 * @param table `num_entries` is the capacity before the call, and the number of entries after it.
 * @return RM_STATUS_OK if the table is complete;
 *         RM_STATUS_ERROR_MORE_DATA if `table` is too small. `num_entries` is then the capacity that is needed;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_Ini_GetARPTable(HBA_NAME host, HBA_NAME port, _RM_ARP_TABLE* table);

/** Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_Ini_GetARPTable(HBA_NAME port, _RM_ARP_TABLE* table);

/**
 * Adds an entry to the ARP table of a port.
 *
 * @return RM_STATUS_OK if the table has the new entry;
 *         RM_STATUS_ERROR_DUPLICATE if the table already had an entry for this IP address;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_Ini_AddARPTableEntry(HBA_NAME host, HBA_NAME port, const _RM_ARP_TABLE_ENTRY* entry);

/** Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_Ini_AddARPTableEntry(HBA_NAME port, const _RM_ARP_TABLE_ENTRY* entry);

/**
 * Deletes an entry from the ARP table of a port.
 *
 * @return RM_STATUS_OK if the entry has been deleted;
 *         RM_STATUS_ERROR_NO_ENTITY if the table does not have this entry;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_Ini_DeleteARPTableEntry(HBA_NAME host, HBA_NAME port, const _RM_ARP_TABLE_ENTRY* entry);

/** Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_Ini_DeleteARPTableEntry(HBA_NAME port, const _RM_ARP_TABLE_ENTRY* entry);

/**
 * Reads the route table of a port.
 *
 * @param table `num_entries` is the capacity before the call, and the number of entries after it.
 * @return RM_STATUS_OK if the table is complete;
 *         RM_STATUS_ERROR_MORE_DATA if `table` is too small. `num_entries` is then the capacity that is needed;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_Ini_GetRouteTable(HBA_NAME host, HBA_NAME port, _RM_ROUTE_TABLE* table);

/** Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_Ini_GetRouteTable(HBA_NAME port, _RM_ROUTE_TABLE* table);

/**
 * Adds an entry to the route table of a port.
 *
 * @return RM_STATUS_OK if the table has the new entry;
 *         RM_STATUS_ERROR_DUPLICATE if the table already had a route to this destination;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_Ini_AddRouteTableEntry(HBA_NAME host, HBA_NAME port, const _RM_ROUTE_TABLE_ENTRY* entry);

/** Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_Ini_AddRouteTableEntry(HBA_NAME port, const _RM_ROUTE_TABLE_ENTRY* entry);

/**
 * Deletes an entry from the route table of a port.
 *
 * @return RM_STATUS_OK if the entry has been deleted;
 *         RM_STATUS_ERROR_NO_ENTITY if the table does not have this entry;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_Ini_DeleteRouteTableEntry(HBA_NAME host, HBA_NAME port, const _RM_ROUTE_TABLE_ENTRY* entry);

/** Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_Ini_DeleteRouteTableEntry(HBA_NAME port, const _RM_ROUTE_TABLE_ENTRY* entry);

#endif
