// CTest runs this file on a simulated host: --scenario none --net cna-iscsi=10.62.0.1
// Tests the functions of the public API for iSCSI with a remote host.
#include "RmIscsi.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <functional>

#include "rmapi/remote/ct/tests/AgentMessages.h"
#include "simulation/testing/ConvergedTest.h"

using testing::ElementsAre;

namespace {

constexpr HBA_NAME FUNCTION = ISCSI_FUNCTION;
// Mutual authentication by CHAP, with the names and secrets that VAULT_TARGET expects
constexpr uint32_t MUTUAL_CHAP = 2;
constexpr _RM_ISCSI_AUTH_INFO MUTUAL = {.AuthMethod = MUTUAL_CHAP,
                                        .InitCHAPName = "host-five",
                                        .TargetCHAPName = "vault",
                                        .InitSecret = "initiator-secret",
                                        .TargetSecret = "vault-secret",
                                        .InitNameValid = 1,
                                        .TargetNameValid = 1,
                                        .InitSecretValid = 1,
                                        .TargetSecretValid = 1};
constexpr uint8_t MANUAL_LOGIN = 0, AUTOMATIC_LOGIN = 1;  // whether a port logs in to a target by itself

class ManagedIscsi : public ConvergedTest {
protected:
    ManagedIscsi() : ConvergedTest("cna-iscsi=10.62.0.2") {}

    // Returns the aliases of all targets. A "+" marks a connected target.
    std::vector<std::string> readTargets(uint8_t refresh = 0) const
    {
        const SizedList<_RM_ISCSI_TARGET_LIST> list(4);
        EXPECT_EQ(RM_iSCSI_GetTargets(host, FUNCTION, refresh, list), RM_STATUS_OK);
        std::vector<std::string> aliases;
        for (const _RM_ISCSI_TARGET& target : std::span(list->entries, list->num_entries))
            aliases.push_back(target.alias + std::string(target.flags & ISCSI_TARGET_CONNECTED ? "+" : ""));
        return aliases;
    }
    // Like readTargets(), but the port first requests new targets from its portals.
    std::vector<std::string> discoverTargets() const { return readTargets(1); }

    // Adds a portal that reports targets, with the default login options. If `auth` is null, the port logs in to the
    // portal without authentication.
    RM_STATUS addPortal(const RM_IP_INFO& portal, const _RM_ISCSI_AUTH_INFO* auth = nullptr) const
    {
        constexpr uint8_t UNTIL_RESTART = 0;
        return RM_iSCSI_AddSendTargetPortal(host, FUNCTION, &portal, UNTIL_RESTART, nullptr, auth);
    }

    // Logs in to a target. If `portal` is null, the port can use any portal. If `auth` is null, the authentication of
    // the target does not change.
    RM_STATUS logIn(const char* target, const RM_IP_INFO* portal = nullptr,
                    const _RM_ISCSI_AUTH_INFO* auth = nullptr) const
    {
        return RM_iSCSI_TargetLogin(host, FUNCTION, target, MANUAL_LOGIN, portal, nullptr, auth);
    }

    // Reads a list of addresses with the API function `read`, and returns the addresses as text.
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

    // Returns the session with this target. The test fails if there is no session, or more than one.
    _RM_ISCSI_SESSION_ID readSingleSession(const char* target) const
    {
        const SizedList<_RM_ISCSI_SESSION_LIST> list(1);
        EXPECT_EQ(RM_iSCSI_GetSessions(host, FUNCTION, target, list), RM_STATUS_OK);
        EXPECT_EQ(list->num_entries, 1u);
        return list->entries[0];
    }
};

}  // namespace

