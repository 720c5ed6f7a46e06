// Changes the IP addresses of the PCI functions for iSCSI, and their ARP and route tables.
#include <arpa/inet.h>

#include "simulation/cnaservice/Changes.h"

namespace service {

static constexpr char NO_ADDRESS[] = "0.0.0.0";

std::string normalizeIpAddress(const std::string& address)
{
    const int family = address.find(':') == std::string::npos ? AF_INET : AF_INET6;
    in6_addr bytes;
    char text[INET6_ADDRSTRLEN];
    return inet_pton(family, address.c_str(), &bytes) == 1 ? inet_ntop(family, &bytes, text, sizeof text) : "";
}

static std::optional<uint32_t> parseIpv4(const std::string& address)
{
    in_addr bytes;
    return inet_pton(AF_INET, address.c_str(), &bytes) == 1 ? std::optional(ntohl(bytes.s_addr)) : std::nullopt;
}

StatusCode configureIpv4Address(Node& tcpIp, const std::string& address, const std::string& mask)
{
    constexpr uint32_t INVALID_MASK = 1;
    const uint32_t hostBits = ~parseIpv4(mask).value_or(INVALID_MASK);
    const bool isMaskValid = (hostBits & (hostBits + 1)) == 0;  // the host bits are the lowest bits, without gaps
    if (!parseIpv4(address) || !isMaskValid)
        return INVALID_VALUE;
    tcpIp.set("InitiatorIPAddress", address);
    tcpIp.set("InitiatorSubnetMask", mask);
    return DONE;
}

StatusCode setGateway(Node& tcpIp, const std::string& gateway)
{
    const auto readIpv4 = [&](const char* property) { return parseIpv4(tcpIp.text(property)).value_or(0); };
    if (!parseIpv4(gateway))
        return INVALID_VALUE;
    const uint32_t differentBits = *parseIpv4(gateway) ^ readIpv4("InitiatorIPAddress");
    const bool isInSubnet = (differentBits & readIpv4("InitiatorSubnetMask")) == 0;
    if (gateway != NO_ADDRESS && !isInSubnet)
        return GATEWAY_OUTSIDE_SUBNET;
    tcpIp.set("DefaultGateway", gateway);
    return DONE;
}

StatusCode setDhcp(Node& tcpIp, bool enabled)
{
    tcpIp.set("DHCPEnabled", enabled ? "True" : "False");
    if (!enabled)
        return DONE;
    // The hidden node ".Dhcp" contains the addresses that a DHCP server assigns. If it is missing, the network has no
    // such server.
    const Node* lease = tcpIp.find(".Dhcp");
    for (const char* property : {"InitiatorIPAddress", "InitiatorSubnetMask", "DefaultGateway"})
        tcpIp.set(property, lease ? lease->text(property) : NO_ADDRESS);
    return lease ? DONE : NO_DHCP_ADDRESS;
}

StatusCode configureVlan(Node& tcpIp, uint32_t id, uint32_t priority)
{
    constexpr uint32_t MAX_ID = 4094, MAX_PRIORITY = 7;
    if (id > MAX_ID || priority > MAX_PRIORITY)
        return OUT_OF_RANGE;
    tcpIp.set("VLANEnabled", "True");
    tcpIp.setNumber("VLANId", id);
    tcpIp.setNumber("Priority", priority);
    return DONE;
}

void disableVlan(Node& tcpIp)
{
    tcpIp.set("VLANEnabled", "False");
}

bool isReachable(const Node& tcpIp, const std::string& address)
{
    const std::string normalized = normalizeIpAddress(address);
    // The hidden nodes ".Storage" describe the storage systems in the network. Clients cannot see nodes whose names
    // begin with ".".
    for (const Node* storage : tcpIp.tree().root().childrenOfType(".Storage"))
        if (storage->findChildWithProperty("TargetPortal", "TargetIPAddress", normalized))
            return true;
    return tcpIp.at("ARPTable").findChildWithProperty("ARPTableEntry", "IPAddress", normalized) ||
           (normalized != NO_ADDRESS && normalized == tcpIp.text("DefaultGateway")) ||
           (normalized != "::" && normalized == tcpIp.text("IPv6Configuration/DefaultIPv6Gateway"));
}

StatusCode addArpEntry(Node& tcpIp, const std::string& address, const std::string& mac)
{
    constexpr size_t MAC_BYTES = 6;
    Node& table = tcpIp.at("ARPTable");
    // normalizeIpAddress() only checks the address here, and its result is not stored. ARP is only used for IPv4, and
    // each IPv4 address has only one valid text.
    const bool isValidAddress = !normalizeIpAddress(address).empty();
    if (!isValidAddress || splitList(mac, '-').size() != MAC_BYTES)
        return INVALID_VALUE;
    if (table.findChildWithProperty("ARPTableEntry", "IPAddress", address))
        return ENTRY_EXISTS;
    Node& entry = table.add("ARPTableEntry");
    entry.set("IPAddress", address);
    entry.set("MACAddress", mac);
    return DONE;
}

StatusCode addIpRoute(Node& tcpIp, const std::string& destination, const std::string& mask, const std::string& gateway)
{
    Node& table = tcpIp.at("RouteTable");
    if (normalizeIpAddress(destination).empty() || normalizeIpAddress(mask).empty() ||
        normalizeIpAddress(gateway).empty())
        return INVALID_VALUE;
    if (table.findChildWithProperty("RouteTableEntry", "Destination", normalizeIpAddress(destination)))
        return ENTRY_EXISTS;
    Node& entry = table.add("RouteTableEntry");
    entry.set("Destination", normalizeIpAddress(destination));
    entry.set("SubnetMask", normalizeIpAddress(mask));
    entry.set("Gateway", normalizeIpAddress(gateway));
    return DONE;
}

}  // namespace service
