#include "rmapi/remote/ct/ByteOrder.h"
#include "rmapi/remote/ct/tests/WireSamples.h"

// Records that several tests use. The constants whose names end with WIRE are the same records in network order.
static const RM_IP_INFO ADDRESS = {{10, 20, 30, 40}, 3260, 0, 9};
#define ADDRESS_WIRE "0A141E28 00000000 00000000 00000000 0CBC 00 09"
static const RM_IP_INFO ADDRESS6 = {{0xFE, 0x80, 0, 0, 0, 0, 0, 0, 1, 2, 3, 4, 5, 6, 7, 8}, 0x1234, RM_IP_V6, 0};
#define ADDRESS6_WIRE "FE800000 00000000 01020304 05060708 1234 01 00"

template <size_t N>
static void setText(char (&field)[N], const char* text)
{
    strncpy(field, text, N);
}

static _RM_ISCSI_AUTH_INFO makeAuthentication()
{
    auto auth = emptySample<_RM_ISCSI_AUTH_INFO>();
    auth.AuthMethod = 0x01020304;
    setText(auth.InitCHAPName, "initiator");
    setText(auth.TargetCHAPName, "target");
    auth.InitNameValid = 1;
    auth.TargetNameValid = 2;
    auth.InitSecretValid = 3;
    auth.TargetSecretValid = 4;
    return auth;
}

// Returns the record of makeAuthentication() in network order, at an offset of a larger record. The passwords are sent
// too. makeAuthentication() does not set them, so all their bytes have the value NOT_SENT.
static std::vector<WirePiece> makeAuthenticationWire(size_t offset)
{
    static const std::string secrets = [] {
        std::string digits;
        for (int byte = 0; byte < 512; ++byte)
            digits += "77";
        return digits;
    }();
    return {{offset, "01020304"},
            {offset + 4, "initiator", 512},
            {offset + 516, "target", 512},
            {offset + 1028, secrets},
            {offset + 1540, "01 02 03 04"}};
}

static std::vector<WirePiece> operator+(std::vector<WirePiece> pieces, const std::vector<WirePiece>& more)
{
    pieces.insert(pieces.end(), more.begin(), more.end());
    return pieces;
}

TEST(ByteOrderIscsi, ConvertsSettingsForLoginAndAuthentication)
{
    const _RM_ISCSI_LOGIN_INFO login = {1, 2, 3, 4};
    expectOnWire(swap_LoginInfo, login, {{0, "01020304"}});
    expectOnWire(swap_AuthInfo, makeAuthentication(), makeAuthenticationWire(0));

    auto initiator = emptySample<_RM_ISCSI_INITIATOR_PROPERTIES>();
    setText(initiator.InitiatoriScsiName, "iqn.one");
    setText(initiator.InitiatorAlias, "alias");
    setText(initiator.DefaultiScsiName, "iqn.default");
    initiator.login = login;
    initiator.auth = makeAuthentication();
    expectOnWire(swap_InitiatorProperties, initiator,
                 makeAuthenticationWire(772) +
                     std::vector<WirePiece>{
                         {0, "iqn.one", 256}, {256, "alias", 256}, {512, "iqn.default", 256}, {768, "01020304"}});

    auto options = emptySample<_RM_ISCSI_DEFAULT_LOGIN_OPTIONS>();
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
                 {{0, "01020304 00000011 00000022 00010000 00040000 00002000 05 06 07 08 09"}});

    auto portal = emptySample<_RM_ISCSI_SEND_TARGET_PORTAL_PROPS>();
    portal.portal = ADDRESS;
    portal.login = login;
    portal.auth = makeAuthentication();
    portal.value = 0xA0B0C0D0;
    expectOnWire(
        swap_SendTargetPortalProperties, portal,
        makeAuthenticationWire(24) + std::vector<WirePiece>{{0, ADDRESS_WIRE}, {20, "01020304"}, {1568, "A0B0C0D0"}});
}

