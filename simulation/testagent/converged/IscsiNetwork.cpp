// The network side of an iSCSI function.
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

// 0x303: the first 80 bytes of the record.
static RM_STATUS tellIpv4(const Function& function, const Request&, Reply& reply)
{
    const Node& tcpIp = function.tcpIp();
    reply.zeros(8, 72);
    reply.zeros(8 + 73, 7);
    reply.bytes(8, &function.name, sizeof function.name);
    putPortal(reply, 8 + 8, tcpIp, "InitiatorIPAddress");
    putPortal(reply, 8 + 28, tcpIp, "InitiatorSubnetMask");
    putPortal(reply, 8 + 48, tcpIp, "DefaultGateway");
    putNumbers(reply, 8 + 70, tcpIp, {"VLANId"}, 2);
    putFlags(reply, 8 + 73, tcpIp, {"VLANEnabled"}, 1);
    putNumbers(reply, 8 + 77, tcpIp, {"Priority"}, 1);
    putFlags(reply, 8 + 78, tcpIp, {"DHCPEnabled"}, 1);
    return RM_STATUS_OK;
}

// 0x33C: whether IPv6 follows at its byte 81, then up to 164 bytes.
static RM_STATUS tellSettings(const Function& function, const Request& request, Reply& reply)
{
    const Node& ipv6 = function.tcpIp().at("IPv6Configuration");
    reply.numberOfWidth(8 + 81, 0, 1);
    if (ipv6.text("IPv6State") != "N/A") {
        const uint8_t state[] = {true, ipv6.text("IPv6State") == "AutoAssign"};
        reply.bytes(8 + 81, state, sizeof state);
        putPortal(reply, 8 + 84, ipv6, "InitiatorLinkLocalAddress");
        putPortal(reply, 8 + 104, ipv6, "InitiatorRoutableAddress1");
        putPortal(reply, 8 + 124, ipv6, "InitiatorRoutableAddress2");
        putPortal(reply, 8 + 144, ipv6, "DefaultIPv6Gateway");
    }
    return tellIpv4(function, request, reply);
}

// 0x319: with DHCP the addresses do not count.
static RM_STATUS setSettings(const Function& function, const Request& request, Reply&)
{
    constexpr size_t RECORD = 24;
    const auto address = [&](size_t offset) { return portalAt(request, RECORD + offset).address; };
    Node& tcpIp = function.tcpIp();
    const bool withDhcp = request.byte(RECORD + 78);
    service::StatusCode code = service::DONE;
    if (request.byte(RECORD + 73))
        code = service::configureVlan(tcpIp, request.halfWord(RECORD + 70), request.byte(RECORD + 77));
    else
        service::disableVlan(tcpIp);
    code = code ? code : service::setDhcp(tcpIp, withDhcp);
    if (!withDhcp) {
        code = code ? code : service::configureAddress(tcpIp, address(8), address(28));
        code = code ? code : service::setGateway(tcpIp, address(48));
    }
    return statusOf(code);
}

// 0x33B: 1 when it has answered.
static RM_STATUS ping(const Function& function, const Request& request, Reply& reply)
{
    reply.number(8, service::answersPing(function.tcpIp(), portalAt(request, 24).address));
    return RM_STATUS_OK;
}

// ---- Name servers

static Node& isnsOf(const Function& function)
{
    return function.initiator().at("iSNS");
}

// 0x32F: their count alone when the room at byte 8 is too small.
static RM_STATUS listServers(const Function& function, const Request& request, Reply& reply)
{
    const std::vector<Node*>& servers = isnsOf(function).childrenOfType("iSNSServer");
    reply.count(8, uint32_t(servers.size()));
    for (size_t i = 0; i < servers.size() && servers.size() <= request.number(8); ++i)
        putPortal(reply, 16 + 20 * i, *servers[i], "IPAddress", "PortNumber");
    return RM_STATUS_OK;
}

// 0x330
static RM_STATUS addServer(const Function& function, const Request& request, Reply&)
{
    return statusOf(service::addIsnsServer(isnsOf(function), portalAt(request, 24)));
}

// 0x331
static RM_STATUS removeServer(const Function& function, const Request& request, Reply&)
{
    return removeEntry(service::findIsnsServer(isnsOf(function), portalAt(request, 24)));
}

// 0x332
static RM_STATUS setIsnsState(const Function& function, const Request& request, Reply&)
{
    isnsOf(function).set("iSNSEnabled", request.byte(24) ? "yes" : "no");
    return RM_STATUS_OK;
}

// 0x333
static RM_STATUS tellIsnsState(const Function& function, const Request&, Reply& reply)
{
    putFlags(reply, 8, isnsOf(function), {"iSNSEnabled", nullptr, nullptr, nullptr}, 1);
    return RM_STATUS_OK;
}

// 0x334
static RM_STATUS discoverServers(const Function& function, const Request&, Reply&)
{
    return statusOf(service::discoverIsnsServers(isnsOf(function)));
}

// ---- Limits: bandwidths are kind 1, bytes and operations kind 2. A reply is of the kind that was set last.

static constexpr const char* LIMITS[] = {"MaxBitsPerSecond", "MinBitsPerSecond", "MaxBytesPerSecond",
                                         "MaxIosPerSecond"};

