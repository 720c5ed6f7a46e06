// run: simhost --scenario none --net cna-iscsi=10.62.0.1
// Tests the functions of the public API for iSCSI with a remote host.
#include "RmIscsi.h"

#include <gmock/gmock.h>

#include "simulation/testing/ConvergedTest.h"

using testing::ElementsAre;

namespace {

constexpr HBA_NAME FUNCTION = ISCSI_FUNCTION;
constexpr _RM_ISCSI_AUTH_INFO MUTUAL = {2, "host-five", "vault", "initiator-secret", "vault-secret", 1, 1, 1, 1};

class ManagedIscsi : public ConvergedTest {
protected:
    ManagedIscsi() : ConvergedTest("cna-iscsi=10.62.0.2") {}

    // Returns the aliases of all targets. A "+" marks a connected target. `refresh` lets the function look for targets.
    std::vector<std::string> readTargets(uint8_t refresh = 0) const
    {
        const SizedList<_RM_ISCSI_TARGET_LIST> list(4);
        EXPECT_EQ(RM_iSCSI_GetTargets(host, FUNCTION, refresh, list), RM_STATUS_OK);
        std::vector<std::string> aliases;
        for (const _RM_ISCSI_TARGET& target : std::span(list->entries, list->num_entries))
            aliases.push_back(target.alias + std::string(target.flags & ISCSI_TARGET_CONNECTED ? "+" : ""));
        return aliases;
    }

    // Reads a list of addresses with this function of the API, and returns the addresses as text.
    template <typename List>
    std::vector<std::string> readAddresses(RM_STATUS (*read)(HBA_NAME, HBA_NAME, List*)) const
    {
        const SizedList<List> list(4);
        EXPECT_EQ(read(host, FUNCTION, list), RM_STATUS_OK);
        std::vector<std::string> all;
        for (const RM_IP_INFO& address : std::span(list->entries, list->num_entries))
            all.push_back(text(address));
        return all;
    }

    // Returns the only session with this target.
    _RM_ISCSI_SESSION_ID readOnlySession(const char* target) const
    {
        const SizedList<_RM_ISCSI_SESSION_LIST> list(1);
        EXPECT_EQ(RM_iSCSI_GetSessions(host, FUNCTION, target, list), RM_STATUS_OK);
        EXPECT_EQ(list->num_entries, 1u);
        return list->entries[0];
    }
};

}  // namespace