TEST(ByteOrderIscsi, ConvertsTargets)
{
    auto info = emptySample<_RM_ISCSI_TARGET_INFO>();
    setText(info.target.name, "iqn.target");
    setText(info.target.alias, "disk");
    const std::vector<WirePiece> target = {{0, "iqn.target", 256}, {256, "disk", 256}};
    expectOnWire(swap_iSCSITarget, info.target, target);

    info.ETO = 0x0102;
    info.ETO_min = 0x0304;
    info.ETO_max = 0x0506;
    info.num_portals = 7;
    info.ETO_supported = 8;
    expectOnWire(swap_iSCSITargetInfo, info, target + std::vector<WirePiece>{{516, "0102 0304 0506 07 08"}});

    const _RM_ISCSI_TARGET_PORTAL portal = {ADDRESS6, 0x0102, 3, 4};
    expectOnWire(swap_TargetPortal, portal, {{0, ADDRESS6_WIRE "0102 03 04"}});
    expectOnWire(swap_IpInfo, ADDRESS6, {{0, ADDRESS6_WIRE}});

    // Only two of the flags are sent. The other flags of the destination must not change.
    _RM_ISCSI_TARGET from{}, to{};
    from.flags = 0xFF & ~ISCSI_TARGET_SESSIONS;
    to.flags = ISCSI_TARGET_SESSIONS | 0x05;
    swap_iSCSITarget(&to, &from);
    EXPECT_EQ(to.flags, ISCSI_TARGET_CONNECTED | 0x05);

    // If a text fills its whole field, it is shortened so that it ends with a NUL.
    memset(from.name, 'x', sizeof from.name);
    swap_iSCSITarget(&to, &from);
    EXPECT_EQ(std::string(to.name), std::string(255, 'x'));
}

static _RM_ISCSI_SESSION_ID makeSessionId()
{
    auto id = emptySample<_RM_ISCSI_SESSION_ID>();
    id.SessionIdType = 2;
    id.SessionId = 0x01020304;
    id.portal = ADDRESS;
    return id;
}
static const std::vector<WirePiece> SESSION_ID_WIRE = {{0, "02"}, {4, "01020304"}, {12, ADDRESS_WIRE}};

TEST(ByteOrderIscsi, ConvertsSessions)
{
    expectOnWire(swap_iSCSI_SessionId, makeSessionId(), SESSION_ID_WIRE);

    auto session = emptySample<_RM_ISCSI_SESSION_INFO>();
    session.login = {0x101, 0x102, 0x103, 0x104, 5, 6, 7, 8, 9, 10, 11, 12};
    const char login[] = "00000101 00000102 00000103 00000104 05 06 07 08 09 0A 0B 0C";
    expectOnWire(swap_SessionLoginOptions, session.login, {{0, login}});

    session.statistics = {0x201, 0x202, 0x203, 0x204, 0x205, 0x206, {}, 0x207};
    setText(session.statistics.SessionTargetAlias, "alias");
    const char counters[] = "00000201 00000202 00000203 00000204 00000205 00000206";
    expectOnWire(swap_SessionStatistics, session.statistics, {{0, counters}, {24, "alias", 256}, {280, "00000207"}});

    session.connection = {ADDRESS, ADDRESS6, ADDRESS, 0x301, 0x302, 0x303, 0x0304, 5, 6, 0x307, 0x308};
    const char connection[] =
        ADDRESS_WIRE ADDRESS6_WIRE ADDRESS_WIRE "00000301 00000302 00000303 0304 05 06 00000307 00000308";
    expectOnWire(swap_ConnectionInfo, session.connection, {{0, connection}});

    session.value = 0x0102030405060708;
    session.SessionISID = 0x401;
    session.value2 = 0x402;
    session.TSIH = 0x403;
    setText(session.SessionInitiatorName, "iqn.initiator");
    session.iScsiBoot = 1;
    session.value3 = 2;
    expectOnWire(swap_SessionInfo, session,
                 {{0, login},
                  {24, counters},
                  {48, "alias", 256},
                  {304, "00000207"},
                  {308, connection},
                  {392, "0102030405060708 00000401 00000402 0403"},
                  {410, "iqn.initiator", 256},
                  {666, "01 02"}});
}

TEST(ByteOrderIscsi, ConvertsLunsAndStatistics)
{
    auto lun = emptySample<_RM_ISCSI_LUN_PROPERTIES>();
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
                 {{0, "00000101 00000102"},
                  {8, "10 GB", 256},
                  {264, "512", 256},
                  {520, "model", 256},
                  {776, "vendor", 256},
                  {1032, "serial", 256},
                  {1288, "name", 226},
                  {1514, "0103"}});

    auto statistics = emptySample<_RM_ISCSI_PORT_STATISTICS>();
    uint32_t* const counters = &statistics.NodeRoles;
    for (uint32_t counter = 0; counter < 22; ++counter)
        memcpy(counters + counter, &counter, sizeof counter);
    setText(statistics.LastFailureType, "one");
    setText(statistics.LastSessionFailureType, "two");
    setText(statistics.LastFailureTargetAddress, "three");
    setText(statistics.LastSessionRemoteNodeName, "four");
    setText(statistics.LastFailureTargetName, "five");
    expectOnWire(
        swap_PortStatistics, statistics,
        {{0,
          "00000000 00000001 00000002 00000003 00000004 00000005 00000006 00000007 00000008 00000009 0000000A"
          "0000000B 0000000C 0000000D 0000000E 0000000F 00000010 00000011 00000012 00000013 00000014 00000015"},
         {88, "one", 256},
         {344, "two", 256},
         {600, "three", 256},
         {856, "four", 225},
         {1081, "five", 225}});

    // A name that is longer than an iSCSI name can be is shortened.
    _RM_ISCSI_PORT_STATISTICS longest{}, sent{};
    memset(longest.LastFailureTargetName, 'x', sizeof longest.LastFailureTargetName);
    swap_PortStatistics(&sent, &longest);
    EXPECT_EQ(std::string(sent.LastFailureTargetName), std::string(223, 'x'));
}

