/**
 * @file
 * The network settings of iSCSI ports of remote hosts. The operating system does not manage these settings. RmIscsi.h
 * explains iSCSI ports, and manages their disks.
 *
 * These functions do not support ports of this host.
 *
 * # Parameters and records
 *
 * - `host` is the address of a remote host (see RmHost.h).
 * - `port` is the address of the iSCSI port, as RM_GetAllNodeAddr() lists it. Its first 6 bytes are the MAC address.
 *   Ports with the same MAC address share their IP addresses, VLAN, use of DHCP, ARP table and route table.
 * - The caller allocates all records. No pointer may be null.
 * - Numbers are in host byte order. RM_IP_INFO describes how to store an IP address.
 * - Fields whose names begin with "value" have no known meaning. Ignore them in records that you read. In a record that
 *   you send, keep the values that you have read, or set them to 0.
 *
 * # Common failures
 *
 * - RM_STATUS_ERROR_ILLEGAL_MAC: `host` is not the address of a remote host that runs a management agent, or the remote
 *   host does not have this iSCSI port.
 * - RM_STATUS_ERROR_NOT_SUPPORTED: `port` is the WWPN of a port of this host, or the agent of the remote host does not
 *   support the request.
 * - RM_STATUS_ERROR_MAL or RM_STATUS_ERROR_PARAM_VALUE: the remote adapter has refused the request, for example because
 *   a value is not valid.
 * - RM_STATUS_ERROR_NULL_BUFFER: a pointer is null.
 * - The failures that RmHost.h explains.
 */
#ifndef RM_ISCSI_NETWORK_H
#define RM_ISCSI_NETWORK_H

#include "RmHost.h"

/* ---- Addresses ---- */