TEST_F(ManagedIscsi, FindsATargetLogsInAndRemovesTheTarget)
{
    // Change the names and the login options of the initiator.
    _RM_ISCSI_INITIATOR_PROPERTIES wanted = {"iqn.2001-04.com.example:new", "New", "", {1, 0, 0, 1}, MUTUAL},
                                   initiator{};
    _RM_ISCSI_DEFAULT_LOGIN_OPTIONS defaults{};
    ASSERT_EQ(RM_iSCSI_SetInitiatorProperties(host, FUNCTION, &wanted), RM_STATUS_OK);
    ASSERT_EQ(RM_iSCSI_GetInitiatorProperties(host, FUNCTION, &initiator, &defaults), RM_STATUS_OK);
    copyText(wanted.DefaultiScsiName, "iqn.2001-04.com.example:02-d0-f0-51-00-13");
    EXPECT_TRUE(bytesOf(initiator) == bytesOf(wanted));
    EXPECT_EQ(bytesOf(defaults),
              bytesOf(_RM_ISCSI_DEFAULT_LOGIN_OPTIONS{{1, 0, 0, 1}, 4, 3, 8192, 262144, 65536, 5, 20, 2, 1}));

    // Add a portal, which then reports a third target.
    const RM_IP_INFO portal = parseIp("fd20::70", 3262);
    ASSERT_EQ(RM_iSCSI_AddSendTargetPortal(host, FUNCTION, &portal, 0, nullptr, nullptr), RM_STATUS_OK);
    EXPECT_EQ(RM_iSCSI_AddSendTargetPortal(host, FUNCTION, &portal, 0, nullptr, nullptr), RM_STATUS_ERROR_DUPLICATE);
    EXPECT_THAT(readAddresses(RM_iSCSI_GetSendTargetPortals), ElementsAre("192.168.20.50 3260", "fd20::70 3262"));
    EXPECT_THAT(readTargets(), ElementsAre("Database+", "Archive"));
    EXPECT_THAT(readTargets(1), ElementsAre("Database+", "Archive", "Vault"));

    // Log in to this target.
    ASSERT_EQ(RM_iSCSI_TargetLogin(host, FUNCTION, VAULT_TARGET, 0, nullptr, nullptr, nullptr), RM_STATUS_OK);
    EXPECT_THAT(readTargets(), ElementsAre("Database+", "Archive", "Vault+"));
    const _RM_ISCSI_SESSION_ID session = readOnlySession(VAULT_TARGET);
    EXPECT_EQ(text(session.portal), "fd20::70 3262");
    _RM_ISCSI_SESSION_INFO info{};
    ASSERT_EQ(RM_iSCSI_GetSessionInfo(host, FUNCTION, VAULT_TARGET, &session, &info), RM_STATUS_OK);
    EXPECT_STREQ(info.SessionInitiatorName, wanted.InitiatoriScsiName);
    EXPECT_STREQ(info.statistics.SessionTargetAlias, "Vault");
    EXPECT_EQ(text(info.connection.SourceIPAddress), "fd20::5 49154");
    EXPECT_THAT(
        (std::vector<uint64_t>{info.login.MAXBurstLength, info.login.DefaulttimeToRetain, info.statistics.ResponsePDUs,
                               info.connection.TCPMSS, info.connection.AuthenticationMethod, info.connection.DataDigest,
                               info.value, info.TSIH}),
        ElementsAre(131072, 15, 9098, 1460, 2, 1, 0x4002D0F00002, 0x142));

    // Read the LUNs of another target.
    const SizedList<_RM_ISCSI_LUN_LIST> luns(2);
    ASSERT_EQ(RM_iSCSI_GetLuns(host, FUNCTION, DATABASE_TARGET, luns), RM_STATUS_OK);
    ASSERT_EQ(luns->num_entries, 2u);
    _RM_ISCSI_LUN_PROPERTIES lun{};
    ASSERT_EQ(RM_iSCSI_GetLunProperties(host, FUNCTION, DATABASE_TARGET, luns->entries[1].lun, &lun), RM_STATUS_OK);
    EXPECT_EQ(lun.value, 5u);
    EXPECT_STREQ(lun.Capacity, "2048 GB");
    EXPECT_STREQ(lun.SerialNumber, "DB-0005");

    // Log out, and remove the target and the portal.
    ASSERT_EQ(RM_iSCSI_TargetLogout(host, FUNCTION, VAULT_TARGET, &session), RM_STATUS_OK);
    EXPECT_EQ(RM_iSCSI_GetSessionInfo(host, FUNCTION, VAULT_TARGET, &session, &info), RM_STATUS_ERROR_NO_ENTITY);
    ASSERT_EQ(RM_iSCSI_RemoveTarget(host, FUNCTION, VAULT_TARGET), RM_STATUS_OK);
    ASSERT_EQ(RM_iSCSI_RemoveSendTargetPortal(host, FUNCTION, &portal), RM_STATUS_OK);
    EXPECT_THAT(readTargets(1), ElementsAre("Database+", "Archive"));
    EXPECT_THAT(readAddresses(RM_iSCSI_GetSendTargetPortals), ElementsAre("192.168.20.50 3260"));

    _RM_ISCSI_PORT_STATISTICS statistics{};
    ASSERT_EQ(RM_iSCSI_GetPortStatistics(host, FUNCTION, &statistics), RM_STATUS_OK);
    EXPECT_THAT((std::vector{statistics.SessionCount, statistics.LoginAcceptResponses, statistics.LogoutNormals}),
                ElementsAre(1, 22, 91));
    EXPECT_STREQ(statistics.LastFailureTargetName, "iqn.2001-04.com.example:locked");
}

