// Requests for the network settings of remote iSCSI functions. RmIscsiNetwork.h describes the arguments and status
// codes.
//
// If `host` is not managed through an agent, the functions return RM_STATUS_ERROR_ILLEGAL_MAC, as for an unknown port.
#pragma once

#include "RmIscsiNetwork.h"

RM_API RM_STATUS RRM_Ping(HBA_NAME host, HBA_NAME port, const RM_IP_INFO* address, uint8_t* result);
RM_API RM_STATUS RRM_Ini_GetNetworkProperties(HBA_NAME host, HBA_NAME port, _RM_NIC_CONFIG* config);
RM_API RM_STATUS RRM_Ini_SetNetworkProperties(HBA_NAME host, HBA_NAME port, const _RM_NIC_CONFIG* config);
RM_API RM_STATUS RRM_iSCSI_GetiSNSServers(HBA_NAME host, HBA_NAME port, _RM_ISNS_SERVER_LIST* list);
RM_API RM_STATUS RRM_iSCSI_AddiSNSServer(HBA_NAME host, HBA_NAME port, const RM_IP_INFO* server);
RM_API RM_STATUS RRM_iSCSI_RemoveiSNSServer(HBA_NAME host, HBA_NAME port, const RM_IP_INFO* server);
RM_API RM_STATUS RRM_iSCSI_SetiSNSState(HBA_NAME host, HBA_NAME port, uint8_t enabled);
RM_API RM_STATUS RRM_iSCSI_GetiSNSState(HBA_NAME host, HBA_NAME port, uint8_t* enabled);
RM_API RM_STATUS RRM_iSCSI_DiscoveriSNSServersViaDHCP(HBA_NAME host, HBA_NAME port);
RM_API RM_STATUS RRM_GetQoS(HBA_NAME host, HBA_NAME port, _RM_QOS_INFO* qos);
RM_API RM_STATUS RRM_SetQoS(HBA_NAME host, HBA_NAME port, const _RM_QOS_INFO* qos);
RM_API RM_STATUS RRM_Ini_GetARPTable(HBA_NAME host, HBA_NAME port, _RM_ARP_TABLE* table);
RM_API RM_STATUS RRM_Ini_AddARPTableEntry(HBA_NAME host, HBA_NAME port, const _RM_ARP_TABLE_ENTRY* entry);
RM_API RM_STATUS RRM_Ini_DeleteARPTableEntry(HBA_NAME host, HBA_NAME port, const _RM_ARP_TABLE_ENTRY* entry);
RM_API RM_STATUS RRM_Ini_GetRouteTable(HBA_NAME host, HBA_NAME port, _RM_ROUTE_TABLE* table);
RM_API RM_STATUS RRM_Ini_AddRouteTableEntry(HBA_NAME host, HBA_NAME port, const _RM_ROUTE_TABLE_ENTRY* entry);
RM_API RM_STATUS RRM_Ini_DeleteRouteTableEntry(HBA_NAME host, HBA_NAME port, const _RM_ROUTE_TABLE_ENTRY* entry);
