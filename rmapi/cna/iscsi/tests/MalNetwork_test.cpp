#include "rmapi/cna/iscsi/MalNetwork.h"

#include <arpa/inet.h>

#include "simulation/testing/MalOperations.h"

using namespace converged;

namespace {

// "NAME=VALUE ..." over a record that keeps everything.
MAL_TcpIpConfig changeOf(std::string_view text)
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

    RM_STATUS set(std::string_view text)
    {
        const MAL_TcpIpConfig config = changeOf(text);
        return MAL_SetTcpIpConfig(function, &config);
    }

    const int32_t function = tag(ISCSI), initiator = tag(INITIATOR);
    uint32_t count = 99;
    const MAL_ArpEntry neighbour = {{192, 168, 20, 7}, {6, 0xDD, 0, 0, 0, 7}};
    const MAL_RouteEntry route = {{10, 50, 0, 0}, {255, 255, 0, 0}, {192, 168, 20, 3}};
    const MAL_IsnsServer server = {0, {{}, {{0xFD, 0x20, 0, 9}}}, 3205, MAL_IPV6};
};

}  // namespace

TEST_F(MalNetwork, Addresses)
{
    auto config = untouchedRecord<MAL_TcpIpConfig>();
    ASSERT_EQ(MAL_GetTcpIpConfig(function, &config), 0u);
    EXPECT_EQ(unreadProperties(tcpIp(), {"", "IPv6Configuration"}), Names{});
    EXPECT_EQ(malIpv4Text(config.InitiatorIPAddress) + " " + config.InitiatorRoutableAddress2.text,
              "192.168.20.5 fd21::5");
    EXPECT_EQ((std::array{config.Ipv6Available, config.AutoAssign, config.VLANEnabled, config.VLANId, config.Priority,
                          config.DHCPEnabled}),
              (std::array{1, 0, 1, 20, 4, 0}));

    tcpIp().set("IPv6Configuration/IPv6State", "N/A");
    config = untouchedRecord<MAL_TcpIpConfig>();
    ASSERT_EQ(MAL_GetTcpIpConfig(function, &config), 0u);
    EXPECT_EQ(config.Ipv6Available | config.AutoAssign, 0);
    EXPECT_EQ(config.DefaultIPv6Gateway.bytes[0], 0x55);
}

TEST_F(MalNetwork, TheInterface)
{
    MAL_NicConfigGroup config{};
    hideName("PermanentMACAddress");
    ASSERT_EQ(MAL_GetiSCSINicConfigProperties(function, &config), 0u);
    EXPECT_EQ(unreadProperties(service.at(ISCSI), {"Network/NICConfiguration"}), Names{"PermanentMACAddress"});
    EXPECT_EQ(malMacText(config.PermanentMACAddress), "02-d0-f0-51-00-13");
    char link[MAL_TEXT_SIZE];
    EXPECT_EQ(MAL_GetiSCSILogicalLinkStatus(function, link), 0u);
    EXPECT_STREQ(link, "Up");
    EXPECT_EQ(MAL_GetiSCSILogicalLinkStatus(tag(NIC), link), 114u);
    EXPECT_STREQ(link, "n/a");

    hideName("MACAddress");
    EXPECT_EQ(MAL_GetiSCSINicConfigProperties(function, &config), 114u);
    failAsBusy("PortSpeed");
    config = {};
    EXPECT_EQ(MAL_GetiSCSINicConfigProperties(function, &config), 64u);
    EXPECT_EQ(config.MaxMTUSize, 8342);

    const uint8_t silent[4] = {10, 9, 9, 9}, none[16] = {},
                  storage[16] = {0xFD, 0x20, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0x70};
    EXPECT_EQ((std::array{MAL_Ping(function, config.MACAddress), MAL_Ping(function, silent),
                          MAL_PingIPv6(function, none), MAL_PingIPv6(function, storage)}),
              (std::array{4u, 114u, 4u, 0u}));
}

