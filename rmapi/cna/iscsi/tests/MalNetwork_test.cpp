#include "rmapi/cna/iscsi/MalNetwork.h"

#include <arpa/inet.h>

#include "simulation/testing/MalOperations.h"

using namespace converged;

namespace {

// Splits a text such as "VLANId=30 Priority=4" into names and values.
std::vector<std::pair<std::string, std::string>> parseSettings(std::string_view text)
{
    std::vector<std::pair<std::string, std::string>> settings;
    for (const std::string& item : splitText(text, " "))
        settings.emplace_back(item.substr(0, item.find('=')), item.substr(item.find('=') + 1));
    return settings;
}

// Converts a text such as "vlan=1 id=30" to a record for MAL_SetTcpIpConfig(). All settings that the text does not
// contain keep their present values.
MAL_TcpIpConfig parseConfig(std::string_view text)
{
    MAL_TcpIpConfig config;
    memset(&config, 0xFF, sizeof config);  // if all bits of a member are set, its setting does not change
    config.Ipv6Available = 0;              // the library ignores the IPv6 settings unless the text contains "ipv6=1"
    config.AutoAssign = 0;
    const std::map<std::string, uint8_t*> ipv4Addresses = {{"address", config.InitiatorIPAddress},
                                                           {"mask", config.InitiatorSubnetMask},
                                                           {"gateway", config.DefaultGateway}};
    const std::map<std::string, uint8_t*> ipv6Addresses = {{"second6", config.InitiatorRoutableAddress2.bytes},
                                                           {"gateway6", config.DefaultIPv6Gateway.bytes}};
    const std::map<std::string, int32_t*> numbers = {{"ipv6", &config.Ipv6Available}, {"auto", &config.AutoAssign},
                                                     {"vlan", &config.VLANEnabled},   {"id", &config.VLANId},
                                                     {"priority", &config.Priority},  {"dhcp", &config.DHCPEnabled}};
    for (const auto& [name, value] : parseSettings(text)) {
        if (ipv4Addresses.contains(name))
            inet_pton(AF_INET, value.c_str(), ipv4Addresses.at(name));
        else if (ipv6Addresses.contains(name))
            inet_pton(AF_INET6, value.c_str(), ipv6Addresses.at(name));
        else
            *numbers.at(name) = stoi(value);
    }
    return config;
}

std::vector<std::string> describeServers(const MAL_IsnsProperties& isns)
{
    std::vector<std::string> texts;
    for (const MAL_IsnsServer& server : isns.servers) {
        const std::string address =
            server.flags & MAL_IPV6 ? server.address.v6.text : formatIpv4Address(server.address.v4);
        texts.push_back(address + " port " + std::to_string(server.PortNumber));
    }
    return texts;
}

class MalNetwork : public MalOperations {
protected:
    service::Node& tcpIp() { return service.at(ISCSI).at("Network/TCPIPConfiguration"); }

    // Changes the settings in `text`, for example "vlan=1 id=30". parseConfig() lists their names.
    RM_STATUS changeSettings(std::string_view text)
    {
        const MAL_TcpIpConfig config = parseConfig(text);
        return MAL_SetTcpIpConfig(function, &config);
    }

    const int32_t function = tag(ISCSI), initiator = tag(INITIATOR);
    uint32_t count = 99;  // the number of entries that the last call has returned
    const MAL_ArpEntry neighbour = {.IPAddress = {192, 168, 20, 7}, .MACAddress = {6, 0xDD, 0, 0, 0, 7}};
    const MAL_RouteEntry route = {
        .Destination = {10, 50, 0, 0}, .SubnetMask = {255, 255, 0, 0}, .Gateway = {192, 168, 20, 3}};
    const MAL_IsnsServer server = {
        .address = {.v6 = {.bytes = {0xFD, 0x20, 0, 9}}}, .PortNumber = 3205, .flags = MAL_IPV6};
};

}  // namespace

