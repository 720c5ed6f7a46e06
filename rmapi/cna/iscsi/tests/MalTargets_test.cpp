// Initiators, their portals, targets and sessions.
#include "rmapi/cna/iscsi/MalTargets.h"

#include "common/Bytes.h"
#include "rmapi/cna/iscsi/IscsiLookups.h"
#include "rmapi/cna/iscsi/IscsiRecords.h"
#include "simulation/testing/MalOperations.h"

using namespace converged;

namespace {

constexpr MAL_IpAddress VAULT = {{192, 168, 20, 70}, {{0xFD, 0x20, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0x70}}};
constexpr char VAULT_IPV6[] = "fd20:0000:0000:0000:0000:0000:0000:0070";
constexpr MAL_AuthOptions MUTUAL = {"mutual chap", "host-five", "initiator-secret", "vault", "vault-secret"};
constexpr MAL_LoginRequest ANY_PORTAL = {.PortNumber = -1, .value = -1};

class MalTargets : public MalOperations {
protected:
    service::Node& node(std::string_view path) { return service.at(INITIATOR).at(path); }
    std::string after(RM_STATUS status) { return std::to_string(status) + " " + service.takeChanges(); }

    const int32_t physical = tag(ISCSI), initiator = tag(INITIATOR);
    const int32_t database = node("Target2").tag(), archive = node("Target5").tag();
    const int32_t session = node("Target2/Session0").tag(), portal = node("Discovery/SendTargetPortal1").tag();
    MAL_AddTargetRequest vault = {"iqn.2001-04.com.example:vault", VAULT, 3262, 1, -1, MAL_IPV6};
};

}  // namespace

TEST_F(MalTargets, ThePhysicalFunction)
{
    auto all = untouchedRecord<MAL_IscsiPhysicalProperties>();
    ASSERT_EQ(MAL_GetiSCSIPhysicalProperties(physical, &all), 0u);
    EXPECT_EQ(unreadProperties(service.at(ISCSI), {"", "PCI", "Driver"}), Names{});
    EXPECT_EQ((std::array{all.DefaultETO, all.LDTO, all.iSCSIBIOSEnable, all.vnic.vNICEnabled}),
              (std::array{90, 25, 1, 0}));
    EXPECT_EQ(loadLe<uint16_t>(all.pciConfig + 2), 0x712);

    service.at(ISCSI).set("DefaultETO", "N/A");
    service.at(ISCSI).set("LDTO", "n/a");
    hideName("Network");
    ASSERT_EQ(MAL_GetiSCSIPhysicalProperties(physical, &all), 0u);
    EXPECT_EQ(std::pair(all.DefaultETO, all.LDTO), std::pair(-1, -1));

    MAL_IscsiStatistics statistics{};
    ASSERT_EQ(MAL_GetiSCSIStatistics(physical, &statistics), 0u);
    EXPECT_EQ(unreadProperties(service.at(ISCSI), {"iSCSIStatistics"}), Names{});
    EXPECT_EQ(statistics.SessionFormatErrors, 220);

    service.clearCalls();
    for (const auto& [value, expected] : {std::pair{0, "0 iSCSIBIOSEnable=no"}, {-1, "21 "}})
        EXPECT_EQ(after(MAL_SetiSCSIPhysicalProperties(physical, &value)), expected);
}

