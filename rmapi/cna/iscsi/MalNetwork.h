// The IP side of an iSCSI function as the management service knows it: addresses, ARP and route tables, iSNS. The
// function is named by the tag of the node that has "Network", or "iSNS", below it.
#pragma once

#include "rmapi/cna/mal/MalRows.h"

constexpr uint32_t MAL_MAX_TABLE_ENTRIES = 64;
constexpr uint32_t MAL_MAX_ISNS_SERVERS = 4;
constexpr int32_t MAL_NOT_GIVEN = -1;  // for a TCP port or another number of a request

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

// To change it: addresses of all ones stay, and so do those of all zeros, except that such a gateway is deleted.
struct MAL_TcpIpConfig {
    uint8_t InitiatorIPAddress[4];
    uint8_t InitiatorSubnetMask[4];
    uint8_t DefaultGateway[4];
    MAL_Ipv6Address InitiatorLinkLocalAddress;
    MAL_Ipv6Address InitiatorRoutableAddress1;
    MAL_Ipv6Address InitiatorRoutableAddress2;
    MAL_Ipv6Address DefaultIPv6Gateway;
    int32_t Ipv6Available;  // 0: the IPv6 members do not count
    int32_t AutoAssign;
    int32_t VLANEnabled;  // 0 ends the VLAN
    int32_t VLANId;       // MAL_UNCHANGED keeps it; as the next two
    int32_t Priority;
    int32_t DHCPEnabled;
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
    uint8_t flags;  // MAL_IPV6
};

struct MAL_IsnsProperties {
    int32_t iSNSEnabled;  // MalState
    MAL_IsnsServer servers[MAL_MAX_ISNS_SERVERS];
};

RM_API RM_STATUS MAL_GetGroup_NicConfiguration(int32_t network, MAL_NicConfigGroup* config);
RM_API RM_STATUS MAL_GetiSCSINicConfigProperties(int32_t function, MAL_NicConfigGroup* config);
RM_API RM_STATUS MAL_GetiSCSILogicalLinkStatus(int32_t function, char link[MAL_TEXT_SIZE]);
RM_API RM_STATUS MAL_GetGroup_Network(int32_t function, MAL_TcpIpConfig* config);
RM_API RM_STATUS MAL_GetTcpIpConfig(int32_t function, MAL_TcpIpConfig* config);

// VLAN, DHCP, gateway, address, IPv6: in this order, and nothing is taken back after a failure. 121: DHCP got no
// address; 21: a gateway outside the subnet; 215: nothing was asked.
RM_API RM_STATUS MAL_SetTcpIpConfig(int32_t function, const MAL_TcpIpConfig* config);
RM_STATUS Int_MAL_ToggleDHCP(int32_t tcpIp);  // asks for a new lease where DHCP is on

// What is added or pinged needs its addresses (else 4); what is deleted is named by its tag (21: there is none such).
RM_API RM_STATUS MAL_Ping(int32_t function, const uint8_t address[4]);
RM_API RM_STATUS MAL_PingIPv6(int32_t function, const uint8_t address[16]);

// Tables have room for MAL_MAX_TABLE_ENTRIES; counts are only written, and only with success.
RM_API RM_STATUS MAL_GetArpTable(int32_t function, uint32_t* count, MAL_ArpEntry* table);
RM_API RM_STATUS MAL_AddArpTableEntry(int32_t function, const MAL_ArpEntry* entry);
RM_API RM_STATUS MAL_DeleteArpTableEntry(int32_t function, int32_t entry);
RM_API RM_STATUS MAL_RefreshArpTable();  // 2
RM_API RM_STATUS MAL_GetRouteTable(int32_t function, uint32_t* count, MAL_RouteEntry* table);
RM_API RM_STATUS MAL_AddRouteTableEntry(int32_t function, const MAL_RouteEntry* entry);
RM_API RM_STATUS MAL_DeleteRouteTableEntry(int32_t function, int32_t entry);
RM_API RM_STATUS MAL_RefreshRouteTable();  // 2

RM_API RM_STATUS MAL_GetiSNSProperties(int32_t function, uint32_t* count, MAL_IsnsProperties* properties);
RM_API RM_STATUS MAL_SetiSNSState(int32_t function, int32_t enable);  // 1 or 0, else 21
RM_API RM_STATUS MAL_AddiSNSServer(int32_t function, const MAL_IsnsServer* server);
RM_API RM_STATUS MAL_DeleteiSNSServer(int32_t function, int32_t server);
RM_API RM_STATUS MAL_DiscoveriSNSServers(int32_t function);  // through DHCP

MalNode findTcpIpNode(int32_t function);
// A property that holds an address of either kind; flags tell which it was.
RM_STATUS readIpAddress(const MalNode& node, const char* property, MAL_IpAddress& address, uint8_t& flags);
