// run: simhost --scenario small_host.scn --net jni-iscsi-targets=10.172.0.1
#include "jni/iscsi/tests/IscsiTest.h"

using testing::ElementsAre, testing::HasSubstr, testing::Not;

namespace {

constexpr HBA_NAME FUNCTION = ISCSI_FUNCTION;
constexpr int BOOT_DISABLED = 1, BOOT_ENABLED = 2;

class IscsiTargets : public IscsiTest {
protected:
    IscsiTargets() : IscsiTest("jni-iscsi-targets=10.172.0.2") {}

    // Adds the names and secrets that the target VAULT_TARGET requires. `method` is the Java name of the CHAP method.
    static Java withChap(const Java& settings, const char* method = "authenticationMethod")
    {
        settings.set("userSpecified", 1).set(method, 2).set("initialR2T", 1).set("dataDigest", 1);
        settings.set("targetChapName", "vault").set("targetChapSecret", "vault-secret");
        settings.set("initiatorChapName", "host-five").set("initiatorChapSecret", "initiator-secret");
        for (const char* mark :
             {"targetChapNameValid", "targetChapSecretValid", "initiatorChapNameValid", "initiatorChapSecretValid"})
            settings.set(mark, true);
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

    Java readSessions(const char* name) const
    {
        const Java list = createObject("IscsiSessionList").set("targetName", name);
        EXPECT_EQ(callForFunction("JniIscsiGetSessionList", {list}), RM_STATUS_OK);
        return list;
    }

    // Creates the object for a session from an entry of the session list, as the front end does.
    static Java createSessionInfo(const char* name, const Java& entry)
    {
        const Java info = createObject("IscsiSessionInfo").set("targetName", name);
        for (const char* value : {"sessionId", "sessionIdType", "ipVersion", "tcpPort", "ipAddr"})
            info.set(value, entry[value]);
        return info;
    }

    std::vector<_RM_ISCSI_SESSION_ID> readStoredSessions(const char* name) const
    {
        const SizedList<_RM_ISCSI_SESSION_LIST> list(64);
        EXPECT_EQ(RM_iSCSI_GetSessions(host, FUNCTION, name, list), RM_STATUS_OK);
        return {list->entries, list->entries + list->num_entries};
    }

    bool isBootSession(const char* name, const _RM_ISCSI_SESSION_ID& session) const
    {
        _RM_ISCSI_SESSION_INFO info{};
        EXPECT_EQ(RM_iSCSI_GetSessionInfo(host, FUNCTION, name, &session, &info), RM_STATUS_OK);
        return info.iScsiBoot;
    }
};

}  // namespace

TEST_F(IscsiTargets, ManagesPortalTargetAndSessions)
{
    // Add a portal with login settings.
    const Java portal = createPortal("fd20::70", 3262);
    const Java properties =
        withChap(createObject("IscsiSendTargetPortalProperties"), "authMethod").set("persist", 0x101);
    ASSERT_EQ(callForFunction("JniIscsiAddSendTargetPortal", {portal, properties}), RM_STATUS_OK);
    const RM_IP_INFO address = parseIp("fd20::70", 3262);
    const _RM_ISCSI_SEND_TARGET_PORTAL_PROPS expected = {
        address, {1, 0, 0, 1}, {2, "host-five", "vault", "initiator-secret", "vault-secret", 1, 1, 1, 1}, 1};
    _RM_ISCSI_SEND_TARGET_PORTAL_PROPS stored{};
    EXPECT_EQ(RM_iSCSI_GetSendTargetPortalProperties(host, FUNCTION, &address, &stored), RM_STATUS_OK);
    EXPECT_TRUE(bytesOf(stored) == bytesOf(expected));
    const Java portals = read("JniIscsiGetSendTargetPortalList", "IscsiIpEntityList");
    EXPECT_EQ(portals.lastArguments("SetListSizeInfo"), (JavaList{128, 2, 0}));
    EXPECT_THAT(formatAddresses(portals), ElementsAre("192.168.20.50 3260", "fd20::70 3262"));

    // Add a target, and log in to it. A login with a wrong secret fails.
    const Java settings = createAddress("IscsiTargetInfo", "fd20::70", 3262).set("name", VAULT_TARGET);
    ASSERT_EQ(callForFunction("JniIscsiAddTarget", {createTarget(VAULT_TARGET), settings}), RM_STATUS_OK);
    EXPECT_EQ(callForFunction("JniIscsiTargetLogin", {createTarget(VAULT_TARGET),
                                                      withChap(settings).set("targetChapSecret", "a-wrong-secret")}),
              RM_STATUS_ERROR_AUTHENTICATION);
    EXPECT_TRUE(readStoredSessions(VAULT_TARGET).empty());
    ASSERT_EQ(callForFunction("JniIscsiTargetLogin", {createTarget(VAULT_TARGET), withChap(settings)}), RM_STATUS_OK);

    // Read the targets, the portals of the new target, and its login settings.
    const Java targets = read("JniIscsiGetTargetList", "IscsiTargetList");
    EXPECT_EQ(targets.lastArguments("SetListSizeInfo"), (JavaList{3, 3}));
    EXPECT_EQ(targets.recordedCalls("SetListEntry")[1], (JavaList{ARCHIVE_TARGET, "Archive", 0, 0, 0}));
    EXPECT_EQ(targets.recordedCalls("SetListEntry")[2], (JavaList{VAULT_TARGET, "Vault", 1, 1, 0}));
    const Java vault = targets["entries"][2], ownPortals = createObject("IscsiIpEntityList");
    ASSERT_EQ(callForFunction("JniIscsiGetTargetPortalList", {settings, ownPortals}), RM_STATUS_OK);
    EXPECT_EQ(ownPortals.lastArguments("SetListSizeInfo"), (JavaList{64, 1, 0}));
    EXPECT_EQ(ownPortals.lastArguments("SetListEntry"), (JavaList{14, 1, 3262, toAddressBytes("fd20::70")}));
    ASSERT_EQ(callForFunction("JniIscsiGetTargetLoginAuthProperties", {vault, settings}), RM_STATUS_OK);
    EXPECT_EQ(settings.lastArguments("SetIscsiTargetLoginInfo"),
              (JavaList{2, "vault", "host-five", "vault-secret", "initiator-secret", true, true, true, true, true,
                        false, 0, 1}));

    // The target has 40 sessions. Boot from the first of them: now it cannot be ended.
    agent.sendOrder("sessions 40");
    const Java sessions = readSessions(VAULT_TARGET);
    EXPECT_EQ(sessions.lastArguments("SetListSizeInfo"), (JavaList{64, 40}));
    EXPECT_EQ(sessions.recordedCalls("SetListEntry")[0], (JavaList{0x142, 1, 1, 3262, toAddressBytes("fd20::70")}));
    const Java first = createSessionInfo(VAULT_TARGET, sessions["entries"][0]);
    ASSERT_EQ(callForFunction("JniIscsiSetSessionBootState", {first, createIntHolder(BOOT_ENABLED)}), RM_STATUS_OK);
    EXPECT_TRUE(isBootSession(VAULT_TARGET, readStoredSessions(VAULT_TARGET)[0]));
    EXPECT_EQ(callForFunction("JniIscsiTargetLogout", {first}), RM_STATUS_ERROR_VIRTUAL_WWPN);

    // Read the properties of this session.
    set("LogicalHBA0/Target6/Session0/Connection0/RedirectedDestinationIPAddress=10.1.2.3");
    set("LogicalHBA0/Target6/Session0/Connection0/RedirectedDestinationPort=860");
    ASSERT_EQ(callForFunction("JniIscsiGetSessionInfo", {sessions["entries"][0], first}), RM_STATUS_OK);
    EXPECT_EQ(first.lastArguments("SetIscsiSessionNegotiatedLoginOptions"),
              (JavaList{6, 7, 4096, 131072, 1, 0, 3, 15, 0, 2, 1}));
    EXPECT_EQ(first.lastArguments("SetIscsiSessionStatistics"), (JavaList{"Vault", 9100, 9098, 31, 77, 5, 8, 2}));
    EXPECT_EQ(first.lastArguments("SetIscsiConnNegotiatedLoginOptions"), (JavaList{2, 32768, 1460, 0, 1, 0, 9}));
    EXPECT_EQ(first.lastArguments("SetConnectionTcpIpInfo"),
              (JavaList{1, 3262, toAddressBytes("fd20::70"), 1, 49154, toAddressBytes("fd20::5"), 0, 860,
                        toAddressBytes("10.1.2.3")}));
    EXPECT_EQ(first.lastArguments("SetIscsiSessionInfo"),
              (JavaList{0x4002D0F00002, 2, 0, 0x142, 1, 0, "iqn.2001-04.com.example:host-five"}));

    // Change the extended timeout. Only the lower 16 bits count.
    ASSERT_EQ(callForFunction("JniIscsiSetTargetProperties", {settings.set("eto", 0x10000 + 300)}), RM_STATUS_OK);
    _RM_ISCSI_TARGET_INFO info{};
    EXPECT_EQ(RM_iSCSI_GetTargetProperties(host, FUNCTION, VAULT_TARGET, &info), RM_STATUS_OK);
    EXPECT_EQ(info.ETO, 300);
    ASSERT_EQ(callForFunction("JniIscsiGetTargetProperties", {vault, settings}), RM_STATUS_OK);
    EXPECT_EQ(settings.lastArguments("SetIscsiTargetEto"), (JavaList{true, 300, 1, 3600}));

    // End all sessions, and remove the target. It is found again through its portal when the list is refreshed.
    ASSERT_EQ(callForFunction("JniIscsiSetSessionBootState", {first, createIntHolder(BOOT_DISABLED)}), RM_STATUS_OK);
    for (const Java& session : sessions["entries"].elements())
        EXPECT_EQ(callForFunction("JniIscsiTargetLogout", {createSessionInfo(VAULT_TARGET, session)}), RM_STATUS_OK);
    EXPECT_TRUE(readStoredSessions(VAULT_TARGET).empty());
    EXPECT_EQ(callForFunction("JniIscsiRemoveTarget", {vault}), RM_STATUS_OK);
    EXPECT_EQ(RM_iSCSI_GetTargetProperties(host, FUNCTION, VAULT_TARGET, &info), RM_STATUS_ERROR_NO_ENTITY);
    EXPECT_EQ(read("JniIscsiGetTargetList", "IscsiTargetList")["entryCount"], 2);
    EXPECT_EQ(callForFunction("JniIscsiGetTargetList", {targets.set("refreshTargets", 1)}), RM_STATUS_OK);
    EXPECT_EQ(targets["entryCount"], 3);

    // Remove the portal.
    EXPECT_EQ(callForFunction("JniIscsiRemoveSendTargetPortal", {portals["entries"][1]}), RM_STATUS_OK);
    EXPECT_EQ(RM_iSCSI_GetSendTargetPortalProperties(host, FUNCTION, &address, &stored), RM_STATUS_ERROR_NO_ENTITY);
}

TEST_F(IscsiTargets, AddsBootTargetAndLogsIn)
{
    const Java settings = withChap(createAddress("IscsiTargetInfo", "192.168.20.70", 3260));
    ASSERT_EQ(callForFunction("JniIscsiAddTarget",
                              {createTarget(VAULT_TARGET), settings.set("autoLogin", 1).set("enableBoot", 1)}),
              RM_STATUS_OK);
    EXPECT_TRUE(isBootSession(VAULT_TARGET, readStoredSessions(VAULT_TARGET).at(0)));
}

TEST_F(IscsiTargets, LoginSendsOnlySettingsOfUser)
{
    // Offsets in the request. The first flags say which names and secrets are valid. The other flags say whether there
    // is a portal, whether there are login options, and whether there are CHAP settings.
    constexpr size_t MARKS = 1836, GIVEN = 1841;
    const struct {
        const char* name;  // the Java setting that is changed
        Java value;
        const char *marks, *javaState;  // the flags in the request
        long chapGetters;               // how many Java getters for CHAP settings are called
    } rows[] = {
        {"userSpecified", 0, "00000000", "010000", 0},
        {"authenticationMethod", 0, "00000000", "010101", 0},
        {"authenticationMethod", 1, "00010001", "010101", 4},
        {"authenticationMethod", 2, "01010101", "010101", 8},
        {"authenticationMethod", 3, "00010001", "010101", 4},
        {"initiatorChapName", "", "00010101", "010101", 8},
        {"targetChapSecret", "", "01010101", "010101", 8},
        {"targetChapNameValid", false, "01000101", "010101", 7},
        {"initiatorChapSecretValid", false, "01010001", "010101", 7},
        {"targetChapName", std::string(600, 'n'), "01010101", "010101", 8},
        {"initiatorChapSecret", std::string(300, 's'), "01010101", "010101", 8},
        {"tcpPort", 0, "01010101", "000101", 8},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(&row - rows);
        const Java settings =
            withChap(createAddress("IscsiTargetInfo", "192.168.20.60", 3261)).set(row.name, row.value);
        const std::string request = captureRequest("JniIscsiTargetLogin", {createTarget(ARCHIVE_TARGET), settings});
        EXPECT_EQ(formatHex(request.substr(MARKS, 4)), row.marks);
        EXPECT_EQ(formatHex(request.substr(GIVEN, 3)), row.javaState);
        const auto isChapGetter = [](const std::string& call) { return call.find("Chap") != call.npos; };
        EXPECT_EQ(std::ranges::count_if(callsIntoJava(), isChapGetter), row.chapGetters);
    }
}

TEST_F(IscsiTargets, SendsPortalsInExpectedFormat)
{
    const std::string V6 = "fd200000000000000000000000000070", V4 = "fd200000000000000000000000000000";

    // Adding a target: the address, the port, and a flag for IPv6
    const Java settings = createAddress("IscsiTargetInfo", "fd20::70", 0);
    EXPECT_EQ(formatHex(captureRequest("JniIscsiAddTarget", {createTarget(VAULT_TARGET), settings}).substr(272, 20)),
              V6 + "00000100");
    settings.set("ipVersion", 2).set("tcpPort", 0x10102);
    EXPECT_EQ(formatHex(captureRequest("JniIscsiAddTarget", {createTarget(VAULT_TARGET), settings}).substr(272, 20)),
              V4 + "01020000");
    EXPECT_EQ(callForFunction("JniIscsiAddSendTargetPortal",
                              {createPortal("fd20::70", 0), createObject("IscsiSendTargetPortalProperties")}),
              RM_STATUS_ERROR_NULL_BUFFER);

    // Ending a session, and booting from it. The portal of a boot session has no port, and a session of type 0 has no
    // portal.
    const Java session =
        createAddress("IscsiSessionInfo", "fd20::70", 0x102).set("targetName", VAULT_TARGET).set("sessionIdType", 1);
    const auto bootPortal = [&] {
        constexpr size_t PAYLOAD = 316;  // this request has a longer header than the others
        const std::string request =
            captureRequest("JniIscsiSetSessionBootState", {session, createIntHolder(BOOT_ENABLED)});
        return formatHex(request.substr(request.size() - PAYLOAD + 24, 20));
    };
    EXPECT_EQ(formatHex(captureRequest("JniIscsiTargetLogout", {session}).substr(284, 20)), V6 + "01020100");
    EXPECT_EQ(bootPortal(), V6 + "00000100");
    session.set("sessionIdType", 0x100);
    EXPECT_EQ(bootPortal(), std::string(40, '0'));
    EXPECT_EQ(captureRequest("JniIscsiSetSessionBootState", {session, createIntHolder(0)}), "");
}

TEST_F(IscsiTargets, ReportsListsThatAreTooLong)
{
    const Java sessions = createObject("IscsiSessionList").set("targetName", DATABASE_TARGET);
    // The remote host reports more sessions than it sends, or more than the native can read.
    for (const auto& [surplus, status, requests] :
         {std::tuple{"99", RM_STATUS_ERROR_PARAM_VALUE, "304\n"}, {"299", RM_STATUS_ERROR_MORE_DATA, "304\n"}}) {
        agent.sendOrder("forget");
        agent.sendOrder(std::string("surplus ") + surplus);
        EXPECT_EQ(callForFunction("JniIscsiGetSessionList", {sessions}), status);
        EXPECT_EQ(agent.query("opcodes"), requests);
    }
    const Java targets = createObject("IscsiTargetList");
    EXPECT_EQ(callForFunction("JniIscsiGetTargetList", {targets}), RM_STATUS_ERROR_MORE_DATA);
    EXPECT_EQ(sessions.lastArguments("SetListSizeInfo"), nullptr);
    EXPECT_EQ(targets.lastArguments("SetListSizeInfo"), nullptr);
}

TEST_F(IscsiTargets, ReadsTextsWithoutTerminator)
{
    const std::string name(256, 'n'), alias(256, 'a');
    const std::string page = "00000000 00000001 00000000 00000001 00000001";
    agent.sendOrder(formatAcceptOrder("301", page + formatHex(name + alias) + "80000000"));
    const Java entry = read("JniIscsiGetTargetList", "IscsiTargetList").lastArguments("SetListEntry");
    EXPECT_EQ(entry, (JavaList{name.substr(1), alias.substr(1), 1, 0, 0}));
}

TEST_F(IscsiTargets, ReadsSignedTimeouts)
{
    // The timeout itself is only reported if the target supports it.
    for (const auto& [supported, shown] :
         {std::pair{"01", JavaList{true, -1, 2, -3}}, {"00", JavaList{false, 0, 2, -3}}}) {
        agent.sendOrder(formatAcceptOrder("30a", std::string(2 * (8 + 516), '0') + "ffff 0002 fffd 01" + supported));
        const Java info = createObject("IscsiTargetInfo");
        ASSERT_EQ(callForFunction("JniIscsiGetTargetProperties", {createTarget(VAULT_TARGET), info}), RM_STATUS_OK);
        for (int i = 0; i < 4; ++i)
            EXPECT_EQ(info.lastArguments("SetIscsiTargetEto")[i].number(), shown[size_t(i)].number());
    }
}

TEST_F(IscsiTargets, ManagesIsnsServers)
{
    const auto servers = [&] { return read("JniIscsiGetSnsList", "IscsiIpEntityList"); };
    EXPECT_EQ(servers().lastArguments("SetListSizeInfo"), (JavaList{4, 1, 0}));

    // Add a server, and find another one with DHCP. Enable and disable iSNS: only the lowest byte of the state counts.
    EXPECT_EQ(callForFunction("JniIscsiAddSns", {createPortal("fd20::8", 3207)}), RM_STATUS_OK);
    EXPECT_EQ(callForFunction("JniIscsiDiscoveriSNSServersViaDHCP"), RM_STATUS_OK);
    const Java function = createObject("Mac", {FUNCTION});
    for (const auto& [javaState, state] : {std::pair{256, 0}, {257, 1}}) {
        EXPECT_EQ(callForFunction("JniIscsiSetSnsState", {javaState}), RM_STATUS_OK);
        uint8_t stored = 9;
        EXPECT_EQ(RM_iSCSI_GetiSNSState(host, FUNCTION, &stored), RM_STATUS_OK);
        EXPECT_EQ(stored, state);
        EXPECT_EQ(callNative("JniIscsiGetSnsState", {host, function}), RM_STATUS_OK);
        EXPECT_EQ(function["snsEnabled"], state);
    }

    // The list had to be read twice, and so its first number is 0.
    const Java threeServers = servers();
    EXPECT_EQ(threeServers.lastArguments("SetListSizeInfo"), (JavaList{0, 3, 1}));
    EXPECT_THAT(formatAddresses(threeServers), ElementsAre("192.168.20.8 3205", "fd20::8 3207", "192.168.20.9 3206"));

    // If the state cannot be read, the servers are still listed.
    constexpr int REFUSED = 0x40;
    EXPECT_EQ(callForFunction("JniIscsiRemoveSns", {threeServers["entries"][1]}), RM_STATUS_OK);
    agent.sendOrder("refuse 333 ff 0 40");
    const Java twoServers = createObject("IscsiIpEntityList");
    testing::internal::CaptureStdout();
    const Java status = callForFunction("JniIscsiGetSnsList", {twoServers});
    EXPECT_EQ(testing::internal::GetCapturedStdout(),
              "\nJniIscsi: error calling RMAPI RM_iSCSI_GetiSnsState function.");
    EXPECT_EQ(status, REFUSED);
    EXPECT_EQ(twoServers.lastArguments("SetListSizeInfo"), (JavaList{4, 2, 0}));
    EXPECT_THAT(formatAddresses(twoServers), ElementsAre("192.168.20.8 3205", "192.168.20.9 3206"));
}

TEST_F(IscsiTargets, PingHasThreeResults)
{
    constexpr int REACHABLE = 1, UNREACHABLE = 0, NOT_CHECKED = -1;
    EXPECT_EQ(callForFunction("JniIscsiPingIpAddress", {createPortal("fd20::70", 0)}), REACHABLE);
    EXPECT_EQ(callForFunction("JniIscsiPingIpAddress", {createPortal("fd20::71", 0)}), UNREACHABLE);
    agent.sendOrder("refuse 33b ff 0 40");
    EXPECT_EQ(callForFunction("JniIscsiPingIpAddress", {createPortal("fd20::70", 0)}), NOT_CHECKED);
}

TEST_F(IscsiTargets, SomeNativesSendNoRequest)
{
    const Java portal = createPortal("192.168.20.50", 3260),
               properties = createObject("IscsiSendTargetPortalProperties");
    EXPECT_EQ(callForFunction("JniIscsiGetSendTargetPortalProperties", {portal, properties}), RM_STATUS_OK);
    EXPECT_EQ(properties.lastArguments("SetIscsiSendTargetPortalProperties"),
              (JavaList{0, 0, "", "", "", "", false, false, 0, 0}));
    EXPECT_EQ(callForFunction("JniIscsiSetSendTargetPortalProperties", {portal, properties}), RM_STATUS_OK);
    EXPECT_EQ(callForFunction("JniIscsiSetTargetPortalProperties", {portal, properties}), RM_STATUS_OK);
    EXPECT_EQ(callForFunction("JniIscsiSetTargetLoginAuthProperties",
                              {withChap(createObject("IscsiTargetInfo")).set("name", ARCHIVE_TARGET)}),
              RM_STATUS_OK);
    EXPECT_EQ(agent.query("opcodes"), "");
}

TEST_F(IscsiTargets, TracesNoSecret)
{
    const Java settings = withChap(createAddress("IscsiTargetInfo", "192.168.20.70", 3260));
    const Java initiator = createObject("IscsiInitiatorProperties").set("targetChapSecret", "vault-secret");
    testing::internal::CaptureStdout();
    callNative("JniSetJniDebugMode", {1});
    callForFunction("JniIscsiAddTarget", {createTarget(VAULT_TARGET), settings});
    callForFunction("JniIscsiTargetLogin", {createTarget(VAULT_TARGET), settings});
    callForFunction("JniIscsiGetTargetLoginAuthProperties", {createTarget(VAULT_TARGET), settings});
    callForFunction("JniIscsiSetInitiatorProperties",
                    {initiator.set("targetSecretValid", true).set("authenticationMethod", 1)});
    callForFunction("JniIscsiGetInitiatorProperties", {initiator});
    callNative("JniSetJniDebugMode", {0});
    const std::string printed = testing::internal::GetCapturedStdout();
    EXPECT_THAT(printed, HasSubstr(" JNI: Java_RmApiJni_JniIscsiGetInitiatorProperties()\n"));
    EXPECT_THAT(printed, Not(HasSubstr("secret")));
}
