// Tests the functions that read and change iSCSI initiators, discovery portals, targets and sessions.
#include "rmapi/cna/iscsi/MalTargets.h"

#include "common/Bytes.h"
#include "rmapi/cna/iscsi/IscsiLookups.h"
#include "rmapi/cna/iscsi/IscsiRecords.h"
#include "simulation/testing/MalOperations.h"

using namespace converged;

namespace {

// "Vault" is a storage system that the simulated network contains, but that is not in the initiator's list of targets
// yet. It has an IPv4 and an IPv6 address.
constexpr MAL_IpAddress VAULT_ADDRESS = {.v4 = {192, 168, 20, 70},
                                         .v6 = {.bytes = {0xFD, 0x20, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0x70}}};
constexpr char VAULT_NAME[] = "iqn.2001-04.com.example:vault";
constexpr char VAULT_IPV6[] = "fd20:0000:0000:0000:0000:0000:0000:0070";
constexpr MAL_AuthOptions VAULT_CHAP = {.AuthenticationMethod = "mutual chap",
                                        .InitiatorCHAPName = "host-five",
                                        .InitiatorSecret = "initiator-secret",
                                        .TargetCHAPName = "vault",
                                        .TargetSecret = "vault-secret"};
constexpr char NODE_ITSELF[] = "";  // the path from a node to itself, for listUnreadProperties()
// A login for which the service chooses the portal and all other values.
constexpr MAL_LoginRequest ANY_PORTAL = {.PortNumber = MAL_NOT_GIVEN, .value = MAL_NOT_GIVEN};

// The status of an operation, and the writes and actions that the service received, for example "ETO=30".
using Result = std::pair<RM_STATUS, std::string>;

class MalTargets : public MalOperations {
protected:
    service::Node& node(std::string_view path) { return service.at(INITIATOR).at(path); }
    Result getStatusAndRequests(RM_STATUS status) { return {status, service.takeWritesAndActions()}; }

    // The initiator has two targets, "database" (with a session) and "archive", and one discovery portal.
    const int32_t physical = tag(ISCSI), initiator = tag(INITIATOR);
    const int32_t database = node("Target2").tag(), archive = node("Target5").tag();
    const int32_t databaseSession = node("Target2/Session0").tag(),
                  discoveryPortal = node("Discovery/SendTargetPortal1").tag();
    MAL_AddTargetRequest newTarget = {.name = "iqn.2001-04.com.example:vault",
                                      .address = VAULT_ADDRESS,
                                      .PortNumber = 3262,
                                      .option = 1,
                                      .flags = MAL_IPV6};
};

}  // namespace

TEST_F(MalTargets, ReadsTheIscsiFunctionAndItsStatisticsAndDisablesItsBootBios)
{
    constexpr size_t DEVICE_ID = 2;  // the offset of the device ID in the PCI configuration space
    // Read the iSCSI function of the simulated adapter. `physical` is its tag.
    auto all = createRecordFilledWith0x55<MAL_IscsiPhysicalProperties>();
    ASSERT_EQ(MAL_GetiSCSIPhysicalProperties(physical, &all), RM_STATUS_OK);
    EXPECT_EQ(listUnreadProperties(service.at(ISCSI), {NODE_ITSELF, "PCI", "Driver"}), Names{})
        << "all properties must be read";
    EXPECT_EQ(all.DefaultETO, 90);
    EXPECT_EQ(all.LDTO, 25);
    EXPECT_EQ(all.iSCSIBIOSEnable, 1);
    EXPECT_EQ(all.vnic.vNICEnabled, 0);
    EXPECT_EQ(loadLe<uint16_t>(all.pciConfig + DEVICE_ID), 0x712);

    // If the service reports "N/A", the value is -1. The properties can also be read without the node "Network".
    service.at(ISCSI).set("DefaultETO", "N/A");
    service.at(ISCSI).set("LDTO", "n/a");
    hideNameFromClients("Network");
    ASSERT_EQ(MAL_GetiSCSIPhysicalProperties(physical, &all), RM_STATUS_OK);
    EXPECT_EQ(all.DefaultETO, -1);
    EXPECT_EQ(all.LDTO, -1);

    MAL_IscsiStatistics statistics{};
    ASSERT_EQ(MAL_GetiSCSIStatistics(physical, &statistics), RM_STATUS_OK);
    EXPECT_EQ(listUnreadProperties(service.at(ISCSI), {"iSCSIStatistics"}), Names{}) << "all properties must be read";
    EXPECT_EQ(statistics.SessionFormatErrors, 220);

    // Disable the boot BIOS. The only values are 0 and 1.
    const int32_t disable = 0, invalid = -1;
    service.clearCalls();
    EXPECT_EQ(getStatusAndRequests(MAL_SetiSCSIPhysicalProperties(physical, &disable)),
              Result(RM_STATUS_OK, "iSCSIBIOSEnable=no"));
    EXPECT_EQ(getStatusAndRequests(MAL_SetiSCSIPhysicalProperties(physical, &invalid)),
              Result(RM_STATUS_ERROR_PARAM_VALUE, ""));
}