// 0x32D
static RM_STATUS tellLimits(const Function& function, const Request&, Reply& reply)
{
    const Node& qos = function.initiator().at("iSCSIQoS");
    reply.number(8, 1 << 16 | (qos.hasProperty(".Kind") ? uint32_t(qos.number(".Kind")) : 2));
    for (size_t i = 0; i < std::size(LIMITS); ++i)
        reply.numberOfWidth(12 + 2 * i, qos.number(LIMITS[i]), 2);
    return RM_STATUS_OK;
}

// 0x32E
static RM_STATUS setLimits(const Function& function, const Request& request, Reply&)
{
    Node& qos = function.initiator().at("iSCSIQoS");
    const size_t kind = request.halfWord(18);
    if (request.halfWord(16) != 1 || kind < 1 || kind > 2)
        return RM_STATUS_ERROR_PARAM_VALUE;
    qos.setNumber(".Kind", kind);
    for (size_t i = 2 * kind - 2; i < 2 * kind; ++i)
        qos.setNumber(LIMITS[i], request.halfWord(20 + 2 * i));
    return RM_STATUS_OK;
}

// ---- Tables. The room, or the entry, stands at byte 16.

static bool putTableHead(Reply& reply, const Request& request, size_t entries)
{
    return putListHead(reply, entries, {.capacity = request.number(16), .maxCount = 64, .count = 8, .needed = 8});
}

// 0x335
static RM_STATUS listNeighbours(const Function& function, const Request& request, Reply& reply)
{
    const std::vector<Node*>& entries = function.tcpIp().at("ARPTable").childrenOfType("ARPTableEntry");
    if (!putTableHead(reply, request, entries.size()))
        return RM_STATUS_OK;
    for (size_t i = 0; i < entries.size(); ++i) {
        const HBA_NAME mac = parseMac(entries[i]->text("MACAddress"));
        putPortal(reply, 16 + 28 * i, *entries[i], "IPAddress");
        reply.bytes(36 + 28 * i, &mac, sizeof mac);
    }
    return RM_STATUS_OK;
}

// 0x336
static RM_STATUS addNeighbour(const Function& function, const Request& request, Reply&)
{
    return statusOf(service::addArpEntry(function.tcpIp(), portalAt(request, 16).address, formatMac(request.name(36))));
}

// 0x337
static RM_STATUS removeNeighbour(const Function& function, const Request& request, Reply&)
{
    const Node& table = function.tcpIp().at("ARPTable");
    return removeEntry(table.findWith("ARPTableEntry", "IPAddress", portalAt(request, 16).address));
}

static std::string inventNeighbours(const std::string& number)
{
    for (const Function& function : functions()) {
        if (function.kind != ISCSI)
            continue;
        const Node& table = function.tcpIp().at("ARPTable");
        for (size_t i = table.childrenOfType("ARPTableEntry").size(); i < strtoul(number.c_str(), nullptr, 10); ++i) {
            const auto high = uint8_t(i >> 8), low = uint8_t(i);
            service::addArpEntry(function.tcpIp(), "172.16." + std::to_string(high) + "." + std::to_string(low),
                                 formatMac({{0x06, 0xEE, 0, 0, high, low}}));
        }
    }
    return "ok";
}
static const Query neighboursOrder("neighbours", inventNeighbours);

// 0x338
static RM_STATUS listRoutes(const Function& function, const Request& request, Reply& reply)
{
    const std::vector<Node*>& entries = function.tcpIp().at("RouteTable").childrenOfType("RouteTableEntry");
    if (!putTableHead(reply, request, entries.size()))
        return RM_STATUS_OK;
    for (size_t i = 0; i < entries.size(); ++i) {
        const size_t entry = 16 + 52 * i;
        reply.number(entry, putAddress(reply, entry + 4, entries[i]->text("Destination")));
        putAddress(reply, entry + 20, entries[i]->text("SubnetMask"));
        putAddress(reply, entry + 36, entries[i]->text("Gateway"));
    }
    return RM_STATUS_OK;
}

static std::string routeAddress(const Request& request, size_t offset)
{
    return addressAt(request, 16 + offset, request.number(16));
}

// 0x339
static RM_STATUS addRoute(const Function& function, const Request& request, Reply&)
{
    return statusOf(service::addRoute(function.tcpIp(), routeAddress(request, 4), routeAddress(request, 20),
                                      routeAddress(request, 36)));
}

// 0x33A
static RM_STATUS removeRoute(const Function& function, const Request& request, Reply&)
{
    const Node& table = function.tcpIp().at("RouteTable");
    return removeEntry(table.findWith("RouteTableEntry", "Destination", routeAddress(request, 4)));
}

static const FunctionHandler HANDLERS[] = {
    {0x303, 8, tellIpv4, ISCSI},        {0x33C, 8, tellSettings, ISCSI},
    {0x319, 8, setSettings, ISCSI},     {0x33B, 8, ping, ISCSI},
    {0x32F, 12, listServers, ISCSI},    {0x330, 8, addServer, ISCSI},
    {0x331, 8, removeServer, ISCSI},    {0x332, 8, setIsnsState, ISCSI},
    {0x333, 8, tellIsnsState, ISCSI},   {0x334, 8, discoverServers, ISCSI},
    {0x32D, 8, tellLimits, ISCSI},      {0x32E, 8, setLimits, ISCSI},
    {0x335, 8, listNeighbours, ISCSI},  {0x336, 8, addNeighbour, ISCSI},
    {0x337, 8, removeNeighbour, ISCSI}, {0x338, 8, listRoutes, ISCSI},
    {0x339, 8, addRoute, ISCSI},        {0x33A, 8, removeRoute, ISCSI},
};

}  // namespace agent