TEST(ByteOrderIscsi, ConvertsNetworkSettings)
{
    auto nic = emptySample<_RM_NIC_CONFIG>();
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
    const std::vector<WirePiece> withoutIpv6 = {
        {0, "01020304 05060708" ADDRESS_WIRE ADDRESS6_WIRE ADDRESS_WIRE "0102 0304"}, {73, "01 02 03 04 05 06 07"}};
    expectOnWire(swap_NicConfig, nic, withoutIpv6);

    // The IPv6 settings are copied only if the source has any.
    nic.Ipv6Available = 0;
    _RM_NIC_CONFIG received = nic;
    received.Ipv6Available = 9;
    swap_NicConfigIPv6(&received, &nic);
    EXPECT_EQ(received.Ipv6Available, 9);

    nic.Ipv6Available = 1;
    nic.Ipv6AutoAssign = 2;
    nic.Ipv6LinkLocalAddress = nic.Ipv6RoutableAddress1 = nic.Ipv6RoutableAddress2 = nic.Ipv6Gateway = ADDRESS6;
    // The port of an IPv6 address is not converted, so its bytes 1234 are sent as 3412.
#define UNCONVERTED "FE800000 00000000 01020304 05060708 3412 01 00"
    expectOnWire(
        swap_NicConfigIPv6, nic,
        withoutIpv6 + std::vector<WirePiece>{{81, "01 02"}, {84, UNCONVERTED UNCONVERTED UNCONVERTED UNCONVERTED}});

    const _RM_ROUTE_TABLE_ENTRY route = {1, {2, 3}, {4, 5}, {6, 7}};
    expectOnWire(swap_RouteTableEntry, route,
                 {{0,
                   "00000001 02030000 00000000 00000000 00000000 04050000 00000000 00000000 00000000 06070000 00000000 "
                   "00000000 00000000"}});

    // Limits for the quality of service. Each kind has its own limits, and the limits of an invalid record are not
    // sent.
    for (const auto& [valid, kind, offset, limits] :
         {std::tuple{1, 1, 4, "0102 0304"}, {1, 2, 8, "0506 0708"}, {0, 1, 4, ""}, {0, 2, 8, ""}, {1, 3, 8, ""}}) {
        SCOPED_TRACE(testing::Message() << valid << kind);
        _RM_QOS_INFO qos = {uint16_t(valid), uint16_t(kind), 0x7777, 0x7777, 0x7777, 0x7777};
        if (*limits && kind == 1) {
            qos.MaxBitsPerSecond = 0x0102;
            qos.value = 0x0304;
        }
        if (*limits && kind == 2) {
            qos.MaxBytesPerSecond = 0x0506;
            qos.MaxIOsPerSecond = 0x0708;
        }
        const std::string head = "000" + std::to_string(valid) + "000" + std::to_string(kind);
        const auto swap = [valid, kind](_RM_QOS_INFO* to, const _RM_QOS_INFO* from) {
            swap_QoSInfo(to, from, uint16_t(valid), uint16_t(kind));
        };
        expectOnWire(swap, qos, {{0, head}, {size_t(offset), limits}});
    }
}

TEST(ByteOrderIscsi, ConvertsLists)
{
    expectListOnWire(swap_SendTargetPortalList, ADDRESS, {{0, ADDRESS_WIRE}});
    expectListOnWire(swap_TargetPortalList, _RM_ISCSI_TARGET_PORTAL{ADDRESS, 0x0102, 3, 4},
                     {{0, ADDRESS_WIRE "0102 03 04"}});
    expectListOnWire(swap_LunList, RM_IscsiLun{0x01020304, 5}, {{0, "01020304 00000005"}});
    expectListOnWire(swap_SessionList, makeSessionId(), SESSION_ID_WIRE);
}
