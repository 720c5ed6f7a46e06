#include "rmapi/reports/subjects/IscsiPorts.h"

#include "rmapi/reports/records/HostCalls.h"

namespace report {

Text formatArpMac(Value value)
{
    return MAC2String(value.as<_RM_MAC_INFO>());
}

// Reads the attributes, the network settings and the limits of an iSCSI port. Despite its name, this function is not
// for the other ports of converged adapters (CNA).
void HBA_INFOGetCNAPortAttrib(iSCSI_PORT& port, _HOSTINFO& host)
{
    constexpr uint16_t KIND_ISCSI_LIMITS = 2;
    // This log line contains another name for the function, because the texts in the log must not change.
    reportTrace("HBAINFO_GetPortAttributes(): for host " SHORT_HOST_NAME " ", host.hostName.c_str());
    if (const AttributeReply block{host, RM_GetPortAttributes, port.name}) {
        setMacAddressFromAttributes(port, block.values());
        port.fillFromAttributes(ISCSI_PORT, block);
    } else {
        port.set(pciFunction, NA);
        port.set({ISCSI_PORT, "LDTO", "LinkStatus"}, NA);  // all fields from "LDTO" to "LinkStatus"
    }
    // The next fields remain NA if a call fails.
    port.set(TCP_IP, NA);
    if (const auto network = readRecord<_RM_NIC_CONFIG>(host, RM_Ini_GetNetworkProperties, port.name))
        port.fillFrom(TCP_IP, *network);
    port.set(ISCSI_QOS, NA);
    if (_RM_QOS_INFO limits{.kind = KIND_ISCSI_LIMITS}; callHost(host, RM_GetQoS, port.name, &limits) == RM_STATUS_OK)
        port.fillFrom(ISCSI_QOS, limits);
}

// Formats the address as decimal bytes with dots between them. Reports show IPv6 addresses of routes in this unusual
// form too, and the texts of a report must not change.
static std::string formatRouteAddress(std::span<const uint8_t> address, bool isIpv6)
{
    constexpr size_t IPV4_SIZE = 4, CAPACITY = 255;
    std::string text;
    intArray2String(isIpv6 ? address : address.first(IPV4_SIZE), text, ".", CAPACITY);
    return text;
}

// Adds the routes of the port to its record.
void HBAINFO_GetRouteTable(iSCSI_PORT& port, _HOSTINFO& host)
{
    for (const _RM_ROUTE_TABLE_ENTRY& entry :
         ListReply<_RM_ROUTE_TABLE>(ONE_ENTRY_AT_FIRST, host, RM_Ini_GetRouteTable, port.name)) {
        Record& route = port.add(List::routes);
        route.set({RouteEntry, "IPAddress"}, formatRouteAddress(entry.IPAddress, entry.isIpv6));
        route.set({RouteEntry, "SubNetMask"}, formatRouteAddress(entry.SubNetMask, entry.isIpv6));
        route.set({RouteEntry, "Gateway"}, formatRouteAddress(entry.Gateway, entry.isIpv6));
    }
}

// Reads the ARP table of the port, which lists its neighbours in the network. Adds a record for each entry to the
// record of the port.
void HBAINFO_GetArpTable(iSCSI_PORT& port, _HOSTINFO& host)
{
    // If the table has more than one entry, ListReply reads it again with a sufficient capacity.
    for (const _RM_ARP_TABLE_ENTRY& entry :
         ListReply<_RM_ARP_TABLE>(ONE_ENTRY_AT_FIRST, host, RM_Ini_GetARPTable, port.name))
        port.add(List::arpEntries).fillFrom(ArpEntry, entry);  // ArpEntry lists the fields of the new record
}

// Adds a record with the iSNS servers of the port.
void HBA_INFOGetiSNSServers(iSCSI_PORT& port, _HOSTINFO& host)
{
    Record& list = port.add(List::isnsList);
    list.set(iSNS_LIST, NA);  // the state of iSNS is always shown as NA
    for (const RM_IP_INFO& server :
         ListReply<_RM_ISNS_SERVER_LIST>(ONE_ENTRY_AT_FIRST, host, RM_iSCSI_GetiSNSServers, port.name))
        list.add(List::isnsServers).fillFrom(ISNS_SERVER, server);
}

// Reads the statistics of a logical HBA, and adds them to its record.
void HBA_INFOiScsiPortStat(iSCSI_LOGICAL_HBA& hba, _HOSTINFO& host)
{
    reportTrace("HBA_INFOiScsiPortStat(): for host " SHORT_HOST_NAME, host.hostName.c_str());
    hba.set(iSCSI_PORT_STATS, NA);  // replaced below by the values that can be read
    if (const auto statistics = readRecord<_RM_ISCSI_PORT_STATISTICS>(host, RM_iSCSI_GetPortStatistics, hba.name))
        hba.fillFrom(iSCSI_PORT_STATS, *statistics);
}

// Reads the settings of the iSCSI initiator that a logical HBA represents.
void HBA_INFOGetiScsiIntiatorDetails(iSCSI_LOGICAL_HBA& hba, _HOSTINFO& host)
{
    // This log line contains another name for the function, because the texts in the log must not change.
    reportTrace("HBA_INFOGetIntiatorDetails(): for host " SHORT_HOST_NAME, host.hostName.c_str());
    hba.set(iSCSI_INITIATOR_DETAILS, NA);  // replaced below by the values that can be read
    _RM_ISCSI_INITIATOR_PROPERTIES properties{};
    const auto options =
        readRecord<_RM_ISCSI_DEFAULT_LOGIN_OPTIONS>(host, RM_iSCSI_GetInitiatorProperties, hba.name, &properties);
    if (options) {
        hba.fillFrom(iSCSI_INITIATOR_DETAILS, properties);
        hba.fillFrom(DEFAULT_LOGIN_OPTIONS, *options);
    }
    explicit_bzero(&properties, sizeof properties);  // the properties also contain the secrets for CHAP
}

}  // namespace report
