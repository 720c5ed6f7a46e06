// CTest runs this file on a simulated host: --scenario small_host.scn --net jni-iscsi-targets=10.172.0.1
// The network "jni-iscsi-targets" connects this host with the remote host of the tests (see docs/testing.md).
#include "jni/iscsi/tests/IscsiTest.h"

using testing::ElementsAre, testing::HasSubstr, testing::IsEmpty, testing::Not;

namespace {

constexpr HBA_NAME FUNCTION = ISCSI_FUNCTION;
constexpr int BOOT_DISABLED = 1, BOOT_ENABLED = 2;
constexpr int MUTUAL_CHAP = 2, NO_DIGEST = 0, CRC32C = 1;
constexpr int IPV6 = 1;               // a version of an address; 0 means IPv4
constexpr int FIRST_SESSION = 0x142;  // the number of the first session that a test starts

class IscsiTargets : public IscsiTest {
protected:
    IscsiTargets() : IscsiTest("jni-iscsi-targets=10.172.0.2") {}

    // Adds the names and secrets that VAULT_TARGET requires. `chapMethod` is the name of the Java value for the method
    // of CHAP, which differs between the Java classes.
    static Java addChap(const Java& settings, const char* chapMethod = "authenticationMethod")
    {
        settings.set("userSpecified", 1).set(chapMethod, MUTUAL_CHAP).set("initialR2T", 1).set("dataDigest", CRC32C);
        settings.set("targetChapName", "vault").set("targetChapSecret", "vault-secret");
        settings.set("initiatorChapName", "host-five").set("initiatorChapSecret", "initiator-secret");
        for (const char* flag :
             {"targetChapNameValid", "targetChapSecretValid", "initiatorChapNameValid", "initiatorChapSecretValid"})
            settings.set(flag, true);
        return settings;
    }

    static Java createPortal(const char* address, int tcpPort)
    {
        return createAddress("IscsiIpEntity", address, tcpPort);
    }

    static std::vector<std::string> formatAddresses(const Java& list)
    {
        std::vector<std::string> addresses;
        for (const Java& entry : list["entries"].elements())
            addresses.push_back(formatAddress(entry, "ipVersion", "tcpPort"));
        return addresses;
    }

    Java addTarget(const Java& settings) const
    {
        return callForFunction("JniIscsiAddTarget", {createTarget(VAULT_TARGET), settings});
    }
    Java login(const Java& settings) const
    {
        return callForFunction("JniIscsiTargetLogin", {createTarget(VAULT_TARGET), settings});
    }
    Java setBoot(const Java& session, int value) const
    {
        return callForFunction("JniIscsiSetSessionBootState", {session, createIntHolder(value)});
    }

    Java readSessions(const char* target) const
    {
        const Java list = createObject("IscsiSessionList").set("targetName", target);
        EXPECT_EQ(callForFunction("JniIscsiGetSessionList", {list}), RM_STATUS_OK);
        return list;
    }
    // Creates the object for a session from an entry of the session list, as the front end does.
    static Java createSessionInfo(const char* target, const Java& entry)
    {
        const Java info = createObject("IscsiSessionInfo").set("targetName", target);
        for (const char* value : {"sessionId", "sessionIdType", "ipVersion", "tcpPort", "ipAddr"})
            info.set(value, entry[value]);
        return info;
    }

    // ---- The state of the remote function, read without a native

    std::vector<_RM_ISCSI_SESSION_ID> readStoredSessions(const char* target) const
    {
        constexpr uint32_t MAX_SESSIONS = 64;
        const SizedList<_RM_ISCSI_SESSION_LIST> list(MAX_SESSIONS);
        EXPECT_EQ(RM_iSCSI_GetSessions(host, FUNCTION, target, list), RM_STATUS_OK);
        return {list->entries, list->entries + list->num_entries};
    }
    bool isBootSession(const char* target, const _RM_ISCSI_SESSION_ID& session) const
    {
        _RM_ISCSI_SESSION_INFO info{};
        EXPECT_EQ(RM_iSCSI_GetSessionInfo(host, FUNCTION, target, &session, &info), RM_STATUS_OK);
        return info.iScsiBoot;
    }

    // Returns the names whose flag is set. `bytes` is the part of a request that contains one byte for each flag.
    static std::vector<std::string> listSetFlags(const std::string& bytes, const std::vector<const char*>& names)
    {
        std::vector<std::string> set;
        for (size_t i = 0; i < names.size(); ++i)
            if (bytes[i] != 0)
                set.push_back(bytes[i] == 1 ? names[i] : "invalid flag");
        return set;
    }

    // ---- Expected values