TEST_F(ManagedIscsi, ManagesATargetFromItsDiscoveryToItsRemoval)
{
    // This test follows the target "Vault" from its discovery to its removal. Expected values that the test does not
    // set are fixed values of the simulated adapter.

    // Change the names and the login options of the initiator.
    const _RM_ISCSI_LOGIN_INFO login{.InitialR2T = 1, .DataDigest = 1};
    const _RM_ISCSI_INITIATOR_PROPERTIES wanted = {
        .InitiatoriScsiName = "iqn.2001-04.com.example:new", .InitiatorAlias = "New", .login = login, .auth = MUTUAL};
    _RM_ISCSI_INITIATOR_PROPERTIES initiator{};
    _RM_ISCSI_DEFAULT_LOGIN_OPTIONS defaults{};
    ASSERT_EQ(RM_iSCSI_SetInitiatorProperties(host, FUNCTION, &wanted), RM_STATUS_OK);
    ASSERT_EQ(RM_iSCSI_GetInitiatorProperties(host, FUNCTION, &initiator, &defaults), RM_STATUS_OK);
    // The default name of the initiator contains the MAC address of the port, and cannot be changed.
    _RM_ISCSI_INITIATOR_PROPERTIES expectedInitiator = wanted;
    copyText(expectedInitiator.DefaultiScsiName, "iqn.2001-04.com.example:02-d0-f0-51-00-13");
    EXPECT_TRUE(bytesOf(initiator) == bytesOf(expectedInitiator)) << "the initiator must have the new properties";
    const _RM_ISCSI_DEFAULT_LOGIN_OPTIONS expectedDefaults{.login = login,
                                                           .MaxConnections = 4,
                                                           .MaxOutstandingR2T = 3,
                                                           .FirstBurstLength = 8192,
                                                           .MaxBurstLength = 262144,
                                                           .MaxRecvDataSegLength = 65536,
                                                           .DefaultTime2Wait = 5,
                                                           .DefaultTime2Retain = 20,
                                                           .ErrorRecoveryCycle = 2,
                                                           .DataPDUInOrder = 1};
    EXPECT_EQ(bytesOf(defaults), bytesOf(expectedDefaults));

    // Add a portal. It has a third target, but the port requests the targets of a portal only during a discovery. A "+"
    // marks the targets to which the port is connected.
    const RM_IP_INFO portal = parseIp("fd20::70", 3262);
    ASSERT_EQ(addPortal(portal), RM_STATUS_OK);
    EXPECT_EQ(addPortal(portal), RM_STATUS_ERROR_DUPLICATE);
    EXPECT_THAT(readAddresses(RM_iSCSI_GetSendTargetPortals), ElementsAre("192.168.20.50 3260", "fd20::70 3262"));
    EXPECT_THAT(readTargets(), ElementsAre("Database+", "Archive"));
    EXPECT_THAT(discoverTargets(), ElementsAre("Database+", "Archive", "Vault"));

    // Log in to this target, and read the session. Each part of the record must contain its values. Only the name of
    // the initiator, the authentication and DataDigest were set above.
    ASSERT_EQ(logIn(VAULT_TARGET), RM_STATUS_OK);
    EXPECT_THAT(readTargets(), ElementsAre("Database+", "Archive", "Vault+"));
    const _RM_ISCSI_SESSION_ID session = readSingleSession(VAULT_TARGET);
    EXPECT_EQ(text(session.portal), "fd20::70 3262");
    _RM_ISCSI_SESSION_INFO info{};
    ASSERT_EQ(RM_iSCSI_GetSessionInfo(host, FUNCTION, VAULT_TARGET, &session, &info), RM_STATUS_OK);
    EXPECT_STREQ(info.SessionInitiatorName, wanted.InitiatoriScsiName);
    EXPECT_STREQ(info.statistics.SessionTargetAlias, "Vault");
    EXPECT_EQ(text(info.connection.SourceIPAddress), "fd20::5 49154");
    EXPECT_EQ(info.login.MAXBurstLength, 131072u);
    EXPECT_EQ(info.login.DefaulttimeToRetain, 15);
    EXPECT_EQ(info.statistics.ResponsePDUs, 9098u);
    EXPECT_EQ(info.connection.TCPMSS, 1460u);
    EXPECT_EQ(info.connection.AuthenticationMethod, MUTUAL_CHAP);
    EXPECT_EQ(info.connection.DataDigest, 1);
    EXPECT_EQ(info.value, 0x4002D0F00002u);  // the meaning of this field is not known
    EXPECT_EQ(info.TSIH, 0x142);

    // Read the LUNs of another target, and the properties of the second LUN.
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
    EXPECT_THAT(discoverTargets(), ElementsAre("Database+", "Archive"));
    EXPECT_THAT(readAddresses(RM_iSCSI_GetSendTargetPortals), ElementsAre("192.168.20.50 3260"));

    // The statistics of the port must include the login and the logout above. Without them, the numbers would be 21 and
    // 90. Only the session with the target "Database" remains.
    _RM_ISCSI_PORT_STATISTICS statistics{};
    ASSERT_EQ(RM_iSCSI_GetPortStatistics(host, FUNCTION, &statistics), RM_STATUS_OK);
    EXPECT_EQ(statistics.SessionCount, 1u);
    EXPECT_EQ(statistics.LoginAcceptResponses, 22u);
    EXPECT_EQ(statistics.LogoutNormals, 91u);
    EXPECT_STREQ(statistics.LastFailureTargetName, "iqn.2001-04.com.example:locked");
}

