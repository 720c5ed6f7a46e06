// Reads and writes the IP settings of an iSCSI function in the management service: addresses, ARP and route tables, and
// iSNS servers. `function` is the tag of the function's node, or of the initiator's node for iSNS.
#pragma once

#include "rmapi/cna/mal/MalRows.h"

constexpr uint32_t MAL_MAX_TABLE_ENTRIES = 64;
constexpr uint32_t MAL_MAX_ISNS_SERVERS = 4;
constexpr int32_t MAL_NOT_GIVEN = -1;  // a TCP port or another number that a request does not specify

struct MAL_NicConfigGroup {
    uint8_t MACAddress[6];
    uint8_t PermanentMACAddress[6];
    int32_t ActivePort;
    int32_t MaxMTUSize;
    char unused[32];
    char LogicalLinkStatus[32];
    char PortSpeed[32];
    char PortMaxSpeed[32];
};

// When these settings are written, an address means "keep the present address" if its bits are all 0 or all 1. But a
// gateway whose bits are all 0 deletes the present gateway.
struct MAL_TcpIpConfig {
    uint8_t InitiatorIPAddress[4];
    uint8_t InitiatorSubnetMask[4];
    uint8_t DefaultGateway[4];
    MAL_Ipv6Address InitiatorLinkLocalAddress;
    MAL_Ipv6Address InitiatorRoutableAddress1;
    MAL_Ipv6Address InitiatorRoutableAddress2;
    MAL_Ipv6Address DefaultIPv6Gateway;
    int32_t Ipv6Available;  // 0 if the IPv6 members are not valid
    int32_t AutoAssign;     // the IPv6 mode: 1 if the IPv6 addresses are assigned automatically
    int32_t VLANEnabled;    // 0 disables the VLAN
    int32_t VLANId;         // MAL_UNCHANGED keeps the present value
    int32_t Priority;       // MAL_UNCHANGED keeps the present value
    int32_t DHCPEnabled;    // MAL_UNCHANGED keeps the present value
};

struct MAL_ArpEntry {
    uint8_t IPAddress[4];
    uint8_t MACAddress[6];
    int32_t tag;
};

struct MAL_RouteEntry {
    uint8_t Destination[4];
    uint8_t SubnetMask[4];
    uint8_t Gateway[4];
    int32_t tag;
};

struct MAL_IsnsServer {
    int32_t tag;
    MAL_IpAddress address;
    int32_t PortNumber;
    uint8_t flags;  // MAL_IPV6 if `address` is an IPv6 address
};

struct MAL_IsnsProperties {
    int32_t iSNSEnabled;  // a value of MalState
    MAL_IsnsServer servers[MAL_MAX_ISNS_SERVERS];
};

RM_API RM_STATUS MAL_GetGroup_NicConfiguration(int32_t network, MAL_NicConfigGroup* config);
RM_API RM_STATUS MAL_GetiSCSINicConfigProperties(int32_t function, MAL_NicConfigGroup* config);
RM_API RM_STATUS MAL_GetiSCSILogicalLinkStatus(int32_t function, char link[MAL_TEXT_SIZE]);
RM_API RM_STATUS MAL_GetGroup_Network(int32_t function, MAL_TcpIpConfig* config);
RM_API RM_STATUS MAL_GetTcpIpConfig(int32_t function, MAL_TcpIpConfig* config);

// Changes the VLAN, DHCP, the gateway, the address and the IPv6 settings, in this order. Stops at the first failure,
// and does not roll back the earlier changes. Returns
// - RM_STATUS_ERROR_DHCP_NO_ADDRESS if DHCP is enabled, but no DHCP server has assigned an address;
// - RM_STATUS_ERROR_PARAM_VALUE if the gateway is outside the subnet, or DHCPEnabled is invalid;
// - RM_STATUS_ERROR_BAD_PARAMETER_NAME if `config` requests no change, and also after a change of only the IPv6 mode
//   (AutoAssign).
RM_API RM_STATUS MAL_SetTcpIpConfig(int32_t function, const MAL_TcpIpConfig* config);
// If DHCP is enabled, disables it and enables it again, so that the iSCSI function requests a new address.
RM_STATUS Int_MAL_ToggleDHCP(int32_t tcpIp);

// The functions that ping an address or add an entry return RM_STATUS_ERROR_INVALID_ARG for an address whose bits are
// all 0 or all 1. The functions that delete an entry take its tag.
RM_API RM_STATUS MAL_Ping(int32_t function, const uint8_t address[4]);
RM_API RM_STATUS MAL_PingIPv6(int32_t function, const uint8_t address[16]);

// `table` must have space for MAL_MAX_TABLE_ENTRIES entries. If the call succeeds, `count` receives the number of
// entries.
RM_API RM_STATUS MAL_GetArpTable(int32_t function, uint32_t* count, MAL_ArpEntry* table);
RM_API RM_STATUS MAL_AddArpTableEntry(int32_t function, const MAL_ArpEntry* entry);
RM_API RM_STATUS MAL_DeleteArpTableEntry(int32_t function, int32_t entry);
RM_API RM_STATUS MAL_RefreshArpTable();  // not supported
RM_API RM_STATUS MAL_GetRouteTable(int32_t function, uint32_t* count, MAL_RouteEntry* table);
RM_API RM_STATUS MAL_AddRouteTableEntry(int32_t function, const MAL_RouteEntry* entry);
RM_API RM_STATUS MAL_DeleteRouteTableEntry(int32_t function, int32_t entry);
RM_API RM_STATUS MAL_RefreshRouteTable();  // not supported

RM_API RM_STATUS MAL_GetiSNSProperties(int32_t function, uint32_t* count, MAL_IsnsProperties* properties);
// Enables iSNS if `enable` is 1, or disables it if `enable` is 0. Returns RM_STATUS_ERROR_PARAM_VALUE for any other
// value.
RM_API RM_STATUS MAL_SetiSNSState(int32_t function, int32_t enable);
RM_API RM_STATUS MAL_AddiSNSServer(int32_t function, const MAL_IsnsServer* server);
RM_API RM_STATUS MAL_DeleteiSNSServer(int32_t function, int32_t server);
// Requests the addresses of iSNS servers from the DHCP server.
RM_API RM_STATUS MAL_DiscoveriSNSServers(int32_t function);

MalNode findTcpIpNode(int32_t function);
// Reads a property that contains an IPv4 or an IPv6 address. Sets MAL_IPV6 in `flags` for an IPv6 address, and clears
// it for an IPv4 address.
RM_STATUS readIpAddress(const MalNode& node, const char* property, MAL_IpAddress& address, uint8_t& flags);