    // Returns the settings that a portal must have if the test has added it with the values from addChap().
    static _RM_ISCSI_SEND_TARGET_PORTAL_PROPS getExpectedPortalSettings(const RM_IP_INFO& address)
    {
        return {
            .portal = address,
            .login = {.InitialR2T = 1, .ImmediateData = 0, .HeaderDigest = NO_DIGEST, .DataDigest = CRC32C},
            .auth = {.AuthMethod = MUTUAL_CHAP,
                     .InitCHAPName = "host-five",
                     .TargetCHAPName = "vault",
                     .InitSecret = "initiator-secret",
                     .TargetSecret = "vault-secret",
                     .InitNameValid = 1,
                     .TargetNameValid = 1,
                     .InitSecretValid = 1,
                     .TargetSecretValid = 1},
            .value = 1,
        };
    }

    static std::string formatPortalSettings(const _RM_ISCSI_SEND_TARGET_PORTAL_PROPS& settings)
    {
        const _RM_ISCSI_LOGIN_INFO& login = settings.login;
        const _RM_ISCSI_AUTH_INFO& auth = settings.auth;
        std::ostringstream out;
        out << "portal " << text(settings.portal) << ", InitialR2T " << int(login.InitialR2T) << ", ImmediateData "
            << int(login.ImmediateData) << ", HeaderDigest " << int(login.HeaderDigest) << ", DataDigest "
            << int(login.DataDigest) << ", AuthMethod " << auth.AuthMethod << ", initiator " << auth.InitCHAPName
            << " (" << auth.InitSecret << "), target " << auth.TargetCHAPName << " (" << auth.TargetSecret
            << "), value " << settings.value;
        return out.str();
    }

    // Expects the properties of the first session with VAULT_TARGET. The host boots from this session, and the target
    // has redirected its connection. converged_kinds.tree defines all other values.
    static void expectPropertiesOfNewSession(const Java& session)
    {
        EXPECT_EQ(session.lastArguments("SetIscsiSessionNegotiatedLoginOptions"),
                  (JavaList{6, 7,          // largest numbers of connections and of outstanding R2Ts
                            4096, 131072,  // first and largest burst
                            1, 0,          // InitialR2T, ImmediateData
                            3, 15,         // times to wait and to retain
                            0, 2, 1}));    // data PDUs in order, level of error recovery, data sequences in order
        EXPECT_EQ(session.lastArguments("SetIscsiSessionStatistics"),
                  (JavaList{"Vault",     // alias of the target
                            9100, 9098,  // commands and responses
                            31, 77,      // sent and received bytes
                            5, 8,        // digest errors and timeouts
                            2}));        // direction
        EXPECT_EQ(session.lastArguments("SetIscsiConnNegotiatedLoginOptions"),
                  (JavaList{MUTUAL_CHAP, 32768, 1460,  // CHAP method, largest segments of iSCSI and of TCP
                            NO_DIGEST, CRC32C,         // digests of headers and data
                            0, 9}));                   // status and number of the connection
        EXPECT_EQ(session.lastArguments("SetConnectionTcpIpInfo"),
                  (JavaList{IPV6, 3262, toAddressBytes("fd20::70"),  // destination
                            IPV6, 49154, toAddressBytes("fd20::5"),  // source
                            0, 860, toAddressBytes("10.1.2.3")}));   // redirected destination
        EXPECT_EQ(session.lastArguments("SetIscsiSessionInfo"),
                  (JavaList{0x4002D0F00002,                          // meaning not known
                            2,                                       // ISID: identifies the session for the initiator
                            0,                                       // meaning not known
                            FIRST_SESSION,                           // TSIH: identifies the session for the target
                            1,                                       // the host boots from this session
                            0,                                       // meaning not known
                            "iqn.2001-04.com.example:host-five"}));  // name of the initiator
    }
};

}  // namespace

