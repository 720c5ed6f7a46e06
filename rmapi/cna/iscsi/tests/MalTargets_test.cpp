// Tests the functions that read and change iSCSI initiators, discovery portals, targets and sessions.
#include "rmapi/cna/iscsi/MalTargets.h"

#include "common/Bytes.h"
#include "rmapi/cna/iscsi/IscsiLookups.h"
#include "rmapi/cna/iscsi/IscsiRecords.h"
#include "simulation/testing/MalOperations.h"

using namespace converged;

namespace {

// "Vault" is a storage system that the simulated network contains, but that is not in the initiator's list of targets
// yet.
constexpr MAL_IpAddress VAULT = {{192, 168, 20, 70}, {{0xFD, 0x20, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0x70}}};
constexpr char VAULT_IPV6[] = "fd20:0000:0000:0000:0000:0000:0000:0070";
constexpr MAL_AuthOptions VAULT_CHAP = {"mutual chap", "host-five", "initiator-secret", "vault", "vault-secret"};
constexpr MAL_LoginRequest ANY_PORTAL = {.PortNumber = MAL_NOT_GIVEN, .value = MAL_NOT_GIVEN};

// The status of an operation, and the writes and actions that the service received, for example "ETO=30".
using Outcome = std::pair<RM_STATUS, std::string>;

class MalTargets : public MalOperations {
protected:
    service::Node& node(std::string_view path) { return service.at(INITIATOR).at(path); }
    Outcome withRequests(RM_STATUS status) { return {status, service.takeChanges()}; }

    // The initiator has two targets, "database" (with a session) and "archive", and one discovery portal.
    const int32_t physical = tag(ISCSI), initiator = tag(INITIATOR);
    const int32_t database = node("Target2").tag(), archive = node("Target5").tag();
    const int32_t session = node("Target2/Session0").tag(), portal = node("Discovery/SendTargetPortal1").tag();
    MAL_AddTargetRequest vault = {"iqn.2001-04.com.example:vault", VAULT, 3262, 1, -1, MAL_IPV6};
};

}  // namespace

TEST_F(MalTargets, ReadsAndWritesThePhysicalFunction)
{
    constexpr size_t DEVICE_ID = 2;  // the offset of the device id in the PCI configuration
    auto all = createUntouchedRecord<MAL_IscsiPhysicalProperties>();
    ASSERT_EQ(MAL_GetiSCSIPhysicalProperties(physical, &all), RM_STATUS_OK);
    EXPECT_EQ(unreadProperties(service.at(ISCSI), {"", "PCI", "Driver"}), Names{});
    EXPECT_EQ((std::array{all.DefaultETO, all.LDTO, all.iSCSIBIOSEnable, all.vnic.vNICEnabled}),
              (std::array{90, 25, 1, 0}));
    EXPECT_EQ(loadLe<uint16_t>(all.pciConfig + DEVICE_ID), 0x712);

    // Values that are not available are -1. The function also works without a network.
    service.at(ISCSI).set("DefaultETO", "N/A");
    service.at(ISCSI).set("LDTO", "n/a");
    hideName("Network");
    ASSERT_EQ(MAL_GetiSCSIPhysicalProperties(physical, &all), RM_STATUS_OK);
    EXPECT_EQ(std::pair(all.DefaultETO, all.LDTO), std::pair(-1, -1));

    MAL_IscsiStatistics statistics{};
    ASSERT_EQ(MAL_GetiSCSIStatistics(physical, &statistics), RM_STATUS_OK);
    EXPECT_EQ(unreadProperties(service.at(ISCSI), {"iSCSIStatistics"}), Names{});
    EXPECT_EQ(statistics.SessionFormatErrors, 220);

    // The boot BIOS can be enabled (1) or disabled (0).
    service.clearCalls();
    const std::pair<int32_t, Outcome> settings[] = {
        {0, {RM_STATUS_OK, "iSCSIBIOSEnable=no"}},
        {-1, {RM_STATUS_ERROR_PARAM_VALUE, ""}},
    };
    for (const auto& [enableBios, expected] : settings)
        EXPECT_EQ(withRequests(MAL_SetiSCSIPhysicalProperties(physical, &enableBios)), expected);
}