TEST_F(MalTargets, ReadsAndWritesTheInitiator)
{
    // Write an empty record, and then a new name and alias. An empty alias is written, but an empty name is not.
    const MAL_InitiatorName empty = {},
                            newName = {.InitiatoriSCSIName = "iqn.2020-01.example:new", .InitiatorAlias = "New"};
    EXPECT_EQ(getStatusAndRequests(MAL_SetiSCSILogicalProperties(initiator, &empty)),
              Result(RM_STATUS_OK, "InitiatorAlias="));
    EXPECT_EQ(MAL_SetiSCSILogicalProperties(initiator, &newName), RM_STATUS_OK);

    // Read all properties. Those that have not been written have the values of the simulated initiator.
    auto all = createRecordFilledWith0x55<MAL_IscsiLogicalProperties>();
    ASSERT_EQ(MAL_GetiSCSILogicalProperties(initiator, &all), RM_STATUS_OK);
    // The call must have read all properties of the initiator's node, and of these nodes below it.
    EXPECT_EQ(listUnreadProperties(node(""), {NODE_ITSELF, "InitiatoriSCSIName", "InitiatorDefaultLoginOptions",
                                              "iSCSIQoS", "InitiatorLoginOptions/Authentication"}),
              Names{})
        << "all properties must be read";
    EXPECT_STREQ(all.name.InitiatoriSCSIName, newName.InitiatoriSCSIName);
    EXPECT_STREQ(all.login.InitialR2T, "No");
    EXPECT_STREQ(all.defaults.login.InitialR2T, "Yes");
    EXPECT_STREQ(all.auth.AuthenticationMethod, "None");
    EXPECT_EQ(all.defaults.MaxBurstLength, 262144);
    EXPECT_EQ(all.qos.MaxIosPerSecond, 40000);
    EXPECT_EQ(all.Enabled, 1);
    EXPECT_EQ(all.unused, UNTOUCHED);  // the call never writes this member

    // If one limit of the bandwidth cannot be read, the call succeeds, but all limits are 0.
    hideNameFromClients("MinBitsPerSecond");
    ASSERT_EQ(MAL_GetiSCSILogicalProperties(initiator, &all), RM_STATUS_OK);
    EXPECT_EQ(all.qos.MaxIosPerSecond, 0);

    // The adapter is busy when a login option is read.
    makePropertyBusy("MaxConnections");
    EXPECT_EQ(MAL_GetiSCSILogicalProperties(initiator, &all), RM_STATUS_ERROR_HBA_BUSY);
}