/* The network settings of an iSCSI port. */
typedef struct _RM_NIC_CONFIG {
    uint8_t value[8]; /* unknown meaning, like value2 to value4; keep what you have read, or set them to 0 */
    RM_IP_INFO IPAddress;
    RM_IP_INFO SubnetMask;
    RM_IP_INFO Gateway;
    uint16_t value2;
    uint16_t VLANID; /* from 0 to 4094 */
    uint8_t reserved;
    uint8_t VLANEnabled; /* 1 if the port belongs to the VLAN with the number VLANID */
    uint8_t nicByteA;    /* unknown meaning; keep the value that you have read, or set it to 0 */
    uint8_t nicByteB;    /* like nicByteA */
    uint8_t value3;
    uint8_t VLANPriority; /* from 0 to 7 */
    uint8_t DHCPEnabled;  /* 1 if the port gets its IPv4 addresses from a DHCP server */
    uint8_t value4;
    uint8_t Ipv4Available;  /* not used: remote hosts do not report it */
    uint8_t Ipv6Available;  /* 1 if the port has IPv6 settings; otherwise the fields below are not valid */
    uint8_t Ipv6AutoAssign; /* 1 if the port chooses its IPv6 addresses itself */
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
 * Sends a ping from a remote iSCSI port to an IP address.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port 8-byte address of the iSCSI port, as RM_GetAllNodeAddr() lists it.
 * @param address The IP address. Its TCP port is ignored.
 * @param result Receives 1 if the address has replied to the ping, or 0 if it has not.
 * @return RM_STATUS_OK if the port has sent the ping. `result` says whether there was a reply;
 *         or a common failure (see RmIscsiNetwork.h).
 */
RM_API RM_STATUS RM_Ping(HBA_NAME host, HBA_NAME port, const RM_IP_INFO* address, uint8_t* result);

/** Not supported for ports of this host: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_Ping(HBA_NAME port, const RM_IP_INFO* address, uint8_t* result);

/**
 * Reads the IP addresses of a remote iSCSI port, its VLAN and its use of DHCP.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port 8-byte address of the iSCSI port, as RM_GetAllNodeAddr() lists it.
 * @param config Receives the settings. `Ipv6Available` is 0 if the port has no IPv6 settings, or if the agent of its
 *        host cannot report them. Then ignore the fields after `Ipv6Available`.
 * @return RM_STATUS_OK if the record has been filled;
 *         or a common failure (see RmIscsiNetwork.h).
 */
RM_API RM_STATUS RM_Ini_GetNetworkProperties(HBA_NAME host, HBA_NAME port, _RM_NIC_CONFIG* config);

/** Not supported for ports of this host: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_Ini_GetNetworkProperties(HBA_NAME port, _RM_NIC_CONFIG* config);

/**
 * Changes the IPv4 addresses of a remote iSCSI port, its VLAN and its use of DHCP. It cannot change IPv6 settings.
 *
 * The change also applies to all iSCSI ports whose addresses have the same first 6 bytes. It can interrupt the sessions
 * of these ports, so that their disks cannot be reached for a time. The call can take 60 seconds. After a failure, the
 * port may have some of the new settings, so write the previous record back.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port 8-byte address of the iSCSI port, as RM_GetAllNodeAddr() lists it.
 * @param config The record must contain all IPv4, VLAN and DHCP settings. So read it with
 *        RM_Ini_GetNetworkProperties(), and change it. An IPv4 address fills the first 4 bytes of its RM_IP_INFO, in
 *        network byte order. To switch the VLAN off, set `VLANEnabled` to 0. If `DHCPEnabled` is 1, the IPv4 addresses
 *        in the record are ignored.
 * @return RM_STATUS_OK if the port has the new settings;
 *         RM_STATUS_ERROR_DHCP_NO_ADDRESS if DHCP is now enabled, but the port has not received an address;
 *         RM_STATUS_ERROR_PARAM_VALUE if the gateway is outside the subnet;
 *         or a common failure (see RmIscsiNetwork.h).
 */
RM_API RM_STATUS RM_Ini_SetNetworkProperties(HBA_NAME host, HBA_NAME port, const _RM_NIC_CONFIG* config);

/** Not supported for ports of this host: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_Ini_SetNetworkProperties(HBA_NAME port, const _RM_NIC_CONFIG* config);

/* ---- iSNS servers ---- */

/* The iSNS servers of a port. An iSNS server reports the names and addresses of targets (see RmIscsi.h) to the port. */
typedef struct _RM_ISNS_SERVER_LIST {
    uint32_t num_entries; /* before a call the capacity of `entries`, after it the number of servers */
    uint32_t reserved;
    RM_IP_INFO entries[];
} _RM_ISNS_SERVER_LIST;

/**
 * Lists the iSNS servers of a remote iSCSI port. Such a server reports the names and addresses of targets to the port.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port 8-byte address of the iSCSI port, as RM_GetAllNodeAddr() lists it.
 * @param list `num_entries` is the capacity before the call, and the number of servers after it.
 * @return RM_STATUS_OK if the list is complete;
 *         RM_STATUS_ERROR_MORE_DATA if `list` is too small. `num_entries` is then the capacity that is needed;
 *         or a common failure (see RmIscsiNetwork.h).
 */
RM_API RM_STATUS RM_iSCSI_GetiSNSServers(HBA_NAME host, HBA_NAME port, _RM_ISNS_SERVER_LIST* list);

/** Not supported for ports of this host: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_iSCSI_GetiSNSServers(HBA_NAME port, _RM_ISNS_SERVER_LIST* list);

/**
 * Adds an iSNS server to a remote iSCSI port. Such a server reports the names and addresses of targets to the port. To
 * let the port use its servers, call RM_iSCSI_SetiSNSState(). The call can take 60 seconds.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port 8-byte address of the iSCSI port, as RM_GetAllNodeAddr() lists it.
 * @param server IP address and TCP port of the server. The TCP port must not be 0. The standard port is 3205.
 * @return RM_STATUS_OK if the port has the new server;
 *         RM_STATUS_ERROR_DUPLICATE if the port already had this server;
 *         or a common failure (see RmIscsiNetwork.h).
 */
RM_API RM_STATUS RM_iSCSI_AddiSNSServer(HBA_NAME host, HBA_NAME port, const RM_IP_INFO* server);

/** Not supported for ports of this host: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_iSCSI_AddiSNSServer(HBA_NAME port, const RM_IP_INFO* server);

/**
 * Removes an iSNS server from a remote iSCSI port. Such a server reports the names and addresses of targets to the
 * port. The call can take 60 seconds.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port 8-byte address of the iSCSI port, as RM_GetAllNodeAddr() lists it.
 * @param server An entry of the list from RM_iSCSI_GetiSNSServers().
 * @return RM_STATUS_OK if the server has been removed;
 *         RM_STATUS_ERROR_NO_ENTITY if the port does not have this server;
 *         or a common failure (see RmIscsiNetwork.h).
 */
RM_API RM_STATUS RM_iSCSI_RemoveiSNSServer(HBA_NAME host, HBA_NAME port, const RM_IP_INFO* server);

/** Not supported for ports of this host: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_iSCSI_RemoveiSNSServer(HBA_NAME port, const RM_IP_INFO* server);

/**
 * Sets whether a remote iSCSI port uses iSNS servers. Such a server reports the names and addresses of targets to the
 * port.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port 8-byte address of the iSCSI port, as RM_GetAllNodeAddr() lists it.
 * @param enabled 1 if the port uses its iSNS servers, 0 if it does not.
 * @return RM_STATUS_OK if the port has the new setting;
 *         or a common failure (see RmIscsiNetwork.h).
 */
RM_API RM_STATUS RM_iSCSI_SetiSNSState(HBA_NAME host, HBA_NAME port, uint8_t enabled);

/** Not supported for ports of this host: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_iSCSI_SetiSNSState(HBA_NAME port, uint8_t enabled);

/**
 * Reads whether a remote iSCSI port uses iSNS servers. Such a server reports the names and addresses of targets to the
 * port.
 *
 * This call can need a login with RM_AuthenticateUser(), although it changes nothing.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port 8-byte address of the iSCSI port, as RM_GetAllNodeAddr() lists it.
 * @param enabled Receives 0 if the port does not use iSNS servers. Any other value means that it uses them.
 * @return RM_STATUS_OK if the setting has been read;
 *         or a common failure (see RmIscsiNetwork.h).
 */
RM_API RM_STATUS RM_iSCSI_GetiSNSState(HBA_NAME host, HBA_NAME port, uint8_t* enabled);

/** Not supported for ports of this host: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_iSCSI_GetiSNSState(HBA_NAME port, uint8_t* enabled);

/**
 * Lets a remote iSCSI port ask its DHCP server for iSNS servers, which report the names and addresses of targets.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port 8-byte address of the iSCSI port, as RM_GetAllNodeAddr() lists it.
 * @return RM_STATUS_OK if the port reports success. Even then, it may have found no server. So check the list of
 *         RM_iSCSI_GetiSNSServers();
 *         or a common failure (see RmIscsiNetwork.h).
 */
RM_API RM_STATUS RM_iSCSI_DiscoveriSNSServersViaDHCP(HBA_NAME host, HBA_NAME port);

/** Not supported for ports of this host: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_iSCSI_DiscoveriSNSServersViaDHCP(HBA_NAME port);

/* ---- Bandwidth limits ---- */

/* The bandwidth limits of a port. A remote host uses either MaxBitsPerSecond (kind 1), or MaxBytesPerSecond and
 * MaxIOsPerSecond (kind 2).
 *
 * MaxBitsPerSecond and MaxBytesPerSecond do not count single bits or bytes, but larger units. The adapter defines the
 * units of all limits, and no function reads them. */
typedef struct _RM_QOS_INFO {
    uint16_t valid;             /* 1; if you receive 0, the remote host has reported no limits */
    uint16_t kind;              /* 1 or 2: says which of the fields below are used */
    uint16_t MaxBitsPerSecond;  /* used if `kind` is 1 */
    uint16_t value;             /* used if `kind` is 1; unknown meaning, so keep the value that you have read */
    uint16_t MaxBytesPerSecond; /* used if `kind` is 2 */
    uint16_t MaxIOsPerSecond;   /* used if `kind` is 2 */
} _RM_QOS_INFO;

/**
 * Reads the bandwidth limits of a remote iSCSI port.
 *
 * Despite their names, `MaxBitsPerSecond` and `MaxBytesPerSecond` do not count single bits or bytes, but larger units.
 * Only the documentation of the adapter describes these units, and whether `MaxIOsPerSecond` counts single I/O
 * operations.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port 8-byte address of the iSCSI port, as RM_GetAllNodeAddr() lists it.
 * @param qos Receives the limits. If `valid` is 0, the remote host has reported no limits. Otherwise, `kind` says which
 *        fields contain them:
 *        - 1: `MaxBitsPerSecond`.
 *        - 2: `MaxBytesPerSecond` and `MaxIOsPerSecond`.
 * @return RM_STATUS_OK if the record has been filled;
 *         or a common failure (see RmIscsiNetwork.h).
 */
RM_API RM_STATUS RM_GetQoS(HBA_NAME host, HBA_NAME port, _RM_QOS_INFO* qos);

/** Not supported for ports of this host: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_GetQoS(HBA_NAME port, _RM_QOS_INFO* qos);

/**
 * Changes the bandwidth limits of a remote iSCSI port.
 *
 * Despite their names, `MaxBitsPerSecond` and `MaxBytesPerSecond` do not count single bits or bytes, but larger units.
 * Only the documentation of the adapter describes these units, and whether `MaxIOsPerSecond` counts single I/O
 * operations. Without this documentation, change a limit in proportion: half of the present number allows half of the
 * traffic.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port 8-byte address of the iSCSI port, as RM_GetAllNodeAddr() lists it.
 * @param qos The new limits. Read the record with RM_GetQoS() first, and change only the limits. `valid` must be 1.
 *        `kind` says which fields contain the limits:
 *        - 1: `MaxBitsPerSecond`.
 *        - 2: `MaxBytesPerSecond` and `MaxIOsPerSecond`.
 * @return RM_STATUS_OK if the port has the new limits;
 *         RM_STATUS_ERROR_PARAM_VALUE if `valid` is not 1, or if `kind` is neither 1 nor 2;
 *         or a common failure (see RmIscsiNetwork.h).
 */
RM_API RM_STATUS RM_SetQoS(HBA_NAME host, HBA_NAME port, const _RM_QOS_INFO* qos);

/** Not supported for ports of this host: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_SetQoS(HBA_NAME port, const _RM_QOS_INFO* qos);

/* ---- ARP table and route table ---- */

/* A route: the gateway through which the port reaches a network. */
typedef struct _RM_ROUTE_TABLE_ENTRY {
    uint32_t isIpv6;       /* 0 for IPv4 addresses, which use only the first 4 bytes; otherwise 1 */
    uint8_t IPAddress[16]; /* the destination, in network byte order like the next two fields */
    uint8_t SubNetMask[16];
    uint8_t Gateway[16];
} _RM_ROUTE_TABLE_ENTRY;

static_assert(sizeof(_RM_QOS_INFO) == 12 && sizeof(_RM_ROUTE_TABLE_ENTRY) == 52, "travels between hosts");

/* The route table of a port. */
typedef struct _RM_ROUTE_TABLE {
    uint32_t num_entries; /* before a call the capacity of `entries`, after it the number of entries */
    uint32_t max_entries; /* how many entries the port can have; valid only after RM_STATUS_OK */
    _RM_ROUTE_TABLE_ENTRY entries[];
} _RM_ROUTE_TABLE;

/* The MAC address in an entry of the ARP table. */
typedef struct _RM_MAC_INFO {
    uint8_t address[6];
    uint8_t reserved[2];
} _RM_MAC_INFO;

/* The MAC address that belongs to an IP address. */
typedef struct _RM_ARP_TABLE_ENTRY {
    RM_IP_INFO IPAddress;
    _RM_MAC_INFO MACAddress;
} _RM_ARP_TABLE_ENTRY;

/* The ARP table of a port. */
typedef struct _RM_ARP_TABLE {
    uint32_t num_entries; /* before a call the capacity of `entries`, after it the number of entries */
    uint32_t max_entries; /* how many entries the port can have; valid only after RM_STATUS_OK */
    _RM_ARP_TABLE_ENTRY entries[];
} _RM_ARP_TABLE;

static_assert(sizeof(_RM_ARP_TABLE_ENTRY) == 28, "travels between hosts");

/**
 * Reads the ARP table of a remote iSCSI port: the MAC addresses of the hosts in its network.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port 8-byte address of the iSCSI port, as RM_GetAllNodeAddr() lists it.
 * @param table `num_entries` is the capacity before the call, and the number of entries after it.
 * @return RM_STATUS_OK if the table is complete;
 *         RM_STATUS_ERROR_MORE_DATA if `table` is too small. `num_entries` is then the capacity that is needed;
 *         or a common failure (see RmIscsiNetwork.h).
 */
RM_API RM_STATUS RM_Ini_GetARPTable(HBA_NAME host, HBA_NAME port, _RM_ARP_TABLE* table);

/** Not supported for ports of this host: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_Ini_GetARPTable(HBA_NAME port, _RM_ARP_TABLE* table);

/**
 * Adds an entry to the ARP table of a remote iSCSI port.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port 8-byte address of the iSCSI port, as RM_GetAllNodeAddr() lists it.
 * @param entry The IP address of a host, and the MAC address that belongs to it.
 * @return RM_STATUS_OK if the table has the new entry;
 *         RM_STATUS_ERROR_DUPLICATE if the table already had an entry for this IP address;
 *         or a common failure (see RmIscsiNetwork.h).
 */
RM_API RM_STATUS RM_Ini_AddARPTableEntry(HBA_NAME host, HBA_NAME port, const _RM_ARP_TABLE_ENTRY* entry);

/** Not supported for ports of this host: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_Ini_AddARPTableEntry(HBA_NAME port, const _RM_ARP_TABLE_ENTRY* entry);

/**
 * Deletes an entry from the ARP table of a remote iSCSI port.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port 8-byte address of the iSCSI port, as RM_GetAllNodeAddr() lists it.
 * @param entry An entry from RM_Ini_GetARPTable(). The remote host may compare only the IP address.
 * @return RM_STATUS_OK if the entry has been deleted;
 *         RM_STATUS_ERROR_NO_ENTITY if the table does not have this entry;
 *         or a common failure (see RmIscsiNetwork.h).
 */
RM_API RM_STATUS RM_Ini_DeleteARPTableEntry(HBA_NAME host, HBA_NAME port, const _RM_ARP_TABLE_ENTRY* entry);

/** Not supported for ports of this host: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_Ini_DeleteARPTableEntry(HBA_NAME port, const _RM_ARP_TABLE_ENTRY* entry);

/**
 * Reads the route table of a remote iSCSI port: the gateways through which the port reaches other networks.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port 8-byte address of the iSCSI port, as RM_GetAllNodeAddr() lists it.
 * @param table `num_entries` is the capacity before the call, and the number of entries after it.
 * @return RM_STATUS_OK if the table is complete;
 *         RM_STATUS_ERROR_MORE_DATA if `table` is too small. `num_entries` is then the capacity that is needed;
 *         or a common failure (see RmIscsiNetwork.h).
 */
RM_API RM_STATUS RM_Ini_GetRouteTable(HBA_NAME host, HBA_NAME port, _RM_ROUTE_TABLE* table);

/** Not supported for ports of this host: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_Ini_GetRouteTable(HBA_NAME port, _RM_ROUTE_TABLE* table);

/**
 * Adds an entry to the route table of a remote iSCSI port.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port 8-byte address of the iSCSI port, as RM_GetAllNodeAddr() lists it.
 * @param entry The destination, its subnet mask, and the gateway through which the port reaches it.
 * @return RM_STATUS_OK if the table has the new entry;
 *         RM_STATUS_ERROR_DUPLICATE if the table already had a route to this destination;
 *         or a common failure (see RmIscsiNetwork.h).
 */
RM_API RM_STATUS RM_Ini_AddRouteTableEntry(HBA_NAME host, HBA_NAME port, const _RM_ROUTE_TABLE_ENTRY* entry);

/** Not supported for ports of this host: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_Ini_AddRouteTableEntry(HBA_NAME port, const _RM_ROUTE_TABLE_ENTRY* entry);

/**
 * Deletes an entry from the route table of a remote iSCSI port.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port 8-byte address of the iSCSI port, as RM_GetAllNodeAddr() lists it.
 * @param entry An entry from RM_Ini_GetRouteTable(). The remote host may compare only the destination.
 * @return RM_STATUS_OK if the entry has been deleted;
 *         RM_STATUS_ERROR_NO_ENTITY if the table does not have this entry;
 *         or a common failure (see RmIscsiNetwork.h).
 */
RM_API RM_STATUS RM_Ini_DeleteRouteTableEntry(HBA_NAME host, HBA_NAME port, const _RM_ROUTE_TABLE_ENTRY* entry);

/** Not supported for ports of this host: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_Ini_DeleteRouteTableEntry(HBA_NAME port, const _RM_ROUTE_TABLE_ENTRY* entry);

#endif