TEST_F(IscsiTargets, ManagesPortalTargetAndSessions)
{
    // This test does the same as a user who adds a portal, finds a target, logs in, and removes everything again. Each
    // step needs the results of the steps before.

    // Add a portal with login settings. addChap() adds the names and secrets that the target VAULT_TARGET requires.
    constexpr int PERSISTS = 0x101;  // only the lowest byte counts
    const Java portal = createPortal("fd20::70", 3262);
    const Java properties =
        addChap(createObject("IscsiSendTargetPortalProperties"), "authMethod").set("persist", PERSISTS);
    ASSERT_EQ(callForFunction("JniIscsiAddSendTargetPortal", {portal, properties}), RM_STATUS_OK);

    // The remote host must have stored the portal with the values from addChap().
    const RM_IP_INFO address = parseIp("fd20::70", 3262);
    _RM_ISCSI_SEND_TARGET_PORTAL_PROPS stored{};
    EXPECT_EQ(RM_iSCSI_GetSendTargetPortalProperties(host, FUNCTION, &address, &stored), RM_STATUS_OK);
    EXPECT_TRUE(bytesOf(stored) == bytesOf(getExpectedPortalSettings(address)))
        << "the settings must be stored completely. Stored are: " << formatPortalSettings(stored);

    // The list of portals has a capacity of 128. It contains an older portal and the new portal. The third argument is
    // only used for lists of iSNS servers.
    constexpr int UNUSED = 0;
    const Java portals = readWithNative("JniIscsiGetSendTargetPortalList", "IscsiIpEntityList");
    EXPECT_EQ(portals.lastArguments("SetListSizeInfo"), (JavaList{128, 2, UNUSED}));
    EXPECT_THAT(formatAddresses(portals), ElementsAre("192.168.20.50 3260", "fd20::70 3262"));

    // Add a target, and log in to it. A login with a wrong secret fails.
    const Java settings = createAddress("IscsiTargetInfo", "fd20::70", 3262).set("name", VAULT_TARGET);
    ASSERT_EQ(addTarget(settings), RM_STATUS_OK);
    EXPECT_EQ(login(addChap(settings).set("targetChapSecret", "a-wrong-secret")), RM_STATUS_ERROR_AUTHENTICATION);
    EXPECT_THAT(readStoredSessions(VAULT_TARGET), IsEmpty());
    ASSERT_EQ(login(addChap(settings)), RM_STATUS_OK);

    // List the three targets. Each has a name, an alias and three flags: whether it is connected, whether it has
    // sessions, and a flag whose meaning is not known.
    const Java targets = readWithNative("JniIscsiGetTargetList", "IscsiTargetList");
    constexpr int UNKNOWN = 3, TARGET_COUNT = 3;  // the meaning of the first number is not known
    EXPECT_EQ(targets.lastArguments("SetListSizeInfo"), (JavaList{UNKNOWN, TARGET_COUNT}));
    EXPECT_EQ(targets.recordedCalls("SetListEntry")[1], (JavaList{ARCHIVE_TARGET, "Archive", 0, 0, 0}));
    EXPECT_EQ(targets.recordedCalls("SetListEntry")[2], (JavaList{VAULT_TARGET, "Vault", 1, 1, 0}));
    const Java vault = targets["entries"][2];

    // List the portals of VAULT_TARGET. The list has a capacity of 64, and contains one portal, which belongs to the
    // portal group 14.
    const Java portalsOfTarget = createObject("IscsiIpEntityList");
    ASSERT_EQ(callForFunction("JniIscsiGetTargetPortalList", {settings, portalsOfTarget}), RM_STATUS_OK);
    EXPECT_EQ(portalsOfTarget.lastArguments("SetListSizeInfo"), (JavaList{64, 1, UNUSED}));
    EXPECT_EQ(portalsOfTarget.lastArguments("SetListEntry"), (JavaList{14, IPV6, 3262, toAddressBytes("fd20::70")}));

    // Read the login settings of the target. The target still has the settings of the successful login.
    const Java storedSettings = createObject("IscsiTargetInfo");
    ASSERT_EQ(callForFunction("JniIscsiGetTargetLoginAuthProperties", {vault, storedSettings}), RM_STATUS_OK);
    EXPECT_EQ(storedSettings.lastArguments("SetIscsiTargetLoginInfo"),
              (JavaList{MUTUAL_CHAP,                         // method of authentication
                        "vault", "host-five",                // CHAP names of target and initiator
                        "vault-secret", "initiator-secret",  // secrets of target and initiator
                        true, true, true, true,              // both names and both secrets are valid
                        true, false,                         // InitialR2T, ImmediateData
                        NO_DIGEST, CRC32C}));                // digests of headers and data

    // Now the port has 40 of 64 possible sessions with the target. Their numbers begin with 0x142, because the session
    // with the target DATABASE_TARGET has the number 0x141.
    constexpr int TYPE = 1;
    agent.sendOrder("sessions 40");
    const Java sessions = readSessions(VAULT_TARGET);
    EXPECT_EQ(sessions.lastArguments("SetListSizeInfo"), (JavaList{64, 40}));
    EXPECT_EQ(sessions.recordedCalls("SetListEntry")[0],
              (JavaList{FIRST_SESSION, TYPE, IPV6, 3262, toAddressBytes("fd20::70")}));

    // Boot from the first session. Then this session cannot be ended. The code for this failure is the same as for an
    // invalid virtual port.
    const Java firstSession = createSessionInfo(VAULT_TARGET, sessions["entries"][0]);
    ASSERT_EQ(setBoot(firstSession, BOOT_ENABLED), RM_STATUS_OK);
    EXPECT_TRUE(isBootSession(VAULT_TARGET, readStoredSessions(VAULT_TARGET)[0]));
    EXPECT_EQ(callForFunction("JniIscsiTargetLogout", {firstSession}), RM_STATUS_ERROR_VIRTUAL_WWPN);

    // Read the properties of this session. The target has redirected its connection to another address. In the settings
    // of the simulated adapter, VAULT_TARGET has the name "Target6".
    changeSetting("LogicalHBA0/Target6/Session0/Connection0/RedirectedDestinationIPAddress=10.1.2.3");
    changeSetting("LogicalHBA0/Target6/Session0/Connection0/RedirectedDestinationPort=860");
    ASSERT_EQ(callForFunction("JniIscsiGetSessionInfo", {sessions["entries"][0], firstSession}), RM_STATUS_OK);
    expectPropertiesOfNewSession(firstSession);

    // Change the extended timeout of the target. Only the lower 16 bits count.
    constexpr int TIMEOUT = 300, IGNORED_BITS = 0x10000, IS_SUPPORTED = 1, MIN = 1, MAX = 3600;
    const Java newTimeout =
        createObject("IscsiTargetInfo").set("name", VAULT_TARGET).set("eto", IGNORED_BITS + TIMEOUT);
    ASSERT_EQ(callForFunction("JniIscsiSetTargetProperties", {newTimeout}), RM_STATUS_OK);
    _RM_ISCSI_TARGET_INFO info{};
    EXPECT_EQ(RM_iSCSI_GetTargetProperties(host, FUNCTION, VAULT_TARGET, &info), RM_STATUS_OK);
    EXPECT_EQ(info.ETO, TIMEOUT);
    ASSERT_EQ(callForFunction("JniIscsiGetTargetProperties", {vault, storedSettings}), RM_STATUS_OK);
    EXPECT_EQ(storedSettings.lastArguments("SetIscsiTargetEto"), (JavaList{IS_SUPPORTED, TIMEOUT, MIN, MAX}));

    // End all sessions. First disable booting from the first session, because the session could not be ended otherwise.
    ASSERT_EQ(setBoot(firstSession, BOOT_DISABLED), RM_STATUS_OK);
    for (const Java& session : sessions["entries"].elements())
        EXPECT_EQ(callForFunction("JniIscsiTargetLogout", {createSessionInfo(VAULT_TARGET, session)}), RM_STATUS_OK);
    EXPECT_THAT(readStoredSessions(VAULT_TARGET), IsEmpty());

    // Remove the target. It is found again through its portal when the list is refreshed.
    EXPECT_EQ(callForFunction("JniIscsiRemoveTarget", {vault}), RM_STATUS_OK);
    EXPECT_EQ(RM_iSCSI_GetTargetProperties(host, FUNCTION, VAULT_TARGET, &info), RM_STATUS_ERROR_NO_ENTITY);
    EXPECT_EQ(readWithNative("JniIscsiGetTargetList", "IscsiTargetList")["entryCount"], 2);
    EXPECT_EQ(callForFunction("JniIscsiGetTargetList", {targets.set("refreshTargets", 1)}), RM_STATUS_OK);
    EXPECT_EQ(targets["entryCount"], 3);

    EXPECT_EQ(callForFunction("JniIscsiRemoveSendTargetPortal", {portals["entries"][1]}), RM_STATUS_OK);
    EXPECT_EQ(RM_iSCSI_GetSendTargetPortalProperties(host, FUNCTION, &address, &stored), RM_STATUS_ERROR_NO_ENTITY);
}

