// run: simhost --scenario none --net cna-iscsi=10.62.0.1
// An iSCSI function of another host, managed through the public calls.
#include "RmIscsi.h"

#include <gmock/gmock.h>

#include "simulation/testing/ConvergedTest.h"

using testing::ElementsAre;

namespace {

constexpr HBA_NAME F = ISCSI_FUNCTION;
constexpr _RM_ISCSI_AUTH_INFO MUTUAL = {2, "host-five", "vault", "initiator-secret", "vault-secret", 1, 1, 1, 1};

class ManagedIscsi : public ConvergedTest {
protected:
    ManagedIscsi() : ConvergedTest("cna-iscsi=10.62.0.2") {}

    // A "+" behind those that are connected.
    std::vector<std::string> targets(uint8_t refresh = 0) const
    {
        const SizedList<_RM_ISCSI_TARGET_LIST> list(4);
        EXPECT_EQ(RM_iSCSI_GetTargets(host, F, refresh, list), 0u);
        std::vector<std::string> aliases;
        for (const _RM_ISCSI_TARGET& target : std::span(list->entries, list->num_entries))
            aliases.push_back(target.alias + std::string(target.flags & ISCSI_TARGET_CONNECTED ? "+" : ""));
        return aliases;
    }

    template <typename List>
    std::vector<std::string> addresses(RM_STATUS (*read)(HBA_NAME, HBA_NAME, List*)) const
    {
        const SizedList<List> list(4);
        EXPECT_EQ(read(host, F, list), 0u);
        std::vector<std::string> all;
        for (const RM_IP_INFO& address : std::span(list->entries, list->num_entries))
            all.push_back(text(address));
        return all;
    }

    _RM_ISCSI_SESSION_ID onlySession(const char* target) const
    {
        const SizedList<_RM_ISCSI_SESSION_LIST> list(1);
        EXPECT_EQ(RM_iSCSI_GetSessions(host, F, target, list), 0u);
        EXPECT_EQ(list->num_entries, 1u);
        return list->entries[0];
    }
};

}  // namespace

