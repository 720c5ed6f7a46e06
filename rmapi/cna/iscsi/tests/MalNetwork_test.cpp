#include "rmapi/cna/iscsi/MalNetwork.h"

#include <arpa/inet.h>

#include "simulation/testing/MalOperations.h"

using namespace converged;

namespace {

// Parses a text such as "vlan=1 id=30" into a record for MAL_SetTcpIpConfig(). The other members keep their values.
MAL_TcpIpConfig parseConfig(std::string_view text)
{
    MAL_TcpIpConfig config;
    memset(&config, 0xFF, sizeof config);
    config.Ipv6Available = config.AutoAssign = 0;
    const std::map<std::string, void*> members = {{"address", config.InitiatorIPAddress},
                                                  {"mask", config.InitiatorSubnetMask},
                                                  {"gateway", config.DefaultGateway},
                                                  {"second6", &config.InitiatorRoutableAddress2},
                                                  {"gateway6", &config.DefaultIPv6Gateway},
                                                  {"ipv6", &config.Ipv6Available},
                                                  {"auto", &config.AutoAssign},
                                                  {"vlan", &config.VLANEnabled},
                                                  {"id", &config.VLANId},
                                                  {"priority", &config.Priority},
                                                  {"dhcp", &config.DHCPEnabled}};
    for (const std::string& item : malSplit(text, " ")) {
        const std::vector<std::string> sides = malSplit(item, "=");
        void* member = members.at(sides[0]);
        if (!inet_pton(AF_INET, sides[1].c_str(), member) && !inet_pton(AF_INET6, sides[1].c_str(), member))
            *static_cast<int32_t*>(member) = stoi(sides[1]);
    }
    return config;
}

class MalNetwork : public MalOperations {
protected:
    service::Node& tcpIp() { return service.at(ISCSI).at("Network/TCPIPConfiguration"); }

    // Changes the settings in `text`, for example "vlan=1 id=30".
    RM_STATUS set(std::string_view text)
    {
        const MAL_TcpIpConfig config = parseConfig(text);
        return MAL_SetTcpIpConfig(function, &config);
    }

    const int32_t function = tag(ISCSI), initiator = tag(INITIATOR);
    uint32_t count = 99;
    const MAL_ArpEntry neighbour = {{192, 168, 20, 7}, {6, 0xDD, 0, 0, 0, 7}};
    const MAL_RouteEntry route = {{10, 50, 0, 0}, {255, 255, 0, 0}, {192, 168, 20, 3}};
    const MAL_IsnsServer server = {0, {{}, {{0xFD, 0x20, 0, 9}}}, 3205, MAL_IPV6};
};

}  // namespace

TEST_F(MalNetwork, ReadsTheAddresses)
{
    auto config = createUntouchedRecord<MAL_TcpIpConfig>();
    ASSERT_EQ(MAL_GetTcpIpConfig(function, &config), RM_STATUS_OK);
    EXPECT_EQ(unreadProperties(tcpIp(), {"", "IPv6Configuration"}), Names{});
    EXPECT_EQ(malIpv4Text(config.InitiatorIPAddress) + " " + config.InitiatorRoutableAddress2.text,
              "192.168.20.5 fd21::5");
    EXPECT_EQ((std::array{config.Ipv6Available, config.AutoAssign, config.VLANEnabled, config.VLANId, config.Priority,
                          config.DHCPEnabled}),
              (std::array{1, 0, 1, 20, 4, 0}));

    // Without IPv6, the IPv6 members of the record are not changed.
    tcpIp().set("IPv6Configuration/IPv6State", "N/A");
    config = createUntouchedRecord<MAL_TcpIpConfig>();
    ASSERT_EQ(MAL_GetTcpIpConfig(function, &config), RM_STATUS_OK);
    EXPECT_EQ(config.Ipv6Available | config.AutoAssign, 0);
    EXPECT_EQ(config.DefaultIPv6Gateway.bytes[0], 0x55);
}