TEST_F(ManagedIscsi, ReadsBackSettingsOfTargetsAndPortals)
{
    // Expected values that this test does not set are fixed values of the simulated adapter.
    //
    // Add a target. The automatic login fails because of a wrong secret, but the port has the new target.
    const RM_IP_INFO first = parseIp("192.168.20.70", 3260);
    _RM_ISCSI_AUTH_INFO wrong = MUTUAL, auth{};
    wrong.TargetSecret[0] = 'V';
    _RM_ISCSI_LOGIN_INFO wanted{.InitialR2T = 1, .ImmediateData = 1, .DataDigest = 1}, login{};
    EXPECT_EQ(RM_iSCSI_AddTarget(host, FUNCTION, AUTOMATIC_LOGIN, VAULT_TARGET, &first, &wanted, &wrong),
              RM_STATUS_ERROR_AUTHENTICATION);
    EXPECT_EQ(RM_iSCSI_AddTarget(host, FUNCTION, MANUAL_LOGIN, VAULT_TARGET, &first, nullptr, nullptr),
              RM_STATUS_ERROR_DUPLICATE);

    // Correct the secret. The login options do not change. The agent then ignores empty secrets.
    _RM_ISCSI_AUTH_INFO empty = MUTUAL;
    std::ranges::fill(empty.InitSecret, 0);
    std::ranges::fill(empty.TargetSecret, 0);
    ASSERT_EQ(RM_iSCSI_SetTargetLoginAuthProperties(host, FUNCTION, VAULT_TARGET, &MUTUAL, nullptr), RM_STATUS_OK);
    ASSERT_EQ(RM_iSCSI_SetTargetLoginAuthProperties(host, FUNCTION, VAULT_TARGET, &empty, nullptr), RM_STATUS_OK);
    ASSERT_EQ(RM_iSCSI_GetTargetLoginAuthProperties(host, FUNCTION, VAULT_TARGET, &auth, &login), RM_STATUS_OK);
    EXPECT_TRUE(bytesOf(auth) == bytesOf(MUTUAL)) << "the target must have the corrected secret";
    EXPECT_EQ(bytesOf(login), bytesOf(wanted));

    // A login through another portal adds this portal to the target.
    const RM_IP_INFO second = parseIp("fd20::70", 3262);
    ASSERT_EQ(logIn(VAULT_TARGET, &second), RM_STATUS_OK);
    const SizedList<_RM_ISCSI_TARGET_PORTAL_LIST> portals(2);
    ASSERT_EQ(RM_iSCSI_GetTargetPortals(host, FUNCTION, VAULT_TARGET, portals), RM_STATUS_OK);
    EXPECT_EQ(text(portals->entries[1].portal), "fd20::70 3262");
    EXPECT_EQ(portals->entries[1].group_tag, 14);
    EXPECT_EQ(portals->max_entries, 64u);

    // The time-out of a target (ETO) can be changed and read back.
    _RM_ISCSI_TARGET_INFO target{.ETO = 300};
    ASSERT_EQ(RM_iSCSI_SetTargetProperties(host, FUNCTION, VAULT_TARGET, &target), RM_STATUS_OK);
    target = {};
    ASSERT_EQ(RM_iSCSI_GetTargetProperties(host, FUNCTION, VAULT_TARGET, &target), RM_STATUS_OK);
    EXPECT_EQ(target.ETO, 300);
    EXPECT_EQ(target.ETO_max, 3600);
    EXPECT_EQ(target.num_portals, 2);

    // The properties of a portal can be changed and read back.
    const RM_IP_INFO known = parseIp("192.168.20.50", 3260);
    _RM_ISCSI_SEND_TARGET_PORTAL_PROPS properties{.portal = known, .login = wanted, .auth = MUTUAL, .value = 0x102},
        read{};
    ASSERT_EQ(RM_iSCSI_SetSendTargetPortalProperties(host, FUNCTION, &known, &properties), RM_STATUS_OK);
    ASSERT_EQ(RM_iSCSI_GetSendTargetPortalProperties(host, FUNCTION, &known, &read), RM_STATUS_OK);
    EXPECT_TRUE(bytesOf(read) == bytesOf(properties)) << "the portal must have the new properties";
}