TEST_F(MalTargets, TheInitiator)
{
    const MAL_InitiatorName noAlias = {}, both = {"iqn.2020-01.example:new", "New"};
    EXPECT_EQ(after(MAL_SetiSCSILogicalProperties(initiator, &noAlias)), "0 InitiatorAlias=");
    EXPECT_EQ(MAL_SetiSCSILogicalProperties(initiator, &both), 0u);

    auto all = untouchedRecord<MAL_IscsiLogicalProperties>();
    ASSERT_EQ(MAL_GetiSCSILogicalProperties(initiator, &all), 0u);
    EXPECT_EQ(unreadProperties(node(""), {"", "InitiatoriSCSIName", "InitiatorDefaultLoginOptions", "iSCSIQoS",
                                          "InitiatorLoginOptions/Authentication"}),
              Names{});
    EXPECT_STREQ(all.name.InitiatoriSCSIName, both.InitiatoriSCSIName);
    EXPECT_EQ(std::string(all.login.InitialR2T) + all.defaults.login.InitialR2T + all.auth.AuthenticationMethod,
              "NoYesNone");
    EXPECT_EQ((std::array{all.defaults.MaxBurstLength, all.qos.MaxIosPerSecond, all.Enabled, all.unused}),
              (std::array{262144, 40000, 1, UNTOUCHED}));

    hideName("MinBitsPerSecond");
    ASSERT_EQ(MAL_GetiSCSILogicalProperties(initiator, &all), 0u);
    EXPECT_EQ(all.qos.MaxIosPerSecond, 0);
    failAsBusy("MaxConnections");
    EXPECT_EQ(MAL_GetiSCSILogicalProperties(initiator, &all), 64u);
}

TEST_F(MalTargets, LoginOptionsGoOnAfterARefusal)
{
    const MAL_LoginOptions oneWrong = {"Yes", "", "MD5", "CRC32C"}, wrongR2T = {"Maybe", "No"};
    EXPECT_EQ(after(MAL_SetTargetLoginOptions(archive, &oneWrong)),
              "114 DataDigest=CRC32C HeaderDigest=MD5 InitialR2T=Yes");
    EXPECT_EQ(after(MAL_SetSendTargetPortalLoginOptions(portal, &wrongR2T)), "0 ImmediateData=No InitialR2T=Maybe");

    MAL_SendTargetPortalProperties properties{};
    ASSERT_EQ(MAL_GetSendTargetPortalProperties(portal, &properties), 0u);
    EXPECT_EQ(std::string(properties.login.ImmediateData) + properties.auth.AuthenticationMethod, "NoNone");
}

TEST_F(MalTargets, ChapIsMergedWithWhatIsThere)
{
    MAL_AuthOptions endless = {"Mutual CHAP"};
    memset(endless.InitiatorSecret, 's', sizeof endless.InitiatorSecret);
    const std::pair<MAL_AuthOptions, const char*> steps[] = {
        {{""}, "21 "},
        {{"Kerberos"}, "21 "},
        {{"Mutual CHAP", "", "eleven-char"}, "21 "},
        {{"One-Way CHAP", "", "", "", "seventeen-letters"}, "21 "},
        {endless, "21 "},
        {{"One-Way CHAP", "", "", "other"}, "0 ConfigureCHAP(One-Way CHAP,~,~,other,archive-secret)"},
        {{"Mutual CHAP", "me", "twelve-chars"}, "0 ConfigureCHAP(Mutual CHAP,me,twelve-chars,other,archive-secret)"},
        {{"none", "me"}, "0 DeleteCHAP(~)"},
        {{"One-Way CHAP"}, "0 ConfigureCHAP(One-Way CHAP,~,~,~,~)"},
    };
    for (const auto& [options, expected] : steps)
        EXPECT_EQ(after(MAL_SetTargetAuthOptions(archive, &options)), expected);
}