TEST_F(ManagedIscsi, ReadsBackSettingsOfTargetsAndPortals)
{
    // The login fails because of a wrong secret, but the target has been added. Then the secret is corrected.
    const RM_IP_INFO first = parseIp("192.168.20.70", 3260), known = parseIp("192.168.20.50", 3260);
    _RM_ISCSI_AUTH_INFO wrong = MUTUAL, auth{};
    wrong.TargetSecret[0] = 'V';
    _RM_ISCSI_LOGIN_INFO wanted{1, 1, 0, 1}, login{};
    EXPECT_EQ(RM_iSCSI_AddTarget(host, FUNCTION, 1, VAULT_TARGET, &first, &wanted, &wrong),
              RM_STATUS_ERROR_AUTHENTICATION);
    EXPECT_EQ(RM_iSCSI_AddTarget(host, FUNCTION, 0, VAULT_TARGET, &first, nullptr, nullptr), RM_STATUS_ERROR_DUPLICATE);
    ASSERT_EQ(RM_iSCSI_SetTargetLoginAuthProperties(host, FUNCTION, VAULT_TARGET, &MUTUAL, nullptr), RM_STATUS_OK);
    ASSERT_EQ(RM_iSCSI_GetTargetLoginAuthProperties(host, FUNCTION, VAULT_TARGET, &auth, &login), RM_STATUS_OK);
    EXPECT_TRUE(bytesOf(auth) == bytesOf(MUTUAL));
    EXPECT_EQ(bytesOf(login), bytesOf(wanted));

    // A login through another portal adds this portal to the target.
    const RM_IP_INFO second = parseIp("fd20::70", 3262);
    ASSERT_EQ(RM_iSCSI_TargetLogin(host, FUNCTION, VAULT_TARGET, 0, &second, nullptr, nullptr), RM_STATUS_OK);
    const SizedList<_RM_ISCSI_TARGET_PORTAL_LIST> portals(2);
    ASSERT_EQ(RM_iSCSI_GetTargetPortals(host, FUNCTION, VAULT_TARGET, portals), RM_STATUS_OK);
    EXPECT_EQ(text(portals->entries[1].portal), "fd20::70 3262");
    EXPECT_EQ(portals->entries[1].group_tag, 14);
    EXPECT_EQ(portals->max_entries, 64u);

    // The properties of a target can be changed and read back.
    _RM_ISCSI_TARGET_INFO target{.ETO = 300};
    ASSERT_EQ(RM_iSCSI_SetTargetProperties(host, FUNCTION, VAULT_TARGET, &target), RM_STATUS_OK);
    target = {};
    ASSERT_EQ(RM_iSCSI_GetTargetProperties(host, FUNCTION, VAULT_TARGET, &target), RM_STATUS_OK);
    EXPECT_THAT((std::vector<int>{target.ETO, target.ETO_max, target.num_portals}), ElementsAre(300, 3600, 2));

    // The properties of a portal can be changed and read back.
    _RM_ISCSI_SEND_TARGET_PORTAL_PROPS properties{known, wanted, MUTUAL, 0x102}, read{};
    ASSERT_EQ(RM_iSCSI_SetSendTargetPortalProperties(host, FUNCTION, &known, &properties), RM_STATUS_OK);
    ASSERT_EQ(RM_iSCSI_GetSendTargetPortalProperties(host, FUNCTION, &known, &read), RM_STATUS_OK);
    EXPECT_TRUE(bytesOf(read) == bytesOf(properties));
}