TEST_F(MalNetwork, ReadsTheAddresses)
{
    // Before the call, each byte of the record is 0x55. The call must read all properties of the simulated iSCSI
    // function.
    auto config = createRecordFilledWith0x55<MAL_TcpIpConfig>();
    ASSERT_EQ(MAL_GetTcpIpConfig(function, &config), RM_STATUS_OK);
    constexpr char NODE_ITSELF[] = "";
    EXPECT_EQ(listUnreadProperties(tcpIp(), {NODE_ITSELF, "IPv6Configuration"}), Names{})
        << "all properties must be read";
    EXPECT_EQ(formatIpv4Address(config.InitiatorIPAddress), "192.168.20.5");
    EXPECT_STREQ(config.InitiatorRoutableAddress2.text, "fd21::5");
    EXPECT_EQ(config.Ipv6Available, 1);
    EXPECT_EQ(config.AutoAssign, 0);
    EXPECT_EQ(config.VLANEnabled, 1);
    EXPECT_EQ(config.VLANId, 20);
    EXPECT_EQ(config.Priority, 4);
    EXPECT_EQ(config.DHCPEnabled, 0);

    // Without IPv6, the IPv6 addresses in the record are not changed, so they still contain 0x55.
    tcpIp().set("IPv6Configuration/IPv6State", "N/A");
    config = createRecordFilledWith0x55<MAL_TcpIpConfig>();
    ASSERT_EQ(MAL_GetTcpIpConfig(function, &config), RM_STATUS_OK);
    EXPECT_EQ(config.Ipv6Available, 0);
    EXPECT_EQ(config.AutoAssign, 0);
    EXPECT_EQ(config.DefaultIPv6Gateway.bytes[0], 0x55) << "must still have its initial value";
}

