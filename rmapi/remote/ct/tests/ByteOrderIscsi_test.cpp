#include "rmapi/remote/ct/ByteOrder.h"
#include "rmapi/remote/ct/tests/WireSamples.h"

// Two addresses that several tests use. The constants whose names end with WIRE are the same records in network order.
static const RM_IP_INFO ADDRESS = {.address = {10, 20, 30, 40}, .port = 3260, .flags = 0, .spare = 9};
static const std::string ADDRESS_WIRE = "0A141E28 00000000 00000000 00000000 0CBC 00 09";
static const RM_IP_INFO ADDRESS6 = {
    .address = {0xFE, 0x80, 0, 0, 0, 0, 0, 0, 1, 2, 3, 4, 5, 6, 7, 8}, .port = 0x1234, .flags = RM_IP_V6};
static const std::string ADDRESS6_WIRE = "FE800000 00000000 01020304 05060708 1234 01 00";

template <size_t N>
static void setText(char (&field)[N], const char* text)
{
    strncpy(field, text, N);
}

static _RM_ISCSI_AUTH_INFO makeAuthentication()
{
    auto auth = makeUnsetRecord<_RM_ISCSI_AUTH_INFO>();
    auth.AuthMethod = 0x01020304;
    setText(auth.InitCHAPName, "initiator");
    setText(auth.TargetCHAPName, "target");
    auth.InitNameValid = 1;
    auth.TargetNameValid = 2;
    auth.InitSecretValid = 3;
    auth.TargetSecretValid = 4;
    return auth;
}

// Returns the record of makeAuthentication() in network order.
static WireParts makeAuthenticationWire()
{
    const WirePart method = "01020304";
    const WirePart secrets =
        repeatedByte(2 * 256, UNSET_IN_SOURCE);  // makeAuthentication() does not set the two secrets
    const WirePart validFlags = "01 02 03 04";
    return {method, textField("initiator", 512), textField("target", 512), secrets, validFlags};
}

TEST(ByteOrderIscsi, ConvertsSettingsForLoginAndAuthentication)
{
    // Each record is compared with the bytes that are expected for it. The settings for login and authentication are
    // also a part of the three larger records below.
    const _RM_ISCSI_LOGIN_INFO login = {1, 2, 3, 4};
    const WireParts loginWire = {"01020304"};
    expectOnWire(swap_LoginInfo, login, loginWire);
    expectOnWire(swap_AuthInfo, makeAuthentication(), makeAuthenticationWire());

    // The properties of the initiator
    auto initiator = makeUnsetRecord<_RM_ISCSI_INITIATOR_PROPERTIES>();
    setText(initiator.InitiatoriScsiName, "iqn.one");
    setText(initiator.InitiatorAlias, "alias");
    setText(initiator.DefaultiScsiName, "iqn.default");
    initiator.login = login;
    initiator.auth = makeAuthentication();
    const WireParts names = {textField("iqn.one", 256), textField("alias", 256), textField("iqn.default", 256)};
    expectOnWire(swap_InitiatorProperties, initiator, names + loginWire + makeAuthenticationWire());

    auto options = makeUnsetRecord<_RM_ISCSI_DEFAULT_LOGIN_OPTIONS>();
    options.login = login;
    options.MaxConnections = 0x11;
    options.MaxOutstandingR2T = 0x22;
    options.FirstBurstLength = 0x10000;
    options.MaxBurstLength = 0x40000;
    options.MaxRecvDataSegLength = 0x2000;
    options.DefaultTime2Wait = 5;
    options.DefaultTime2Retain = 6;
    options.ErrorRecoveryCycle = 7;
    options.DataPDUInOrder = 8;
    options.DataSeqInOrder = 9;
    expectOnWire(swap_InitiatorDefaultLoginOptions, options,
                 loginWire + WireParts{"00000011 00000022 00010000 00040000 00002000 05 06 07 08 09"});

    // A portal that reports targets
    auto portal = makeUnsetRecord<_RM_ISCSI_SEND_TARGET_PORTAL_PROPS>();
    portal.portal = ADDRESS;
    portal.login = login;
    portal.auth = makeAuthentication();
    portal.value = 0xA0B0C0D0;
    expectOnWire(swap_SendTargetPortalProperties, portal,
                 WireParts{ADDRESS_WIRE} + loginWire + makeAuthenticationWire() + WireParts{"A0B0C0D0"});
}

