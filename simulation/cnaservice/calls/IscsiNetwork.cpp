// Actions and settings for the IP addresses, ARP tables, route tables and name servers of the PCI functions for iSCSI.
#include "simulation/cnaservice/calls/Handlers.h"

namespace service {
namespace {

constexpr char TCP_IP[] = "TCPIPConfiguration", IPV6[] = "IPv6Configuration";

// ---- IPv4

const Action configureVlanAction(TCP_IP, "ConfigureVLAN", {"VLANId", "Priority"},
                                 [](Node& tcpIp, const Arguments& arguments) -> CallResult {
                                     // The parameters have no allowed values, so Action::run()
                                     // only makes sure that they are filled. Texts that are no
                                     // numbers throw here, and configureVlan() receives the
                                     // numbers and decides about their range.
                                     return configureVlan(tcpIp, parseNumberOrThrow(arguments[0]),
                                                          parseNumberOrThrow(arguments[1]));
                                 });

const Action disableVlanAction(TCP_IP, "VLANDisable", {}, [](Node& tcpIp, const Arguments&) -> CallResult {
    disableVlan(tcpIp);
    return DONE;
});

// The call succeeds even if no DHCP server replies. The client notices this failure only if it then calls
// getLastStatus(), which returns the code NO_DHCP_ADDRESS.
const Action enableDhcp(TCP_IP, "DHCPEnable", {}, [](Node& tcpIp, const Arguments&) {
    // Only the status is replaced. The code and the text of setDhcp() stay in the result, and they
    // are what getLastStatus() can report later.
    CallResult result = setDhcp(tcpIp, true);
    result.status = DONE;
    return result;
});

// The result is passed on unchanged, so here the client would see a failure directly, unlike with
// "DHCPEnable".
const Action disableDhcp(TCP_IP, "DHCPDisable", {},
                         [](Node& tcpIp, const Arguments&) -> CallResult { return setDhcp(tcpIp, false); });

const Action address(TCP_IP, "ConfigureIPAddress", {"Address", "SubnetMask"},
                     [](Node& tcpIp, const Arguments& arguments) -> CallResult {
                         // Both parameters are required, so Action::run() has made sure that they
                         // can be dereferenced.
                         return configureIpv4Address(tcpIp, *arguments[0], *arguments[1]);
                     });

// ANY_TEXT leaves all checks to setGateway(), which also has to store the address, because write()
// does not do so when there is a handler.
const Setting gateway(TCP_IP, "DefaultGateway", ANY_TEXT,
                      [](Node& tcpIp, const std::string& text) -> CallResult { return setGateway(tcpIp, text); });

const Action deleteDefaultGateway(TCP_IP, "DeleteDefaultGateway", {}, [](Node& tcpIp, const Arguments&) -> CallResult {
    return setGateway(tcpIp, "0.0.0.0");
});

const Action ping(TCP_IP, "Ping", {"Address"}, [](Node& tcpIp, const Arguments& arguments) -> CallResult {
    return isReachable(tcpIp, *arguments[0]) ? DONE : FAILED;
});

// ---- IPv6

CallResult setIpv6Address(Node& ipv6, const char* property, const std::string& text)
{
    const std::string address = normalizeIpAddress(text);
    if (address.find(':') == address.npos)
        return INVALID_VALUE;
    ipv6.set(property, address);
    return DONE;
}

const Action enableIpv6AutoAssign(IPV6, "AutoAssignEnable", {"Mode=Auto"},
                                  [](Node& ipv6, const Arguments&) -> CallResult {
                                      // The mode is not read, because Action::run() accepts only
                                      // "Auto" and the argument is required.
                                      ipv6.set("IPv6State", "AutoAssign");
                                      return DONE;
                                  });

const Action disableIpv6AutoAssign(IPV6, "AutoAssignDisable", {}, [](Node& ipv6, const Arguments&) -> CallResult {
    ipv6.set("IPv6State", "Manual");
    return DONE;
});

const Action configureIpv6Address(IPV6, "ConfigureIPv6Address", {"Index=0..2", "Address"},
                                  [](Node& ipv6, const Arguments& arguments) {
                                      constexpr const char* PROPERTIES[] = {"InitiatorLinkLocalAddress",
                                                                            "InitiatorRoutableAddress1",
                                                                            "InitiatorRoutableAddress2"};
                                      // Action::run() has limited the index to 0..2, so it fits
                                      // the three properties: 0 selects the link-local address,
                                      // and 2 selects the second routable one. If the number of
                                      // properties changes, the range in the parameter must change
                                      // too.
                                      return setIpv6Address(ipv6, PROPERTIES[parseNumberOrThrow(arguments[0])],
                                                            *arguments[1]);
                                  });

const Setting defaultIpv6Gateway(IPV6, "DefaultIPv6Gateway", "", [](Node& ipv6, const std::string& text) {
    return setIpv6Address(ipv6, "DefaultIPv6Gateway", text);
});

const Action deleteDefaultIpv6Gateway(IPV6, "DeleteDefaultIpv6Gateway", {}, [](Node& ipv6, const Arguments&) {
    // "::" is the unspecified address of IPv6 and means that there is no gateway. It contains a
    // colon, so it passes the check in setIpv6Address().
    return setIpv6Address(ipv6, "DefaultIPv6Gateway", "::");
});

// ---- Tables

// Deletes an entry of a table. The type of the entries is the name of the table with "Entry", for example
// "ARPTableEntry".
CallResult deleteArpOrRouteEntry(Node& table, const Arguments& arguments)
{
    // For the table "ARPTable" and the argument "2", this searches the child "ARPTableEntry2". The
    // temporary string lives until the end of the whole statement, so the pointer from c_str() is
    // valid during the lookup. An unknown number throws before anything is removed.
    table.remove(getChildOrThrow(table, (table.name() + "Entry").c_str(), arguments[0]));
    return DONE;
}

// The handler does nothing except report success, so clients can call it at any time without
// changing the table.
const Action refreshArpTable("ARPTable", "RefreshARPTableEntry", {},
                             [](Node&, const Arguments&) -> CallResult { return DONE; });
const Action addArpEntryAction("ARPTable", "AddARPTableEntry", {"Address", "MACAddress"},
                               [](Node& table, const Arguments& arguments) -> CallResult {
                                   // New entries are added through the TCP/IP node above the
                                   // table, while the action for deleting works on the table
                                   // itself.
                                   return addArpEntry(table.ancestor(TCP_IP), *arguments[0], *arguments[1]);
                               });
const Action deleteArpEntry("ARPTable", "DeleteARPTableEntry", {"Instance"}, deleteArpOrRouteEntry);

const Action addRouteAction("RouteTable", "AddRouteTableEntry", {"Destination", "SubnetMask", "Gateway"},
                            [](Node& table, const Arguments& arguments) -> CallResult {
                                // The order of the arguments is destination, subnet mask, gateway.
                                // All three are texts, so the compiler would not notice if two of
                                // them were swapped.
                                return addIpRoute(table.ancestor(TCP_IP), *arguments[0], *arguments[1], *arguments[2]);
                            });
// The handler gets the type of the entries from the table, so ARP entries and routes can share it.
const Action deleteRoute("RouteTable", "DeleteRouteTableEntry", {"Instance"}, deleteArpOrRouteEntry);

// ---- Name servers

const Setting isnsState("iSNS", "iSNSEnabled", "yes|no");

const Action addIsnsServerAction("iSNS", "ConfigureiSNSServer", {"Address", "Port"},
                                 [](Node& isns, const Arguments& arguments) -> CallResult {
                                     // The braces combine address and port into one value. The
                                     // port is parsed before the call, so a text that is no number
                                     // throws before a server is added.
                                     return addIsnsServer(isns, {*arguments[0], parseNumberOrThrow(arguments[1])});
                                 });

const Action deleteIsnsServer("iSNS", "DeleteiSNSServer", {"Instance"},
                              [](Node& isns, const Arguments& arguments) -> CallResult {
                                  // The servers are direct children of this node, and the instance
                                  // is the number at the end of their name, for example
                                  // "iSNSServer1".
                                  isns.remove(getChildOrThrow(isns, "iSNSServer", arguments[0]));
                                  return DONE;
                              });

const Action discoverIsnsServersAction("iSNS", "DiscoveryiSNSThruDHCP", {},
                                       [](Node& isns, const Arguments&) -> CallResult {
                                           // The status is not replaced as it is for "DHCPEnable",
                                           // so the client sees directly if the discovery returns
                                           // a failure.
                                           return discoverIsnsServers(isns);
                                       });

}  // namespace
}  // namespace service