TEST_F(MalNetwork, ReadsTheInterfaceAndPings)
{
    // The present MAC address replaces a missing permanent address.
    MAL_NicConfigGroup config{};
    hideName("PermanentMACAddress");
    ASSERT_EQ(MAL_GetiSCSINicConfigProperties(function, &config), RM_STATUS_OK);
    EXPECT_EQ(unreadProperties(service.at(ISCSI), {"Network/NICConfiguration"}), Names{"PermanentMACAddress"});
    EXPECT_EQ(malMacText(config.PermanentMACAddress), "02-d0-f0-51-00-13");

    // The node of a NIC function does not have the link status of an iSCSI function.
    char link[MAL_TEXT_SIZE];
    EXPECT_EQ(MAL_GetiSCSILogicalLinkStatus(function, link), RM_STATUS_OK);
    EXPECT_STREQ(link, "Up");
    EXPECT_EQ(MAL_GetiSCSILogicalLinkStatus(tag(NIC), link), RM_STATUS_ERROR_MAL);
    EXPECT_STREQ(link, "n/a");

    // Both MAC addresses are missing.
    hideName("MACAddress");
    EXPECT_EQ(MAL_GetiSCSINicConfigProperties(function, &config), RM_STATUS_ERROR_MAL);

    // The adapter is busy when the speed is read. The numbers are read nevertheless.
    failAsBusy("PortSpeed");
    config = {};
    EXPECT_EQ(MAL_GetiSCSINicConfigProperties(function, &config), RM_STATUS_ERROR_HBA_BUSY);
    EXPECT_EQ(config.MaxMTUSize, 8342);

    // Addresses of only zeros are invalid. The MAC address could not be read above, so its bytes are zeros too.
    const uint8_t unreachable[4] = {10, 9, 9, 9}, zeros[16] = {},
                  storage[16] = {0xFD, 0x20, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0x70};
    EXPECT_EQ(MAL_Ping(function, config.MACAddress), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(MAL_Ping(function, unreachable), RM_STATUS_ERROR_MAL);
    EXPECT_EQ(MAL_PingIPv6(function, zeros), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(MAL_PingIPv6(function, storage), RM_STATUS_OK);
}

TEST_F(MalNetwork, ChangesOnlyWhatTheCallerWants)
{
    const struct {
        const char* before;  // the properties that are set before, as "PROPERTY=VALUE ..."
        const char* change;
        RM_STATUS status;
        const char* requests;  // the writes and actions that the service must receive
        const char* after;     // the properties that must have these values afterwards
    } cases[] = {
        {"", "", RM_STATUS_ERROR_BAD_PARAMETER_NAME, "", ""},
        {"", "gateway6=:: second6=fd22::9", RM_STATUS_ERROR_BAD_PARAMETER_NAME, "", ""},
        {"", "ipv6=1 auto=1", RM_STATUS_ERROR_BAD_PARAMETER_NAME, "AutoAssignEnable(Auto)",
         "IPv6Configuration/IPv6State=AutoAssign"},
        {"VLANEnabled=False", "vlan=0", RM_STATUS_ERROR_BAD_PARAMETER_NAME, "", ""},
        {"", "id=30", RM_STATUS_OK, "ConfigureVLAN(30,4)", "VLANId=30 Priority=4"},
        {"VLANId=", "priority=6", RM_STATUS_OK, "ConfigureVLAN(0,6)", "Priority=6"},
        {"DHCPEnabled=True", "vlan=0 id=30", RM_STATUS_OK, "VLANDisable() DHCPDisable() DHCPEnable()",
         "VLANEnabled=False DHCPEnabled=True"},
        {"DHCPEnabled=True", "id=30 dhcp=0", RM_STATUS_OK, "ConfigureVLAN(30,4) DHCPDisable()", "DHCPEnabled=False"},
        {"", "dhcp=1", RM_STATUS_OK, "DHCPEnable()", "InitiatorIPAddress=192.168.20.137"},
        {"", "dhcp=2", RM_STATUS_ERROR_PARAM_VALUE, "", ""},
        {"", "gateway=192.168.20.9", RM_STATUS_OK, "DefaultGateway=192.168.20.9", "DefaultGateway=192.168.20.9"},
        {"", "gateway=10.0.0.1 address=10.0.0.2", RM_STATUS_ERROR_PARAM_VALUE, "DefaultGateway=10.0.0.1",
         "InitiatorIPAddress=192.168.20.5"},
        {"", "gateway=0.0.0.0 address=10.0.0.2 mask=0.0.0.0", RM_STATUS_OK,
         "DeleteDefaultGateway() ConfigureIPAddress(10.0.0.2,255.255.255.0)",
         "DefaultGateway=0.0.0.0 InitiatorIPAddress=10.0.0.2"},
        {"InitiatorIPAddress=0.0.0.0", "mask=255.255.0.0", RM_STATUS_OK,
         "ConfigureIPAddress(169.254.1.109,255.255.0.0)", ""},
        {"InitiatorSubnetMask=0.0.0.0", "address=10.0.0.2", RM_STATUS_OK, "ConfigureIPAddress(10.0.0.2,255.255.255.0)",
         ""},
        {"", "ipv6=1 gateway6=::", RM_STATUS_OK, "AutoAssignDisable(~) DeleteDefaultIpv6Gateway()",
         "IPv6Configuration/DefaultIPv6Gateway=::"},
        {"", "ipv6=1 gateway6=fd20::2 second6=fd22::9", RM_STATUS_OK,
         "AutoAssignDisable(~) DefaultIPv6Gateway=fd20:0000:0000:0000:0000:0000:0000:0002 "
         "ConfigureIPv6Address(0,fe80::d0:f0ff:fe51:13) ConfigureIPv6Address(1,fd20::5) "
         "ConfigureIPv6Address(2,fd22:0000:0000:0000:0000:0000:0000:0009)",
         "IPv6Configuration/InitiatorRoutableAddress1=fd20::5 IPv6Configuration/InitiatorRoutableAddress2=fd22::9"},
    };
    for (const auto& [before, change, status, requests, after] : cases) {
        SCOPED_TRACE(change);
        service.reset();
        for (const std::string& item : malSplit(before, " "))
            tcpIp().set(item.substr(0, item.find('=')), item.substr(item.find('=') + 1));
        EXPECT_EQ(set(change), status);
        EXPECT_EQ(service.takeChanges(), requests);
        for (const std::string& item : malSplit(after, " "))
            EXPECT_EQ(tcpIp().text(item.substr(0, item.find('='))), item.substr(item.find('=') + 1));
    }
}

TEST_F(MalNetwork, EnablesDhcpAgainAfterAVlanChange)
{
    // "DHCPEnable" fails once or twice. There are two attempts.
    const struct {
        uint32_t failures;
        RM_STATUS status;
        const char* dhcpEnabled;
    } cases[] = {{1, RM_STATUS_OK, "True"}, {2, RM_STATUS_ERROR_MAL, "False"}};
    for (const char* change : {"vlan=0", "id=30"}) {
        for (const auto& [failures, status, dhcpEnabled] : cases) {
            service.reset();
            tcpIp().set("DHCPEnabled", "True");
            service.injectFault({.verb = "do", .name = "DHCPEnable", .times = failures});
            EXPECT_EQ(set(change), status) << change;
            EXPECT_EQ(tcpIp().text("DHCPEnabled"), dhcpEnabled);
        }
    }

    // There is no DHCP server.
    tcpIp().remove(tcpIp().at(".Dhcp"));
    EXPECT_EQ(set("dhcp=1"), RM_STATUS_ERROR_DHCP_NO_ADDRESS);
    EXPECT_EQ(set("id=31"), RM_STATUS_ERROR_DHCP_NO_ADDRESS);
    EXPECT_EQ(set("vlan=0"), RM_STATUS_ERROR_DHCP_NO_ADDRESS);
}

TEST_F(MalNetwork, AddsEachArpEntryOnceAndDeletesIt)
{
    // An entry needs both addresses, and can be added only once.
    const MAL_ArpEntry noMac = {{192, 168, 20, 7}};
    EXPECT_EQ(MAL_AddArpTableEntry(function, &noMac), RM_STATUS_ERROR_INVALID_ARG);
    service.clearCalls();
    EXPECT_EQ(MAL_AddArpTableEntry(function, &neighbour), RM_STATUS_OK);
    EXPECT_EQ(service.takeChanges(), "RefreshARPTableEntry() AddARPTableEntry(192.168.20.7,06-dd-00-00-00-07)");
    EXPECT_EQ(MAL_AddArpTableEntry(function, &neighbour), RM_STATUS_ERROR_MAL);

    // After the second entry is deleted, the new entry takes its place.
    std::vector<MAL_ArpEntry> table(MAL_MAX_TABLE_ENTRIES);
    ASSERT_EQ(MAL_GetArpTable(function, &count, table.data()), RM_STATUS_OK);
    EXPECT_EQ(MAL_DeleteArpTableEntry(function, table[1].tag), RM_STATUS_OK);
    EXPECT_EQ(MAL_DeleteArpTableEntry(function, table[1].tag), RM_STATUS_ERROR_PARAM_VALUE);
    ASSERT_EQ(MAL_GetArpTable(function, &count, table.data()), RM_STATUS_OK);
    EXPECT_EQ(count, 2u);
    EXPECT_EQ(malIpv4Text(table[1].IPAddress) + " " + malMacText(table[1].MACAddress),
              "192.168.20.7 06-dd-00-00-00-07");

    // The table has more entries than the buffer. A failed read does not change the count.
    for (int i = 0; i < 70; ++i)
        service::addArpEntry(tcpIp(), "10.0.0." + std::to_string(i), "06-00-00-00-00-01");
    hideName("ARPTableEntry9");
    EXPECT_EQ(MAL_GetArpTable(function, &count, table.data()), RM_STATUS_ERROR_MAL);
    EXPECT_EQ(count, 2u);
    service.removeAllFaults();
    EXPECT_EQ(MAL_GetArpTable(function, &count, table.data()), RM_STATUS_OK);
    EXPECT_EQ(count, MAL_MAX_TABLE_ENTRIES);
}

TEST_F(MalNetwork, AddsEachRouteOnceAndDeletesIt)
{
    // A route needs a gateway, and can be added only once.
    const MAL_RouteEntry noGateway = {{10, 50, 0, 0}, {255, 255, 0, 0}};
    EXPECT_EQ(MAL_AddRouteTableEntry(function, &noGateway), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(MAL_AddRouteTableEntry(function, &route), RM_STATUS_OK);
    EXPECT_EQ(MAL_AddRouteTableEntry(function, &route), RM_STATUS_ERROR_MAL);

    // After the old route is deleted, only the new one remains.
    MAL_RouteEntry table[MAL_MAX_TABLE_ENTRIES];
    ASSERT_EQ(MAL_GetRouteTable(function, &count, table), RM_STATUS_OK);
    EXPECT_EQ(MAL_DeleteRouteTableEntry(function, table[0].tag), RM_STATUS_OK);
    ASSERT_EQ(MAL_GetRouteTable(function, &count, table), RM_STATUS_OK);
    EXPECT_EQ(count, 1u);
    EXPECT_EQ(memcmp(&table[0], &route, offsetof(MAL_RouteEntry, tag)), 0);
}

TEST_F(MalNetwork, AddsEachIsnsServerOnceAndDeletesIt)
{
    // A server needs an address, and can be added only once.
    const MAL_IsnsServer noAddress = {.PortNumber = 3205};
    EXPECT_EQ(MAL_AddiSNSServer(initiator, &noAddress), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(MAL_AddiSNSServer(initiator, &server), RM_STATUS_OK);
    EXPECT_EQ(MAL_AddiSNSServer(initiator, &server), RM_STATUS_ERROR_MAL);

    // Discovery finds another server, and iSNS accepts only the states 0 and 1.
    EXPECT_EQ(MAL_DiscoveriSNSServers(initiator), RM_STATUS_OK);
    EXPECT_EQ(MAL_SetiSNSState(initiator, -1), RM_STATUS_ERROR_PARAM_VALUE);
    EXPECT_EQ(MAL_SetiSNSState(initiator, 1), RM_STATUS_OK);

    // The record has entries for four servers. After the first server is deleted, the next ones follow.
    for (uint32_t port = 1; port <= 3; ++port)
        service::addIsnsServer(service.at(INITIATOR).at("iSNS"), {"192.168.100.200", port});

    MAL_IsnsProperties isns{};
    ASSERT_EQ(MAL_GetiSNSProperties(initiator, &count, &isns), RM_STATUS_OK);
    EXPECT_EQ(MAL_DeleteiSNSServer(initiator, isns.servers[0].tag), RM_STATUS_OK);
    ASSERT_EQ(MAL_GetiSNSProperties(initiator, &count, &isns), RM_STATUS_OK);
    EXPECT_EQ(std::pair(count, isns.iSNSEnabled), std::pair(MAL_MAX_ISNS_SERVERS, int32_t{MAL_ENABLED}));
    std::string servers;
    for (const MAL_IsnsServer& found : isns.servers)
        servers += (found.flags ? found.address.v6.text : malIpv4Text(found.address.v4)) + "," +
                   std::to_string(found.PortNumber) + " ";
    EXPECT_EQ(servers, "fd20:9::,3205 192.168.20.9,3206 192.168.100.200,1 192.168.100.200,2 ");
}

TEST_F(MalNetwork, ReportsEachFailedCallOfAChange)
{
    const int32_t arpEntry = tcpIp().at("ARPTable/ARPTableEntry2").tag();
    const int32_t routeEntry = tcpIp().at("RouteTable/RouteTableEntry1").tag();
    const int32_t isnsServer = service.at(INITIATOR).at("iSNS/iSNSServer1").tag();
    // After a change of the VLAN, a new address is requested from the DHCP server. A failure of this request is
    // ignored.
    const std::set<std::string> dhcpCalls = {"find DHCPEnabled", "get DHCPEnabled", "find DHCPDisable",
                                             "find DHCPEnable",  "do DHCPDisable",  "do DHCPEnable",
                                             "status "};
    testWithEachCallFailing({
        {"all settings",
         [&] {
             return set(
                 "id=30 dhcp=0 gateway=192.168.20.9 address=192.168.20.6 ipv6=1 gateway6=fd20::2 second6=fd22::9");
         }},
        {"deleted settings",
         [&] { return set("vlan=0 dhcp=1 gateway=0.0.0.0 ipv6=1 auto=1 gateway6=::"); },
         {"status "}},
        {"new DHCP address", [&] { return set("id=30"); }, dhcpCalls, RM_STATUS_OK,
         [&] { tcpIp().set("DHCPEnabled", "True"); }},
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
