#include "rmapi/cna/iscsi/MalNetwork.h"

#include "rmapi/cna/mal/MalActions.h"
#include "rmapi/cna/mal/MalFunction.h"

MalNode findTcpIpNode(int32_t function)
{
    return MalNode(function) / "Network" / "TCPIPConfiguration";
}

RM_STATUS readIpAddress(const MalNode& node, const char* property, MAL_IpAddress& address, uint8_t& flags)
{
    // Read the text first, because its form shows whether it is an IPv4 or an IPv6 address.
    std::string text;
    if (const RM_STATUS failed = node.get(property, text))
        return failed;
    if (IsIpv4(text.c_str())) {
        flags &= ~MAL_IPV6;
        return readProperties(node, {{MAL_IPV4S, {{property, address.v4}}}});
    }
    flags |= MAL_IPV6;
    return readProperties(node, {{MAL_IPV6S, {{property, address.v6}}}});
}

// Reads the child nodes of `table` with the type `type` into `entries`, at most `capacity`. Sets `count` only if all
// these nodes can be read.
template <typename Entry, typename ReadEntry>
static RM_STATUS readTableEntries(const MalNode& table, const char* type, size_t capacity, uint32_t* count,
                                  Entry* entries, ReadEntry readEntry)
{
    std::vector<int32_t> tags;
    if (const RM_STATUS failed = table.listChildTags(type, tags, capacity))
        return failed;
    for (const int32_t tag : tags) {
        entries->tag = tag;
        if (const RM_STATUS failed = readEntry(MalNode(tag), entries))
            return failed;
        ++entries;
    }
    *count = uint32_t(tags.size());
    return RM_STATUS_OK;
}

// ---- The interface

RM_STATUS MAL_GetGroup_NicConfiguration(int32_t network, MAL_NicConfigGroup* config)
{
    const MalNode node = MalNode(network) / "NICConfiguration";
    const RM_STATUS status = readProperties(
        node, {{MAL_TEXTS, {MEMBERS(config, LogicalLinkStatus, PortMaxSpeed, PortSpeed)}, MAL_RETURN_FIRST_FAILURE},
               {MAL_INTEGERS, {MEMBERS(config, ActivePort, MaxMTUSize)}, MAL_RETURN_FIRST_FAILURE}});
    // Read the addresses even after a failure, so that the caller receives them in any case.
    const RM_STATUS addressStatus = readMacAddresses(node, config->MACAddress, config->PermanentMACAddress);
    return status ? status : addressStatus;
}

RM_STATUS MAL_GetiSCSINicConfigProperties(int32_t function, MAL_NicConfigGroup* config)
{
    const MalNode network = MalNode(function) / "Network";
    return network.status() ? network.status() : MAL_GetGroup_NicConfiguration(network.tag(), config);
}

RM_STATUS MAL_GetiSCSILogicalLinkStatus(int32_t function, char link[MAL_TEXT_SIZE])
{
    return readLogicalLinkState(MalNode(function) / "Network" / "NICConfiguration", link);
}

RM_STATUS MAL_Ping(int32_t function, const uint8_t address[4])
{
    return MalAction(findTcpIpNode(function), "Ping")
        .require(isValidIpAddress(address))
        .run({formatIpv4Address(address)});
}

RM_STATUS MAL_PingIPv6(int32_t function, const uint8_t address[16])
{
    return MalAction(findTcpIpNode(function), "Ping")
        .require(isValidIpv6Address(address))
        .run({formatIpv6Address(address)});
}

// ---- ARP table

static constexpr char ARP_ENTRY[] = "ARPTableEntry";

static RM_STATUS readArpEntry(const MalNode& node, MAL_ArpEntry* entry)
{
    return readProperties(node, {{MAL_IPV4S, {MEMBERS(entry, IPAddress)}}, {MAL_MACS, {MEMBERS(entry, MACAddress)}}});
}

RM_STATUS MAL_GetArpTable(int32_t function, uint32_t* count, MAL_ArpEntry* table)
{
    return readTableEntries(findTcpIpNode(function) / "ARPTable", ARP_ENTRY, MAL_MAX_TABLE_ENTRIES, count, table,
                            readArpEntry);
}

// Refreshes the ARP table, and then finds an action that changes it. The refresh is necessary because the adapter also
// adds entries itself, and the management service does not notice them.
static MalAction refreshArpTableAndFindAction(int32_t function, const char* name)
{
    const MalNode table = findTcpIpNode(function) / "ARPTable";
    const RM_STATUS refreshed = MalAction(table, "RefreshARPTableEntry").run();
    return MalAction(table.require(refreshed == RM_STATUS_OK, refreshed), name);
}