TEST_F(MalTargets, PortalsAreAddedOnceAndDeleted)
{
    const MAL_PortalRequest request = {VAULT, 3262, MAL_IPV6}, noPort = {VAULT, -1},
                            noAddress = {{{1, 2, 3, 4}}, 1, MAL_IPV6};
    EXPECT_EQ(MAL_AddSendTargetPortal(initiator, &noPort), 4u);
    EXPECT_EQ(MAL_AddSendTargetPortal(initiator, &noAddress), 4u);
    EXPECT_EQ(MAL_AddSendTargetPortal(initiator, &request), 0u);
    EXPECT_EQ(MAL_AddSendTargetPortal(initiator, &request), 120u);
    EXPECT_EQ(MAL_RefreshTargets(initiator), 0u);
    EXPECT_EQ(node("Target6").text("TargetAlias"), "Vault");

    std::vector<MAL_SendTargetPortal> portals(64);
    uint32_t count = 64;
    ASSERT_EQ(MAL_GetSendTargetPortals(initiator, &count, portals.data()), 0u);
    ASSERT_EQ(count, 2u);
    EXPECT_EQ(malAddressText(portals[0].address, portals[0].flags) + " " + malMacText(portals[0].PortMacAddress),
              "192.168.20.50 02-d0-f0-51-00-13");
    EXPECT_STREQ(portals[1].address.v6.text, VAULT_IPV6);
    EXPECT_EQ(std::pair(portals[1].PortNumber, portals[1].flags), std::pair(3262, MAL_IPV6));

    EXPECT_EQ(MAL_DelSendTargetPortal(initiator, portal), 0u);
    EXPECT_EQ(MAL_DelSendTargetPortal(initiator, portal), 21u);
    EXPECT_EQ(node("Discovery").childrenOfType("SendTargetPortal").front()->text("IpAddress"), "fd20::70");
}

TEST_F(MalTargets, NoMorePortalsThanThereIsRoomFor)
{
    for (uint32_t port = 1; port < 200; ++port) {
        service::addSendTargetPortal(node(""), {"10.0.0.1", port});
        service::addTargetPortal(node("Target5"), {"10.0.0.1", port});
    }
    for (const auto& [room, status, expected] : {std::tuple{63u, 29u, 63u}, {64, 0, 64}, {1024, 0, 128}}) {
        std::vector<MAL_SendTargetPortal> portals(expected);
        uint32_t count = room;
        EXPECT_EQ(MAL_GetSendTargetPortals(initiator, &count, portals.data()), status);
        EXPECT_EQ(count, expected);
    }
    MAL_TargetProperties target{};
    ASSERT_EQ(MAL_GetTargetProperties(archive, &target), 0u);
    EXPECT_EQ(target.portals[63].TargetPortNumber, 63);
    EXPECT_STREQ(target.login.InitialR2T, "No");
}

TEST_F(MalTargets, APortalIsFoundByItsWholeAddress)
{
    for (const char* address : {"fd20::1", "fd20::70"})
        service::addSendTargetPortal(node(""), {address, 3260});
    RM_IP_INFO wanted = {{}, 3260, RM_IP_V6};
    memcpy(wanted.address, VAULT.v6.bytes, sizeof wanted.address);
    uint32_t tags[MAL_MAX_INSTANCES], index = 0;
    ASSERT_EQ(iSCSI_getSendTargetPortalTag(initiator, &wanted, tags, &index), 0u);
    EXPECT_EQ(int32_t(tags[index]), node("Discovery/SendTargetPortal3").tag());
    for (const auto& [other, status] :
         {std::pair{RM_IP_INFO{{192, 168, 20, 50}, 3260}, 0u}, {{{192, 168, 20, 50}, 3261}, 1u}, {{{}, 3260}, 1u}})
        EXPECT_EQ(iSCSI_getSendTargetPortalTag(initiator, &other, tags, &index), status);
    EXPECT_EQ(index, 0u);
}