TEST_F(IscsiTargets, AddsBootTargetAndLogsIn)
{
    // A single call adds the target, logs in, and lets the host boot from the new session. 192.168.20.70 is an address
    // of VAULT_TARGET, which addTarget() adds.
    const Java settings = addChap(createAddress("IscsiTargetInfo", "192.168.20.70", 3260));
    ASSERT_EQ(addTarget(settings.set("autoLogin", 1).set("enableBoot", 1)), RM_STATUS_OK);
    EXPECT_TRUE(isBootSession(VAULT_TARGET, readStoredSessions(VAULT_TARGET).at(0)))
        << "the host must boot from the new session";
}

TEST_F(IscsiTargets, LoginSendsOnlySettingsOfUser)
{
    // The request says which names and secrets for CHAP are valid, and which parts the request contains.
    constexpr size_t VALID_FLAGS = 1836, CONTENT_FLAGS = 1841;  // where these flags are in the request
    const std::vector<const char*> validNames = {"initiator name", "target name", "initiator secret", "target secret"};
    const std::vector<const char*> contentNames = {"portal", "options", "CHAP"};

    // Each row changes one setting of the user. The other settings come from addChap(): mutual CHAP, with valid names
    // and secrets of the target and the initiator. The native reads each name and secret, and a flag for each. For
    // one-way CHAP, it reads only the values of the target. An empty name is not valid, but an empty secret is.
    using Flags = std::vector<std::string>;
    const Flags allValid(validNames.begin(), validNames.end()), everything(contentNames.begin(), contentNames.end());
    const struct {
        const char* title;
        const char* changedSetting;
        Java value;
        Flags expectedValid;    // names and secrets that are marked as valid
        Flags expectedContent;  // parts that the request contains; the part for CHAP can be empty
        long expectedReads;     // how many names, secrets and flags for CHAP the native reads from Java
    } rows[] = {
        {"no settings of the user", "userSpecified", 0, {}, {"portal"}, 0},
        {"no CHAP", "authenticationMethod", 0, {}, everything, 0},
        {"one-way CHAP", "authenticationMethod", 1, {"target name", "target secret"}, everything, 4},
        {"mutual CHAP", "authenticationMethod", MUTUAL_CHAP, allValid, everything, 8},
        {"unknown method", "authenticationMethod", 3, {"target name", "target secret"}, everything, 4},
        {"empty name", "initiatorChapName", "", {"target name", "initiator secret", "target secret"}, everything, 8},
        {"empty secret", "targetChapSecret", "", allValid, everything, 8},
        {"name not valid",
         "targetChapNameValid",
         false,
         {"initiator name", "initiator secret", "target secret"},
         everything,
         7},  // all values except the name whose flag is false
        {"secret not valid",
         "initiatorChapSecretValid",
         false,
         {"initiator name", "target name", "target secret"},
         everything,
         7},  // all values except the secret whose flag is false
        // A name that is too long is truncated, and then is valid.
        {"name too long", "targetChapName", std::string(600, 'n'), allValid, everything, 8},
        {"no TCP port", "tcpPort", 0, allValid, {"options", "CHAP"}, 8},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.title);
        const Java settings =
            addChap(createAddress("IscsiTargetInfo", "192.168.20.60", 3261)).set(row.changedSetting, row.value);
        const std::string request = captureRequest("JniIscsiTargetLogin", {createTarget(ARCHIVE_TARGET), settings});
        EXPECT_EQ(listSetFlags(request.substr(VALID_FLAGS, 4), validNames), row.expectedValid);
        EXPECT_EQ(listSetFlags(request.substr(CONTENT_FLAGS, 3), contentNames), row.expectedContent);
        const auto isReadOfChap = [](const std::string& call) { return call.find("Chap") != call.npos; };
        EXPECT_EQ(std::ranges::count_if(listCallsIntoJava(), isReadOfChap), row.expectedReads);
    }

    // A secret that is too long is refused. A login with a truncated secret would fail.
    const Java longSecret =
        addChap(createAddress("IscsiTargetInfo", "192.168.20.60", 3261)).set("targetChapSecret", std::string(300, 's'));
    forgetReceivedRequests();
    EXPECT_EQ(login(longSecret), RM_STATUS_ERROR_PARAM_VALUE);
    EXPECT_THAT(getReceivedOpcodes(), IsEmpty());
}