TEST(ByteOrderIscsi, ConvertsTargets)
{
    // A target. The flags after its two texts are checked at the end of this test.
    auto info = makeUnsetRecord<_RM_ISCSI_TARGET_INFO>();
    setText(info.target.name, "iqn.target");
    setText(info.target.alias, "disk");
    const WireParts target = {textField("iqn.target", 256), textField("disk", 256)};
    expectOnWire(swap_iSCSITarget, info.target, target);

    // The properties of a target
    const WirePart flags = notConverted(4);
    info.ETO = 0x0102;
    info.ETO_min = 0x0304;
    info.ETO_max = 0x0506;
    info.num_portals = 7;
    info.ETO_supported = 8;
    expectOnWire(swap_iSCSITargetInfo, info, target + WireParts{flags, "0102 0304 0506 07 08"});

    // A portal of a target, and an address
    const _RM_ISCSI_TARGET_PORTAL portal = {.portal = ADDRESS6, .group_tag = 0x0102, .persistent = 3, .value = 4};
    expectOnWire(swap_TargetPortal, portal, {ADDRESS6_WIRE, "0102 03 04"});
    expectOnWire(swap_IpInfo, ADDRESS6, {ADDRESS6_WIRE});

    // Only the flags ISCSI_TARGET_SESSIONS and ISCSI_TARGET_CONNECTED are copied. The other flags of the destination
    // must not change.
    _RM_ISCSI_TARGET from{}, to{};
    constexpr uint8_t ALL_FLAGS = 0xFF, OTHER_FLAGS = 0x05;
    from.flags = ALL_FLAGS & ~ISCSI_TARGET_SESSIONS;
    to.flags = ISCSI_TARGET_SESSIONS | OTHER_FLAGS;
    swap_iSCSITarget(&to, &from);
    EXPECT_EQ(to.flags, ISCSI_TARGET_CONNECTED | OTHER_FLAGS);

    // If a text fills its whole field, it is shortened so that it ends with a NUL.
    memset(from.name, 'x', sizeof from.name);
    swap_iSCSITarget(&to, &from);
    EXPECT_EQ(std::string(to.name), std::string(sizeof from.name - 1, 'x'));
}

static _RM_ISCSI_SESSION_ID makeSessionId()
{
    auto id = makeUnsetRecord<_RM_ISCSI_SESSION_ID>();
    id.SessionIdType = 2;
    id.SessionId = 0x01020304;
    id.portal = ADDRESS;
    return id;
}
static const WireParts SESSION_ID_WIRE = {"02", notConverted(3), "01020304", notConverted(4), ADDRESS_WIRE};

TEST(ByteOrderIscsi, ConvertsSessions)
{
    // The id of a session, and the bytes that are expected for it
    expectOnWire(swap_iSCSI_SessionId, makeSessionId(), SESSION_ID_WIRE);

    // The three parts of a session: login, statistics and connection
    auto session = makeUnsetRecord<_RM_ISCSI_SESSION_INFO>();
    session.login = {0x101, 0x102, 0x103, 0x104, 5, 6, 7, 8, 9, 10, 11, 12};
    const WireParts login = {"00000101 00000102 00000103 00000104 05 06 07 08 09 0A 0B 0C"};
    expectOnWire(swap_SessionLoginOptions, session.login, login);

    session.statistics = {0x201, 0x202, 0x203, 0x204, 0x205, 0x206, {}, 0x207};  // {} is the alias
    setText(session.statistics.SessionTargetAlias, "alias");
    const WireParts statistics = {"00000201 00000202 00000203 00000204 00000205 00000206", textField("alias", 256),
                                  "00000207"};
    expectOnWire(swap_SessionStatistics, session.statistics, statistics);

    session.connection = {ADDRESS, ADDRESS6, ADDRESS, 0x301, 0x302, 0x303, 0x0304, 5, 6, 0x307, 0x308};
    const WireParts connection = {ADDRESS_WIRE, ADDRESS6_WIRE, ADDRESS_WIRE,
                                  "00000301 00000302 00000303 0304 05 06 00000307 00000308"};
    expectOnWire(swap_ConnectionInfo, session.connection, connection);

    // The whole session: login, statistics and connection, and then its own fields. The meanings of `value` and
    // `value2` are not known.
    session.value = 0x0102030405060708;
    session.SessionISID = 0x401;
    session.value2 = 0x402;
    session.TSIH = 0x403;
    setText(session.SessionInitiatorName, "iqn.initiator");
    session.iScsiBoot = 1;
    session.value3 = 2;
    const WireParts ownFields = {"0102030405060708 00000401 00000402 0403", textField("iqn.initiator", 256), "01 02"};
    expectOnWire(swap_SessionInfo, session, login + statistics + connection + ownFields);
}