TEST_F(ManagedIscsi, FromNamesToLunsAndBack)
{
    _RM_ISCSI_INITIATOR_PROPERTIES wanted = {"iqn.2001-04.com.example:new", "New", "", {1, 0, 0, 1}, MUTUAL},
                                   initiator{};
    _RM_ISCSI_DEFAULT_LOGIN_OPTIONS defaults{};
    ASSERT_EQ(RM_iSCSI_SetInitiatorProperties(host, F, &wanted), 0u);
    ASSERT_EQ(RM_iSCSI_GetInitiatorProperties(host, F, &initiator, &defaults), 0u);
    copyText(wanted.DefaultiScsiName, "iqn.2001-04.com.example:02-d0-f0-51-00-13");
    EXPECT_TRUE(bytesOf(initiator) == bytesOf(wanted));
    EXPECT_EQ(bytesOf(defaults),
              bytesOf(_RM_ISCSI_DEFAULT_LOGIN_OPTIONS{{1, 0, 0, 1}, 4, 3, 8192, 262144, 65536, 5, 20, 2, 1}));

    const RM_IP_INFO portal = parseIp("fd20::70", 3262);
    ASSERT_EQ(RM_iSCSI_AddSendTargetPortal(host, F, &portal, 0, nullptr, nullptr), 0u);
    EXPECT_EQ(RM_iSCSI_AddSendTargetPortal(host, F, &portal, 0, nullptr, nullptr), 120u);
    EXPECT_THAT(addresses(RM_iSCSI_GetSendTargetPortals), ElementsAre("192.168.20.50 3260", "fd20::70 3262"));
    EXPECT_THAT(targets(), ElementsAre("Database+", "Archive"));
    EXPECT_THAT(targets(1), ElementsAre("Database+", "Archive", "Vault"));

    ASSERT_EQ(RM_iSCSI_TargetLogin(host, F, VAULT_TARGET, 0, nullptr, nullptr, nullptr), 0u);
    EXPECT_THAT(targets(), ElementsAre("Database+", "Archive", "Vault+"));
    const _RM_ISCSI_SESSION_ID session = onlySession(VAULT_TARGET);
    EXPECT_EQ(text(session.portal), "fd20::70 3262");
    _RM_ISCSI_SESSION_INFO info{};
    ASSERT_EQ(RM_iSCSI_GetSessionInfo(host, F, VAULT_TARGET, &session, &info), 0u);
    EXPECT_STREQ(info.SessionInitiatorName, wanted.InitiatoriScsiName);
    EXPECT_STREQ(info.statistics.SessionTargetAlias, "Vault");
    EXPECT_EQ(text(info.connection.SourceIPAddress), "fd20::5 49154");
    EXPECT_THAT(
        (std::vector<uint64_t>{info.login.MAXBurstLength, info.login.DefaulttimeToRetain, info.statistics.ResponsePDUs,
                               info.connection.TCPMSS, info.connection.AuthenticationMethod, info.connection.DataDigest,
                               info.value, info.TSIH}),
        ElementsAre(131072, 15, 9098, 1460, 2, 1, 0x4002D0F00002, 0x142));

    const SizedList<_RM_ISCSI_LUN_LIST> luns(2);
    ASSERT_EQ(RM_iSCSI_GetLuns(host, F, DATABASE_TARGET, luns), 0u);
    ASSERT_EQ(luns->num_entries, 2u);
    _RM_ISCSI_LUN_PROPERTIES lun{};
    ASSERT_EQ(RM_iSCSI_GetLunProperties(host, F, DATABASE_TARGET, luns->entries[1].lun, &lun), 0u);
    EXPECT_EQ(lun.value, 5u);
    EXPECT_STREQ(lun.Capacity, "2048 GB");
    EXPECT_STREQ(lun.SerialNumber, "DB-0005");

    ASSERT_EQ(RM_iSCSI_TargetLogout(host, F, VAULT_TARGET, &session), 0u);
    EXPECT_EQ(RM_iSCSI_GetSessionInfo(host, F, VAULT_TARGET, &session, &info), 108u);
    ASSERT_EQ(RM_iSCSI_RemoveTarget(host, F, VAULT_TARGET), 0u);
    ASSERT_EQ(RM_iSCSI_RemoveSendTargetPortal(host, F, &portal), 0u);
    EXPECT_THAT(targets(1), ElementsAre("Database+", "Archive"));
    EXPECT_THAT(addresses(RM_iSCSI_GetSendTargetPortals), ElementsAre("192.168.20.50 3260"));

    _RM_ISCSI_PORT_STATISTICS statistics{};
    ASSERT_EQ(RM_iSCSI_GetPortStatistics(host, F, &statistics), 0u);
    EXPECT_THAT((std::vector{statistics.SessionCount, statistics.LoginAcceptResponses, statistics.LogoutNormals}),
                ElementsAre(1, 22, 91));
    EXPECT_STREQ(statistics.LastFailureTargetName, "iqn.2001-04.com.example:locked");
}

TEST_F(ManagedIscsi, SettingsOfTargetsAndPortalsAreReadBack)
{
    const RM_IP_INFO first = parseIp("192.168.20.70", 3260), known = parseIp("192.168.20.50", 3260);
    _RM_ISCSI_AUTH_INFO wrong = MUTUAL, auth{};
    wrong.TargetSecret[0] = 'V';
    _RM_ISCSI_LOGIN_INFO wanted{1, 1, 0, 1}, login{};
    EXPECT_EQ(RM_iSCSI_AddTarget(host, F, 1, VAULT_TARGET, &first, &wanted, &wrong), 206u);
    EXPECT_EQ(RM_iSCSI_AddTarget(host, F, 0, VAULT_TARGET, &first, nullptr, nullptr), 120u);
    ASSERT_EQ(RM_iSCSI_SetTargetLoginAuthProperties(host, F, VAULT_TARGET, &MUTUAL, nullptr), 0u);
    ASSERT_EQ(RM_iSCSI_GetTargetLoginAuthProperties(host, F, VAULT_TARGET, &auth, &login), 0u);
    EXPECT_TRUE(bytesOf(auth) == bytesOf(MUTUAL));
    EXPECT_EQ(bytesOf(login), bytesOf(wanted));

    const RM_IP_INFO second = parseIp("fd20::70", 3262);
    ASSERT_EQ(RM_iSCSI_TargetLogin(host, F, VAULT_TARGET, 0, &second, nullptr, nullptr), 0u);
    const SizedList<_RM_ISCSI_TARGET_PORTAL_LIST> portals(2);
    ASSERT_EQ(RM_iSCSI_GetTargetPortals(host, F, VAULT_TARGET, portals), 0u);
    EXPECT_EQ(text(portals->entries[1].portal), "fd20::70 3262");
    EXPECT_EQ(portals->entries[1].group_tag, 14);
    EXPECT_EQ(portals->max_entries, 64u);

    _RM_ISCSI_TARGET_INFO target{.ETO = 300};
    ASSERT_EQ(RM_iSCSI_SetTargetProperties(host, F, VAULT_TARGET, &target), 0u);
    target = {};
    ASSERT_EQ(RM_iSCSI_GetTargetProperties(host, F, VAULT_TARGET, &target), 0u);
    EXPECT_THAT((std::vector<int>{target.ETO, target.ETO_max, target.num_portals}), ElementsAre(300, 3600, 2));

    _RM_ISCSI_SEND_TARGET_PORTAL_PROPS properties{known, wanted, MUTUAL, 0x102}, read{};
    ASSERT_EQ(RM_iSCSI_SetSendTargetPortalProperties(host, F, &known, &properties), 0u);
    ASSERT_EQ(RM_iSCSI_GetSendTargetPortalProperties(host, F, &known, &read), 0u);
    EXPECT_TRUE(bytesOf(read) == bytesOf(properties));
}