TEST_F(MalNetwork, ChangesOfTheAddresses)
{
    const struct {
        const char *before, *change;  // before: "PROPERTY=VALUE ..." of the tree; as is after
        RM_STATUS status;
        const char *asked, *after;
    } cases[] = {
        {"", "", 215, "", ""},
        {"", "gateway6=:: second6=fd22::9", 215, "", ""},
        {"", "ipv6=1 auto=1", 215, "AutoAssignEnable(Auto)", "IPv6Configuration/IPv6State=AutoAssign"},
        {"VLANEnabled=False", "vlan=0", 215, "", ""},
        {"", "id=30", 0, "ConfigureVLAN(30,4)", "VLANId=30 Priority=4"},
        {"VLANId=", "priority=6", 0, "ConfigureVLAN(0,6)", "Priority=6"},
        {"DHCPEnabled=True", "vlan=0 id=30", 0, "VLANDisable() DHCPDisable() DHCPEnable()",
         "VLANEnabled=False DHCPEnabled=True"},
        {"DHCPEnabled=True", "id=30 dhcp=0", 0, "ConfigureVLAN(30,4) DHCPDisable()", "DHCPEnabled=False"},
        {"", "dhcp=1", 0, "DHCPEnable()", "InitiatorIPAddress=192.168.20.137"},
        {"", "dhcp=2", 21, "", ""},
        {"", "gateway=192.168.20.9", 0, "DefaultGateway=192.168.20.9", "DefaultGateway=192.168.20.9"},
        {"", "gateway=10.0.0.1 address=10.0.0.2", 21, "DefaultGateway=10.0.0.1", "InitiatorIPAddress=192.168.20.5"},
        {"", "gateway=0.0.0.0 address=10.0.0.2 mask=0.0.0.0", 0,
         "DeleteDefaultGateway() ConfigureIPAddress(10.0.0.2,255.255.255.0)",
         "DefaultGateway=0.0.0.0 InitiatorIPAddress=10.0.0.2"},
        {"InitiatorIPAddress=0.0.0.0", "mask=255.255.0.0", 0, "ConfigureIPAddress(169.254.1.109,255.255.0.0)", ""},
        {"InitiatorSubnetMask=0.0.0.0", "address=10.0.0.2", 0, "ConfigureIPAddress(10.0.0.2,255.255.255.0)", ""},
        {"", "ipv6=1 gateway6=::", 0, "AutoAssignDisable(~) DeleteDefaultIpv6Gateway()",
         "IPv6Configuration/DefaultIPv6Gateway=::"},
        {"", "ipv6=1 gateway6=fd20::2 second6=fd22::9", 0,
         "AutoAssignDisable(~) DefaultIPv6Gateway=fd20:0000:0000:0000:0000:0000:0000:0002 "
         "ConfigureIPv6Address(0,fe80::d0:f0ff:fe51:13) ConfigureIPv6Address(1,fd20::5) "
         "ConfigureIPv6Address(2,fd22:0000:0000:0000:0000:0000:0000:0009)",
         "IPv6Configuration/InitiatorRoutableAddress1=fd20::5 IPv6Configuration/InitiatorRoutableAddress2=fd22::9"},
    };
    for (const auto& [before, change, status, asked, after] : cases) {
        SCOPED_TRACE(change);
        service.reset();
        for (const std::string& item : malSplit(before, " "))
            tcpIp().set(item.substr(0, item.find('=')), item.substr(item.find('=') + 1));
        EXPECT_EQ(set(change), status);
        EXPECT_EQ(service.takeChanges(), asked);
        for (const std::string& item : malSplit(after, " "))
            EXPECT_EQ(tcpIp().text(item.substr(0, item.find('='))), item.substr(item.find('=') + 1));
    }
}

TEST_F(MalNetwork, DhcpThatDoesNotComeBack)
{
    for (const char* change : {"vlan=0", "id=30"}) {
        for (const auto& [failures, status, enabled] : {std::tuple{1u, 0u, "True"}, {2u, 114u, "False"}}) {
            service.reset();
            tcpIp().set("DHCPEnabled", "True");
            service.injectFault({.verb = "do", .name = "DHCPEnable", .times = failures});
            EXPECT_EQ(set(change), status) << change;
            EXPECT_EQ(tcpIp().text("DHCPEnabled"), enabled);
        }
    }
    tcpIp().remove(tcpIp().at(".Dhcp"));
    EXPECT_EQ((std::array{set("dhcp=1"), set("id=31"), set("vlan=0")}), (std::array{121u, 121u, 121u}));
}

TEST_F(MalNetwork, ArpEntriesAreAddedOnceAndDeleted)
{
    const MAL_ArpEntry noMac = {{192, 168, 20, 7}};
    EXPECT_EQ(MAL_AddArpTableEntry(function, &noMac), 4u);
    service.clearCalls();
    EXPECT_EQ(MAL_AddArpTableEntry(function, &neighbour), 0u);
    EXPECT_EQ(service.takeChanges(), "RefreshARPTableEntry() AddARPTableEntry(192.168.20.7,06-dd-00-00-00-07)");
    EXPECT_EQ(MAL_AddArpTableEntry(function, &neighbour), 114u);

    std::vector<MAL_ArpEntry> table(64);
    ASSERT_EQ(MAL_GetArpTable(function, &count, table.data()), 0u);
    EXPECT_EQ(MAL_DeleteArpTableEntry(function, table[1].tag), 0u);
    EXPECT_EQ(MAL_DeleteArpTableEntry(function, table[1].tag), 21u);
    ASSERT_EQ(MAL_GetArpTable(function, &count, table.data()), 0u);
    EXPECT_EQ(count, 2u);
    EXPECT_EQ(malIpv4Text(table[1].IPAddress) + " " + malMacText(table[1].MACAddress),
              "192.168.20.7 06-dd-00-00-00-07");

    for (int i = 0; i < 70; ++i)
        service::addArpEntry(tcpIp(), "10.0.0." + std::to_string(i), "06-00-00-00-00-01");
    hideName("ARPTableEntry9");
    EXPECT_EQ(MAL_GetArpTable(function, &count, table.data()), 114u);
    EXPECT_EQ(count, 2u);
    service.removeAllFaults();
    EXPECT_EQ(MAL_GetArpTable(function, &count, table.data()), 0u);
    EXPECT_EQ(count, 64u);
}

