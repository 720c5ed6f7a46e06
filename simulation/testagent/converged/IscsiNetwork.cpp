// Requests for the network settings of an iSCSI function: addresses, name servers, limits, and
// the ARP and route tables.
#include "simulation/testagent/Orders.h"
#include "simulation/testagent/converged/IscsiRecords.h"

namespace agent {

static RM_STATUS removeEntry(Node* entry)
{
    if (!entry)
        return RM_STATUS_ERROR_NO_ENTITY;
    entry->parent()->remove(*entry);
    return RM_STATUS_OK;
}

// ---- Addresses

static constexpr size_t REPLY_RECORD = 8;  // offset of the network settings in a reply

// Offsets in the record of the network settings.
static constexpr size_t IPV4_ADDRESS = 8, SUBNET_MASK = 28, GATEWAY = 48, VLAN_ID = 70, VLAN_ENABLED = 73,
                        PRIORITY = 77, DHCP_ENABLED = 78, HAS_IPV6 = 81, LINK_LOCAL_ADDRESS = 84,
                        ROUTABLE_ADDRESS_1 = 104, ROUTABLE_ADDRESS_2 = 124, IPV6_GATEWAY = 144;

// Request 0x303: the reply contains the first 80 bytes of the network settings.
static RM_STATUS replyIpv4Settings(const Function& function, const Request&, Reply& reply)
{
    constexpr size_t RESERVED_BYTE = 72, SIZE = 80;
    const Node& tcpIp = function.tcpIp();
    // The agent writes all bytes except the reserved one. Its value is undefined.
    reply.writeZeros(REPLY_RECORD, RESERVED_BYTE);
    reply.writeZeros(REPLY_RECORD + RESERVED_BYTE + 1, SIZE - RESERVED_BYTE - 1);
    reply.writeBytes(REPLY_RECORD, &function.name, sizeof function.name);
    writeAddressAsPortal(reply, REPLY_RECORD + IPV4_ADDRESS, tcpIp, "InitiatorIPAddress");
    writeAddressAsPortal(reply, REPLY_RECORD + SUBNET_MASK, tcpIp, "InitiatorSubnetMask");
    writeAddressAsPortal(reply, REPLY_RECORD + GATEWAY, tcpIp, "DefaultGateway");
    writeNumbers(reply, REPLY_RECORD + VLAN_ID, tcpIp, {"VLANId"}, sizeof(uint16_t));
    writeFlags(reply, REPLY_RECORD + VLAN_ENABLED, tcpIp, {"VLANEnabled"}, sizeof(uint8_t));
    writeNumbers(reply, REPLY_RECORD + PRIORITY, tcpIp, {"Priority"}, sizeof(uint8_t));
    writeFlags(reply, REPLY_RECORD + DHCP_ENABLED, tcpIp, {"DHCPEnabled"}, sizeof(uint8_t));
    return RM_STATUS_OK;
}

// Request 0x33C: the reply contains the IPv4 settings, and the IPv6 settings if the function has any.
static RM_STATUS replyIpv4AndIpv6Settings(const Function& function, const Request& request, Reply& reply)
{
    const Node& ipv6 = function.tcpIp().at("IPv6Configuration");
    reply.writeNumberOfWidth(REPLY_RECORD + HAS_IPV6, false, 1);  // changed below if there are IPv6 settings
    if (ipv6.text("IPv6State") != "N/A") {
        // The byte after HAS_IPV6 says whether the function assigns its IPv6 addresses automatically.
        const uint8_t flags[] = {true, ipv6.text("IPv6State") == "AutoAssign"};
        reply.writeBytes(REPLY_RECORD + HAS_IPV6, flags, sizeof flags);
        writeAddressAsPortal(reply, REPLY_RECORD + LINK_LOCAL_ADDRESS, ipv6, "InitiatorLinkLocalAddress");
        writeAddressAsPortal(reply, REPLY_RECORD + ROUTABLE_ADDRESS_1, ipv6, "InitiatorRoutableAddress1");
        writeAddressAsPortal(reply, REPLY_RECORD + ROUTABLE_ADDRESS_2, ipv6, "InitiatorRoutableAddress2");
        writeAddressAsPortal(reply, REPLY_RECORD + IPV6_GATEWAY, ipv6, "DefaultIPv6Gateway");
    }
    return replyIpv4Settings(function, request, reply);
}

// Request 0x319: the new network settings are at byte 24. If they enable DHCP, the agent ignores the addresses in them.
static RM_STATUS setVlanAndIpv4Settings(const Function& function, const Request& request, Reply&)
{
    constexpr size_t RECORD = 24;
    const auto readIpAddress = [&](size_t offset) { return readPortal(request, RECORD + offset).address; };
    Node& tcpIp = function.tcpIp();
    const bool enableDhcp = request.byte(RECORD + DHCP_ENABLED);
    service::StatusCode code = service::DONE;
    if (request.byte(RECORD + VLAN_ENABLED))
        code = service::configureVlan(tcpIp, request.halfWord(RECORD + VLAN_ID), request.byte(RECORD + PRIORITY));
    else
        service::disableVlan(tcpIp);
    if (code == service::DONE)
        code = service::setDhcp(tcpIp, enableDhcp);
    if (code == service::DONE && !enableDhcp)
        code = service::configureIpv4Address(tcpIp, readIpAddress(IPV4_ADDRESS), readIpAddress(SUBNET_MASK));
    if (code == service::DONE && !enableDhcp)
        code = service::setGateway(tcpIp, readIpAddress(GATEWAY));
    return convertStatus(code);
}

// Request 0x33B: the address of the remote host is at byte 24. Byte 8 of the reply contains 1 if this host is
// reachable.
static RM_STATUS pingAddress(const Function& function, const Request& request, Reply& reply)
{
    reply.writeNumber(8, service::isReachable(function.tcpIp(), readPortal(request, 24).address));
    return RM_STATUS_OK;
}

// ---- Name servers (iSNS). In a request that adds or removes a server, byte 24 contains the address of the server.

static Node& getIsnsNode(const Function& function)
{
    return function.initiator().at("iSNS");
}

// Request 0x32F: byte 8 contains the capacity of the caller's list. If the list is too small, the reply only contains
// the number of servers.
static RM_STATUS listIsnsServers(const Function& function, const Request& request, Reply& reply)
{
    constexpr size_t FIRST_SERVER = 16, SERVER_SIZE = 20;
    const std::vector<Node*>& servers = getIsnsNode(function).childrenOfType("iSNSServer");
    reply.writeCount(8, uint32_t(servers.size()));
    if (servers.size() > request.number(8))
        return RM_STATUS_OK;
    for (size_t i = 0; i < servers.size(); ++i)
        writePortal(reply, FIRST_SERVER + SERVER_SIZE * i, *servers[i], "IPAddress", "PortNumber");
    return RM_STATUS_OK;
}

static RM_STATUS addIsnsServer(const Function& function, const Request& request, Reply&)
{
    return convertStatus(service::addIsnsServer(getIsnsNode(function), readPortal(request, 24)));
}

static RM_STATUS removeIsnsServer(const Function& function, const Request& request, Reply&)
{
    return removeEntry(service::findIsnsServer(getIsnsNode(function), readPortal(request, 24)));
}

// Request 0x332: byte 24 contains 1 to enable the use of name servers, or 0 to disable it.
static RM_STATUS enableOrDisableIsns(const Function& function, const Request& request, Reply&)
{
    getIsnsNode(function).set("iSNSEnabled", request.byte(24) ? "yes" : "no");
    return RM_STATUS_OK;
}

// Request 0x333: byte 8 of the reply contains 1 if the function uses name servers. Three zero bytes follow.
static RM_STATUS replyIsnsState(const Function& function, const Request&, Reply& reply)
{
    writeFlags(reply, 8, getIsnsNode(function), {"iSNSEnabled", nullptr, nullptr, nullptr}, sizeof(uint8_t));
    return RM_STATUS_OK;
}

static RM_STATUS discoverIsnsServers(const Function& function, const Request&, Reply&)
{
    return convertStatus(service::discoverIsnsServers(getIsnsNode(function)));
}

// ---- Limits. There are two kinds, with two limits each. A request sets the limits of one kind. A reply contains all
// limits, and the kind that was set last.

static constexpr uint32_t LIMITS_VERSION = 1, BANDWIDTH_KIND = 1, THROUGHPUT_KIND = 2;
static constexpr size_t LIMITS_OF_A_KIND = 2;
static constexpr const char* LIMITS[] = {"MaxBitsPerSecond", "MinBitsPerSecond",   // BANDWIDTH_KIND
                                         "MaxBytesPerSecond", "MaxIosPerSecond"};  // THROUGHPUT_KIND

// Request 0x32D: from byte 8 on, the reply contains the version of the record, the kind of limits that was set last,
// and all limits, with two bytes each.
static RM_STATUS replyQosLimits(const Function& function, const Request&, Reply& reply)
{
    const Node& qos = function.initiator().at("iSCSIQoS");
    const uint32_t kind = qos.hasProperty(".Kind") ? uint32_t(qos.number(".Kind")) : THROUGHPUT_KIND;
    reply.writeNumber(8, LIMITS_VERSION << 16 | kind);
    for (size_t i = 0; i < std::size(LIMITS); ++i)
        reply.writeNumberOfWidth(12 + 2 * i, qos.number(LIMITS[i]), 2);
    return RM_STATUS_OK;
}

// Request 0x32E: the version of the record is at byte 16, the kind of limits at byte 18. Two bytes for each limit
// follow from byte 20 on.
static RM_STATUS setQosLimits(const Function& function, const Request& request, Reply&)
{
    Node& qos = function.initiator().at("iSCSIQoS");
    const size_t kind = request.halfWord(18);
    if (request.halfWord(16) != LIMITS_VERSION || kind < BANDWIDTH_KIND || kind > THROUGHPUT_KIND)
        return RM_STATUS_ERROR_PARAM_VALUE;
    qos.setNumber(".Kind", kind);
    const size_t first = LIMITS_OF_A_KIND * (kind - 1);
    for (size_t i = first; i < first + LIMITS_OF_A_KIND; ++i)
        qos.setNumber(LIMITS[i], request.halfWord(20 + 2 * i));
    return RM_STATUS_OK;
}

// ---- ARP and route tables. Byte 16 of a request contains the capacity of the caller's list, or the entry to add or to
// remove.

static constexpr size_t FIRST_TABLE_ENTRY = 16;  // offset in a reply

// Writes the head of an ARP or route table. Returns false if the caller's list is too small. The reply then already
// contains the status for this case.
static bool writeTableHeadAndCheckCapacity(Reply& reply, const Request& request, size_t entries)
{
    constexpr uint32_t MAX_ENTRIES = 64;  // of a table of the adapter
    return writeListHeadAndCheckCapacity(
        reply, entries,
        {.capacity = request.number(16), .maxCount = MAX_ENTRIES, .countOffset = 8, .neededCapacityOffset = 8});
}

static RM_STATUS listArpEntries(const Function& function, const Request& request, Reply& reply)
{
    constexpr size_t ENTRY_SIZE = 28, MAC_ADDRESS = 20;  // an entry begins with the IP address
    const std::vector<Node*>& entries = function.tcpIp().at("ARPTable").childrenOfType("ARPTableEntry");
    if (!writeTableHeadAndCheckCapacity(reply, request, entries.size()))
        return RM_STATUS_OK;  // the caller's list is too small, and the reply says so
    for (size_t i = 0; i < entries.size(); ++i) {
        const HBA_NAME mac = parseMacAsPortName(entries[i]->text("MACAddress"));
        const size_t entry = FIRST_TABLE_ENTRY + ENTRY_SIZE * i;
        writeAddressAsPortal(reply, entry, *entries[i], "IPAddress");
        reply.writeBytes(entry + MAC_ADDRESS, &mac, sizeof mac);
    }
    return RM_STATUS_OK;
}

// Request 0x336: the IP address of the neighbour is at byte 16, its MAC address at byte 36.
static RM_STATUS addArpEntry(const Function& function, const Request& request, Reply&)
{
    return convertStatus(
        service::addArpEntry(function.tcpIp(), readPortal(request, 16).address, formatMac(request.name(36))));
}

static RM_STATUS removeArpEntry(const Function& function, const Request& request, Reply&)
{
    const Node& table = function.tcpIp().at("ARPTable");
    return removeEntry(table.findChildWithProperty("ARPTableEntry", "IPAddress", readPortal(request, 16).address));
}

// Carries out the order "neighbours": adds entries to each ARP table until it has this number of entries.
static std::string fillArpTables(const std::string& number)
{
    for (const Function& function : pciFunctions()) {
        if (function.kind != ISCSI)
            continue;
        const Node& table = function.tcpIp().at("ARPTable");
        for (size_t i = table.childrenOfType("ARPTableEntry").size(); i < strtoul(number.c_str(), nullptr, 10); ++i) {
            const auto high = uint8_t(i >> 8), low = uint8_t(i);
            service::addArpEntry(function.tcpIp(), "172.16." + std::to_string(high) + "." + std::to_string(low),
                                 formatMac({{0x06, 0xEE, 0, 0, high, low}}));
        }
    }
    return DONE_REPLY;
}
static const ControlCommand neighboursOrder("neighbours", fillArpTables);

// Offsets of the addresses in the record of a route. The record begins with a number, which is 1 for IPv6 addresses.
static constexpr size_t DESTINATION = 4, ROUTE_MASK = 20, ROUTE_GATEWAY = 36, ROUTE_SIZE = 52;

static RM_STATUS listIpRoutes(const Function& function, const Request& request, Reply& reply)
{
    const std::vector<Node*>& entries = function.tcpIp().at("RouteTable").childrenOfType("RouteTableEntry");
    if (!writeTableHeadAndCheckCapacity(reply, request, entries.size()))
        return RM_STATUS_OK;  // the caller's list is too small, and the reply says so
    for (size_t i = 0; i < entries.size(); ++i) {
        const size_t entry = FIRST_TABLE_ENTRY + ROUTE_SIZE * i;
        const bool isIpv6 = writeIpAddressAndCheckIfIpv6(reply, entry + DESTINATION, entries[i]->text("Destination"));
        reply.writeNumber(entry, isIpv6);
        writeIpAddressAndCheckIfIpv6(reply, entry + ROUTE_MASK, entries[i]->text("SubnetMask"));
        writeIpAddressAndCheckIfIpv6(reply, entry + ROUTE_GATEWAY, entries[i]->text("Gateway"));
    }
    return RM_STATUS_OK;
}

// Reads one of the addresses of the route in a request.
static std::string readRouteAddress(const Request& request, size_t offset)
{
    constexpr size_t ROUTE = 16;  // where the record begins in the request
    const bool isIpv6 = request.number(ROUTE);
    return readAddress(request, ROUTE + offset, isIpv6);
}

static RM_STATUS addIpRoute(const Function& function, const Request& request, Reply&)
{
    return convertStatus(service::addIpRoute(function.tcpIp(), readRouteAddress(request, DESTINATION),
                                             readRouteAddress(request, ROUTE_MASK),
                                             readRouteAddress(request, ROUTE_GATEWAY)));
}

static RM_STATUS removeIpRoute(const Function& function, const Request& request, Reply&)
{
    const Node& table = function.tcpIp().at("RouteTable");
    return removeEntry(
        table.findChildWithProperty("RouteTableEntry", "Destination", readRouteAddress(request, DESTINATION)));
}

static const FunctionHandler HANDLERS[] = {
    {0x303, 8, replyIpv4Settings, ISCSI},
    {0x33C, 8, replyIpv4AndIpv6Settings, ISCSI},
    {0x319, 8, setVlanAndIpv4Settings, ISCSI},
    {0x33B, 8, pingAddress, ISCSI},
    {0x32F, 12, listIsnsServers, ISCSI},
    {0x330, 8, addIsnsServer, ISCSI},
    {0x331, 8, removeIsnsServer, ISCSI},
    {0x332, 8, enableOrDisableIsns, ISCSI},
    {0x333, 8, replyIsnsState, ISCSI},
    {0x334, 8, discoverIsnsServers, ISCSI},
    {0x32D, 8, replyQosLimits, ISCSI},
    {0x32E, 8, setQosLimits, ISCSI},
    {0x335, 8, listArpEntries, ISCSI},
    {0x336, 8, addArpEntry, ISCSI},
    {0x337, 8, removeArpEntry, ISCSI},
    {0x338, 8, listIpRoutes, ISCSI},
    {0x339, 8, addIpRoute, ISCSI},
    {0x33A, 8, removeIpRoute, ISCSI},
};

}  // namespace agent