TEST_F(ManagedIscsi, ABootSessionStays)
{
    const RM_IP_INFO portal = parseIp("192.168.20.70", 3260);
    ASSERT_EQ(RM_iSCSI_AddBootTarget(host, F, 1, VAULT_TARGET, &portal, nullptr, &MUTUAL), 0u);
    const _RM_ISCSI_SESSION_ID session = onlySession(VAULT_TARGET);
    _RM_ISCSI_SESSION_INFO info{};
    ASSERT_EQ(RM_iSCSI_GetSessionInfo(host, F, VAULT_TARGET, &session, &info), 0u);
    EXPECT_EQ(info.iScsiBoot, 1);
    EXPECT_EQ(RM_iSCSI_TargetLogout(host, F, VAULT_TARGET, &session), 126u);
    ASSERT_EQ(RM_iSCSI_SetBootSession(host, F, VAULT_TARGET, &session, 0), 0u);
    EXPECT_EQ(RM_iSCSI_TargetLogout(host, F, VAULT_TARGET, &session), 0u);
}

TEST_F(ManagedIscsi, SecretsTravelEncipheredAndStayOutOfTheLog)
{
    const RM_IP_INFO portal = parseIp("192.168.20.50", 3260);
    _RM_ISCSI_INITIATOR_PROPERTIES initiator{.auth = MUTUAL};
    _RM_ISCSI_SEND_TARGET_PORTAL_PROPS properties{.auth = MUTUAL};
    _RM_ISCSI_DEFAULT_LOGIN_OPTIONS defaults;
    _RM_ISCSI_AUTH_INFO auth = MUTUAL;
    const std::string log = captureLog(UINT32_MAX, [&] {
        for (int twice = 0; twice < 2; ++twice)
            EXPECT_EQ(RM_iSCSI_SetTargetLoginAuthProperties(host, F, ARCHIVE_TARGET, &auth, nullptr), 0u);
        EXPECT_EQ(RM_iSCSI_SetInitiatorProperties(host, F, &initiator), 0u);
        EXPECT_EQ(RM_iSCSI_SetSendTargetPortalProperties(host, F, &portal, &properties), 0u);
        EXPECT_EQ(RM_iSCSI_AddSendTargetPortal(host, F, &portal, 0, nullptr, &auth), 120u);
        EXPECT_EQ(RM_iSCSI_AddTarget(host, F, 0, VAULT_TARGET, &portal, nullptr, &auth), 0u);
        EXPECT_EQ(RM_iSCSI_TargetLogin(host, F, VAULT_TARGET, 0, nullptr, nullptr, &auth), 0u);
        EXPECT_EQ(RM_iSCSI_GetInitiatorProperties(host, F, &initiator, &defaults), 0u);
        EXPECT_EQ(RM_iSCSI_GetSendTargetPortalProperties(host, F, &portal, &properties), 0u);
        EXPECT_EQ(RM_iSCSI_GetTargetLoginAuthProperties(host, F, VAULT_TARGET, &auth, &defaults.login), 0u);
    });
    const std::vector<std::string> requests = agent.receivedRequests();
    EXPECT_TRUE(requests[0].substr(104) == requests[1].substr(104));
    for (const std::string& request : requests)
        EXPECT_EQ(request.find("secret"), std::string::npos);

    // Dumps show words, in either order of their bytes.
    const std::string enciphered = requests[0].substr(104 + 272 + 1284, 4);
    const auto shows = [&](std::string word) {
        const auto has = [&] { return strcasestr(log.c_str(), formatHex(word).c_str()) != nullptr; };
        return has() || (std::ranges::reverse(word), has());
    };
    EXPECT_NE(log.find(" 0317"), std::string::npos) << "the header of the first request, by its opcode";
    EXPECT_FALSE(shows("cret") || shows(enciphered));
    EXPECT_EQ(log.find("secret"), std::string::npos);
}