TEST_F(MalTargets, WritesAllLoginOptionsAlsoAfterARefusal)
{
    // The service refuses the header digest MD5. The library still writes the option InitialR2T, which comes after it.
    const MAL_LoginOptions wrongDigest = {.InitialR2T = "Yes", .HeaderDigest = "MD5", .DataDigest = "CRC32C"};
    EXPECT_EQ(getStatusAndRequests(MAL_SetTargetLoginOptions(archive, &wrongDigest)),
              Result(RM_STATUS_ERROR_MAL, "DataDigest=CRC32C HeaderDigest=MD5 InitialR2T=Yes"));

    // The service also refuses the value "Maybe" of the option InitialR2T. InitialR2T is the only option for which the
    // library does not report a refusal (see MalInitiator.h).
    const MAL_LoginOptions wrongR2T = {.InitialR2T = "Maybe", .ImmediateData = "No"};
    EXPECT_EQ(getStatusAndRequests(MAL_SetSendTargetPortalLoginOptions(discoveryPortal, &wrongR2T)),
              Result(RM_STATUS_OK, "ImmediateData=No InitialR2T=Maybe"));

    MAL_SendTargetPortalProperties properties{};
    ASSERT_EQ(MAL_GetSendTargetPortalProperties(discoveryPortal, &properties), RM_STATUS_OK);
    EXPECT_STREQ(properties.login.ImmediateData, "No");
    EXPECT_STREQ(properties.auth.AuthenticationMethod, "None");
}

TEST_F(MalTargets, KeepsTheChapOptionsThatAreNotGiven)
{
    // At first, the target uses one-way CHAP with the name "archive" and a secret. Each step changes the options of the
    // steps before. "~" stands for a parameter that the library omits.
    MAL_AuthOptions unterminatedSecret = {.AuthenticationMethod = "Mutual CHAP"};
    memset(unterminatedSecret.InitiatorSecret, 's', sizeof unterminatedSecret.InitiatorSecret);
    const Result refused(RM_STATUS_ERROR_PARAM_VALUE, "");
    const struct {
        const char* title;
        MAL_AuthOptions options;
        Result expected;
    } steps[] = {
        {"no method", {.AuthenticationMethod = ""}, refused},
        {"unknown method", {.AuthenticationMethod = "Kerberos"}, refused},
        {"secret with less than 12 characters",
         {.AuthenticationMethod = "Mutual CHAP", .InitiatorSecret = "eleven-char"},
         refused},
        {"secret with more than 16 characters",
         {.AuthenticationMethod = "One-Way CHAP", .TargetSecret = "seventeen-letters"},
         refused},
        {"secret without a final zero", unterminatedSecret, refused},

        {"new name of the target",
         {.AuthenticationMethod = "One-Way CHAP", .TargetCHAPName = "other"},
         {RM_STATUS_OK, "ConfigureCHAP(One-Way CHAP,~,~,other,archive-secret)"}},
        {"name and secret of the initiator",
         {.AuthenticationMethod = "Mutual CHAP", .InitiatorCHAPName = "me", .InitiatorSecret = "twelve-chars"},
         {RM_STATUS_OK, "ConfigureCHAP(Mutual CHAP,me,twelve-chars,other,archive-secret)"}},
        {"without CHAP", {.AuthenticationMethod = "none", .InitiatorCHAPName = "me"}, {RM_STATUS_OK, "DeleteCHAP(~)"}},
        {"CHAP again, but the old names and secrets are lost",
         {.AuthenticationMethod = "One-Way CHAP"},
         {RM_STATUS_OK, "ConfigureCHAP(One-Way CHAP,~,~,~,~)"}},
    };
    for (const auto& [title, options, expected] : steps)
        EXPECT_EQ(getStatusAndRequests(MAL_SetTargetAuthOptions(archive, &options)), expected) << title;
}