TEST_F(ManagedIscsi, CannotLogOutFromABootSession)
{
    const RM_IP_INFO portal = parseIp("192.168.20.70", 3260);
    ASSERT_EQ(RM_iSCSI_AddBootTarget(host, FUNCTION, 1, VAULT_TARGET, &portal, nullptr, &MUTUAL), RM_STATUS_OK);
    const _RM_ISCSI_SESSION_ID session = readOnlySession(VAULT_TARGET);
    _RM_ISCSI_SESSION_INFO info{};
    ASSERT_EQ(RM_iSCSI_GetSessionInfo(host, FUNCTION, VAULT_TARGET, &session, &info), RM_STATUS_OK);
    EXPECT_EQ(info.iScsiBoot, 1);

    // The session can be ended only after it is no longer a boot session.
    EXPECT_EQ(RM_iSCSI_TargetLogout(host, FUNCTION, VAULT_TARGET, &session), RM_STATUS_ERROR_VIRTUAL_WWPN);
    ASSERT_EQ(RM_iSCSI_SetBootSession(host, FUNCTION, VAULT_TARGET, &session, 0), RM_STATUS_OK);
    EXPECT_EQ(RM_iSCSI_TargetLogout(host, FUNCTION, VAULT_TARGET, &session), RM_STATUS_OK);
}

TEST_F(ManagedIscsi, EncryptsSecretsAndDoesNotLogThem)
{
    // Make all calls that send or receive secrets, with the whole log enabled.
    const RM_IP_INFO portal = parseIp("192.168.20.50", 3260);
    _RM_ISCSI_INITIATOR_PROPERTIES initiator{.auth = MUTUAL};
    _RM_ISCSI_SEND_TARGET_PORTAL_PROPS properties{.auth = MUTUAL};
    _RM_ISCSI_DEFAULT_LOGIN_OPTIONS defaults;
    _RM_ISCSI_AUTH_INFO auth = MUTUAL;
    const std::string log = captureLog(UINT32_MAX, [&] {
        for (int twice = 0; twice < 2; ++twice)
            EXPECT_EQ(RM_iSCSI_SetTargetLoginAuthProperties(host, FUNCTION, ARCHIVE_TARGET, &auth, nullptr),
                      RM_STATUS_OK);
        EXPECT_EQ(RM_iSCSI_SetInitiatorProperties(host, FUNCTION, &initiator), RM_STATUS_OK);
        EXPECT_EQ(RM_iSCSI_SetSendTargetPortalProperties(host, FUNCTION, &portal, &properties), RM_STATUS_OK);
        EXPECT_EQ(RM_iSCSI_AddSendTargetPortal(host, FUNCTION, &portal, 0, nullptr, &auth), RM_STATUS_ERROR_DUPLICATE);
        EXPECT_EQ(RM_iSCSI_AddTarget(host, FUNCTION, 0, VAULT_TARGET, &portal, nullptr, &auth), RM_STATUS_OK);
        EXPECT_EQ(RM_iSCSI_TargetLogin(host, FUNCTION, VAULT_TARGET, 0, nullptr, nullptr, &auth), RM_STATUS_OK);
        EXPECT_EQ(RM_iSCSI_GetInitiatorProperties(host, FUNCTION, &initiator, &defaults), RM_STATUS_OK);
        EXPECT_EQ(RM_iSCSI_GetSendTargetPortalProperties(host, FUNCTION, &portal, &properties), RM_STATUS_OK);
        EXPECT_EQ(RM_iSCSI_GetTargetLoginAuthProperties(host, FUNCTION, VAULT_TARGET, &auth, &defaults.login),
                  RM_STATUS_OK);
    });

    // No request contains a secret as plain text. The first two calls send the same request.
    const std::vector<std::string> requests = agent.receivedRequests();
    EXPECT_TRUE(requests[0].substr(CT_GS3_HEADER_SIZE) == requests[1].substr(CT_GS3_HEADER_SIZE));
    for (const std::string& request : requests)
        EXPECT_EQ(request.find("secret"), std::string::npos);

    // The log contains neither a secret nor its encrypted form. Requests are logged as 32-bit words in hexadecimal, in
    // one of the two byte orders.
    constexpr size_t AUTH = 272, SECRET = 1284;
    const std::string encrypted = requests[0].substr(CT_GS3_HEADER_SIZE + AUTH + SECRET, 4);
    const auto isInLog = [&](std::string word) {
        const auto has = [&] { return strcasestr(log.c_str(), formatHex(word).c_str()) != nullptr; };
        return has() || (std::ranges::reverse(word), has());
    };
    EXPECT_NE(log.find(" 0317"), std::string::npos)
        << "the log must contain the first request, which has the opcode 0x317";
    EXPECT_FALSE(isInLog("cret") || isInLog(encrypted));
    EXPECT_EQ(log.find("secret"), std::string::npos);
}