TEST_F(IscsiTargets, SendsPortalsInExpectedFormat)
{
    // A portal consists of the address (16 bytes), the TCP port (2 bytes), a byte that is 1 for IPv6, and an unused
    // byte. These texts contain hexadecimal digits.
    constexpr size_t PORTAL_SIZE = 20;
    const std::string v6Address = "fd200000000000000000000000000070";
    const std::string v4Address = "fd200000000000000000000000000000";  // the first four bytes of v6Address, and zeros
    const std::string noTcpPort = "0000", tcpPort = "0102", isV6 = "0100", isV4 = "0000";

    // Add a target with an IPv6 portal that has no TCP port.
    const auto getPortalOfNewTarget = [&](const Java& settings) {
        constexpr size_t PORTAL_OFFSET = 272;
        const std::string request = captureRequest("JniIscsiAddTarget", {createTarget(VAULT_TARGET), settings});
        return formatHex(request.substr(PORTAL_OFFSET, PORTAL_SIZE));
    };
    const Java settings = createAddress("IscsiTargetInfo", "fd20::70", 0);
    EXPECT_EQ(getPortalOfNewTarget(settings), v6Address + noTcpPort + isV6);

    // Each version except 1 means IPv4. So the request contains only the first four bytes of the same address. It also
    // contains only the lower 16 bits of the TCP port.
    constexpr int ALSO_IPV4 = 2, TCP_PORT = 0x102, IGNORED_BITS = 0x10000;
    settings.set("ipVersion", ALSO_IPV4).set("tcpPort", IGNORED_BITS | TCP_PORT);
    EXPECT_EQ(getPortalOfNewTarget(settings), v4Address + tcpPort + isV4);

    // A portal that lists targets needs a TCP port. Without it, the native passes no portal to the management API,
    // which then returns this status.
    EXPECT_EQ(callForFunction("JniIscsiAddSendTargetPortal",
                              {createPortal("fd20::70", 0), createObject("IscsiSendTargetPortalProperties")}),
              RM_STATUS_ERROR_NULL_BUFFER);

    // End a session. The request identifies the session by its complete portal.
    constexpr size_t OFFSET_IN_LOGOUT = 284;
    const Java session =
        createAddress("IscsiSessionInfo", "fd20::70", TCP_PORT).set("targetName", VAULT_TARGET).set("sessionIdType", 1);
    const std::string logout = captureRequest("JniIscsiTargetLogout", {session});
    EXPECT_EQ(formatHex(logout.substr(OFFSET_IN_LOGOUT, PORTAL_SIZE)), v6Address + tcpPort + isV6);

    // Let the host boot from this session. The request contains no TCP port. Its header is longer than the headers
    // above, so count the offset from the end.
    const auto getPortalOfBootSession = [&] {
        constexpr size_t PAYLOAD_SIZE = 316, PORTAL_OFFSET = 24;
        const std::string request =
            captureRequest("JniIscsiSetSessionBootState", {session, createIntHolder(BOOT_ENABLED)});
        return formatHex(request.substr(request.size() - PAYLOAD_SIZE + PORTAL_OFFSET, PORTAL_SIZE));
    };
    EXPECT_EQ(getPortalOfBootSession(), v6Address + noTcpPort + isV6);

    // A session of type 0 has no portal. Only the lowest byte of the type counts.
    session.set("sessionIdType", 0x100);
    EXPECT_EQ(getPortalOfBootSession(), formatZeroBytes(PORTAL_SIZE));

    // If the boot state is invalid, the native sends no request.
    constexpr int INVALID = 0;
    EXPECT_EQ(captureRequest("JniIscsiSetSessionBootState", {session, createIntHolder(INVALID)}), "");
}