TEST_F(MalNetwork, ReadsMacAddressesLinkAndSpeedAndPingsOtherHosts)
{
    // Read the interface. The service does not find the permanent MAC address, so the library returns the current
    // address in its place.
    MAL_NicConfigGroup config{};
    hideNameFromClients("PermanentMACAddress");
    ASSERT_EQ(MAL_GetiSCSINicConfigProperties(function, &config), RM_STATUS_OK);
    EXPECT_EQ(listUnreadProperties(service.at(ISCSI), {"Network/NICConfiguration"}), Names{"PermanentMACAddress"});
    EXPECT_EQ(formatMacAddress(config.PermanentMACAddress), "02-d0-f0-51-00-13");

    // Read the link of the iSCSI function. The node of a NIC function has no such property.
    char link[MAL_TEXT_SIZE];
    EXPECT_EQ(MAL_GetiSCSILogicalLinkStatus(function, link), RM_STATUS_OK);
    EXPECT_STREQ(link, "Up");
    EXPECT_EQ(MAL_GetiSCSILogicalLinkStatus(tag(NIC), link), RM_STATUS_ERROR_MAL);
    EXPECT_STREQ(link, "n/a");

    // Now the current MAC address is missing, too. So the library has no address, and the call fails.
    hideNameFromClients("MACAddress");
    EXPECT_EQ(MAL_GetiSCSINicConfigProperties(function, &config), RM_STATUS_ERROR_MAL);

    // The call reports that the adapter is busy when the speed is read. But it still reads the numbers, such as the MTU
    // size. Both MAC addresses are still missing.
    makePropertyBusy("PortSpeed");
    config = {};
    EXPECT_EQ(MAL_GetiSCSINicConfigProperties(function, &config), RM_STATUS_ERROR_HBA_BUSY);
    EXPECT_EQ(config.MaxMTUSize, 8342);
    EXPECT_EQ(formatMacAddress(config.MACAddress), "00-00-00-00-00-00");

    // Ping addresses: invalid ones, one that does not reply, and a storage system.
    const uint8_t zeros[16] = {}, unreachable[4] = {10, 9, 9, 9},
                  storageSystem[16] = {0xFD, 0x20, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0x70};
    EXPECT_EQ(MAL_Ping(function, zeros), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(MAL_Ping(function, unreachable), RM_STATUS_ERROR_MAL);
    EXPECT_EQ(MAL_PingIPv6(function, zeros), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(MAL_PingIPv6(function, storageSystem), RM_STATUS_OK);
}

TEST_F(MalNetwork, ChangesOnlyTheRequestedNetworkSettings)
{
    // In `requests`, "PROPERTY=VALUE" means that the library writes a property, and "NAME(...)" that it runs an action.
    // "~" stands for a parameter that the library omits.
    const struct {
        const char* title;
        const char* before = "";  // the properties that are set before, as "PROPERTY=VALUE ..."
        const char* change;       // the settings that the caller wants to change, see parseConfig()
        RM_STATUS status;
        const char* requests = "";  // the writes and actions that the service must receive
        const char* after = "";     // the properties that must have these values afterwards
    } cases[] = {
        // If no change is requested, the call fails. A change of only the IPv6 mode also returns this failure, although
        // the library makes the change.
        {.title = "no change", .change = "", .status = RM_STATUS_ERROR_BAD_PARAMETER_NAME},
        {.title = "IPv6 addresses without IPv6",
         .change = "gateway6=:: second6=fd22::9",
         .status = RM_STATUS_ERROR_BAD_PARAMETER_NAME},
        {.title = "only the IPv6 mode",
         .change = "ipv6=1 auto=1",
         .status = RM_STATUS_ERROR_BAD_PARAMETER_NAME,
         .requests = "AutoAssignEnable(Auto)",
         .after = "IPv6Configuration/IPv6State=AutoAssign"},

        {.title = "disable a disabled VLAN",
         .before = "VLANEnabled=False",
         .change = "vlan=0",
         .status = RM_STATUS_ERROR_BAD_PARAMETER_NAME},
        {.title = "VLAN ID, with the old priority",
         .change = "id=30",
         .status = RM_STATUS_OK,
         .requests = "ConfigureVLAN(30,4)",
         .after = "VLANId=30 Priority=4"},
        {.title = "VLAN priority without an old ID",
         .before = "VLANId=",
         .change = "priority=6",
         .status = RM_STATUS_OK,
         .requests = "ConfigureVLAN(0,6)",
         .after = "Priority=6"},

        // In a new VLAN, the iSCSI function needs a new address from the DHCP server. So the library disables DHCP and
        // enables it again, unless the caller also changes DHCP.
        {.title = "disable the VLAN with DHCP",
         .before = "DHCPEnabled=True",
         .change = "vlan=0 id=30",
         .status = RM_STATUS_OK,
         .requests = "VLANDisable() DHCPDisable() DHCPEnable()",
         .after = "VLANEnabled=False DHCPEnabled=True"},
        {.title = "VLAN ID, and disable DHCP",
         .before = "DHCPEnabled=True",
         .change = "id=30 dhcp=0",
         .status = RM_STATUS_OK,
         .requests = "ConfigureVLAN(30,4) DHCPDisable()",
         .after = "DHCPEnabled=False"},
        {.title = "enable DHCP",
         .change = "dhcp=1",
         .status = RM_STATUS_OK,
         .requests = "DHCPEnable()",
         .after = "InitiatorIPAddress=192.168.20.137"},
        {.title = "invalid value for DHCP", .change = "dhcp=2", .status = RM_STATUS_ERROR_PARAM_VALUE},

        // A gateway of zeros deletes the gateway. An address or a mask of zeros is not a change.
        {.title = "gateway",
         .change = "gateway=192.168.20.9",
         .status = RM_STATUS_OK,
         .requests = "DefaultGateway=192.168.20.9",
         .after = "DefaultGateway=192.168.20.9"},
        // The library writes the gateway before the address. So the gateway must fit the old address, 192.168.20.5.
        {.title = "gateway outside the subnet",
         .change = "gateway=10.0.0.1 address=10.0.0.2",
         .status = RM_STATUS_ERROR_PARAM_VALUE,
         .requests = "DefaultGateway=10.0.0.1",
         .after = "InitiatorIPAddress=192.168.20.5"},
        {.title = "delete the gateway, and change the address",
         .change = "gateway=0.0.0.0 address=10.0.0.2 mask=0.0.0.0",
         .status = RM_STATUS_OK,
         .requests = "DeleteDefaultGateway() ConfigureIPAddress(10.0.0.2,255.255.255.0)",
         .after = "DefaultGateway=0.0.0.0 InitiatorIPAddress=10.0.0.2"},

        // The address and the mask are changed together. If the function has no old value, the library uses a default:
        // the link-local address 169.254.1.109, or the mask 255.255.255.0.
        {.title = "mask without an old address",
         .before = "InitiatorIPAddress=0.0.0.0",
         .change = "mask=255.255.0.0",
         .status = RM_STATUS_OK,
         .requests = "ConfigureIPAddress(169.254.1.109,255.255.0.0)"},
        {.title = "address without an old mask",
         .before = "InitiatorSubnetMask=0.0.0.0",
         .change = "address=10.0.0.2",
         .status = RM_STATUS_OK,
         .requests = "ConfigureIPAddress(10.0.0.2,255.255.255.0)"},

        {.title = "delete the IPv6 gateway",
         .change = "ipv6=1 gateway6=::",
         .status = RM_STATUS_OK,
         .requests = "AutoAssignDisable(~) DeleteDefaultIpv6Gateway()",
         .after = "IPv6Configuration/DefaultIPv6Gateway=::"},
        // If the caller changes one of the three IPv6 addresses, the library writes all three. The other two keep their
        // present values.
        {.title = "IPv6 gateway and one of three IPv6 addresses",
         .change = "ipv6=1 gateway6=fd20::2 second6=fd22::9",
         .status = RM_STATUS_OK,
         .requests = "AutoAssignDisable(~) DefaultIPv6Gateway=fd20:0000:0000:0000:0000:0000:0000:0002 "
                     "ConfigureIPv6Address(0,fe80::d0:f0ff:fe51:13) ConfigureIPv6Address(1,fd20::5) "
                     "ConfigureIPv6Address(2,fd22:0000:0000:0000:0000:0000:0000:0009)",
         .after = "IPv6Configuration/InitiatorRoutableAddress1=fd20::5 "
                  "IPv6Configuration/InitiatorRoutableAddress2=fd22::9"},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.title);
        service.reset();
        for (const auto& [property, value] : parseSettings(row.before))
            tcpIp().set(property, value);
        EXPECT_EQ(changeSettings(row.change), row.status);
        EXPECT_EQ(service.takeWritesAndActions(), row.requests);
        for (const auto& [property, value] : parseSettings(row.after))
            EXPECT_EQ(tcpIp().text(property), value) << property;
    }
}

TEST_F(MalNetwork, EnablesDhcpAgainAfterAVlanChange)
{
    // After a change of the VLAN, the library disables DHCP and enables it again, to get a new address. If DHCP cannot
    // be enabled, the library tries once more.
    const struct {
        uint32_t failures;  // the number of attempts that fail
        RM_STATUS status;
        const char* dhcpEnabled;
    } cases[] = {{1, RM_STATUS_OK, "True"}, {2, RM_STATUS_ERROR_MAL, "False"}};
    for (const char* change : {"vlan=0", "id=30"}) {
        for (const auto& row : cases) {
            SCOPED_TRACE(testing::Message() << change << " with " << row.failures << " failures");
            service.reset();
            tcpIp().set("DHCPEnabled", "True");
            service.injectFault({.verb = "do", .name = "DHCPEnable", .times = row.failures});
            EXPECT_EQ(changeSettings(change), row.status);
            EXPECT_EQ(tcpIp().text("DHCPEnabled"), row.dhcpEnabled);
        }
    }

    // Without a DHCP server, each change that needs a new address fails.
    tcpIp().remove(tcpIp().at(".Dhcp"));
    EXPECT_EQ(changeSettings("dhcp=1"), RM_STATUS_ERROR_DHCP_NO_ADDRESS);
    EXPECT_EQ(changeSettings("id=31"), RM_STATUS_ERROR_DHCP_NO_ADDRESS);
    EXPECT_EQ(changeSettings("vlan=0"), RM_STATUS_ERROR_DHCP_NO_ADDRESS);
}

TEST_F(MalNetwork, AddsEachArpEntryOnceAndDeletesIt)
{
    // An entry needs an IP address and a MAC address, and can be added only once. `neighbour` has both addresses. The
    // table of the simulated function already contains two other entries.
    const MAL_ArpEntry noMac = {.IPAddress = {192, 168, 20, 7}};
    EXPECT_EQ(MAL_AddArpTableEntry(function, &noMac), RM_STATUS_ERROR_INVALID_ARG);
    service.clearCalls();
    EXPECT_EQ(MAL_AddArpTableEntry(function, &neighbour), RM_STATUS_OK);
    EXPECT_EQ(service.takeWritesAndActions(),
              "RefreshARPTableEntry() AddARPTableEntry(192.168.20.7,06-dd-00-00-00-07)");
    EXPECT_EQ(MAL_AddArpTableEntry(function, &neighbour), RM_STATUS_ERROR_MAL);

    // The table has three entries now, and the new one is the last. Delete the second entry. It cannot be deleted
    // again, and the new entry takes its place.
    std::vector<MAL_ArpEntry> table(MAL_MAX_TABLE_ENTRIES);
    ASSERT_EQ(MAL_GetArpTable(function, &count, table.data()), RM_STATUS_OK);
    EXPECT_EQ(MAL_DeleteArpTableEntry(function, table[1].tag), RM_STATUS_OK);
    EXPECT_EQ(MAL_DeleteArpTableEntry(function, table[1].tag), RM_STATUS_ERROR_PARAM_VALUE);
    ASSERT_EQ(MAL_GetArpTable(function, &count, table.data()), RM_STATUS_OK);
    EXPECT_EQ(count, 2u);
    EXPECT_EQ(formatIpv4Address(table[1].IPAddress), "192.168.20.7");
    EXPECT_EQ(formatMacAddress(table[1].MACAddress), "06-dd-00-00-00-07");

    // Add more entries than the buffer has space for, and hide one of them. Then the library cannot read the table, and
    // `count` keeps its value.
    for (int i = 0; i < 70; ++i)
        service::addArpEntry(tcpIp(), "10.0.0." + std::to_string(i), "06-00-00-00-00-01");
    hideNameFromClients("ARPTableEntry9");
    EXPECT_EQ(MAL_GetArpTable(function, &count, table.data()), RM_STATUS_ERROR_MAL);
    EXPECT_EQ(count, 2u);

    // When the service finds all entries again, the library fills the whole buffer, and ignores the remaining entries.
    service.removeAllFaults();
    EXPECT_EQ(MAL_GetArpTable(function, &count, table.data()), RM_STATUS_OK);
    EXPECT_EQ(count, MAL_MAX_TABLE_ENTRIES);
}

TEST_F(MalNetwork, AddsEachRouteOnceAndDeletesIt)
{
    // A route needs a gateway, and can be added only once. `route` has a gateway. The simulated iSCSI function already
    // has another route.
    const MAL_RouteEntry noGateway = {.Destination = {10, 50, 0, 0}, .SubnetMask = {255, 255, 0, 0}};
    EXPECT_EQ(MAL_AddRouteTableEntry(function, &noGateway), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(MAL_AddRouteTableEntry(function, &route), RM_STATUS_OK);
    EXPECT_EQ(MAL_AddRouteTableEntry(function, &route), RM_STATUS_ERROR_MAL);

    // After the old route is deleted, only the new one remains.
    MAL_RouteEntry table[MAL_MAX_TABLE_ENTRIES];
    ASSERT_EQ(MAL_GetRouteTable(function, &count, table), RM_STATUS_OK);
    EXPECT_EQ(MAL_DeleteRouteTableEntry(function, table[0].tag), RM_STATUS_OK);
    ASSERT_EQ(MAL_GetRouteTable(function, &count, table), RM_STATUS_OK);
    EXPECT_EQ(count, 1u);
    EXPECT_EQ(formatIpv4Address(table[0].Destination), "10.50.0.0");
    EXPECT_EQ(formatIpv4Address(table[0].SubnetMask), "255.255.0.0");
    EXPECT_EQ(formatIpv4Address(table[0].Gateway), "192.168.20.3");
}

TEST_F(MalNetwork, AddsEachIsnsServerOnceAndDeletesIt)
{
    // A server needs an address, and can be added only once. `server` has an address. The simulated initiator already
    // has another server.
    const MAL_IsnsServer noAddress = {.PortNumber = 3205};
    EXPECT_EQ(MAL_AddiSNSServer(initiator, &noAddress), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(MAL_AddiSNSServer(initiator, &server), RM_STATUS_OK);
    EXPECT_EQ(MAL_AddiSNSServer(initiator, &server), RM_STATUS_ERROR_MAL);

    // The DHCP server reports another iSNS server, which is also added.
    EXPECT_EQ(MAL_DiscoveriSNSServers(initiator), RM_STATUS_OK);

    // Enable iSNS. There are only the states 0 and 1.
    EXPECT_EQ(MAL_SetiSNSState(initiator, -1), RM_STATUS_ERROR_PARAM_VALUE);
    EXPECT_EQ(MAL_SetiSNSState(initiator, 1), RM_STATUS_OK);

    // Now there are three servers: the old one, `server` (fd20:9::), and 192.168.20.9, which the DHCP server has
    // reported. Another program adds three more.
    for (uint32_t port = 1; port <= 3; ++port)
        service::addIsnsServer(service.at(INITIATOR).at("iSNS"), {"192.168.100.200", port});

    // Delete the old server, which is the first in the list.
    MAL_IsnsProperties isns{};
    ASSERT_EQ(MAL_GetiSNSProperties(initiator, &count, &isns), RM_STATUS_OK);
    EXPECT_EQ(MAL_DeleteiSNSServer(initiator, isns.servers[0].tag), RM_STATUS_OK);

    // Five servers remain, but the record only has space for four.
    ASSERT_EQ(MAL_GetiSNSProperties(initiator, &count, &isns), RM_STATUS_OK);
    EXPECT_EQ(count, MAL_MAX_ISNS_SERVERS);
    EXPECT_EQ(isns.iSNSEnabled, MAL_ENABLED);
    EXPECT_THAT(describeServers(isns), testing::ElementsAre("fd20:9:: port 3205", "192.168.20.9 port 3206",
                                                            "192.168.100.200 port 1", "192.168.100.200 port 2"));
}

TEST_F(MalNetwork, ReportsEachFailedCallOfAChange)
{
    // Each change is repeated, and each time a different call to the management service fails. The change must report
    // this failure, unless its list `tolerated` contains the call, for example "get DHCPEnabled".
    constexpr char READ_LAST_STATUS[] = "status ";
    const int32_t arpEntry = tcpIp().at("ARPTable/ARPTableEntry2").tag();
    const int32_t routeEntry = tcpIp().at("RouteTable/RouteTableEntry1").tag();
    const int32_t isnsServer = service.at(INITIATOR).at("iSNS/iSNSServer1").tag();
    // After a change of the VLAN, the library requests a new address from the DHCP server. A failure of this request is
    // ignored, because the VLAN itself has been changed.
    const std::set<std::string> dhcpCalls = {"find DHCPEnabled", "get DHCPEnabled", "find DHCPDisable",
                                             "find DHCPEnable",  "do DHCPDisable",  "do DHCPEnable",
                                             READ_LAST_STATUS};
    testWithEachCallFailing({
        {"all settings",
         [&] {
             return changeSettings(
                 "id=30 dhcp=0 gateway=192.168.20.9 address=192.168.20.6 ipv6=1 gateway6=fd20::2 second6=fd22::9");
         }},
        {.name = "deleted settings",
         .operation = [&] { return changeSettings("vlan=0 dhcp=1 gateway=0.0.0.0 ipv6=1 auto=1 gateway6=::"); },
         // The last status says whether the DHCP server has assigned an address. If this status cannot be read, the
         // library assumes that there is an address.
         .tolerated = {READ_LAST_STATUS}},
        {.name = "new DHCP address",
         .operation = [&] { return changeSettings("id=30"); },
         .tolerated = dhcpCalls,
         .prepare = [&] { tcpIp().set("DHCPEnabled", "True"); }},
        {"add ARP entry", [&] { return MAL_AddArpTableEntry(function, &neighbour); }},
        {"delete ARP entry", [&] { return MAL_DeleteArpTableEntry(function, arpEntry); }},
        {"add route", [&] { return MAL_AddRouteTableEntry(function, &route); }},
        {"delete route", [&] { return MAL_DeleteRouteTableEntry(function, routeEntry); }},
        {"enable iSNS", [&] { return MAL_SetiSNSState(initiator, 1); }},
        {"add iSNS server", [&] { return MAL_AddiSNSServer(initiator, &server); }},
        {"delete iSNS server", [&] { return MAL_DeleteiSNSServer(initiator, isnsServer); }},
        {"discover iSNS servers", [&] { return MAL_DiscoveriSNSServers(initiator); }},
    });
}
