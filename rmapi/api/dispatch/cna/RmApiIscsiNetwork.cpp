// The public functions for the network settings of iSCSI ports (see Dispatch.h). "Ini" in their names stands for the
// initiator, the host's side of an iSCSI connection.
#include "rmapi/api/dispatch/Call.h"
#include "rmapi/remote/cim/CimApi.h"
#include "rmapi/remote/requests/cna/NetworkRequests.h"

RM_STATUS RM_Ping(HBA_NAME host, HBA_NAME port, const RM_IP_INFO* address, uint8_t* result)
{
    return Call(host, port, address, result)
        .traceFunctionName()
        .requireNonNull(address, result)
        .runLocalOrRemote(LRM_Ping, RRM_Ping);
}

// Reads the IP addresses of an iSCSI port, its VLAN and its use of DHCP.
RM_STATUS RM_Ini_GetNetworkProperties(HBA_NAME host, HBA_NAME port, _RM_NIC_CONFIG* config)
{
    return Call(host, port, config)
        .traceFunctionName()
        .requireNonNull(config)
        .runLocalOrRemote(LRM_Ini_GetNetworkProperties, RRM_Ini_GetNetworkProperties);
}

// Changes the IPv4 addresses of an iSCSI port, its VLAN and its use of DHCP.
RM_STATUS RM_Ini_SetNetworkProperties(HBA_NAME host, HBA_NAME port, const _RM_NIC_CONFIG* config)
{
    return Call(host, port, config)
        .traceFunctionName()
        .requireNonNull(config)
        .runLocalOrRemote(LRM_Ini_SetNetworkProperties, RRM_Ini_SetNetworkProperties);
}

RM_STATUS RM_iSCSI_GetiSNSServers(HBA_NAME host, HBA_NAME port, _RM_ISNS_SERVER_LIST* list)
{
    return Call(host, port, list)
        .traceFunctionName()
        .requireNonNull(list)
        .runLocalOrRemote(LRM_iSCSI_GetiSNSServers, RRM_iSCSI_GetiSNSServers);
}

RM_STATUS RM_iSCSI_AddiSNSServer(HBA_NAME host, HBA_NAME port, const RM_IP_INFO* server)
{
    return Call(host, port, server)
        .traceFunctionName()
        .requireNonNull(server)
        .runLocalOrRemote(LRM_iSCSI_AddiSNSServer, RRM_iSCSI_AddiSNSServer);
}

RM_STATUS RM_iSCSI_RemoveiSNSServer(HBA_NAME host, HBA_NAME port, const RM_IP_INFO* server)
{
    return Call(host, port, server)
        .traceFunctionName()
        .requireNonNull(server)
        .runLocalOrRemote(LRM_iSCSI_RemoveiSNSServer, RRM_iSCSI_RemoveiSNSServer);
}

RM_STATUS RM_iSCSI_SetiSNSState(HBA_NAME host, HBA_NAME port, uint8_t enabled)
{
    return Call(host, port, enabled)
        .traceFunctionName()
        .runLocalOrRemote(LRM_iSCSI_SetiSNSState, RRM_iSCSI_SetiSNSState);
}

RM_STATUS RM_iSCSI_GetiSNSState(HBA_NAME host, HBA_NAME port, uint8_t* enabled)
{
    return Call(host, port, enabled)
        .traceFunctionName()
        .requireNonNull(enabled)
        .runLocalOrRemote(LRM_iSCSI_GetiSNSState, RRM_iSCSI_GetiSNSState);
}

RM_STATUS RM_iSCSI_DiscoveriSNSServersViaDHCP(HBA_NAME host, HBA_NAME port)
{
    return Call(host, port)
        .traceFunctionName()
        .runLocalOrRemote(LRM_iSCSI_DiscoveriSNSServersViaDHCP, RRM_iSCSI_DiscoveriSNSServersViaDHCP);
}

RM_STATUS RM_GetQoS(HBA_NAME host, HBA_NAME port, _RM_QOS_INFO* qos)
{
    return Call(host, port, qos)
        .traceFunctionName()
        .requireNonNull(qos)
        .runLocalRemoteOrCim(LRM_GetQoS, RRM_GetQoS, CIM_GetQos);
}

RM_STATUS RM_SetQoS(HBA_NAME host, HBA_NAME port, const _RM_QOS_INFO* qos)
{
    return Call(host, port, qos).traceFunctionName().requireNonNull(qos).runLocalOrRemote(LRM_SetQoS, RRM_SetQoS);
}

// Reads the ARP table of an iSCSI port (Ini: initiator).
RM_STATUS RM_Ini_GetARPTable(HBA_NAME host, HBA_NAME port, _RM_ARP_TABLE* table)
{
    return Call(host, port, table)
        .traceFunctionName()
        .requireNonNull(table)
        .runLocalOrRemote(LRM_Ini_GetARPTable, RRM_Ini_GetARPTable);
}

RM_STATUS RM_Ini_AddARPTableEntry(HBA_NAME host, HBA_NAME port, const _RM_ARP_TABLE_ENTRY* entry)
{
    return Call(host, port, entry)
        .traceFunctionName()
        .requireNonNull(entry)
        .runLocalOrRemote(LRM_Ini_AddARPTableEntry, RRM_Ini_AddARPTableEntry);
}

RM_STATUS RM_Ini_DeleteARPTableEntry(HBA_NAME host, HBA_NAME port, const _RM_ARP_TABLE_ENTRY* entry)
{
    return Call(host, port, entry)
        .traceFunctionName()
        .requireNonNull(entry)
        .runLocalOrRemote(LRM_Ini_DeleteARPTableEntry, RRM_Ini_DeleteARPTableEntry);
}

RM_STATUS RM_Ini_GetRouteTable(HBA_NAME host, HBA_NAME port, _RM_ROUTE_TABLE* table)
{
    return Call(host, port, table)
        .traceFunctionName()
        .requireNonNull(table)
        .runLocalOrRemote(LRM_Ini_GetRouteTable, RRM_Ini_GetRouteTable);
}

RM_STATUS RM_Ini_AddRouteTableEntry(HBA_NAME host, HBA_NAME port, const _RM_ROUTE_TABLE_ENTRY* entry)
{
    return Call(host, port, entry)
        .traceFunctionName()
        .requireNonNull(entry)
        .runLocalOrRemote(LRM_Ini_AddRouteTableEntry, RRM_Ini_AddRouteTableEntry);
}

RM_STATUS RM_Ini_DeleteRouteTableEntry(HBA_NAME host, HBA_NAME port, const _RM_ROUTE_TABLE_ENTRY* entry)
{
    return Call(host, port, entry)
        .traceFunctionName()
        .requireNonNull(entry)
        .runLocalOrRemote(LRM_Ini_DeleteRouteTableEntry, RRM_Ini_DeleteRouteTableEntry);
}