TEST_F(IscsiTargets, RefusesNamesOfTargetsThatAreTooLong)
{
    // A request has space for 255 characters of a name. If the natives shortened a longer name, it could become the
    // name of another target, which they would then change or remove.
    const std::string name(256, 'n');
    const Java target = createTarget(name), portal = createAddress("IscsiTargetInfo", "192.168.20.60", 3261);
    const Java session = createObject("IscsiSessionInfo").set("targetName", name);
    const struct {
        const char* native;
        JavaList arguments;
    } rows[] = {
        {"JniIscsiAddTarget", {target, portal}},
        {"JniIscsiTargetLogin", {target, portal}},
        {"JniIscsiRemoveTarget", {target}},
        {"JniIscsiSetTargetProperties", {createObject("IscsiTargetInfo").set("name", name)}},
        {"JniIscsiTargetLogout", {session}},
        {"JniIscsiSetSessionBootState", {session, createIntHolder(BOOT_DISABLED)}},
    };
    forgetReceivedRequests();
    for (const auto& row : rows)
        EXPECT_EQ(callForFunction(row.native, row.arguments), RM_STATUS_ERROR_PARAM_VALUE) << row.native;
    EXPECT_THAT(getReceivedOpcodes(), IsEmpty());
}

TEST_F(IscsiTargets, ReportsListsThatAreTooLong)
{
    // The remote host announces 99 sessions more than it sends. The native must not repeat its request.
    const Java sessions = createObject("IscsiSessionList").set("targetName", DATABASE_TARGET);
    agent.sendOrder("surplus 99");
    forgetReceivedRequests();
    EXPECT_EQ(callForFunction("JniIscsiGetSessionList", {sessions}), RM_STATUS_ERROR_PARAM_VALUE);
    EXPECT_THAT(getReceivedOpcodes(), ElementsAre(opcodes::SESSIONS));

    // The remote host announces more sessions and targets than the natives accept, which is 255.
    agent.sendOrder("surplus 299");
    forgetReceivedRequests();
    EXPECT_EQ(callForFunction("JniIscsiGetSessionList", {sessions}), RM_STATUS_ERROR_MORE_DATA);
    EXPECT_THAT(getReceivedOpcodes(), ElementsAre(opcodes::SESSIONS));
    const Java targets = createObject("IscsiTargetList");
    EXPECT_EQ(callForFunction("JniIscsiGetTargetList", {targets}), RM_STATUS_ERROR_MORE_DATA);

    // After each of these failures, Java must not have received a list.
    EXPECT_EQ(sessions.lastArguments("SetListSizeInfo"), nullptr);
    EXPECT_EQ(targets.lastArguments("SetListSizeInfo"), nullptr);
}