TEST_F(MalTargets, TheLifeOfATarget)
{
    MAL_AddTargetRequest noPort = {"iqn.x", VAULT, 0};
    EXPECT_EQ(after(MAL_AddTarget(initiator, &noPort)), "21 ");
    ASSERT_EQ(after(MAL_AddTarget(initiator, &vault)),
              std::string("0 AddTarget(") + vault.name + "," + VAULT_IPV6 + ",3262,True)");
    const int32_t target = vault.tag, timeOut = 30;
    EXPECT_EQ(MAL_AddTarget(initiator, &vault), 120u);
    const MAL_TargetPortal second = {VAULT, 3260}, none = {VAULT, 0};
    EXPECT_EQ(MAL_AddTargetPortalToTarget(target, &none), 21u);
    EXPECT_EQ(MAL_AddTargetPortalToTarget(target, &second), 0u);
    EXPECT_EQ(MAL_AddTargetPortalToTarget(target, &second), 120u);
    EXPECT_EQ(MAL_SetTargetProperties(target, &timeOut), 0u);

    service.clearCalls();
    EXPECT_EQ(after(MAL_TargetLogin(target, &ANY_PORTAL)), "206 Login(~,~,~,~,False)");
    const MAL_AuthOptions wrong = {"Mutual CHAP", "host-five", "another-secret"};
    EXPECT_EQ(MAL_SetTargetAuthOptions(target, &wrong), 0u);
    EXPECT_EQ(MAL_TargetLogin(target, &ANY_PORTAL), 206u);
    EXPECT_EQ(MAL_SetTargetAuthOptions(target, &MUTUAL), 0u);
    const MAL_LoginRequest login = {VAULT, 3260, "iqn.2001-04.com.example:vault", 0};
    service.clearCalls();
    EXPECT_EQ(after(MAL_TargetLogin(target, &login)),
              std::string("0 Login(192.168.20.70,3260,") + vault.name + ",0,False)");
    EXPECT_EQ(MAL_RescanLuns(target), 0u);

    MAL_TargetProperties all{};
    ASSERT_EQ(MAL_GetTargetProperties(target, &all), 0u);
    EXPECT_EQ(std::string(all.TargetAlias) + " " + all.auth.InitiatorSecret + " " + all.portals[0].address.v6.text,
              std::string("Vault initiator-secret ") + VAULT_IPV6);
    EXPECT_EQ((std::array{all.ETO, all.portals[0].PortalGroupTag, all.portals[1].PortalGroupTag,
                          all.portals[2].TargetPortNumber}),
              (std::array{30, 14, 13, 0}));

    const int32_t open = node("Target6/Session0").tag();
    EXPECT_EQ(MAL_SetSession_iSCSIBoot(open, 2), 21u);
    EXPECT_EQ(MAL_SetSession_iSCSIBoot(open, 1), 0u);
    EXPECT_EQ(MAL_TargetLogout(target, open), 126u);
    EXPECT_NE(MAL_DelTarget(initiator, target), 0u);
    EXPECT_EQ(MAL_SetSession_iSCSIBoot(open, 0), 0u);
    EXPECT_EQ(MAL_TargetLogout(target, session), 21u);
    EXPECT_EQ(MAL_TargetLogout(target, open), 0u);
    EXPECT_EQ(MAL_DelTarget(initiator, target), 0u);
    EXPECT_EQ(MAL_DelTarget(initiator, target), 21u);
    EXPECT_EQ(node("").childrenOfType("Target").size(), 2u);
}

TEST_F(MalTargets, ASessionAndItsLuns)
{
    auto all = untouchedRecord<MAL_SessionProperties>();
    ASSERT_EQ(MAL_GetSessionProperties(session, &all), 0u);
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

    hideName("BlockSize");
    MAL_LunProperties lun{};
    ASSERT_EQ(MAL_GetLunProperties(node("Target2/LUN3").tag(), &lun), 0u);
    EXPECT_EQ(unreadProperties(node("Target2"), {"LUN3"}), Names{"BlockSize"});
    EXPECT_STREQ(lun.BlockSize, "Not Available");
    EXPECT_EQ(iSCSI_LunStrToLunNum(lun.LUNNumber), 5u);

    hideName("CmdPdus");
    EXPECT_EQ(MAL_GetSessionProperties(session, &all), 0u);
    service.injectFault({.verb = "get", .name = "DestinationIPAddress", .times = 1});
    EXPECT_EQ(MAL_GetSessionProperties(session, &all), 114u);
}