TEST_F(ManagedIscsi, RefusesTargetNamesThatDoNotFitIntoARequest)
{
    // A request has space for 255 characters of a name. So the second name must not be shortened: it would become the
    // name of the first target, and RM_iSCSI_RemoveTarget() would remove the wrong target.
    const std::string longest(255, 'n'), tooLong = longest + "-other";
    const char* target = tooLong.c_str();
    const RM_IP_INFO portal = parseIp("192.168.20.70", 3260);
    ASSERT_EQ(RM_iSCSI_AddTarget(host, FUNCTION, MANUAL_LOGIN, longest.c_str(), &portal, nullptr, nullptr),
              RM_STATUS_OK);

    _RM_ISCSI_TARGET_INFO info{};
    _RM_ISCSI_AUTH_INFO auth{};
    _RM_ISCSI_LOGIN_INFO login{};
    const _RM_ISCSI_SESSION_ID session{};
    _RM_ISCSI_SESSION_INFO sessionInfo{};
    _RM_ISCSI_LUN_PROPERTIES lun{};
    constexpr uint32_t BOOTS = 1;
    const struct {
        const char* function;
        std::function<RM_STATUS()> call;
    } rows[] = {
        {"AddTarget", [&] { return RM_iSCSI_AddTarget(host, FUNCTION, 0, target, &portal, nullptr, nullptr); }},
        {"AddBootTarget", [&] { return RM_iSCSI_AddBootTarget(host, FUNCTION, 0, target, &portal, nullptr, nullptr); }},
        {"RemoveTarget", [&] { return RM_iSCSI_RemoveTarget(host, FUNCTION, target); }},
        {"GetTargetProperties", [&] { return RM_iSCSI_GetTargetProperties(host, FUNCTION, target, &info); }},
        {"SetTargetProperties", [&] { return RM_iSCSI_SetTargetProperties(host, FUNCTION, target, &info); }},
        {"GetTargetLoginAuthProperties",
         [&] { return RM_iSCSI_GetTargetLoginAuthProperties(host, FUNCTION, target, &auth, &login); }},
        {"SetTargetLoginAuthProperties",
         [&] { return RM_iSCSI_SetTargetLoginAuthProperties(host, FUNCTION, target, &auth, &login); }},
        {"GetTargetPortals",
         [&] { return RM_iSCSI_GetTargetPortals(host, FUNCTION, target, SizedList<_RM_ISCSI_TARGET_PORTAL_LIST>(1)); }},
        {"TargetLogin", [&] { return logIn(target); }},
        {"TargetLogout", [&] { return RM_iSCSI_TargetLogout(host, FUNCTION, target, &session); }},
        {"GetSessions",
         [&] { return RM_iSCSI_GetSessions(host, FUNCTION, target, SizedList<_RM_ISCSI_SESSION_LIST>(1)); }},
        {"GetSessionInfo", [&] { return RM_iSCSI_GetSessionInfo(host, FUNCTION, target, &session, &sessionInfo); }},
        {"SetBootSession", [&] { return RM_iSCSI_SetBootSession(host, FUNCTION, target, &session, BOOTS); }},
        {"GetLuns", [&] { return RM_iSCSI_GetLuns(host, FUNCTION, target, SizedList<_RM_ISCSI_LUN_LIST>(1)); }},
        {"GetLunProperties", [&] { return RM_iSCSI_GetLunProperties(host, FUNCTION, target, 0, &lun); }},
    };
    agent.sendOrder("forget");  // clears the list of received requests
    for (const auto& row : rows)
        EXPECT_EQ(row.call(), RM_STATUS_ERROR_PARAM_VALUE) << row.function;
    EXPECT_EQ(agent.query("opcodes"), "") << "no request must be sent";

    EXPECT_EQ(RM_iSCSI_RemoveTarget(host, FUNCTION, longest.c_str()), RM_STATUS_OK);
}

TEST_F(ManagedIscsi, CannotLogOutFromABootSession)
{
    // Add a target from which the remote host boots. The port logs in automatically.
    const RM_IP_INFO portal = parseIp("192.168.20.70", 3260);
    ASSERT_EQ(RM_iSCSI_AddBootTarget(host, FUNCTION, AUTOMATIC_LOGIN, VAULT_TARGET, &portal, nullptr, &MUTUAL),
              RM_STATUS_OK);
    const _RM_ISCSI_SESSION_ID session = readSingleSession(VAULT_TARGET);
    _RM_ISCSI_SESSION_INFO info{};
    ASSERT_EQ(RM_iSCSI_GetSessionInfo(host, FUNCTION, VAULT_TARGET, &session, &info), RM_STATUS_OK);
    EXPECT_EQ(info.iScsiBoot, 1);

    // The session can be ended only after it is no longer a boot session. Until then, RM_iSCSI_TargetLogout() returns
    // RM_STATUS_ERROR_VIRTUAL_WWPN. For iSCSI ports, this status means that the session is needed for booting.
    constexpr uint8_t NO_BOOT_SESSION = 0;
    EXPECT_EQ(RM_iSCSI_TargetLogout(host, FUNCTION, VAULT_TARGET, &session), RM_STATUS_ERROR_VIRTUAL_WWPN);
    ASSERT_EQ(RM_iSCSI_SetBootSession(host, FUNCTION, VAULT_TARGET, &session, NO_BOOT_SESSION), RM_STATUS_OK);
    EXPECT_EQ(RM_iSCSI_TargetLogout(host, FUNCTION, VAULT_TARGET, &session), RM_STATUS_OK);
}

