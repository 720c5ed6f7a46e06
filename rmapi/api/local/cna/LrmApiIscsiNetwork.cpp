// Functions for the network settings of local iSCSI ports: addresses, iSNS servers, ARP and route tables.
#include "RmIscsiNetwork.h"
#include "common/Log.h"
#include "rmapi/cna/iscsi/Iscsi.h"

RM_STATUS LRM_Ping(HBA_NAME port, const RM_IP_INFO* address, uint8_t* result)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return CRM_Ping(port, address, result);
}

RM_STATUS LRM_Ini_GetNetworkProperties(HBA_NAME port, _RM_NIC_CONFIG* config)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return CRM_Ini_GetNetworkProperties(port, config);
}

RM_STATUS LRM_Ini_SetNetworkProperties(HBA_NAME port, const _RM_NIC_CONFIG* config)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return CRM_Ini_SetNetworkProperties(port, config);
}

RM_STATUS LRM_iSCSI_GetiSNSServers(HBA_NAME port, _RM_ISNS_SERVER_LIST* list)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return CRM_iSCSI_GetiSNSServers(port, list);
}

RM_STATUS LRM_iSCSI_AddiSNSServer(HBA_NAME port, const RM_IP_INFO* server)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return CRM_iSCSI_AddiSNSServer(port, server);
}

RM_STATUS LRM_iSCSI_RemoveiSNSServer(HBA_NAME port, const RM_IP_INFO* server)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return CRM_iSCSI_RemoveiSNSServer(port, server);
}

RM_STATUS LRM_iSCSI_SetiSNSState(HBA_NAME port, uint8_t enabled)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return CRM_iSCSI_SetiSNSState(port, enabled);
}

RM_STATUS LRM_iSCSI_GetiSNSState(HBA_NAME port, uint8_t* enabled)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return CRM_iSCSI_GetiSNSState(port, enabled);
}

RM_STATUS LRM_iSCSI_DiscoveriSNSServersViaDHCP(HBA_NAME port)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return CRM_iSCSI_DiscoveriSNSServersViaDHCP(port);
}

RM_STATUS LRM_GetQoS(HBA_NAME port, _RM_QOS_INFO* qos)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return CRM_GetQoS(port, qos);
}

RM_STATUS LRM_SetQoS(HBA_NAME port, const _RM_QOS_INFO* qos)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return CRM_SetQoS(port, qos);
}

RM_STATUS LRM_Ini_GetARPTable(HBA_NAME port, _RM_ARP_TABLE* table)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return CRM_Ini_GetARPTable(port, table);
}

RM_STATUS LRM_Ini_AddARPTableEntry(HBA_NAME port, const _RM_ARP_TABLE_ENTRY* entry)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return CRM_Ini_AddARPTableEntry(port, entry);
}

RM_STATUS LRM_Ini_DeleteARPTableEntry(HBA_NAME port, const _RM_ARP_TABLE_ENTRY* entry)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return CRM_Ini_DeleteARPTableEntry(port, entry);
}

RM_STATUS LRM_Ini_GetRouteTable(HBA_NAME port, _RM_ROUTE_TABLE* table)
{
    trace(TRACE_ENTRY, "%s", __func__);
    return CRM_Ini_GetRouteTable(port, table);
}

RM_STATUS LRM_Ini_AddRouteTableEntry(HBA_NAME port, const _RM_ROUTE_TABLE_ENTRY* entry)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return CRM_Ini_AddRouteTableEntry(port, entry);
}

RM_STATUS LRM_Ini_DeleteRouteTableEntry(HBA_NAME port, const _RM_ROUTE_TABLE_ENTRY* entry)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return CRM_Ini_DeleteRouteTableEntry(port, entry);
}