TEST_F(MalTargets, AConnectionOverIpv6)
{
    service::addTargetPortal(node("Target2"), {"fd20::70", 3262});
    const MAL_LoginRequest login = {VAULT, 3262, "", -1, MAL_IPV6};
    ASSERT_EQ(MAL_TargetLogin(database, &login), 0u);
    MAL_Connection connection{};
    ASSERT_EQ(MAL_GetGroup_Connection(node("Target2/Session1").tag(), &connection), 0u);
    EXPECT_STREQ(connection.DestinationIPAddress.v6.text, VAULT_IPV6);
    EXPECT_STREQ(connection.SourceIPAddress.v6.text, "fd20:0000:0000:0000:0000:0000:0000:0005");

    RM_IscsiConnection copy{};
    iSCSI_CopyFromMal_Connection(&copy, &connection);
    EXPECT_EQ(malIpv6Text(copy.DestinationIPAddress.address), VAULT_IPV6);
    EXPECT_EQ(
        (std::array<uint32_t, 3>{copy.DestinationIPAddress.port, copy.SourceIPAddress.flags, copy.iScsiConnectionID}),
        (std::array{3262u, 1u, 9u}));

    hideName("DestinationIPAddress");
    connection.flags = 0;
    EXPECT_EQ(MAL_GetGroup_Connection(node("Target2/Session1").tag(), &connection), 114u);
    EXPECT_EQ(connection.flags, MAL_IPV6);
    EXPECT_TRUE(isIpv6AddressAllZeros(connection.DestinationIPAddress.v6.bytes));
}

TEST_F(MalTargets, HandlesOfSessions)
{
    std::vector<uint32_t> sessions;
    const auto another = [&](const char* handle) {
        service::login(node("Target5"));
        node("Target5").childrenOfType("Session").back()->set("SessionTSIH", handle);
        sessions.push_back(uint32_t(node("Target5").childrenOfType("Session").back()->tag()));
        return FindDuplicateTSIH(sessions.data(), uint32_t(sessions.size()));
    };
    EXPECT_EQ((std::array{another("0"), another("5"), another("0"), another("5")}), (std::array{0u, 0u, 0u, 1u}));
    hideName("ISID");
    EXPECT_EQ(another("6"), 114u);
}

TEST_F(MalTargets, NoFailureIsLost)
{
    const MAL_InitiatorName name = {"iqn.2020-01.example:new", "New"};
    const MAL_LoginOptions options = {"Yes", "No", "None", "CRC32C"};
    const MAL_AuthOptions renamed = {"One-Way CHAP", "", "", "other"}, none = {"None"};
    const MAL_PortalRequest request = {VAULT, 3260};
    const MAL_TargetPortal second = {VAULT, 3260};
    const int32_t one = 1;
    testWithEachCallFailing({
        {"BIOS", [&] { return MAL_SetiSCSIPhysicalProperties(physical, &one); }},
        {"name", [&] { return MAL_SetiSCSILogicalProperties(initiator, &name); }},
        {"options", [&] { return MAL_SetiSCSILoginOptions(initiator, &options); }, {"set InitialR2T"}},
        {"CHAP of a target", [&] { return MAL_SetTargetAuthOptions(archive, &renamed); }},
        {"CHAP of a portal", [&] { return MAL_SetSendTargetPortalAuthOptions(portal, &MUTUAL); }},
        {"no CHAP", [&] { return MAL_SetiSCSIAuthOptions(initiator, &none); }},
        {"portal", [&] { return MAL_AddSendTargetPortal(initiator, &request); }},
        {"no portal", [&] { return MAL_DelSendTargetPortal(initiator, portal); }},
        {"discover", [&] { return MAL_DiscoverTargets(portal); }},
        {"refresh", [&] { return MAL_RefreshTargets(initiator); }},
        {"target", [&] { return MAL_AddTarget(initiator, &vault); }},
        {"no target", [&] { return MAL_DelTarget(initiator, archive); }, {"status "}},
        {"second portal", [&] { return MAL_AddTargetPortalToTarget(archive, &second); }},
        {"time-out", [&] { return MAL_SetTargetProperties(archive, &one); }},
        {"login", [&] { return MAL_TargetLogin(archive, &ANY_PORTAL); }},
        {"logout", [&] { return MAL_TargetLogout(database, session); }},
        {"boot", [&] { return MAL_SetSession_iSCSIBoot(session, 1); }},
        {"rescan", [&] { return MAL_RescanLuns(database); }},
    });
}