TEST_F(ManagedIscsi, EncryptsSecretsAndDoesNotLogThem)
{
    // Make all calls that send or receive secrets, with the whole log enabled. The port already has this portal, so
    // addPortal() fails below. But its request also contains secrets.
    const RM_IP_INFO portal = parseIp("192.168.20.50", 3260);
    _RM_ISCSI_INITIATOR_PROPERTIES initiator{.auth = MUTUAL};
    _RM_ISCSI_SEND_TARGET_PORTAL_PROPS properties{.auth = MUTUAL};
    _RM_ISCSI_DEFAULT_LOGIN_OPTIONS defaults;
    _RM_ISCSI_AUTH_INFO auth = MUTUAL;
    // Only the first 16 bytes of a field are encrypted. The library must not send the bytes behind them.
    for (auto* field : {&initiator.auth.InitSecret, &initiator.auth.TargetSecret})
        for (size_t i = 17; i < sizeof *field; ++i)
            (*field)[i] = "secret"[i % 6];
    const std::string log = captureLog(UINT32_MAX, [&] {
        for (int twice = 0; twice < 2; ++twice)  // the two requests are compared below
            EXPECT_EQ(RM_iSCSI_SetTargetLoginAuthProperties(host, FUNCTION, ARCHIVE_TARGET, &auth, nullptr),
                      RM_STATUS_OK);
        EXPECT_EQ(RM_iSCSI_SetInitiatorProperties(host, FUNCTION, &initiator), RM_STATUS_OK);
        EXPECT_EQ(RM_iSCSI_SetSendTargetPortalProperties(host, FUNCTION, &portal, &properties), RM_STATUS_OK);
        EXPECT_EQ(addPortal(portal, &auth), RM_STATUS_ERROR_DUPLICATE);
        EXPECT_EQ(RM_iSCSI_AddTarget(host, FUNCTION, MANUAL_LOGIN, VAULT_TARGET, &portal, nullptr, &auth),
                  RM_STATUS_OK);
        EXPECT_EQ(logIn(VAULT_TARGET, nullptr, &auth), RM_STATUS_OK);
        EXPECT_EQ(RM_iSCSI_GetInitiatorProperties(host, FUNCTION, &initiator, &defaults), RM_STATUS_OK);
        EXPECT_EQ(RM_iSCSI_GetSendTargetPortalProperties(host, FUNCTION, &portal, &properties), RM_STATUS_OK);
        EXPECT_EQ(RM_iSCSI_GetTargetLoginAuthProperties(host, FUNCTION, VAULT_TARGET, &auth, &defaults.login),
                  RM_STATUS_OK);
    });

    // All secrets contain the word "secret", which no request may contain. The library must encrypt a copy of the
    // caller's record. Otherwise, the second request would contain the secrets in another form than the first one.
    const std::vector<std::string> requests = agent.receivedRequests();
    EXPECT_TRUE(requests[0].substr(CT_GS3_HEADER_SIZE) == requests[1].substr(CT_GS3_HEADER_SIZE))
        << "the first two requests must be equal";
    for (const std::string& request : requests)
        EXPECT_EQ(request.find("secret"), std::string::npos) << "opcode " << readOpcode(request);

    // The log must contain the first request, which has the opcode 0x317.
    EXPECT_NE(log.find(" 0317"), std::string::npos);

    // The log must contain neither a secret nor its encrypted form. Requests are logged as 32-bit words, in one of the
    // two byte orders.
    constexpr size_t AUTHENTICATION = 272;  // offset of the authentication record in the payload
    constexpr size_t SECRET = 1284;         // offset of a secret in this record
    const std::string encrypted = requests[0].substr(CT_GS3_HEADER_SIZE + AUTHENTICATION + SECRET, 4);
    const auto isInLog = [&](const std::string& word) {
        const std::string reversed(word.rbegin(), word.rend());
        return strcasestr(log.c_str(), formatHex(word).c_str()) || strcasestr(log.c_str(), formatHex(reversed).c_str());
    };
    // The two secrets in MUTUAL end with the 32-bit word "cret".
    EXPECT_FALSE(isInLog("cret")) << "the log must not contain this part of a secret as a word";
    EXPECT_FALSE(isInLog(encrypted)) << "the log must not contain the first word of an encrypted secret";
    EXPECT_EQ(log.find("secret"), std::string::npos);
}