TEST_F(MalTargets, AddsEachDiscoveryPortalOnceAndDeletesIt)
{
    // A portal needs an address and a TCP port, and can be added only once.
    const MAL_PortalRequest request = {.address = VAULT_ADDRESS, .PortNumber = 3262, .flags = MAL_IPV6};
    const MAL_PortalRequest noPort = {.address = VAULT_ADDRESS, .PortNumber = MAL_NOT_GIVEN};
    // MAL_IPV6 selects the IPv6 address, which is missing. The IPv4 address does not count.
    const MAL_PortalRequest noAddress = {.address = {.v4 = {1, 2, 3, 4}}, .PortNumber = 1, .flags = MAL_IPV6};
    EXPECT_EQ(MAL_AddSendTargetPortal(initiator, &noPort), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(MAL_AddSendTargetPortal(initiator, &noAddress), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(MAL_AddSendTargetPortal(initiator, &request), RM_STATUS_OK);
    EXPECT_EQ(MAL_AddSendTargetPortal(initiator, &request), RM_STATUS_ERROR_DUPLICATE);

    // After a refresh, the new portal reports a target that the initiator did not have. The service calls the node of
    // this target "Target6".
    EXPECT_EQ(MAL_RefreshTargets(initiator), RM_STATUS_OK);
    EXPECT_EQ(node("Target6").text("TargetAlias"), "Vault");

    // Both portals are listed, one with an IPv4 address and one with an IPv6 address.
    std::vector<MAL_SendTargetPortal> portals(64);
    auto count = uint32_t(portals.size());
    ASSERT_EQ(MAL_GetSendTargetPortals(initiator, &count, portals.data()), RM_STATUS_OK);
    ASSERT_EQ(count, 2u);
    EXPECT_EQ(formatIpAddress(portals[0].address, portals[0].flags), "192.168.20.50");
    EXPECT_EQ(formatMacAddress(portals[0].PortMacAddress), "02-d0-f0-51-00-13");
    EXPECT_STREQ(portals[1].address.v6.text, VAULT_IPV6);
    EXPECT_EQ(portals[1].PortNumber, 3262);
    EXPECT_EQ(portals[1].flags, MAL_IPV6);

    // Delete the old portal, which has an IPv4 address. It cannot be deleted again, and only the new portal remains.
    // The service stores the short form of the new portal's IPv6 address.
    EXPECT_EQ(MAL_DelSendTargetPortal(initiator, discoveryPortal), RM_STATUS_OK);
    EXPECT_EQ(MAL_DelSendTargetPortal(initiator, discoveryPortal), RM_STATUS_ERROR_PARAM_VALUE);
    EXPECT_EQ(node("Discovery").childrenOfType("SendTargetPortal").front()->text("IpAddress"), "fd20::70");
}

TEST_F(MalTargets, ReadsNoMorePortalsThanFit)
{
    // Add portals to the initiator and to the target `archive`, whose node is "Target5": more than the buffers below
    // can hold.
    for (uint32_t port = 1; port < 200; ++port) {
        service::addSendTargetPortal(node(""), {"10.0.0.1", port});
        service::addTargetPortal(node("Target5"), {"10.0.0.1", port});
    }

    // The buffer for discovery portals needs at least 64 entries. The library fills at most 128 entries.
    const struct {
        uint32_t capacity;
        RM_STATUS status;
        uint32_t count;
    } cases[] = {{63, RM_STATUS_ERROR_SMALL_BUFFER, 63}, {64, RM_STATUS_OK, 64}, {1024, RM_STATUS_OK, 128}};
    for (const auto& row : cases) {
        // The buffer ends after the last entry that the library may fill, even if a larger capacity is passed. A memory
        // checker then finds any entry that is written after it.
        SCOPED_TRACE(testing::Message() << "capacity " << row.capacity);
        std::vector<MAL_SendTargetPortal> portals(row.count);
        uint32_t count = row.capacity;
        EXPECT_EQ(MAL_GetSendTargetPortals(initiator, &count, portals.data()), row.status);
        EXPECT_EQ(count, row.count);
    }

    // The record has space for 64 portals: the one that the target already had, and 63 added ones. The members after
    // the portals are not overwritten.
    MAL_TargetProperties target{};
    ASSERT_EQ(MAL_GetTargetProperties(archive, &target), RM_STATUS_OK);
    EXPECT_EQ(target.portals[63].TargetPortNumber, 63);
    EXPECT_STREQ(target.login.InitialR2T, "No");
}

TEST_F(MalTargets, FindsADiscoveryPortalByItsAddressAndTcpPort)
{
    // The initiator already has the portal SendTargetPortal1. Add two portals with similar IPv6 addresses, and find the
    // second one, which is SendTargetPortal3. VAULT_ADDRESS contains its address, fd20::70.
    for (const char* address : {"fd20::1", "fd20::70"})
        service::addSendTargetPortal(node(""), {address, 3260});
    RM_IP_INFO wanted = {.port = 3260, .flags = RM_IP_V6};
    memcpy(wanted.address, VAULT_ADDRESS.v6.bytes, sizeof wanted.address);
    uint32_t tags[MAL_MAX_INSTANCES], index = 0;  // the tags of all portals, and the index of the wanted portal
    ASSERT_EQ(iSCSI_getSendTargetPortalTag(initiator, &wanted, tags, &index), RM_STATUS_OK);
    EXPECT_EQ(int32_t(tags[index]), node("Discovery/SendTargetPortal3").tag());

    // Find the first portal, which has an IPv4 address.
    const RM_IP_INFO first = {.address = {192, 168, 20, 50}, .port = 3260};
    EXPECT_EQ(iSCSI_getSendTargetPortalTag(initiator, &first, tags, &index), RM_STATUS_OK);
    EXPECT_EQ(index, 0u);

    // A portal with a different TCP port or address is not found. The index keeps its value.
    const RM_IP_INFO otherPort = {.address = {192, 168, 20, 50}, .port = 3261}, otherAddress = {.port = 3260};
    EXPECT_EQ(iSCSI_getSendTargetPortalTag(initiator, &otherPort, tags, &index), RM_STATUS_ERROR);
    EXPECT_EQ(iSCSI_getSendTargetPortalTag(initiator, &otherAddress, tags, &index), RM_STATUS_ERROR);
    EXPECT_EQ(index, 0u);
}

TEST_F(MalTargets, AddsATargetLogsInAndDeletesIt)
{
    // Add the storage system "Vault" as a target, with the portal in `newTarget` (IPv6). A target needs a TCP port, and
    // can be added only once. MAL_AddTarget() writes the tag of the new target to `newTarget`.
    constexpr int32_t NO_PORT = 0;
    MAL_AddTargetRequest withoutPort = {.name = "iqn.x", .address = VAULT_ADDRESS, .PortNumber = NO_PORT};
    EXPECT_EQ(getStatusAndRequests(MAL_AddTarget(initiator, &withoutPort)), Result(RM_STATUS_ERROR_PARAM_VALUE, ""));
    ASSERT_EQ(getStatusAndRequests(MAL_AddTarget(initiator, &newTarget)),
              Result(RM_STATUS_OK, std::string("AddTarget(") + VAULT_NAME + "," + VAULT_IPV6 + ",3262,True)"));
    const int32_t target = newTarget.tag;
    EXPECT_EQ(MAL_AddTarget(initiator, &newTarget), RM_STATUS_ERROR_DUPLICATE);

    // Add a second portal (IPv4) to the target, and set its time-out (ETO).
    const MAL_TargetPortal secondPortal = {.address = VAULT_ADDRESS, .TargetPortNumber = 3260};
    const MAL_TargetPortal portalWithoutPort = {.address = VAULT_ADDRESS, .TargetPortNumber = NO_PORT};
    const int32_t timeOut = 30;
    EXPECT_EQ(MAL_AddTargetPortalToTarget(target, &portalWithoutPort), RM_STATUS_ERROR_PARAM_VALUE);
    EXPECT_EQ(MAL_AddTargetPortalToTarget(target, &secondPortal), RM_STATUS_OK);
    EXPECT_EQ(MAL_AddTargetPortalToTarget(target, &secondPortal), RM_STATUS_ERROR_DUPLICATE);
    EXPECT_EQ(MAL_SetTargetProperties(target, &timeOut), RM_STATUS_OK);

    // The target requires CHAP. A login without CHAP fails, and one with a wrong secret too. ANY_PORTAL specifies no
    // value, so the library omits all of them ("~"), and the service chooses them.
    service.clearCalls();
    EXPECT_EQ(getStatusAndRequests(MAL_TargetLogin(target, &ANY_PORTAL)),
              Result(RM_STATUS_ERROR_AUTHENTICATION, "Login(~,~,~,~,False)"));
    const MAL_AuthOptions wrongSecret = {
        .AuthenticationMethod = "Mutual CHAP", .InitiatorCHAPName = "host-five", .InitiatorSecret = "another-secret"};
    EXPECT_EQ(MAL_SetTargetAuthOptions(target, &wrongSecret), RM_STATUS_OK);
    EXPECT_EQ(MAL_TargetLogin(target, &ANY_PORTAL), RM_STATUS_ERROR_AUTHENTICATION);

    // With the right secret, log in to the second portal. `value` is a parameter of the service whose meaning is not
    // known.
    const MAL_LoginRequest login = {
        .address = VAULT_ADDRESS, .PortNumber = 3260, .name = "iqn.2001-04.com.example:vault", .value = 0};
    EXPECT_EQ(MAL_SetTargetAuthOptions(target, &VAULT_CHAP), RM_STATUS_OK);
    service.clearCalls();
    EXPECT_EQ(getStatusAndRequests(MAL_TargetLogin(target, &login)),
              Result(RM_STATUS_OK, std::string("Login(192.168.20.70,3260,") + VAULT_NAME + ",0,False)"));
    EXPECT_EQ(MAL_RescanLuns(target), RM_STATUS_OK);

    // Read the settings of the target, with its two portals. The storage system has reported their group tags.
    MAL_TargetProperties all{};
    ASSERT_EQ(MAL_GetTargetProperties(target, &all), RM_STATUS_OK);
    EXPECT_STREQ(all.TargetAlias, "Vault");
    EXPECT_STREQ(all.auth.InitiatorSecret, "initiator-secret");
    EXPECT_EQ(all.ETO, timeOut);
    EXPECT_STREQ(all.portals[0].address.v6.text, VAULT_IPV6);
    EXPECT_EQ(all.portals[0].PortalGroupTag, 14);
    EXPECT_EQ(all.portals[1].PortalGroupTag, 13);
    EXPECT_EQ(all.portals[2].TargetPortNumber, 0) << "there must be only two portals";

    // While the host boots from the session, the session cannot be closed, and the target cannot be deleted. "Target6"
    // is the node of the new target.
    constexpr int32_t NO_BOOT = 0, BOOT = 1, INVALID = 2;
    constexpr RM_STATUS BOOT_SESSION = 126;  // a code of the management service
    const int32_t openSession = node("Target6/Session0").tag();
    EXPECT_EQ(MAL_SetSession_iSCSIBoot(openSession, INVALID), RM_STATUS_ERROR_PARAM_VALUE);
    EXPECT_EQ(MAL_SetSession_iSCSIBoot(openSession, BOOT), RM_STATUS_OK);
    EXPECT_EQ(MAL_TargetLogout(target, openSession), BOOT_SESSION);
    EXPECT_NE(MAL_DelTarget(initiator, target), RM_STATUS_OK);

    // When the host no longer boots from the session, the session can be closed, and then the target can be deleted.
    EXPECT_EQ(MAL_SetSession_iSCSIBoot(openSession, NO_BOOT), RM_STATUS_OK);
    EXPECT_EQ(MAL_TargetLogout(target, databaseSession), RM_STATUS_ERROR_PARAM_VALUE)
        << "the session of another target";
    EXPECT_EQ(MAL_TargetLogout(target, openSession), RM_STATUS_OK);
    EXPECT_EQ(MAL_DelTarget(initiator, target), RM_STATUS_OK);
    EXPECT_EQ(MAL_DelTarget(initiator, target), RM_STATUS_ERROR_PARAM_VALUE);
    EXPECT_EQ(node("").childrenOfType("Target").size(), 2u) << "Target2 and Target5 must remain";
}

TEST_F(MalTargets, ReadsASessionAndALun)
{
    // Read the session, and all nodes below it.
    auto all = createRecordFilledWith0x55<MAL_SessionProperties>();
    ASSERT_EQ(MAL_GetSessionProperties(databaseSession, &all), RM_STATUS_OK);
    EXPECT_EQ(listUnreadProperties(node("Target2/Session0"),
                                   {NODE_ITSELF, "SessionNegotiatedLoginOptions", "iSCSISessionStatistics",
                                    "Connection0", "Connection0/ConnectionNegotiatedLoginOptions"}),
              Names{})
        << "all properties must be read";
    const MAL_Connection& connection = all.connections[0];
    EXPECT_EQ(all.ISID, 0x4002D0F00001u);
    EXPECT_EQ(all.ISIDQualifier, 1u);
    EXPECT_EQ(all.SessionTSIH, 0x141);
    EXPECT_EQ(all.Persistent, 1);
    EXPECT_EQ(connection.TCPMSS, 1460);
    EXPECT_EQ(formatIpAddress(connection.SourceIPAddress, connection.flags), "192.168.20.5");
    EXPECT_EQ(formatIpAddress(connection.DestinationIPAddress, connection.flags), "192.168.20.50");
    EXPECT_EQ(all.connections[1].TCPMSS, UNTOUCHED) << "the session has only one connection";

    // Read a LUN whose block size is missing. The library returns "Not Available" in its place. The node "LUN3" has the
    // LUN number 5.
    hideNameFromClients("BlockSize");
    MAL_LunProperties lun{};
    ASSERT_EQ(MAL_GetLunProperties(node("Target2/LUN3").tag(), &lun), RM_STATUS_OK);
    EXPECT_EQ(listUnreadProperties(node("Target2"), {"LUN3"}), Names{"BlockSize"});
    EXPECT_STREQ(lun.BlockSize, "Not Available");
    EXPECT_EQ(iSCSI_LunStrToLunNum(lun.LUNNumber), 5u);

    // A session can be read without statistics, but not without the address of the target.
    hideNameFromClients("CmdPdus");
    EXPECT_EQ(MAL_GetSessionProperties(databaseSession, &all), RM_STATUS_OK);
    service.injectFault({.verb = "get", .name = "DestinationIPAddress", .times = 1});
    EXPECT_EQ(MAL_GetSessionProperties(databaseSession, &all), RM_STATUS_ERROR_MAL);
}

TEST_F(MalTargets, ReadsAnIpv6Connection)
{
    // Log in to a portal with an IPv6 address, and read the new connection. The node of the target `database` is
    // "Target2". It already has "Session0", so the new session is "Session1".
    service::addTargetPortal(node("Target2"), {"fd20::70", 3262});
    const MAL_LoginRequest login = {
        .address = VAULT_ADDRESS, .PortNumber = 3262, .value = MAL_NOT_GIVEN, .flags = MAL_IPV6};
    ASSERT_EQ(MAL_TargetLogin(database, &login), RM_STATUS_OK);
    MAL_Connection connection{};
    ASSERT_EQ(MAL_GetGroup_Connection(node("Target2/Session1").tag(), &connection), RM_STATUS_OK);
    EXPECT_STREQ(connection.DestinationIPAddress.v6.text, VAULT_IPV6);
    EXPECT_STREQ(connection.SourceIPAddress.v6.text, "fd20:0000:0000:0000:0000:0000:0000:0005");

    // Copy the connection to a record of the public API. All simulated connections have the ID 9.
    RM_IscsiConnection copy{};
    iSCSI_CopyFromMal_Connection(&copy, &connection);
    EXPECT_EQ(formatIpv6Address(copy.DestinationIPAddress.address), VAULT_IPV6);
    EXPECT_EQ(copy.DestinationIPAddress.port, 3262);
    EXPECT_EQ(copy.SourceIPAddress.flags, RM_IP_V6);
    EXPECT_EQ(copy.iScsiConnectionID, 9u);

    // The address of the target cannot be read. The library then reads the connection as an IPv6 connection, and
    // reports the failure.
    hideNameFromClients("DestinationIPAddress");
    connection.flags = 0;
    EXPECT_EQ(MAL_GetGroup_Connection(node("Target2/Session1").tag(), &connection), RM_STATUS_ERROR_MAL);
    EXPECT_EQ(connection.flags, MAL_IPV6);
    EXPECT_TRUE(isIpv6AddressAllZeros(connection.DestinationIPAddress.v6.bytes));
}

TEST_F(MalTargets, FindsTwoSessionsWithTheSameHandle)
{
    // Opens a session that has this handle (TSIH), and searches for two sessions with the same handle. Returns the
    // status of the search.
    std::vector<uint32_t> sessions;
    const auto openSessionAndSearch = [&](const char* handle) {
        service::login(node("Target5"));
        service::Node& newSession = *node("Target5").childrenOfType("Session").back();
        newSession.set("SessionTSIH", handle);
        sessions.push_back(uint32_t(newSession.tag()));
        return FindDuplicateTSIH(sessions.data(), uint32_t(sessions.size()));
    };
    EXPECT_EQ(openSessionAndSearch("0"), RM_STATUS_OK);
    EXPECT_EQ(openSessionAndSearch("5"), RM_STATUS_OK);
    EXPECT_EQ(openSessionAndSearch("0"), RM_STATUS_OK) << "a handle of 0 is ignored";
    EXPECT_EQ(openSessionAndSearch("5"), RM_STATUS_ERROR) << "two sessions have the handle 5";

    // If the sessions cannot be read, the search fails.
    hideNameFromClients("ISID");
    EXPECT_EQ(openSessionAndSearch("6"), RM_STATUS_ERROR_MAL);
}

TEST_F(MalTargets, ReportsEachFailedCallOfAChange)
{
    // In each repetition, a different call to the management service fails. The change must report this failure, unless
    // its list `tolerated` contains the call. "status " is the call MAL_get_last_status().
    const MAL_InitiatorName name = {.InitiatoriSCSIName = "iqn.2020-01.example:new", .InitiatorAlias = "New"};
    const MAL_LoginOptions options = {
        .InitialR2T = "Yes", .ImmediateData = "No", .HeaderDigest = "None", .DataDigest = "CRC32C"};
    const MAL_AuthOptions otherName = {.AuthenticationMethod = "One-Way CHAP", .TargetCHAPName = "other"},
                          noChap = {.AuthenticationMethod = "None"};
    const MAL_PortalRequest request = {.address = VAULT_ADDRESS, .PortNumber = 3260};
    const MAL_TargetPortal secondPortal = {.address = VAULT_ADDRESS, .TargetPortNumber = 3260};
    const int32_t enableBios = 1, timeOut = 1;
    testWithEachCallFailing({
        {"enable BIOS", [&] { return MAL_SetiSCSIPhysicalProperties(physical, &enableBios); }},
        {"set name", [&] { return MAL_SetiSCSILogicalProperties(initiator, &name); }},
        // The library never reports that the service has refused the option InitialR2T.
        {.name = "set login options",
         .operation = [&] { return MAL_SetiSCSILoginOptions(initiator, &options); },
         .tolerated = {"set InitialR2T"}},
        {"CHAP of a target", [&] { return MAL_SetTargetAuthOptions(archive, &otherName); }},
        {"CHAP of a portal", [&] { return MAL_SetSendTargetPortalAuthOptions(discoveryPortal, &VAULT_CHAP); }},
        {"delete CHAP", [&] { return MAL_SetiSCSIAuthOptions(initiator, &noChap); }},
        {"add discovery portal", [&] { return MAL_AddSendTargetPortal(initiator, &request); }},
        {"delete discovery portal", [&] { return MAL_DelSendTargetPortal(initiator, discoveryPortal); }},
        {"discover targets", [&] { return MAL_DiscoverTargets(discoveryPortal); }},
        {"refresh targets", [&] { return MAL_RefreshTargets(initiator); }},
        {"add target", [&] { return MAL_AddTarget(initiator, &newTarget); }},
        // After the deletion, the library reads the last status. The target is deleted even if this call fails.
        {.name = "delete target",
         .operation = [&] { return MAL_DelTarget(initiator, archive); },
         .tolerated = {"status "}},
        {"add target portal", [&] { return MAL_AddTargetPortalToTarget(archive, &secondPortal); }},
        {"time-out", [&] { return MAL_SetTargetProperties(archive, &timeOut); }},
        {"log in", [&] { return MAL_TargetLogin(archive, &ANY_PORTAL); }},
        {"log out", [&] { return MAL_TargetLogout(database, databaseSession); }},
        {"set boot session", [&] { return MAL_SetSession_iSCSIBoot(databaseSession, 1); }},
        {"rescan LUNs", [&] { return MAL_RescanLuns(database); }},
    });
}