TEST_F(MalTargets, ReadsAndWritesTheInitiator)
{
    // An empty alias is written, an empty name is not.
    const MAL_InitiatorName empty = {}, newName = {"iqn.2020-01.example:new", "New"};
    EXPECT_EQ(withRequests(MAL_SetiSCSILogicalProperties(initiator, &empty)), Outcome(RM_STATUS_OK, "InitiatorAlias="));
    EXPECT_EQ(MAL_SetiSCSILogicalProperties(initiator, &newName), RM_STATUS_OK);

    auto all = createUntouchedRecord<MAL_IscsiLogicalProperties>();
    ASSERT_EQ(MAL_GetiSCSILogicalProperties(initiator, &all), RM_STATUS_OK);
    EXPECT_EQ(unreadProperties(node(""), {"", "InitiatoriSCSIName", "InitiatorDefaultLoginOptions", "iSCSIQoS",
                                          "InitiatorLoginOptions/Authentication"}),
              Names{});
    EXPECT_STREQ(all.name.InitiatoriSCSIName, newName.InitiatoriSCSIName);
    EXPECT_EQ(std::string(all.login.InitialR2T) + all.defaults.login.InitialR2T + all.auth.AuthenticationMethod,
              "NoYesNone");
    EXPECT_EQ((std::array{all.defaults.MaxBurstLength, all.qos.MaxIosPerSecond, all.Enabled, all.unused}),
              (std::array{262144, 40000, 1, UNTOUCHED}));

    // If one limit is missing, all limits are 0.
    hideName("MinBitsPerSecond");
    ASSERT_EQ(MAL_GetiSCSILogicalProperties(initiator, &all), RM_STATUS_OK);
    EXPECT_EQ(all.qos.MaxIosPerSecond, 0);

    // The adapter is busy when a login option is read.
    failAsBusy("MaxConnections");
    EXPECT_EQ(MAL_GetiSCSILogicalProperties(initiator, &all), RM_STATUS_ERROR_HBA_BUSY);
}

TEST_F(MalTargets, WritesAllLoginOptionsAlsoAfterARefusal)
{
    // The service refuses the header digest MD5. A refusal of InitialR2T is not a failure.
    const MAL_LoginOptions wrongDigest = {"Yes", "", "MD5", "CRC32C"}, wrongR2T = {"Maybe", "No"};
    EXPECT_EQ(withRequests(MAL_SetTargetLoginOptions(archive, &wrongDigest)),
              Outcome(RM_STATUS_ERROR_MAL, "DataDigest=CRC32C HeaderDigest=MD5 InitialR2T=Yes"));
    EXPECT_EQ(withRequests(MAL_SetSendTargetPortalLoginOptions(portal, &wrongR2T)),
              Outcome(RM_STATUS_OK, "ImmediateData=No InitialR2T=Maybe"));

    MAL_SendTargetPortalProperties properties{};
    ASSERT_EQ(MAL_GetSendTargetPortalProperties(portal, &properties), RM_STATUS_OK);
    EXPECT_EQ(std::string(properties.login.ImmediateData) + properties.auth.AuthenticationMethod, "NoNone");
}

TEST_F(MalTargets, KeepsTheChapOptionsThatAreNotGiven)
{
    MAL_AuthOptions unterminatedSecret = {"Mutual CHAP"};
    memset(unterminatedSecret.InitiatorSecret, 's', sizeof unterminatedSecret.InitiatorSecret);
    const Outcome refused(RM_STATUS_ERROR_PARAM_VALUE, "");
    const std::pair<MAL_AuthOptions, Outcome> steps[] = {
        // Unknown methods, and secrets with a wrong length
        {{""}, refused},
        {{"Kerberos"}, refused},
        {{"Mutual CHAP", "", "eleven-char"}, refused},
        {{"One-Way CHAP", "", "", "", "seventeen-letters"}, refused},
        {unterminatedSecret, refused},

        // Each step keeps the options of the steps before, until CHAP is deleted.
        {{"One-Way CHAP", "", "", "other"}, {RM_STATUS_OK, "ConfigureCHAP(One-Way CHAP,~,~,other,archive-secret)"}},
        {{"Mutual CHAP", "me", "twelve-chars"},
         {RM_STATUS_OK, "ConfigureCHAP(Mutual CHAP,me,twelve-chars,other,archive-secret)"}},
        {{"none", "me"}, {RM_STATUS_OK, "DeleteCHAP(~)"}},
        {{"One-Way CHAP"}, {RM_STATUS_OK, "ConfigureCHAP(One-Way CHAP,~,~,~,~)"}},
    };
    for (const auto& [options, expected] : steps)
        EXPECT_EQ(withRequests(MAL_SetTargetAuthOptions(archive, &options)), expected);
}