TEST_F(MalNetwork, RoutesAreAddedOnceAndDeleted)
{
    const MAL_RouteEntry noGateway = {{10, 50, 0, 0}, {255, 255, 0, 0}};
    EXPECT_EQ(MAL_AddRouteTableEntry(function, &noGateway), 4u);
    EXPECT_EQ(MAL_AddRouteTableEntry(function, &route), 0u);
    EXPECT_EQ(MAL_AddRouteTableEntry(function, &route), 114u);
    MAL_RouteEntry table[64];
    ASSERT_EQ(MAL_GetRouteTable(function, &count, table), 0u);
    EXPECT_EQ(MAL_DeleteRouteTableEntry(function, table[0].tag), 0u);
    ASSERT_EQ(MAL_GetRouteTable(function, &count, table), 0u);
    EXPECT_EQ(count, 1u);
    EXPECT_EQ(memcmp(&table[0], &route, offsetof(MAL_RouteEntry, tag)), 0);
}

TEST_F(MalNetwork, NameServersAreAddedOnceAndDeleted)
{
    const MAL_IsnsServer noAddress = {.PortNumber = 3205};
    EXPECT_EQ(MAL_AddiSNSServer(initiator, &noAddress), 4u);
    EXPECT_EQ(MAL_AddiSNSServer(initiator, &server), 0u);
    EXPECT_EQ(MAL_AddiSNSServer(initiator, &server), 114u);
    EXPECT_EQ(MAL_DiscoveriSNSServers(initiator), 0u);
    EXPECT_EQ(MAL_SetiSNSState(initiator, -1), 21u);
    EXPECT_EQ(MAL_SetiSNSState(initiator, 1), 0u);
    for (uint32_t port = 1; port <= 3; ++port)
        service::addIsnsServer(service.at(INITIATOR).at("iSNS"), {"192.168.100.200", port});

    MAL_IsnsProperties isns{};
    ASSERT_EQ(MAL_GetiSNSProperties(initiator, &count, &isns), 0u);
    EXPECT_EQ(MAL_DeleteiSNSServer(initiator, isns.servers[0].tag), 0u);
    ASSERT_EQ(MAL_GetiSNSProperties(initiator, &count, &isns), 0u);
    EXPECT_EQ(std::pair(count, isns.iSNSEnabled), std::pair(4u, 1));
    std::string shown;
    for (const MAL_IsnsServer& one : isns.servers)
        shown += (one.flags ? one.address.v6.text : malIpv4Text(one.address.v4)) + "," +
                 std::to_string(one.PortNumber) + " ";
    EXPECT_EQ(shown, "fd20:9::,3205 192.168.20.9,3206 192.168.100.200,1 192.168.100.200,2 ");
}

TEST_F(MalNetwork, NoFailureIsLost)
{
    const int32_t arp = tcpIp().at("ARPTable/ARPTableEntry2").tag(),
                  old = tcpIp().at("RouteTable/RouteTableEntry1").tag();
    const int32_t isns = service.at(INITIATOR).at("iSNS/iSNSServer1").tag();
    // The new lease after a change of the VLAN is a courtesy: without it DHCP stays as it was.
    const std::set<std::string> ofLease = {"find DHCPEnabled", "get DHCPEnabled", "find DHCPDisable", "find DHCPEnable",
                                           "do DHCPDisable",   "do DHCPEnable",   "status "};
    testWithEachCallFailing({
        {"all",
         [&] {
             return set(
                 "id=30 dhcp=0 gateway=192.168.20.9 address=192.168.20.6 ipv6=1 gateway6=fd20::2 second6=fd22::9");
         }},
        {"deletions", [&] { return set("vlan=0 dhcp=1 gateway=0.0.0.0 ipv6=1 auto=1 gateway6=::"); }, {"status "}},
        {"lease", [&] { return set("id=30"); }, ofLease, 0, [&] { tcpIp().set("DHCPEnabled", "True"); }},
        {"ARP", [&] { return MAL_AddArpTableEntry(function, &neighbour); }},
        {"no ARP", [&] { return MAL_DeleteArpTableEntry(function, arp); }},
        {"route", [&] { return MAL_AddRouteTableEntry(function, &route); }},
        {"no route", [&] { return MAL_DeleteRouteTableEntry(function, old); }},
        {"iSNS", [&] { return MAL_SetiSNSState(initiator, 1); }},
        {"server", [&] { return MAL_AddiSNSServer(initiator, &server); }},
        {"no server", [&] { return MAL_DeleteiSNSServer(initiator, isns); }},
        {"discovery", [&] { return MAL_DiscoveriSNSServers(initiator); }},
    });
}