TEST_F(ManagedIscsi, RefusesSecretsThatAreTooLong)
{
    // Agents use only 16 bytes of a secret. With the beginning of a longer secret, the next login would fail.
    constexpr uint32_t NO_CHAP = 0, ONE_WAY_CHAP = 1;
    const auto setAuthentication = [&](uint32_t method, bool areSecretsValid, const char* initSecret,
                                       const char* targetSecret) {
        _RM_ISCSI_AUTH_INFO auth = MUTUAL;
        auth.AuthMethod = method;
        auth.InitSecretValid = auth.TargetSecretValid = areSecretsValid;
        strcpy(reinterpret_cast<char*>(auth.InitSecret), initSecret);
        strcpy(reinterpret_cast<char*>(auth.TargetSecret), targetSecret);
        return RM_iSCSI_SetTargetLoginAuthProperties(host, FUNCTION, ARCHIVE_TARGET, &auth, nullptr);
    };
    constexpr char LONGEST[] = "sixteen-letters!", TOO_LONG[] = "seventeen-letters";
    agent.replyNormally();  // forgets the requests
    EXPECT_EQ(setAuthentication(MUTUAL_CHAP, true, TOO_LONG, LONGEST), RM_STATUS_ERROR_PARAM_VALUE);
    EXPECT_EQ(setAuthentication(MUTUAL_CHAP, true, LONGEST, TOO_LONG), RM_STATUS_ERROR_PARAM_VALUE);
    EXPECT_EQ(setAuthentication(ONE_WAY_CHAP, true, LONGEST, TOO_LONG), RM_STATUS_ERROR_PARAM_VALUE);
    _RM_ISCSI_AUTH_INFO whole = MUTUAL;
    memset(whole.TargetSecret, 's', sizeof whole.TargetSecret);
    EXPECT_EQ(RM_iSCSI_SetTargetLoginAuthProperties(host, FUNCTION, ARCHIVE_TARGET, &whole, nullptr),
              RM_STATUS_ERROR_PARAM_VALUE)
        << "whole field";
    EXPECT_TRUE(agent.receivedRequests().empty()) << "no request must contain a shortened secret";

    // A secret that is not used can have any length. Otherwise, a program could not write a record that it has read.
    EXPECT_EQ(setAuthentication(MUTUAL_CHAP, true, LONGEST, LONGEST), RM_STATUS_OK);
    EXPECT_EQ(setAuthentication(MUTUAL_CHAP, false, TOO_LONG, TOO_LONG), RM_STATUS_OK);
    EXPECT_EQ(setAuthentication(ONE_WAY_CHAP, true, TOO_LONG, LONGEST), RM_STATUS_OK);
    EXPECT_EQ(setAuthentication(NO_CHAP, true, TOO_LONG, TOO_LONG), RM_STATUS_OK);
}

TEST_F(ManagedIscsi, ReturnsTheNeededCapacityOfLists)
{
    // Both helpers read a list with the API function `read`. readNeededCapacity() expects that the list is too small.
    const auto readList = [&]<typename List>(const SizedList<List>& list, auto read, auto... target) -> RM_STATUS {
        return read(host, FUNCTION, target..., list);
    };
    const auto readNeededCapacity = [&]<typename List>(const SizedList<List>& list, auto read, auto... target) {
        EXPECT_EQ(readList(list, read, target...), RM_STATUS_ERROR_MORE_DATA);
        return list->num_entries;
    };

    // The lists are too small. The expected result is the number of entries that the simulated adapter has.
    EXPECT_EQ(readNeededCapacity(SizedList<_RM_ISCSI_SEND_TARGET_PORTAL_LIST>(0), RM_iSCSI_GetSendTargetPortals), 1u);
    EXPECT_EQ(
        readNeededCapacity(SizedList<_RM_ISCSI_TARGET_PORTAL_LIST>(0), RM_iSCSI_GetTargetPortals, DATABASE_TARGET), 1u);
    EXPECT_EQ(readNeededCapacity(SizedList<_RM_ISCSI_SESSION_LIST>(0), RM_iSCSI_GetSessions, DATABASE_TARGET), 1u);
    EXPECT_EQ(readNeededCapacity(SizedList<_RM_ISCSI_LUN_LIST>(1), RM_iSCSI_GetLuns, DATABASE_TARGET), 2u);
    EXPECT_EQ(readNeededCapacity(SizedList<_RM_ISNS_SERVER_LIST>(0), RM_iSCSI_GetiSNSServers), 1u);
    EXPECT_EQ(readNeededCapacity(SizedList<_RM_ARP_TABLE>(1), RM_Ini_GetARPTable), 2u);
    EXPECT_EQ(readNeededCapacity(SizedList<_RM_ROUTE_TABLE>(0), RM_Ini_GetRouteTable), 1u);

    // Lists with a capacity above the limit are rejected. The limits are 128 portals, 64 portals of a target, 64
    // sessions and 512 LUNs.
    constexpr RM_STATUS TOO_LARGE = RM_STATUS_ERROR_PARAM_VALUE;
    EXPECT_EQ(readList(SizedList<_RM_ISCSI_SEND_TARGET_PORTAL_LIST>(129), RM_iSCSI_GetSendTargetPortals), TOO_LARGE);
    EXPECT_EQ(readList(SizedList<_RM_ISCSI_TARGET_PORTAL_LIST>(65), RM_iSCSI_GetTargetPortals, DATABASE_TARGET),
              TOO_LARGE);
    EXPECT_EQ(readList(SizedList<_RM_ISCSI_SESSION_LIST>(65), RM_iSCSI_GetSessions, DATABASE_TARGET), TOO_LARGE);
    EXPECT_EQ(readList(SizedList<_RM_ISCSI_LUN_LIST>(513), RM_iSCSI_GetLuns, DATABASE_TARGET), TOO_LARGE);
    EXPECT_EQ(readList(SizedList<_RM_ISCSI_LUN_LIST>(512), RM_iSCSI_GetLuns, ARCHIVE_TARGET), RM_STATUS_OK);

    // The agent reports three entries more than it sends. So even with the needed capacity, the call fails, because
    // entries are missing in the reply.
    agent.sendOrder("surplus 3");
    EXPECT_EQ(readNeededCapacity(SizedList<_RM_ISCSI_SESSION_LIST>(2), RM_iSCSI_GetSessions, DATABASE_TARGET), 4u);
    EXPECT_EQ(readNeededCapacity(SizedList<_RM_ARP_TABLE>(2), RM_Ini_GetARPTable), 5u);
    EXPECT_EQ(readList(SizedList<_RM_ARP_TABLE>(5), RM_Ini_GetARPTable), RM_STATUS_ERROR_BAD_DATA);
}