TEST_F(ManagedIscsi, ReturnsTheNeededCapacityOfLists)
{
    // Returns the needed capacity if the list is too small, and otherwise OTHER_STATUS + the status of the call.
    constexpr uint32_t OTHER_STATUS = 1000;
    const auto readNeededCapacity = [&]<typename List>(const SizedList<List>& list, auto read, auto... target) {
        const RM_STATUS status = read(host, FUNCTION, target..., list);
        return status == RM_STATUS_ERROR_MORE_DATA ? list->num_entries : OTHER_STATUS + status;
    };

    // The lists are too small.
    EXPECT_EQ(readNeededCapacity(SizedList<_RM_ISCSI_SEND_TARGET_PORTAL_LIST>(0), RM_iSCSI_GetSendTargetPortals), 1u);
    EXPECT_EQ(
        readNeededCapacity(SizedList<_RM_ISCSI_TARGET_PORTAL_LIST>(0), RM_iSCSI_GetTargetPortals, DATABASE_TARGET), 1u);
    EXPECT_EQ(readNeededCapacity(SizedList<_RM_ISCSI_SESSION_LIST>(0), RM_iSCSI_GetSessions, DATABASE_TARGET), 1u);
    EXPECT_EQ(readNeededCapacity(SizedList<_RM_ISCSI_LUN_LIST>(1), RM_iSCSI_GetLuns, DATABASE_TARGET), 2u);
    EXPECT_EQ(readNeededCapacity(SizedList<_RM_ISNS_SERVER_LIST>(0), RM_iSCSI_GetiSNSServers), 1u);
    EXPECT_EQ(readNeededCapacity(SizedList<_RM_ARP_TABLE>(1), RM_Ini_GetARPTable), 2u);
    EXPECT_EQ(readNeededCapacity(SizedList<_RM_ROUTE_TABLE>(0), RM_Ini_GetRouteTable), 1u);

    // Lists with a capacity above the limit are rejected.
    constexpr uint32_t TOO_LARGE = OTHER_STATUS + RM_STATUS_ERROR_PARAM_VALUE;
    EXPECT_EQ(readNeededCapacity(SizedList<_RM_ISCSI_SEND_TARGET_PORTAL_LIST>(129), RM_iSCSI_GetSendTargetPortals),
              TOO_LARGE);
    EXPECT_EQ(
        readNeededCapacity(SizedList<_RM_ISCSI_TARGET_PORTAL_LIST>(65), RM_iSCSI_GetTargetPortals, DATABASE_TARGET),
        TOO_LARGE);
    EXPECT_EQ(readNeededCapacity(SizedList<_RM_ISCSI_SESSION_LIST>(65), RM_iSCSI_GetSessions, DATABASE_TARGET),
              TOO_LARGE);
    EXPECT_EQ(readNeededCapacity(SizedList<_RM_ISCSI_LUN_LIST>(513), RM_iSCSI_GetLuns, DATABASE_TARGET), TOO_LARGE);
    EXPECT_EQ(readNeededCapacity(SizedList<_RM_ISCSI_LUN_LIST>(512), RM_iSCSI_GetLuns, ARCHIVE_TARGET),
              OTHER_STATUS + RM_STATUS_OK);

    // The counts of the replies are larger than the number of entries. The agent accepts these requests.
    agent.sendOrder("surplus 3");
    EXPECT_EQ(readNeededCapacity(SizedList<_RM_ISCSI_SESSION_LIST>(2), RM_iSCSI_GetSessions, DATABASE_TARGET), 4u);
    EXPECT_EQ(readNeededCapacity(SizedList<_RM_ARP_TABLE>(2), RM_Ini_GetARPTable), 5u);
    EXPECT_EQ(readNeededCapacity(SizedList<_RM_ARP_TABLE>(5), RM_Ini_GetARPTable),
              OTHER_STATUS + RM_STATUS_ERROR_BAD_DATA);
}