TEST(ByteOrderIscsi, ConvertsLunsAndStatistics)
{
    // Sizes of two texts in bytes: the name of a LUN, and the names in the statistics of a port
    constexpr size_t LUN_NAME_SIZE = 226, STATISTICS_NAME_SIZE = 225;

    // A LUN, and the bytes that are expected for it. The meanings of value, value2 and value3 are not known (see
    // RmIscsi.h).
    auto lun = makeUnsetRecord<_RM_ISCSI_LUN_PROPERTIES>();
    lun.value = 0x101;
    lun.value2 = 0x102;
    setText(lun.Capacity, "10 GB");
    setText(lun.BlockSize, "512");
    setText(lun.ModelNumber, "model");
    setText(lun.VendorName, "vendor");
    setText(lun.SerialNumber, "serial");
    setText(lun.LunName, "name");
    lun.value3 = 0x103;
    expectOnWire(swap_LunProps, lun,
                 {"00000101 00000102", textField("10 GB", 256), textField("512", 256), textField("model", 256),
                  textField("vendor", 256), textField("serial", 256), textField("name", LUN_NAME_SIZE), "0103"});

    // The statistics of a port: 22 counters with the values 0 to 21, and then texts
    auto statistics = makeUnsetRecord<_RM_ISCSI_PORT_STATISTICS>();
    uint32_t* const counters = &statistics.NodeRoles;
    for (uint32_t counter = 0; counter < 22; ++counter)
        memcpy(counters + counter, &counter, sizeof counter);
    setText(statistics.LastFailureType, "one");
    setText(statistics.LastSessionFailureType, "two");
    setText(statistics.LastFailureTargetAddress, "three");
    setText(statistics.LastSessionRemoteNodeName, "four");
    setText(statistics.LastFailureTargetName, "five");
    expectOnWire(swap_PortStatistics, statistics,
                 {"00000000 00000001 00000002 00000003 00000004 00000005 00000006 00000007 00000008 00000009 0000000A"
                  "0000000B 0000000C 0000000D 0000000E 0000000F 00000010 00000011 00000012 00000013 00000014 00000015",
                  textField("one", 256), textField("two", 256), textField("three", 256),
                  textField("four", STATISTICS_NAME_SIZE), textField("five", STATISTICS_NAME_SIZE)});

    // An iSCSI name can have 223 characters. The field for the name is larger, so a longer name is shortened.
    _RM_ISCSI_PORT_STATISTICS longest{}, sent{};
    memset(longest.LastFailureTargetName, 'x', sizeof longest.LastFailureTargetName);
    swap_PortStatistics(&sent, &longest);
    EXPECT_EQ(std::string(sent.LastFailureTargetName), std::string(223, 'x'));
}