TEST_F(ManagedIscsi, ListsTellTheRoomThatTheyNeed)
{
    const auto needs = [&]<typename List>(const SizedList<List>& list, auto read, auto... target) {
        const RM_STATUS status = read(host, F, target..., list);
        return status == 7 ? list->num_entries : 1000 + status;
    };
    EXPECT_EQ(needs(SizedList<_RM_ISCSI_SEND_TARGET_PORTAL_LIST>(0), RM_iSCSI_GetSendTargetPortals), 1u);
    EXPECT_EQ(needs(SizedList<_RM_ISCSI_TARGET_PORTAL_LIST>(0), RM_iSCSI_GetTargetPortals, DATABASE_TARGET), 1u);
    EXPECT_EQ(needs(SizedList<_RM_ISCSI_SESSION_LIST>(0), RM_iSCSI_GetSessions, DATABASE_TARGET), 1u);
    EXPECT_EQ(needs(SizedList<_RM_ISCSI_LUN_LIST>(1), RM_iSCSI_GetLuns, DATABASE_TARGET), 2u);
    EXPECT_EQ(needs(SizedList<_RM_ISNS_SERVER_LIST>(0), RM_iSCSI_GetiSNSServers), 1u);
    EXPECT_EQ(needs(SizedList<_RM_ARP_TABLE>(1), RM_Ini_GetARPTable), 2u);
    EXPECT_EQ(needs(SizedList<_RM_ROUTE_TABLE>(0), RM_Ini_GetRouteTable), 1u);

    EXPECT_EQ(needs(SizedList<_RM_ISCSI_SEND_TARGET_PORTAL_LIST>(129), RM_iSCSI_GetSendTargetPortals), 1021u);
    EXPECT_EQ(needs(SizedList<_RM_ISCSI_TARGET_PORTAL_LIST>(65), RM_iSCSI_GetTargetPortals, DATABASE_TARGET), 1021u);
    EXPECT_EQ(needs(SizedList<_RM_ISCSI_SESSION_LIST>(65), RM_iSCSI_GetSessions, DATABASE_TARGET), 1021u);
    EXPECT_EQ(needs(SizedList<_RM_ISCSI_LUN_LIST>(513), RM_iSCSI_GetLuns, DATABASE_TARGET), 1021u);
    EXPECT_EQ(needs(SizedList<_RM_ISCSI_LUN_LIST>(512), RM_iSCSI_GetLuns, ARCHIVE_TARGET), 1000u);

    agent.sendOrder("surplus 3");  // with status 0
    EXPECT_EQ(needs(SizedList<_RM_ISCSI_SESSION_LIST>(2), RM_iSCSI_GetSessions, DATABASE_TARGET), 4u);
    EXPECT_EQ(needs(SizedList<_RM_ARP_TABLE>(2), RM_Ini_GetARPTable), 5u);
    EXPECT_EQ(needs(SizedList<_RM_ARP_TABLE>(5), RM_Ini_GetARPTable), 1188u);
}

// ---- Network

TEST_F(ManagedIscsi, AddressesAreSetAndOlderAgentsAskedWithoutIpv6)
{
    _RM_NIC_CONFIG config{};
    ASSERT_EQ(RM_Ini_GetNetworkProperties(host, F, &config), 0u);
    EXPECT_EQ(text(config.Ipv6RoutableAddress2), "fd21::5");
    config.IPAddress = parseIp("10.9.0.5");
    EXPECT_EQ(RM_Ini_SetNetworkProperties(host, F, &config), 21u);
    config.Gateway = parseIp("10.9.0.1");
    config.VLANID = 0x102;
    ASSERT_EQ(RM_Ini_SetNetworkProperties(host, F, &config), 0u);

    agent.sendOrder("forget");
    agent.sendOrder("refuse 33c 1 0 0");
    _RM_NIC_CONFIG read;
    memset(&read, 0x5A, sizeof read);
    ASSERT_EQ(RM_Ini_GetNetworkProperties(host, F, &read), 0u);
    EXPECT_EQ(agent.query("opcodes"), "33c\n303\n");
    EXPECT_EQ(formatHex(bytesOf(read).substr(0, 72)), formatHex(bytesOf(config).substr(0, 72)));
    EXPECT_EQ(read.Ipv6Available, 0);
    read.Ipv6Available = 0x5A;
    EXPECT_EQ(bytesOf(read).substr(80), std::string(84, 0x5A)) << "the other IPv6 fields keep their values";

    uint8_t answered = 9;
    EXPECT_EQ(RM_Ping(host, F, &config.Gateway, &answered), 0u);
    EXPECT_EQ(answered, 1);
    EXPECT_EQ(RM_Ping(agent.host(9), F, &config.Gateway, &answered), 304u);
    EXPECT_EQ(answered, 0);
}