// ---- Network

TEST_F(ManagedIscsi, SetsAddressesAndSupportsAgentsWithoutIpv6)
{
    // The new address needs a gateway in the same network.
    _RM_NIC_CONFIG config{};
    ASSERT_EQ(RM_Ini_GetNetworkProperties(host, FUNCTION, &config), RM_STATUS_OK);
    EXPECT_EQ(text(config.Ipv6RoutableAddress2), "fd21::5");
    config.IPAddress = parseIp("10.9.0.5");
    EXPECT_EQ(RM_Ini_SetNetworkProperties(host, FUNCTION, &config), RM_STATUS_ERROR_PARAM_VALUE);
    config.Gateway = parseIp("10.9.0.1");
    config.VLANID = 0x102;
    ASSERT_EQ(RM_Ini_SetNetworkProperties(host, FUNCTION, &config), RM_STATUS_OK);

    // The agent does not support request 0x33C, so the older request 0x303 without IPv6 is sent.
    agent.sendOrder("forget");
    agent.sendOrder("refuse 33c 1 0 0");
    _RM_NIC_CONFIG read;
    memset(&read, 0x5A, sizeof read);
    ASSERT_EQ(RM_Ini_GetNetworkProperties(host, FUNCTION, &read), RM_STATUS_OK);
    EXPECT_EQ(agent.query("opcodes"), "33c\n303\n");
    EXPECT_EQ(formatHex(bytesOf(read).substr(0, 72)), formatHex(bytesOf(config).substr(0, 72)));
    EXPECT_EQ(read.Ipv6Available, 0);
    read.Ipv6Available = 0x5A;
    EXPECT_EQ(bytesOf(read).substr(80), std::string(84, 0x5A)) << "the other IPv6 fields keep their values";

    // Ping the gateway. The second call fails, because no program uses TCP port 9.
    uint8_t hasReplied = 9;
    EXPECT_EQ(RM_Ping(host, FUNCTION, &config.Gateway, &hasReplied), RM_STATUS_OK);
    EXPECT_EQ(hasReplied, 1);
    EXPECT_EQ(RM_Ping(agent.host(9), FUNCTION, &config.Gateway, &hasReplied), RM_STATUS_ERROR_SERVICE_NOT_RESPONDING);
    EXPECT_EQ(hasReplied, 0);
}

TEST_F(ManagedIscsi, APortWithoutIpv6ClearsIpv6AvailableInAReusedRecord)
{
    _RM_NIC_CONFIG config{};
    ASSERT_EQ(RM_Ini_GetNetworkProperties(host, FUNCTION, &config), RM_STATUS_OK);
    ASSERT_EQ(config.Ipv6Available, 1);

    const std::string settingsWithoutIpv6(2 * (4 + sizeof config), '0');
    agent.sendOrder(formatAcceptOrder("33c", "000000c9" + settingsWithoutIpv6));
    ASSERT_EQ(RM_Ini_GetNetworkProperties(host, FUNCTION, &config), RM_STATUS_OK);
    EXPECT_EQ(config.Ipv6Available, 0);
}