TEST_F(MalTargets, AddsEachDiscoveryPortalOnceAndDeletesIt)
{
    // A portal needs an address and a TCP port, and can be added only once.
    const MAL_PortalRequest request = {VAULT, 3262, MAL_IPV6}, noPort = {VAULT, MAL_NOT_GIVEN},
                            noAddress = {{{1, 2, 3, 4}}, 1, MAL_IPV6};
    EXPECT_EQ(MAL_AddSendTargetPortal(initiator, &noPort), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(MAL_AddSendTargetPortal(initiator, &noAddress), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(MAL_AddSendTargetPortal(initiator, &request), RM_STATUS_OK);
    EXPECT_EQ(MAL_AddSendTargetPortal(initiator, &request), RM_STATUS_ERROR_DUPLICATE);

    // The new portal reports a new target.
    EXPECT_EQ(MAL_RefreshTargets(initiator), RM_STATUS_OK);
    EXPECT_EQ(node("Target6").text("TargetAlias"), "Vault");

    // Both portals are listed, one with an IPv4 address and one with an IPv6 address.
    std::vector<MAL_SendTargetPortal> portals(64);
    uint32_t count = 64;
    ASSERT_EQ(MAL_GetSendTargetPortals(initiator, &count, portals.data()), RM_STATUS_OK);
    ASSERT_EQ(count, 2u);
    EXPECT_EQ(malAddressText(portals[0].address, portals[0].flags) + " " + malMacText(portals[0].PortMacAddress),
              "192.168.20.50 02-d0-f0-51-00-13");
    EXPECT_STREQ(portals[1].address.v6.text, VAULT_IPV6);
    EXPECT_EQ(std::pair(portals[1].PortNumber, portals[1].flags), std::pair(3262, MAL_IPV6));

    // The old portal can be deleted once. The new portal remains.
    EXPECT_EQ(MAL_DelSendTargetPortal(initiator, portal), RM_STATUS_OK);
    EXPECT_EQ(MAL_DelSendTargetPortal(initiator, portal), RM_STATUS_ERROR_PARAM_VALUE);
    EXPECT_EQ(node("Discovery").childrenOfType("SendTargetPortal").front()->text("IpAddress"), "fd20::70");
}

TEST_F(MalTargets, ReadsNoMorePortalsThanFit)
{
    // The initiator and a target have more portals than the buffers.
    for (uint32_t port = 1; port < 200; ++port) {
        service::addSendTargetPortal(node(""), {"10.0.0.1", port});
        service::addTargetPortal(node("Target5"), {"10.0.0.1", port});
    }

    // The buffer for discovery portals needs at least 64 entries. Not more than 128 are filled.
    const struct {
        uint32_t capacity;
        RM_STATUS status;
        uint32_t count;
    } cases[] = {{63, RM_STATUS_ERROR_SMALL_BUFFER, 63}, {64, RM_STATUS_OK, 64}, {1024, RM_STATUS_OK, 128}};
    for (const auto& row : cases) {
        std::vector<MAL_SendTargetPortal> portals(row.count);
        uint32_t count = row.capacity;
        EXPECT_EQ(MAL_GetSendTargetPortals(initiator, &count, portals.data()), row.status);
        EXPECT_EQ(count, row.count);
    }

    // The record of a target has entries for 64 portals. The members after these entries are not overwritten.
    MAL_TargetProperties target{};
    ASSERT_EQ(MAL_GetTargetProperties(archive, &target), RM_STATUS_OK);
    EXPECT_EQ(target.portals[63].TargetPortNumber, 63);
    EXPECT_STREQ(target.login.InitialR2T, "No");
}

TEST_F(MalTargets, FindsADiscoveryPortalByItsAddressAndTcpPort)
{
    // Two portals have similar IPv6 addresses.
    for (const char* address : {"fd20::1", "fd20::70"})
        service::addSendTargetPortal(node(""), {address, 3260});
    RM_IP_INFO wanted = {{}, 3260, RM_IP_V6};
    memcpy(wanted.address, VAULT.v6.bytes, sizeof wanted.address);
    uint32_t tags[MAL_MAX_INSTANCES], index = 0;
    ASSERT_EQ(iSCSI_getSendTargetPortalTag(initiator, &wanted, tags, &index), RM_STATUS_OK);
    EXPECT_EQ(int32_t(tags[index]), node("Discovery/SendTargetPortal3").tag());

    // The first portal has an IPv4 address. A portal with a different TCP port or address is not found, and the index
    // keeps its value.
    const std::pair<RM_IP_INFO, RM_STATUS> cases[] = {
        {{{192, 168, 20, 50}, 3260}, RM_STATUS_OK},
        {{{192, 168, 20, 50}, 3261}, RM_STATUS_ERROR},
        {{{}, 3260}, RM_STATUS_ERROR},
    };
    for (const auto& [other, status] : cases)
        EXPECT_EQ(iSCSI_getSendTargetPortalTag(initiator, &other, tags, &index), status);
    EXPECT_EQ(index, 0u);
}

TEST_F(MalTargets, AddsATargetLogsInAndDeletesIt)
{
    // A target needs a TCP port, and can be added only once.
    MAL_AddTargetRequest noPort = {"iqn.x", VAULT, 0};
    EXPECT_EQ(withRequests(MAL_AddTarget(initiator, &noPort)), Outcome(RM_STATUS_ERROR_PARAM_VALUE, ""));
    ASSERT_EQ(withRequests(MAL_AddTarget(initiator, &vault)),
              Outcome(RM_STATUS_OK, std::string("AddTarget(") + vault.name + "," + VAULT_IPV6 + ",3262,True)"));
    const int32_t target = vault.tag, eto = 30;
    EXPECT_EQ(MAL_AddTarget(initiator, &vault), RM_STATUS_ERROR_DUPLICATE);

    // The target gets a second portal, and a new time-out (ETO).
    const MAL_TargetPortal secondPortal = {VAULT, 3260}, portalWithoutTcpPort = {VAULT, 0};
    EXPECT_EQ(MAL_AddTargetPortalToTarget(target, &portalWithoutTcpPort), RM_STATUS_ERROR_PARAM_VALUE);
    EXPECT_EQ(MAL_AddTargetPortalToTarget(target, &secondPortal), RM_STATUS_OK);
    EXPECT_EQ(MAL_AddTargetPortalToTarget(target, &secondPortal), RM_STATUS_ERROR_DUPLICATE);
    EXPECT_EQ(MAL_SetTargetProperties(target, &eto), RM_STATUS_OK);

    // Logging in needs the right CHAP secret.
    service.clearCalls();
    EXPECT_EQ(withRequests(MAL_TargetLogin(target, &ANY_PORTAL)),
              Outcome(RM_STATUS_ERROR_AUTHENTICATION, "Login(~,~,~,~,False)"));
    const MAL_AuthOptions wrongSecret = {"Mutual CHAP", "host-five", "another-secret"};
    EXPECT_EQ(MAL_SetTargetAuthOptions(target, &wrongSecret), RM_STATUS_OK);
    EXPECT_EQ(MAL_TargetLogin(target, &ANY_PORTAL), RM_STATUS_ERROR_AUTHENTICATION);
    EXPECT_EQ(MAL_SetTargetAuthOptions(target, &VAULT_CHAP), RM_STATUS_OK);
    const MAL_LoginRequest login = {VAULT, 3260, "iqn.2001-04.com.example:vault", 0};
    service.clearCalls();
    EXPECT_EQ(withRequests(MAL_TargetLogin(target, &login)),
              Outcome(RM_STATUS_OK, std::string("Login(192.168.20.70,3260,") + vault.name + ",0,False)"));
    EXPECT_EQ(MAL_RescanLuns(target), RM_STATUS_OK);

    // All settings can be read back.
    MAL_TargetProperties all{};
    ASSERT_EQ(MAL_GetTargetProperties(target, &all), RM_STATUS_OK);
    EXPECT_EQ(std::string(all.TargetAlias) + " " + all.auth.InitiatorSecret + " " + all.portals[0].address.v6.text,
              std::string("Vault initiator-secret ") + VAULT_IPV6);
    EXPECT_EQ((std::array{all.ETO, all.portals[0].PortalGroupTag, all.portals[1].PortalGroupTag,
                          all.portals[2].TargetPortNumber}),
              (std::array{30, 14, 13, 0}));

    // The host boots from the session, so the session cannot be closed, and the target cannot be deleted.
    constexpr RM_STATUS BOOT_SESSION = 126;  // a code of the management service
    const int32_t openSession = node("Target6/Session0").tag();
    EXPECT_EQ(MAL_SetSession_iSCSIBoot(openSession, 2), RM_STATUS_ERROR_PARAM_VALUE);
    EXPECT_EQ(MAL_SetSession_iSCSIBoot(openSession, 1), RM_STATUS_OK);
    EXPECT_EQ(MAL_TargetLogout(target, openSession), BOOT_SESSION);
    EXPECT_NE(MAL_DelTarget(initiator, target), RM_STATUS_OK);

    // When the host no longer boots from the session, the session can be closed and the target can be deleted.
    EXPECT_EQ(MAL_SetSession_iSCSIBoot(openSession, 0), RM_STATUS_OK);
    EXPECT_EQ(MAL_TargetLogout(target, session), RM_STATUS_ERROR_PARAM_VALUE);
    EXPECT_EQ(MAL_TargetLogout(target, openSession), RM_STATUS_OK);
    EXPECT_EQ(MAL_DelTarget(initiator, target), RM_STATUS_OK);
    EXPECT_EQ(MAL_DelTarget(initiator, target), RM_STATUS_ERROR_PARAM_VALUE);
    EXPECT_EQ(node("").childrenOfType("Target").size(), 2u);
}

TEST_F(MalTargets, ReadsASessionAndALun)
{
    auto all = createUntouchedRecord<MAL_SessionProperties>();
    ASSERT_EQ(MAL_GetSessionProperties(session, &all), RM_STATUS_OK);
    EXPECT_EQ(
        unreadProperties(node("Target2/Session0"), {"", "SessionNegotiatedLoginOptions", "iSCSISessionStatistics",
                                                    "Connection0", "Connection0/ConnectionNegotiatedLoginOptions"}),
        Names{});
    const MAL_Connection& connection = all.connections[0];
    EXPECT_EQ(all.ISID, 0x4002D0F00001u);
    EXPECT_EQ((std::array{all.SessionTSIH, int32_t(all.ISIDQualifier), all.Persistent, connection.TCPMSS,
                          all.connections[1].TCPMSS}),
              (std::array{0x141, 1, 1, 1460, UNTOUCHED}));
    EXPECT_EQ(malAddressText(connection.SourceIPAddress, connection.flags) + " " +
                  malAddressText(connection.DestinationIPAddress, connection.flags),
              "192.168.20.5 192.168.20.50");

    // The block size of the LUN is missing.
    hideName("BlockSize");
    MAL_LunProperties lun{};
    ASSERT_EQ(MAL_GetLunProperties(node("Target2/LUN3").tag(), &lun), RM_STATUS_OK);
    EXPECT_EQ(unreadProperties(node("Target2"), {"LUN3"}), Names{"BlockSize"});
    EXPECT_STREQ(lun.BlockSize, "Not Available");
    EXPECT_EQ(iSCSI_LunStrToLunNum(lun.LUNNumber), 5u);

    // A session can be read without statistics, but not without the address of the target.
    hideName("CmdPdus");
    EXPECT_EQ(MAL_GetSessionProperties(session, &all), RM_STATUS_OK);
    service.injectFault({.verb = "get", .name = "DestinationIPAddress", .times = 1});
    EXPECT_EQ(MAL_GetSessionProperties(session, &all), RM_STATUS_ERROR_MAL);
}

TEST_F(MalTargets, ReadsAnIpv6Connection)
{
    service::addTargetPortal(node("Target2"), {"fd20::70", 3262});
    const MAL_LoginRequest login = {VAULT, 3262, "", MAL_NOT_GIVEN, MAL_IPV6};
    ASSERT_EQ(MAL_TargetLogin(database, &login), RM_STATUS_OK);
    MAL_Connection connection{};
    ASSERT_EQ(MAL_GetGroup_Connection(node("Target2/Session1").tag(), &connection), RM_STATUS_OK);
    EXPECT_STREQ(connection.DestinationIPAddress.v6.text, VAULT_IPV6);
    EXPECT_STREQ(connection.SourceIPAddress.v6.text, "fd20:0000:0000:0000:0000:0000:0000:0005");

    // The connection is copied to a record of the public API.
    RM_IscsiConnection copy{};
    iSCSI_CopyFromMal_Connection(&copy, &connection);
    EXPECT_EQ(malIpv6Text(copy.DestinationIPAddress.address), VAULT_IPV6);
    EXPECT_EQ(
        (std::array<uint32_t, 3>{copy.DestinationIPAddress.port, copy.SourceIPAddress.flags, copy.iScsiConnectionID}),
        (std::array{3262u, 1u, 9u}));

    // The address of the target is missing.
    hideName("DestinationIPAddress");
    connection.flags = 0;
    EXPECT_EQ(MAL_GetGroup_Connection(node("Target2/Session1").tag(), &connection), RM_STATUS_ERROR_MAL);
    EXPECT_EQ(connection.flags, MAL_IPV6);
    EXPECT_TRUE(isIpv6AddressAllZeros(connection.DestinationIPAddress.v6.bytes));
}

TEST_F(MalTargets, FindsTwoSessionsWithTheSameHandle)
{
    std::vector<uint32_t> sessions;
    const auto addSessionAndCheckAll = [&](const char* handle) {
        service::login(node("Target5"));
        service::Node& newSession = *node("Target5").childrenOfType("Session").back();
        newSession.set("SessionTSIH", handle);
        sessions.push_back(uint32_t(newSession.tag()));
        return FindDuplicateTSIH(sessions.data(), uint32_t(sessions.size()));
    };
    EXPECT_EQ(addSessionAndCheckAll("0"), RM_STATUS_OK);
    EXPECT_EQ(addSessionAndCheckAll("5"), RM_STATUS_OK);
    EXPECT_EQ(addSessionAndCheckAll("0"), RM_STATUS_OK) << "a handle of 0 is ignored";
    EXPECT_EQ(addSessionAndCheckAll("5"), RM_STATUS_ERROR);

    // The sessions cannot be read.
    hideName("ISID");
    EXPECT_EQ(addSessionAndCheckAll("6"), RM_STATUS_ERROR_MAL);
}

TEST_F(MalTargets, ReportsEachFailedCallOfAChange)
{
    const MAL_InitiatorName name = {"iqn.2020-01.example:new", "New"};
    const MAL_LoginOptions options = {"Yes", "No", "None", "CRC32C"};
    const MAL_AuthOptions otherName = {"One-Way CHAP", "", "", "other"}, noChap = {"None"};
    const MAL_PortalRequest request = {VAULT, 3260};
    const MAL_TargetPortal secondPortal = {VAULT, 3260};
    const int32_t enableBios = 1, eto = 1;
    testWithEachCallFailing({
        {"enable BIOS", [&] { return MAL_SetiSCSIPhysicalProperties(physical, &enableBios); }},
        {"set name", [&] { return MAL_SetiSCSILogicalProperties(initiator, &name); }},
        {"set login options", [&] { return MAL_SetiSCSILoginOptions(initiator, &options); }, {"set InitialR2T"}},
        {"CHAP of a target", [&] { return MAL_SetTargetAuthOptions(archive, &otherName); }},
        {"CHAP of a portal", [&] { return MAL_SetSendTargetPortalAuthOptions(portal, &VAULT_CHAP); }},
        {"delete CHAP", [&] { return MAL_SetiSCSIAuthOptions(initiator, &noChap); }},
        {"add discovery portal", [&] { return MAL_AddSendTargetPortal(initiator, &request); }},
        {"delete discovery portal", [&] { return MAL_DelSendTargetPortal(initiator, portal); }},
        {"discover targets", [&] { return MAL_DiscoverTargets(portal); }},
        {"refresh targets", [&] { return MAL_RefreshTargets(initiator); }},
        {"add target", [&] { return MAL_AddTarget(initiator, &vault); }},
        {"delete target", [&] { return MAL_DelTarget(initiator, archive); }, {"status "}},
        {"add target portal", [&] { return MAL_AddTargetPortalToTarget(archive, &secondPortal); }},
        {"time-out", [&] { return MAL_SetTargetProperties(archive, &eto); }},
        {"log in", [&] { return MAL_TargetLogin(archive, &ANY_PORTAL); }},
        {"log out", [&] { return MAL_TargetLogout(database, session); }},
        {"set boot session", [&] { return MAL_SetSession_iSCSIBoot(session, 1); }},
        {"rescan LUNs", [&] { return MAL_RescanLuns(database); }},
    });
}