TEST(ByteOrderIscsi, ConvertsNetworkSettingsRoutesAndBandwidthLimits)
{
    // The settings without IPv6. The reserved byte (`gap`) must not be copied. The meanings of nicByteA, nicByteB, and
    // value to value4 are not known.
    auto nic = makeUnsetRecord<_RM_NIC_CONFIG>();
    memcpy(nic.value, "\1\2\3\4\5\6\7\10", 8);
    nic.IPAddress = nic.Gateway = ADDRESS;
    nic.SubnetMask = ADDRESS6;
    nic.value2 = 0x0102;
    nic.VLANID = 0x0304;
    nic.VLANEnabled = 1;
    nic.nicByteA = 2;
    nic.nicByteB = 3;
    nic.value3 = 4;
    nic.VLANPriority = 5;
    nic.DHCPEnabled = 6;
    nic.value4 = 7;
    const WirePart firstValue = "01020304 05060708", secondValueAndVlan = "0102 0304", gap = notConverted(1),
                   singleBytes = "01 02 03 04 05 06 07";
    const WireParts withoutIpv6 = {firstValue,         ADDRESS_WIRE, ADDRESS6_WIRE, ADDRESS_WIRE,
                                   secondValueAndVlan, gap,          singleBytes};
    expectOnWire(swap_NicConfig, nic, withoutIpv6);

    // The IPv6 settings are copied only if the source has any.
    nic.Ipv6Available = 0;
    _RM_NIC_CONFIG received = nic;
    constexpr uint8_t UNCHANGED = 9;
    received.Ipv6Available = UNCHANGED;
    swap_NicConfigIPv6(&received, &nic);
    EXPECT_EQ(received.Ipv6Available, UNCHANGED);

    // The settings with IPv6. swap_NicConfigIPv6() copies the IPv6 addresses without converting their TCP port. So the
    // port of ADDRESS6, 0x1234, is sent in host order, as 3412.
    nic.Ipv6Available = 1;
    nic.Ipv6AutoAssign = 2;
    nic.Ipv6LinkLocalAddress = nic.Ipv6RoutableAddress1 = nic.Ipv6RoutableAddress2 = nic.Ipv6Gateway = ADDRESS6;
    const WirePart address6 = "FE800000 00000000 01020304 05060708 3412 01 00";
    expectOnWire(swap_NicConfigIPv6, nic,
                 withoutIpv6 + WireParts{gap, "01 02", gap, address6, address6, address6, address6});

    // An entry of the routing table: a number and three addresses of 16 bytes
    const _RM_ROUTE_TABLE_ENTRY route = {1, {2, 3}, {4, 5}, {6, 7}};
    const std::string restOfAddress = "0000 00000000 00000000 00000000";
    expectOnWire(swap_RouteTableEntry, route,
                 {"00000001", "0203" + restOfAddress, "0405" + restOfAddress, "0607" + restOfAddress});

    // The bandwidth limits of a port ("quality of service"). A record contains two fields for kind 1, and two fields
    // for kind 2. Only valid fields of the selected kind are converted.
    constexpr uint16_t UNSET_NUMBER = UNSET_IN_SOURCE << 8 | UNSET_IN_SOURCE;
    const WirePart otherLimits = notConverted(4);
    const struct {
        const char* title;
        uint16_t isValid, kind;
        uint16_t maxBitsPerSecond, value, maxBytesPerSecond, maxIosPerSecond;
        WireParts wire;  // without the bytes at the end of the record that are not converted
    } rows[] = {
        {"valid, kind 1", 1, 1, 0x0102, 0x0304, UNSET_NUMBER, UNSET_NUMBER, {"0001 0001", "0102 0304"}},
        {"valid, kind 2", 1, 2, UNSET_NUMBER, UNSET_NUMBER, 0x0506, 0x0708, {"0001 0002", otherLimits, "0506 0708"}},
        {"not valid, kind 1", 0, 1, UNSET_NUMBER, UNSET_NUMBER, UNSET_NUMBER, UNSET_NUMBER, {"0000 0001"}},
        {"not valid, kind 2", 0, 2, UNSET_NUMBER, UNSET_NUMBER, UNSET_NUMBER, UNSET_NUMBER, {"0000 0002"}},
        {"valid, but of an unknown kind", 1, 3, UNSET_NUMBER, UNSET_NUMBER, UNSET_NUMBER, UNSET_NUMBER, {"0001 0003"}},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.title);
        const _RM_QOS_INFO limits = {row.isValid,           row.kind,           row.maxBitsPerSecond, row.value,
                                     row.maxBytesPerSecond, row.maxIosPerSecond};
        const auto swap = [&row](_RM_QOS_INFO* to, const _RM_QOS_INFO* from) {
            swap_QoSInfo(to, from, row.isValid, row.kind);
        };
        expectOnWire(swap, limits, row.wire);
    }
}

TEST(ByteOrderIscsi, ConvertsLists)
{
    // Each list consists of its header and two equal entries, which are converted like single records.
    expectListOnWire(swap_SendTargetPortalList, ADDRESS, {ADDRESS_WIRE});
    expectListOnWire(swap_TargetPortalList,
                     _RM_ISCSI_TARGET_PORTAL{.portal = ADDRESS, .group_tag = 0x0102, .persistent = 3, .value = 4},
                     {ADDRESS_WIRE, "0102 03 04"});
    expectListOnWire(swap_LunList, RM_IscsiLun{0x01020304, 5}, {"01020304 00000005"});
    expectListOnWire(swap_SessionList, makeSessionId(), SESSION_ID_WIRE);
}