TEST_F(ManagedIscsi, ReadsBackTablesServersAndLimits)
{
    // An entry of the ARP table can be added, read and deleted.
    const _RM_ARP_TABLE_ENTRY neighbour{parseIp("192.168.20.77"), {{6, 5, 4, 3, 2, 1}}};
    const SizedList<_RM_ARP_TABLE> neighbours(3);
    ASSERT_EQ(RM_Ini_AddARPTableEntry(host, FUNCTION, &neighbour), RM_STATUS_OK);
    ASSERT_EQ(RM_Ini_GetARPTable(host, FUNCTION, neighbours), RM_STATUS_OK);
    EXPECT_EQ(bytesOf(neighbours->entries[2]), bytesOf(neighbour));
    EXPECT_EQ(RM_Ini_DeleteARPTableEntry(host, FUNCTION, &neighbour), RM_STATUS_OK);
    EXPECT_EQ(RM_Ini_DeleteARPTableEntry(host, FUNCTION, &neighbour), RM_STATUS_ERROR_NO_ENTITY);

    // An entry of the routing table can be added, read and deleted.
    const _RM_ROUTE_TABLE_ENTRY route{
        1, {0xFD, 0x30}, {0xFF, 0xFF}, {0xFD, 0x20, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 2}};
    const SizedList<_RM_ROUTE_TABLE> routes(2);
    ASSERT_EQ(RM_Ini_AddRouteTableEntry(host, FUNCTION, &route), RM_STATUS_OK);
    ASSERT_EQ(RM_Ini_GetRouteTable(host, FUNCTION, routes), RM_STATUS_OK);
    EXPECT_EQ(bytesOf(routes->entries[1]), bytesOf(route));
    EXPECT_EQ(RM_Ini_DeleteRouteTableEntry(host, FUNCTION, &routes->entries[0]), RM_STATUS_OK);
    ASSERT_EQ(RM_Ini_GetRouteTable(host, FUNCTION, routes), RM_STATUS_OK);
    EXPECT_EQ(routes->num_entries, 1u);

    // iSNS servers can be added, discovered and removed.
    const RM_IP_INFO known = parseIp("192.168.20.8", 3205), added = parseIp("fd20::8", 3207);
    uint8_t state = 0;
    EXPECT_EQ(RM_iSCSI_AddiSNSServer(host, FUNCTION, &added), RM_STATUS_OK);
    EXPECT_EQ(RM_iSCSI_DiscoveriSNSServersViaDHCP(host, FUNCTION), RM_STATUS_OK);
    EXPECT_EQ(RM_iSCSI_RemoveiSNSServer(host, FUNCTION, &known), RM_STATUS_OK);
    EXPECT_THAT(readAddresses(RM_iSCSI_GetiSNSServers), ElementsAre("fd20::8 3207", "192.168.20.9 3206"));
    EXPECT_EQ(RM_iSCSI_SetiSNSState(host, FUNCTION, 1), RM_STATUS_OK);
    EXPECT_EQ(RM_iSCSI_GetiSNSState(host, FUNCTION, &state), RM_STATUS_OK);
    EXPECT_EQ(state, 1);

    // The limits for the quality of service. Fields that are not valid are unchanged.
    _RM_QOS_INFO limits{1, 2, 0, 0, 0x102, 0x304}, read{9, 9, 9, 9};
    ASSERT_EQ(RM_SetQoS(host, FUNCTION, &limits), RM_STATUS_OK);
    ASSERT_EQ(RM_GetQoS(host, FUNCTION, &read), RM_STATUS_OK);
    EXPECT_EQ(bytesOf(read), bytesOf(_RM_QOS_INFO{1, 2, 9, 9, 0x102, 0x304}));
}