TEST_F(IscsiTargets, ReadsTextsWithoutTerminator)
{
    // The remote host has one target. Its name and its alias fill their fields, without a terminating NUL.
    constexpr uint32_t UNUSED = 0, TOTAL = 1, NO_MORE_FOLLOW = 0, COUNT_IN_REPLY = 1, CONNECTED = 0x80000000;
    constexpr uint32_t WITHOUT_KNOWN_MEANING = 1;
    const std::string name(256, 'n'), alias(256, 'a');
    setReply(opcodes::ISCSI_TARGETS,
             formatWords({UNUSED, TOTAL, NO_MORE_FOLLOW, COUNT_IN_REPLY, WITHOUT_KNOWN_MEANING}) +
                 formatHex(name + alias) + formatWords({CONNECTED}));

    // Java receives both texts without their last character. Of the three flags, only "connected" is set.
    const Java entry = readWithNative("JniIscsiGetTargetList", "IscsiTargetList").lastArguments("SetListEntry");
    EXPECT_EQ(entry, (JavaList{name.substr(0, 255), alias.substr(0, 255), 1, 0, 0}));
}

TEST_F(IscsiTargets, ReadsSignedTimeouts)
{
    // The remote host reports the timeout -1, and the limits 2 and -3. The timeout itself is only passed to Java if the
    // target supports it.
    const struct {
        const char* title;
        std::string supportFlag;
        JavaList expected;  // whether the target supports the timeout, the timeout, its limits
    } rows[] = {
        {"the target supports the timeout", "01", {true, -1, 2, -3}},
        {"the target does not support the timeout", "00", {false, 0, 2, -3}},
    };
    constexpr size_t HEADER_SIZE = 8, BYTES_BEFORE_TIMEOUT = HEADER_SIZE + 516;
    const std::string timeout = "ffff", minimum = "0002", maximum = "fffd", otherFlag = "01";
    for (const auto& row : rows) {
        SCOPED_TRACE(row.title);
        setReply(opcodes::ISCSI_TARGET,
                 formatZeroBytes(BYTES_BEFORE_TIMEOUT) + timeout + minimum + maximum + otherFlag + row.supportFlag);
        const Java info = createObject("IscsiTargetInfo");
        ASSERT_EQ(callForFunction("JniIscsiGetTargetProperties", {createTarget(VAULT_TARGET), info}), RM_STATUS_OK);
        for (int i = 0; i < 4; ++i)
            EXPECT_EQ(info.lastArguments("SetIscsiTargetEto")[i].number(), row.expected[size_t(i)].number())
                << "argument " << i;
    }
}

TEST_F(IscsiTargets, ManagesIsnsServers)
{
    // The arguments of SetListSizeInfo() are: the capacity of the list, the number of iSNS servers, and whether iSNS is
    // enabled. Java does not receive the real capacity, but always one of these two numbers.
    constexpr int AFTER_ONE_READ = 4, AFTER_TWO_READS = 0;
    constexpr int DISABLED = 0, ENABLED = 1;
    const auto listServers = [&] { return readWithNative("JniIscsiGetSnsList", "IscsiIpEntityList"); };
    EXPECT_EQ(listServers().lastArguments("SetListSizeInfo"), (JavaList{AFTER_ONE_READ, 1, DISABLED}));

    // Add a server, and let the iSCSI function find another server with DHCP.
    EXPECT_EQ(callForFunction("JniIscsiAddSns", {createPortal("fd20::8", 3207)}), RM_STATUS_OK);
    EXPECT_EQ(callForFunction("JniIscsiDiscoveriSNSServersViaDHCP"), RM_STATUS_OK);

    // Disable and enable iSNS. Only the lowest byte of the state counts.
    constexpr int IGNORED_BITS = 0x100;
    const Java function = createObject("Mac", {FUNCTION});
    for (const int state : {DISABLED, ENABLED}) {
        SCOPED_TRACE(state == ENABLED ? "enable" : "disable");
        EXPECT_EQ(callForFunction("JniIscsiSetSnsState", {IGNORED_BITS | state}), RM_STATUS_OK);
        uint8_t stored = 9;  // an invalid value, which the call must replace
        EXPECT_EQ(RM_iSCSI_GetiSNSState(host, FUNCTION, &stored), RM_STATUS_OK);
        EXPECT_EQ(stored, state);
        EXPECT_EQ(callNative("JniIscsiGetSnsState", {host, function}), RM_STATUS_OK);
        EXPECT_EQ(function["snsEnabled"], state);
    }

    // The first buffer of the native holds two servers. So it has to read the three servers twice.
    const Java threeServers = listServers();
    EXPECT_EQ(threeServers.lastArguments("SetListSizeInfo"), (JavaList{AFTER_TWO_READS, 3, ENABLED}));
    EXPECT_THAT(formatAddresses(threeServers), ElementsAre("192.168.20.8 3205", "fd20::8 3207", "192.168.20.9 3206"));

    // Remove one server. The remote host refuses to say whether iSNS is enabled. The native returns this status, but
    // still lists the servers. Java receives DISABLED.
    EXPECT_EQ(callForFunction("JniIscsiRemoveSns", {threeServers["entries"][1]}), RM_STATUS_OK);
    agent.refuse(opcodes::ISNS_STATE, RM_STATUS_ERROR_HBA_BUSY);
    const Java twoServers = createObject("IscsiIpEntityList");
    testing::internal::CaptureStdout();
    const Java status = callForFunction("JniIscsiGetSnsList", {twoServers});
    EXPECT_EQ(testing::internal::GetCapturedStdout(),
              "\nJniIscsi: error calling RMAPI RM_iSCSI_GetiSnsState function.");
    EXPECT_EQ(status, RM_STATUS_ERROR_HBA_BUSY);
    EXPECT_EQ(twoServers.lastArguments("SetListSizeInfo"), (JavaList{AFTER_ONE_READ, 2, DISABLED}));
    EXPECT_THAT(formatAddresses(twoServers), ElementsAre("192.168.20.8 3205", "192.168.20.9 3206"));
}