// ---- Network

TEST_F(ManagedIscsi, SetsReadsAndPingsAddresses)
{
    // Read the settings of the simulated port.
    _RM_NIC_CONFIG config{};
    ASSERT_EQ(RM_Ini_GetNetworkProperties(host, FUNCTION, &config), RM_STATUS_OK);
    EXPECT_EQ(text(config.Ipv6RoutableAddress2), "fd21::5");

    // Change the address of the port. The new address needs a gateway in the same network.
    config.IPAddress = parseIp("10.9.0.5");
    EXPECT_EQ(RM_Ini_SetNetworkProperties(host, FUNCTION, &config), RM_STATUS_ERROR_PARAM_VALUE);
    config.Gateway = parseIp("10.9.0.1");
    config.VLANID = 0x102;
    ASSERT_EQ(RM_Ini_SetNetworkProperties(host, FUNCTION, &config), RM_STATUS_OK);

    // The agent does not support the request for all network settings. So an older request without IPv6 is sent.
    agent.sendOrder("forget");  // clears the list of received requests
    agent.sendOrder(formatRefuseOrder(opcodes::NETWORK_SETTINGS, {.reason = REASON_UNKNOWN_COMMAND}));
    constexpr uint8_t UNCHANGED = 0x5A;
    _RM_NIC_CONFIG read;
    memset(&read, UNCHANGED, sizeof read);
    ASSERT_EQ(RM_Ini_GetNetworkProperties(host, FUNCTION, &read), RM_STATUS_OK);
    EXPECT_EQ(agent.query("opcodes"), std::string(opcodes::NETWORK_SETTINGS) + "\n" + opcodes::IPV4_SETTINGS + "\n");

    // The record contains the IPv4 addresses and the VLAN, up to byte 72. Of the fields for IPv6, which begin at byte
    // 80, only Ipv6Available changes.
    constexpr size_t IPV4_SIZE = 72, IPV6_BEGIN = 80;
    EXPECT_EQ(formatHex(bytesOf(read).substr(0, IPV4_SIZE)), formatHex(bytesOf(config).substr(0, IPV4_SIZE)));
    EXPECT_EQ(read.Ipv6Available, 0);
    read.Ipv6Available = UNCHANGED;  // so that all fields for IPv6 can be compared at once
    EXPECT_EQ(bytesOf(read).substr(IPV6_BEGIN), std::string(sizeof read - IPV6_BEGIN, char(UNCHANGED)));

    // Ping the gateway.
    uint8_t hasReplied = 9;
    EXPECT_EQ(RM_Ping(host, FUNCTION, &config.Gateway, &hasReplied), RM_STATUS_OK);
    EXPECT_EQ(hasReplied, 1);

    // The agent cannot be reached, because no program uses this TCP port.
    constexpr uint16_t UNUSED_TCP_PORT = 9;
    EXPECT_EQ(RM_Ping(agent.host(UNUSED_TCP_PORT), FUNCTION, &config.Gateway, &hasReplied),
              RM_STATUS_ERROR_SERVICE_NOT_RESPONDING);
    EXPECT_EQ(hasReplied, 0);
}

TEST_F(ManagedIscsi, APortWithoutIpv6ClearsIpv6AvailableInAReusedRecord)
{
    // The caller reads the settings of a port with IPv6, and then uses the same record for a port without IPv6.
    _RM_NIC_CONFIG config{};
    ASSERT_EQ(RM_Ini_GetNetworkProperties(host, FUNCTION, &config), RM_STATUS_OK);
    ASSERT_EQ(config.Ipv6Available, 1);

    // The agent sends an unused word, and then settings whose bytes are all 0.
    agent.sendOrder(formatOrderToReplyWithPayload(opcodes::NETWORK_SETTINGS,
                                                  PAYLOAD_MARK + formatWord(0) + formatZeros(sizeof config)));
    ASSERT_EQ(RM_Ini_GetNetworkProperties(host, FUNCTION, &config), RM_STATUS_OK);
    EXPECT_EQ(config.Ipv6Available, 0);
}