TEST_F(ManagedIscsi, APortWithoutIpv6ClearsIpv6AvailableInAReusedRecord)
{
    _RM_NIC_CONFIG config{};
    ASSERT_EQ(RM_Ini_GetNetworkProperties(host, F, &config), RM_STATUS_OK);
    ASSERT_EQ(config.Ipv6Available, 1);

    const std::string settingsWithoutIpv6(2 * (4 + sizeof config), '0');
    agent.sendOrder(formatAcceptOrder("33c", "000000c9" + settingsWithoutIpv6));
    ASSERT_EQ(RM_Ini_GetNetworkProperties(host, F, &config), RM_STATUS_OK);
    EXPECT_EQ(config.Ipv6Available, 0);
}

TEST_F(ManagedIscsi, TablesServersAndLimitsAreReadBack)
{
    const _RM_ARP_TABLE_ENTRY neighbour{parseIp("192.168.20.77"), {{6, 5, 4, 3, 2, 1}}};
    const SizedList<_RM_ARP_TABLE> neighbours(3);
    ASSERT_EQ(RM_Ini_AddARPTableEntry(host, F, &neighbour), 0u);
    ASSERT_EQ(RM_Ini_GetARPTable(host, F, neighbours), 0u);
    EXPECT_EQ(bytesOf(neighbours->entries[2]), bytesOf(neighbour));
    EXPECT_EQ(RM_Ini_DeleteARPTableEntry(host, F, &neighbour), 0u);
    EXPECT_EQ(RM_Ini_DeleteARPTableEntry(host, F, &neighbour), 108u);

    const _RM_ROUTE_TABLE_ENTRY route{
        1, {0xFD, 0x30}, {0xFF, 0xFF}, {0xFD, 0x20, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 2}};
    const SizedList<_RM_ROUTE_TABLE> routes(2);
    ASSERT_EQ(RM_Ini_AddRouteTableEntry(host, F, &route), 0u);
    ASSERT_EQ(RM_Ini_GetRouteTable(host, F, routes), 0u);
    EXPECT_EQ(bytesOf(routes->entries[1]), bytesOf(route));
    EXPECT_EQ(RM_Ini_DeleteRouteTableEntry(host, F, &routes->entries[0]), 0u);
    ASSERT_EQ(RM_Ini_GetRouteTable(host, F, routes), 0u);
    EXPECT_EQ(routes->num_entries, 1u);

    const RM_IP_INFO known = parseIp("192.168.20.8", 3205), added = parseIp("fd20::8", 3207);
    uint8_t state = 0;
    EXPECT_EQ(RM_iSCSI_AddiSNSServer(host, F, &added), 0u);
    EXPECT_EQ(RM_iSCSI_DiscoveriSNSServersViaDHCP(host, F), 0u);
    EXPECT_EQ(RM_iSCSI_RemoveiSNSServer(host, F, &known), 0u);
    EXPECT_THAT(addresses(RM_iSCSI_GetiSNSServers), ElementsAre("fd20::8 3207", "192.168.20.9 3206"));
    EXPECT_EQ(RM_iSCSI_SetiSNSState(host, F, 1), 0u);
    EXPECT_EQ(RM_iSCSI_GetiSNSState(host, F, &state), 0u);
    EXPECT_EQ(state, 1);

    _RM_QOS_INFO limits{1, 2, 0, 0, 0x102, 0x304}, read{9, 9, 9, 9};
    ASSERT_EQ(RM_SetQoS(host, F, &limits), 0u);
    ASSERT_EQ(RM_GetQoS(host, F, &read), 0u);
    EXPECT_EQ(bytesOf(read), bytesOf(_RM_QOS_INFO{1, 2, 9, 9, 0x102, 0x304}));
}