TEST_F(IscsiTargets, PingHasThreeResults)
{
    constexpr int REACHABLE = 1, UNREACHABLE = 0, NOT_CHECKED = -1;
    const auto ping = [&](const char* address) {
        constexpr int NO_PORT = 0;
        return callForFunction("JniIscsiPingIpAddress", {createPortal(address, NO_PORT)});
    };
    EXPECT_EQ(ping("fd20::70"), REACHABLE);
    EXPECT_EQ(ping("fd20::71"), UNREACHABLE);
    agent.refuse(opcodes::PING, RM_STATUS_ERROR_HBA_BUSY);
    EXPECT_EQ(ping("fd20::70"), NOT_CHECKED);
}

TEST_F(IscsiTargets, UnsupportedNativesSucceedWithoutRequest)
{
    // These natives are not supported, because the remote host cannot store the settings that they read or change. They
    // send no request, but still return RM_STATUS_OK.
    const Java portal = createPortal("192.168.20.50", 3260);
    const Java properties = createObject("IscsiSendTargetPortalProperties");
    const Java loginSettings = addChap(createObject("IscsiTargetInfo")).set("name", ARCHIVE_TARGET);

    // This native reports a portal without any settings.
    EXPECT_EQ(callForFunction("JniIscsiGetSendTargetPortalProperties", {portal, properties}), RM_STATUS_OK);
    EXPECT_EQ(properties.lastArguments("SetIscsiSendTargetPortalProperties"),
              (JavaList{0, 0, "", "", "", "", false, false, 0, 0}));

    EXPECT_EQ(callForFunction("JniIscsiSetSendTargetPortalProperties", {portal, properties}), RM_STATUS_OK);
    EXPECT_EQ(callForFunction("JniIscsiSetTargetPortalProperties", {portal, properties}), RM_STATUS_OK);
    EXPECT_EQ(callForFunction("JniIscsiSetTargetLoginAuthProperties", {loginSettings}), RM_STATUS_OK);
    EXPECT_THAT(getReceivedOpcodes(), IsEmpty());
}

TEST_F(IscsiTargets, TracesNoSecret)
{
    // All secrets of this test contain the word "secret". Call the natives that receive or return secrets, while traces
    // are switched on. Their results do not matter.
    constexpr int SWITCH_TRACES_ON = 1, SWITCH_TRACES_OFF = 0, ONE_WAY_CHAP = 1;
    const Java settings = addChap(createAddress("IscsiTargetInfo", "192.168.20.70", 3260));
    const Java initiator = createObject("IscsiInitiatorProperties")
                               .set("targetChapSecret", "vault-secret")
                               .set("targetSecretValid", true)
                               .set("authenticationMethod", ONE_WAY_CHAP);
    testing::internal::CaptureStdout();
    callNative("JniSetJniDebugMode", {SWITCH_TRACES_ON});
    addTarget(settings);
    login(settings);
    callForFunction("JniIscsiGetTargetLoginAuthProperties", {createTarget(VAULT_TARGET), settings});
    callForFunction("JniIscsiSetInitiatorProperties", {initiator});
    callForFunction("JniIscsiGetInitiatorProperties", {initiator});
    callNative("JniSetJniDebugMode", {SWITCH_TRACES_OFF});
    const std::string traces = testing::internal::GetCapturedStdout();

    EXPECT_THAT(traces, HasSubstr(" JNI: Java_RmApiJni_JniIscsiGetInitiatorProperties()\n"));
    EXPECT_THAT(traces, Not(HasSubstr("secret")));
}