TEST_F(ManagedIscsi, ReadsBackNetworkTablesIsnsServersAndBandwidthLimits)
{
    // An entry of the ARP table can be added, read and deleted. The table already has two other entries.
    const _RM_ARP_TABLE_ENTRY neighbour{parseIp("192.168.20.77"), {{6, 5, 4, 3, 2, 1}}};
    const SizedList<_RM_ARP_TABLE> neighbours(3);
    ASSERT_EQ(RM_Ini_AddARPTableEntry(host, FUNCTION, &neighbour), RM_STATUS_OK);
    ASSERT_EQ(RM_Ini_GetARPTable(host, FUNCTION, neighbours), RM_STATUS_OK);
    EXPECT_EQ(bytesOf(neighbours->entries[2]), bytesOf(neighbour));
    EXPECT_EQ(RM_Ini_DeleteARPTableEntry(host, FUNCTION, &neighbour), RM_STATUS_OK);
    EXPECT_EQ(RM_Ini_DeleteARPTableEntry(host, FUNCTION, &neighbour), RM_STATUS_ERROR_NO_ENTITY);

    // Add, read and delete an entry of the routing table: a number, a network, its mask and a gateway. The table
    // already has another entry.
    const _RM_ROUTE_TABLE_ENTRY route{
        1, {0xFD, 0x30}, {0xFF, 0xFF}, {0xFD, 0x20, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 2}};
    const SizedList<_RM_ROUTE_TABLE> routes(2);
    ASSERT_EQ(RM_Ini_AddRouteTableEntry(host, FUNCTION, &route), RM_STATUS_OK);
    ASSERT_EQ(RM_Ini_GetRouteTable(host, FUNCTION, routes), RM_STATUS_OK);
    EXPECT_EQ(bytesOf(routes->entries[1]), bytesOf(route));
    EXPECT_EQ(RM_Ini_DeleteRouteTableEntry(host, FUNCTION, &routes->entries[0]), RM_STATUS_OK);
    ASSERT_EQ(RM_Ini_GetRouteTable(host, FUNCTION, routes), RM_STATUS_OK);
    EXPECT_EQ(routes->num_entries, 1u);

    // iSNS servers can be added, discovered and removed. The port already has one server, and discovers another one.
    const RM_IP_INFO known = parseIp("192.168.20.8", 3205), added = parseIp("fd20::8", 3207);
    uint8_t state = 0;
    EXPECT_EQ(RM_iSCSI_AddiSNSServer(host, FUNCTION, &added), RM_STATUS_OK);
    EXPECT_EQ(RM_iSCSI_DiscoveriSNSServersViaDHCP(host, FUNCTION), RM_STATUS_OK);
    EXPECT_EQ(RM_iSCSI_RemoveiSNSServer(host, FUNCTION, &known), RM_STATUS_OK);
    EXPECT_THAT(readAddresses(RM_iSCSI_GetiSNSServers), ElementsAre("fd20::8 3207", "192.168.20.9 3206"));
    EXPECT_EQ(RM_iSCSI_SetiSNSState(host, FUNCTION, 1), RM_STATUS_OK);
    EXPECT_EQ(RM_iSCSI_GetiSNSState(host, FUNCTION, &state), RM_STATUS_OK);
    EXPECT_EQ(state, 1);

    // The limits for the quality of service. A record of kind 2 contains only the last two limits. So the fields for
    // kind 1, MaxBitsPerSecond and `value`, must not change.
    constexpr uint16_t UNCHANGED = 9;
    const _RM_QOS_INFO limits{.valid = 1, .kind = 2, .MaxBytesPerSecond = 0x102, .MaxIOsPerSecond = 0x304};
    _RM_QOS_INFO read{.valid = 9, .kind = 9, .MaxBitsPerSecond = UNCHANGED, .value = UNCHANGED};
    ASSERT_EQ(RM_SetQoS(host, FUNCTION, &limits), RM_STATUS_OK);
    ASSERT_EQ(RM_GetQoS(host, FUNCTION, &read), RM_STATUS_OK);
    const _RM_QOS_INFO expected{.valid = 1,
                                .kind = 2,
                                .MaxBitsPerSecond = UNCHANGED,
                                .value = UNCHANGED,
                                .MaxBytesPerSecond = 0x102,
                                .MaxIOsPerSecond = 0x304};
    EXPECT_EQ(bytesOf(read), bytesOf(expected));
}