RM_STATUS MAL_AddArpTableEntry(int32_t function, const MAL_ArpEntry* entry)
{
    // If one of the addresses is missing, require() makes run() fail without a call to the service.
    return refreshArpTableAndFindAction(function, "AddARPTableEntry")
        .require(isValidIpAddress(entry->IPAddress) && isValidMacAddress(entry->MACAddress))
        .run({formatIpv4Address(entry->IPAddress), formatMacAddress(entry->MACAddress)});
}

RM_STATUS MAL_DeleteArpTableEntry(int32_t function, int32_t entry)
{
    return refreshArpTableAndFindAction(function, "DeleteARPTableEntry").runForChildNode(ARP_ENTRY, entry);
}

RM_STATUS MAL_RefreshArpTable()
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

// ---- Route table

static constexpr char ROUTE_ENTRY[] = "RouteTableEntry";

static MalNode findRouteTableNode(int32_t function)
{
    return findTcpIpNode(function) / "RouteTable";
}

static RM_STATUS readRouteEntry(const MalNode& node, MAL_RouteEntry* entry)
{
    return readProperties(node, {{MAL_IPV4S, {MEMBERS(entry, Destination, Gateway, SubnetMask)}}});
}

RM_STATUS MAL_GetRouteTable(int32_t function, uint32_t* count, MAL_RouteEntry* table)
{
    return readTableEntries(findRouteTableNode(function), ROUTE_ENTRY, MAL_MAX_TABLE_ENTRIES, count, table,
                            readRouteEntry);
}

RM_STATUS MAL_AddRouteTableEntry(int32_t function, const MAL_RouteEntry* entry)
{
    // If the destination or the gateway is missing, require() makes run() fail without a call to the service.
    return MalAction(findRouteTableNode(function), "AddRouteTableEntry")
        .require(isValidIpAddress(entry->Destination) && isValidIpAddress(entry->Gateway))
        .run({formatIpv4Address(entry->Destination), formatIpv4Address(entry->SubnetMask),
              formatIpv4Address(entry->Gateway)});
}

RM_STATUS MAL_DeleteRouteTableEntry(int32_t function, int32_t entry)
{
    return MalAction(findRouteTableNode(function), "DeleteRouteTableEntry").runForChildNode(ROUTE_ENTRY, entry);
}

RM_STATUS MAL_RefreshRouteTable()
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

// ---- iSNS servers

static constexpr char ISNS_SERVER[] = "iSNSServer";

static MalNode findIsnsNode(int32_t function)
{
    return MalNode(function) / "iSNS";
}

static RM_STATUS readIsnsServer(const MalNode& node, MAL_IsnsServer* server)
{
    if (const RM_STATUS failed = readIpAddress(node, "IPAddress", server->address, server->flags))
        return failed;
    return readProperties(node, {{MAL_INTEGERS, {MEMBERS(server, PortNumber)}}});
}

RM_STATUS MAL_GetiSNSProperties(int32_t function, uint32_t* count, MAL_IsnsProperties* properties)
{
    const MalNode isns = findIsnsNode(function);
    if (const RM_STATUS failed = readProperties(isns, {{MAL_FLAGS, {MEMBERS(properties, iSNSEnabled)}}}))
        return failed;
    return readTableEntries(isns, ISNS_SERVER, MAL_MAX_ISNS_SERVERS, count, properties->servers, readIsnsServer);
}

RM_STATUS MAL_SetiSNSState(int32_t function, int32_t enable)
{
    return writeFlagProperties(findIsnsNode(function), MAL_YES_NO, {{"iSNSEnabled", enable}}, MAL_ALWAYS_WRITE);
}

RM_STATUS MAL_AddiSNSServer(int32_t function, const MAL_IsnsServer* server)
{
    // The check also accepts a record that only contains the address that `flags` does not select. The reason for this
    // is not known.
    const bool hasAddress = isValidIpAddress(server->address.v4) || isValidIpv6Address(server->address.v6.bytes);
    return MalAction(findIsnsNode(function), "ConfigureiSNSServer")
        .require(hasAddress && server->PortNumber != MAL_NOT_GIVEN)
        .run({formatIpAddress(server->address, server->flags), server->PortNumber});
}

RM_STATUS MAL_DeleteiSNSServer(int32_t function, int32_t server)
{
    return MalAction(findIsnsNode(function), "DeleteiSNSServer").runForChildNode(ISNS_SERVER, server);
}

RM_STATUS MAL_DiscoveriSNSServers(int32_t function)
{
    return MalAction(findIsnsNode(function), "DiscoveryiSNSThruDHCP").run();
}
