// run: simhost --scenario small_host.scn --net jni-iscsi-port=10.171.0.1
#include "RmAttributes.h"
#include "common/AttributeList.h"
#include "jni/iscsi/tests/IscsiTest.h"

using testing::ElementsAre;

namespace {

constexpr HBA_NAME FUNCTION = ISCSI_FUNCTION;
constexpr int ADD = 1, DELETE = 0;

class IscsiPort : public IscsiTest {
protected:
    IscsiPort() : IscsiTest("jni-iscsi-port=10.171.0.2") {}

    uint32_t readPortAttribute(uint16_t tag) const
    {
        uint32_t block[512], size = sizeof block;
        EXPECT_EQ(RM_GetPortAttributes(host, FUNCTION, reinterpret_cast<RM_AttributeBlock*>(block), &size),
                  RM_STATUS_OK);
        return AttributeValues(block, sizeof block).number(tag, UINT32_MAX);
    }

    _RM_NIC_CONFIG readNetwork() const
    {
        _RM_NIC_CONFIG config{};
        EXPECT_EQ(RM_Ini_GetNetworkProperties(host, FUNCTION, &config), RM_STATUS_OK);
        return config;
    }

    _RM_ISCSI_INITIATOR_PROPERTIES readInitiator() const
    {
        _RM_ISCSI_INITIATOR_PROPERTIES properties{};
        _RM_ISCSI_DEFAULT_LOGIN_OPTIONS defaults;
        EXPECT_EQ(RM_iSCSI_GetInitiatorProperties(host, FUNCTION, &properties, &defaults), RM_STATUS_OK);
        return properties;
    }
};

}  // namespace

// ---- Attributes

TEST_F(IscsiPort, ReadsAdapterAttributes)
{
    const struct {
        int tag;
        bool isText;
        Java missing;  // the argument if the attribute is missing; null for a required attribute
    } rows[] = {{515, true, nullptr},   {528, true, "Unknown"}, {522, true, nullptr},  {562, false, 2},
                {534, true, "Unknown"}, {521, true, "Unknown"}, {516, true, nullptr},  {525, true, "Unknown"},
                {533, true, "Unknown"}, {526, false, nullptr},  {557, false, nullptr}, {523, false, nullptr},
                {561, false, nullptr},  {556, false, nullptr},  {532, false, 0}};
    EXPECT_EQ(read("JniGetIscsiHbaAttributes", "IscsiHbaAttributes")["driverName"], "friscsi");

    // Give each attribute a value of its own.
    const auto setAttribute = [&](const auto& row) {
        const std::string tag = std::to_string(row.tag);
        agent.sendOrder("tag " + tag + (row.isText ? "=text" : "=") + tag);
        return row.isText ? Java("text" + tag) : Java(row.tag);
    };
    JavaList all;
    std::ranges::transform(rows, std::back_inserter(all), setAttribute);
    EXPECT_EQ(read("JniGetIscsiHbaAttributes", "IscsiHbaAttributes").lastArguments("SetIscsiHbaAttributes"), all);

    // Remove one attribute after the other.
    for (const auto& row : rows) {
        SCOPED_TRACE(row.tag);
        agent.sendOrder("tag " + std::to_string(row.tag) + "=");
        JavaList expected = all;
        expected[size_t(&row - rows)] = row.missing;
        const Java holder = createObject("IscsiHbaAttributes");
        EXPECT_EQ(callForFunction("JniGetIscsiHbaAttributes", {holder}),
                  row.missing == nullptr ? BRIDGE_NO_ATTRIBUTE : int(RM_STATUS_OK));
        EXPECT_EQ(holder.lastArguments("SetIscsiHbaAttributes"), row.missing == nullptr ? Java() : expected);
        setAttribute(row);
    }
}

TEST_F(IscsiPort, ReadsPortAttributes)
{
    const auto arguments = [&] {
        return read("JniGetIscsiPortAttributes", "IscsiPortAttributes").lastArguments("SetIscsiPortAttributes");
    };
    for (const char* value : {"778=260", "779=8", "774=6"})
        agent.sendOrder(std::string("tag ") + value);
    EXPECT_EQ(arguments(), (JavaList{FUNCTION, 0, 8342, 25, 90, 4, 8, 6, 2, 16}));

    // Missing attributes are reported as 0, but the address of the port is required.
    for (const int tag : {784, 785, 786, 778, 779, 774, 802, 801})
        agent.sendOrder("tag " + std::to_string(tag) + "=");
    EXPECT_EQ(arguments(), (JavaList{FUNCTION, 0, 0, 0, 0, 0, 0, 0, 0, 0}));

    agent.sendOrder("tag 770=");
    const Java holder = createObject("IscsiPortAttributes").set("mac", SECOND_NIC);
    EXPECT_EQ(callForFunction("JniGetIscsiPortAttributes", {holder}), BRIDGE_NO_ATTRIBUTE);
    EXPECT_EQ(holder["mac"], SECOND_NIC);
}

TEST_F(IscsiPort, ReadsStatistics)
{
    EXPECT_EQ(read("JniIscsiGetPortStatistics", "IscsiPortStatistics").lastArguments("SetIscsiPortStatistics"),
              // clang-format off
              (JavaList{120, 130, 110, 1, 210, 200, 180, 220, 50, 10, 21, 70, 80, 30, 40, 60, 90, 100, 170, 150, 140, 160,
                        "Authentication", "Connection timeout", "192.168.20.99", "iqn.2001-04.com.example:gone",
                        "iqn.2001-04.com.example:locked"}));
    // clang-format on
}

TEST_F(IscsiPort, DisablesAndEnablesPort)
{
    constexpr uint32_t OUT_OF_SERVICE = 22, ONLINE = 2;
    for (const auto& [enabled, reported] : {std::pair{false, OUT_OF_SERVICE}, {true, ONLINE}}) {
        const Java state = createObject("PortState").set("portEnabled", enabled);
        EXPECT_EQ(callForFunction("JniSetPortState", {state}), RM_STATUS_OK);
        EXPECT_EQ(state.lastArguments("setDynamicProperty"), JavaList{0});
        EXPECT_EQ(readPortAttribute(PhysicalPortState), reported);
    }
    EXPECT_EQ(read("JniGetPortState", "PortState").lastArguments("setPortEnabled"), JavaList{false})
        << "this native always reports a disabled port";

    // The port can also be identified by a Java object of the class Wwn. The reply contains PARAM_AFTER_RESET (5): the
    // change takes effect after a reset of the port. Java receives this number.
    agent.sendOrder(formatAcceptOrder("431", "00000000 00000000 00000005"));
    const Java state = createObject("PortState");
    EXPECT_EQ(callNative("JniSetPortState", {host, createObject("Wwn", {ISCSI_FUNCTION}), state}), RM_STATUS_OK);
    EXPECT_EQ(state["dynamicProperty"], 5);
}

TEST_F(IscsiPort, EnablesAndDisablesBooting)
{
    // Java uses 1 for disabled and 2 for enabled.
    constexpr int OK = RM_STATUS_OK, INVALID = RM_STATUS_ERROR_PARAM_VALUE;
    for (const auto& [value, status, boots] :
         {std::tuple{1, OK, 0u}, {0, INVALID, 0u}, {-1, INVALID, 0u}, {2, OK, 1u}}) {
        agent.sendOrder("forget");
        EXPECT_EQ(callForFunction("JniIscsiSetPortBootEnable", {createIntHolder(value)}), status);
        EXPECT_EQ(agent.receivedRequests().empty(), status != OK);
        EXPECT_EQ(readPortAttribute(IscsiBootBiosState), boots);
    }
}

// ---- LUNs

TEST_F(IscsiPort, ListsMoreLunsThanFirstBufferHolds)
{
    agent.sendOrder("iscsi-luns 300");
    set("LogicalHBA0/Target2/LUN3/LUNType=12");
    const Java luns = createObject("ArrayList");
    ASSERT_EQ(callForFunction("JniGetIscsiLunList", {DATABASE_TARGET, luns}), RM_STATUS_OK);
    EXPECT_EQ(agent.query("opcodes"), "306\n306\n");
    ASSERT_EQ(luns.size(), 300);
    EXPECT_EQ(luns[1].lastArguments("SetIscsiLunInfo"), (JavaList{5, 12}));
    EXPECT_EQ(luns[299]["lunNumber"], 1301);

    // Read the attributes of one LUN.
    ASSERT_EQ(callForFunction("JniGetIscsiLunAttributes", {DATABASE_TARGET, luns[1]}), RM_STATUS_OK);
    EXPECT_EQ(luns[1].lastArguments("SetIscsiLunInfo"),
              (JavaList{"DB-0005", "4096", "2048 GB", "Array 9000", "EXAMPLE", "0000000000000500"}));

    // A target without LUNs, a missing name, and a reply with more LUNs than it announces
    const Java emptyList = createObject("ArrayList");
    EXPECT_EQ(callForFunction("JniGetIscsiLunList", {ARCHIVE_TARGET, emptyList}), RM_STATUS_OK);
    EXPECT_EQ(callForFunction("JniGetIscsiLunList", {nullptr, emptyList}), BRIDGE_NO_CLASS);
    agent.sendOrder("surplus 300");
    EXPECT_EQ(callForFunction("JniGetIscsiLunList", {DATABASE_TARGET, emptyList}), RM_STATUS_ERROR_PARAM_VALUE);
    EXPECT_EQ(emptyList.size(), 0);
}

// ---- Network

TEST_F(IscsiPort, WritesAndReadsNetworkSettings)
{
    // Settings that are written unchanged remain the same.
    const _RM_NIC_CONFIG before = readNetwork();
    const Java settings = read("JniGetIscsiNicConfig", "IscsiNicConfig");
    EXPECT_EQ(callForFunction("JniSetIscsiNicConfig", {settings}), RM_STATUS_OK);
    EXPECT_EQ(formatHex(bytesOf(readNetwork())), formatHex(bytesOf(before)));

    // Change the IPv4 addresses and the VLAN. Only the lower 16 bits of the VLAN count.
    settings.set("ipv4Address", createTcpIpInfo("10.9.1.5")).set("subnetMask", createTcpIpInfo("255.255.0.0"));
    settings.set("ipv4DefaultGateway", createTcpIpInfo("10.9.0.1")).set("vlanID", 0x10102).set("priority", 6);
    ASSERT_EQ(callForFunction("JniSetIscsiNicConfig", {settings}), RM_STATUS_OK);
    const _RM_NIC_CONFIG after = readNetwork();
    EXPECT_THAT((std::array{text(after.IPAddress), text(after.SubnetMask), text(after.Gateway)}),
                ElementsAre("10.9.1.5", "255.255.0.0", "10.9.0.1"));
    EXPECT_THAT((std::array<int, 4>{after.VLANID, after.VLANPriority, after.VLANEnabled, after.DHCPEnabled}),
                ElementsAre(0x102, 6, 1, 0));

    // Java receives the seven addresses first, then the other settings.
    const JavaList all =
        read("JniGetIscsiNicConfig", "IscsiNicConfig").lastArguments("SetIscsiNicConfigBrief").elements();
    std::vector<std::string> addresses;
    for (const Java& address : std::span(all).first(7))
        addresses.push_back(formatAddress(address));
    EXPECT_THAT(addresses, ElementsAre("10.9.1.5", "255.255.0.0", "10.9.0.1", "fe80::d0:f0ff:fe51:13", "fd20::5",
                                       "fd21::5", "fd20::1"));
    EXPECT_EQ(Java(JavaList(all.begin() + 7, all.end())), (JavaList{0x102, 6, false, false, true, false, 0, 0, true}));

    ASSERT_EQ(callForFunction("JniSetIscsiNicConfig", {settings.set("dhcpEnabled", true).set("vlanEnabled", false)}),
              RM_STATUS_OK);
    EXPECT_THAT((std::array{readNetwork().DHCPEnabled, readNetwork().VLANEnabled}), ElementsAre(1, 0));
}

TEST_F(IscsiPort, KeepsNetworkFieldsThatJavaDoesNotHave)
{
    _RM_NIC_CONFIG wire{
        .IPAddress = parseIp("fd20::9"), .nicByteA = 0xA1, .nicByteB = 0xB2, .value3 = 3, .Ipv6Available = 1};
    wire.IPAddress.flags = 0;  // an IPv4 address, followed by bytes that are not 0
    wire.Ipv6Gateway = wire.IPAddress;
    agent.sendOrder(formatAcceptOrder("33c", "00000000 00000000" + formatHex(bytesOf(wire))));
    const Java settings = read("JniGetIscsiNicConfig", "IscsiNicConfig");
    EXPECT_EQ((Java{JavaList{settings["nicByteA"], settings["nicByteB"]}}), (JavaList{0xA1, 0xB2}));
    EXPECT_EQ(settings["ipv4Address"]["ipAddr"], toAddressBytes("fd20::"));
    EXPECT_EQ(settings["ipv6Gateway"]["ipAddr"], toAddressBytes("fd20::9"));

    // The native sends the first part of the record as it has read it.
    constexpr size_t RECORD_OFFSET = 24, SIZE = 80;
    EXPECT_EQ(formatHex(captureRequest("JniSetIscsiNicConfig", {settings}).substr(RECORD_OFFSET, SIZE)),
              formatHex(bytesOf(wire).substr(0, SIZE)));
}

TEST_F(IscsiPort, WritesNothingIfSettingsAreIncomplete)
{
    const Java settings = read("JniGetIscsiNicConfig", "IscsiNicConfig");
    agent.sendOrder(formatAcceptOrder("33c", std::string(2 * 40, '0')));  // a reply that is too short
    agent.sendOrder("forget");
    EXPECT_NE(callForFunction("JniSetIscsiNicConfig", {settings}), RM_STATUS_OK);
    EXPECT_EQ(agent.query("opcodes"), "33c\n");
}

TEST_F(IscsiPort, ReadsIpv6AddressesOnlyIfTheyAreSetManually)
{
    for (const auto& [state, isAssigned, getterCalls] :
         {std::tuple{"Manual", false, 1}, {"Manual", true, 0}, {"N/A", false, 0}}) {
        set(std::string("Network/TCPIPConfiguration/IPv6Configuration/IPv6State=") + state);
        const Java settings = read("JniGetIscsiNicConfig", "IscsiNicConfig").set("ipv6AutoAssign", isAssigned);
        EXPECT_EQ(settings["ipv6Gateway"]["ipAddr"], toAddressBytes(state[0] == 'M' ? "fd20::1" : "::"));
        EXPECT_EQ(callForFunction("JniSetIscsiNicConfig", {settings}), RM_STATUS_OK);
        EXPECT_EQ(std::ranges::count(callsIntoJava(), "IscsiNicConfig.getIpv6Gateway"), getterCalls) << state;
    }
}

TEST_F(IscsiPort, SetsAndReadsBandwidthLimits)
{
    const Java limits = createObject("QosInfo");
    limits.set("maxBytesPerSecond", 0x10000 + 50000).set("maxIOsPerSecond", 700).set("maxBitsPerSecond", 80);

    // The first kind limits bytes and operations, the second kind limits bits. Only the lower 16 bits of the numbers
    // count.
    const std::tuple<int, _RM_QOS_INFO, JavaList> rows[] = {
        {0x10002, {1, 2, 0, 0, 50000, 700}, {50000, 700, 0}},
        {1, {1, 1, 80}, {0, 0, 80}},
    };
    for (const auto& [kind, record, readProperties] : rows) {
        ASSERT_EQ(callForFunction("JniSetQOSInfo", {kind, limits}), RM_STATUS_OK);
        _RM_QOS_INFO stored{};
        EXPECT_EQ(RM_GetQoS(host, FUNCTION, &stored), RM_STATUS_OK);
        EXPECT_EQ(formatHex(bytesOf(stored)), formatHex(bytesOf(record)));
        EXPECT_EQ(read("JniGetQOSInfo", "QosInfo").lastArguments("SetQosInfo"), readProperties);

        EXPECT_EQ(callForFunction("JniSetQOSInfo", {kind, read("JniGetQOSInfo", "QosInfo")}), RM_STATUS_OK);
        EXPECT_EQ(RM_GetQoS(host, FUNCTION, &stored), RM_STATUS_OK);
        EXPECT_EQ(formatHex(bytesOf(stored)), formatHex(bytesOf(record)))
            << "limits that are written unchanged must remain the same";
    }

    // The first value of the second kind is the upper limit, as in RM_NicQoS.
    EXPECT_THAT(agent.query("property " + std::string(ISCSI_NODE) + "LogicalHBA0/iSCSIQoS/MaxBitsPerSecond"),
                testing::StartsWith("80"));
}

TEST_F(IscsiPort, AddsListsAndDeletesRoutes)
{
    const auto stored = [&] {
        const SizedList<_RM_ROUTE_TABLE> table(4);
        EXPECT_EQ(RM_Ini_GetRouteTable(host, FUNCTION, table), RM_STATUS_OK);
        return std::vector(table->entries, table->entries + table->num_entries);
    };
    // Add an IPv6 route and an IPv4 route.
    const std::array<const char*, 3> routes[] = {{"fd30::1", "ffff::2", "fd20::3"},
                                                 {"10.7.0.0", "255.255.0.0", "10.0.0.3"}};
    for (const auto& [destination, mask, gateway] : routes) {
        const Java route = createObject("RoutingInfo")
                               .set("destination", createTcpIpInfo(destination))
                               .set("subnetMask", createTcpIpInfo(mask));
        route.set("gateway", createTcpIpInfo(gateway)).set("ipVersion", route["gateway"]["version"]);
        EXPECT_EQ(callForFunction("JniAddOrDeleteRoute", {route, ADD}), RM_STATUS_OK);
        EXPECT_THAT(stored().back().Gateway, testing::ElementsAreArray(toAddressBytes(gateway)));
    }

    // List and delete both routes. Any action except ADD deletes a route.
    const Java list = read("JniGetIscsiRoutingTable", "ArrayList");
    ASSERT_EQ(list.size(), 3);
    for (int i = 0; i < 2; ++i) {
        const Java route = list[i + 1];
        EXPECT_THAT((std::array{formatAddress(route["destination"]), formatAddress(route["subnetMask"]),
                                formatAddress(route["gateway"])}),
                    testing::ElementsAreArray(routes[i]));
        EXPECT_EQ(callForFunction("JniAddOrDeleteRoute", {route, i ? DELETE : 2}), RM_STATUS_OK);
    }
    EXPECT_EQ(stored().size(), 1u);
}

TEST_F(IscsiPort, AddsListsAndDeletesArpEntries)
{
    constexpr HBA_NAME MAC = {{6, 5, 4, 3, 2, 1}}, KEY = {{6, 5, 4, 3, 2, 1, 9, 9}};
    // There are already 298 entries. Only the first six bytes of the name belong to the MAC address.
    const SizedList<_RM_ARP_TABLE> table(300);
    agent.sendOrder("neighbours 298");
    for (const char* address : {"fd20::77", "192.168.20.77"})
        EXPECT_EQ(
            callForFunction("JniAddOrDeleteArp",
                            {createObject("ArpInfo").set("ipAddress", createTcpIpInfo(address)).set("mac", KEY), ADD}),
            RM_STATUS_OK);
    ASSERT_EQ(RM_Ini_GetARPTable(host, FUNCTION, table), RM_STATUS_OK);
    EXPECT_EQ(bytesOf(table->entries[298]), bytesOf(_RM_ARP_TABLE_ENTRY{parseIp("fd20::77"), {{6, 5, 4, 3, 2, 1}}}));

    // List and delete the new entries.
    const Java list = read("JniGetIscsiArpTable", "ArrayList");
    ASSERT_EQ(list.size(), 300);
    for (const auto& [index, address] : {std::pair{298, "fd20::77"}, {299, "192.168.20.77"}}) {
        EXPECT_EQ(formatAddress(list[index]["ipAddress"]), address);
        EXPECT_EQ(list[index]["mac"], MAC);
        EXPECT_EQ(callForFunction("JniAddOrDeleteArp", {list[index], DELETE}), RM_STATUS_OK);
    }
    ASSERT_EQ(RM_Ini_GetARPTable(host, FUNCTION, table), RM_STATUS_OK);
    EXPECT_EQ(table->num_entries, 298u);
}

// ---- Initiator

TEST_F(IscsiPort, WritesAndReadsInitiator)
{
    constexpr char NAME[] = "iqn.2001-04.com.example:new", DEFAULT[] = "iqn.2001-04.com.example:02-d0-f0-51-00-13";

    // Properties that are written unchanged remain the same.
    const std::string before = bytesOf(readInitiator());
    const Java properties = read("JniIscsiGetInitiatorProperties", "IscsiInitiatorProperties");
    EXPECT_EQ(callForFunction("JniIscsiSetInitiatorProperties", {properties}), RM_STATUS_OK);
    EXPECT_TRUE(bytesOf(readInitiator()) == before);

    // Change all properties. Only the lowest byte of a digest counts.
    JavaList all = {NAME, "New", DEFAULT, 2, "vault", "host-five", "vault-secret", "initiator-secret", true, true, true,
                    true, true,  false,   0, 1};
    properties.call("SetIscsiInitiatorProperties", all);
    ASSERT_EQ(callForFunction("JniIscsiSetInitiatorProperties", {properties.set("dataDigest", 257)}), RM_STATUS_OK);
    _RM_ISCSI_INITIATOR_PROPERTIES wanted = {
        "", "New", "", {1, 0, 0, 1}, {2, "host-five", "vault", "initiator-secret", "vault-secret", 1, 1, 1, 1}};
    strcpy(wanted.InitiatoriScsiName, NAME);
    strcpy(wanted.DefaultiScsiName, DEFAULT);
    EXPECT_TRUE(bytesOf(readInitiator()) == bytesOf(wanted));
    const auto readProperties = [&] { return read("JniIscsiGetInitiatorProperties", "IscsiInitiatorProperties"); };
    EXPECT_EQ(readProperties().lastArguments("SetIscsiInitiatorProperties"), all);

    // Remove one of the names and secrets after the other. The request has a flag for each of them.
    constexpr size_t FLAGS_OFFSET = 2320;
    const std::pair<const char*, const char*> marks[] = {{"initiatorNameValid", "InitiatorCHAPName"},
                                                         {"targetNameValid", "TargetCHAPName"},
                                                         {"initiatorSecretValid", "InitiatorSecret"},
                                                         {"targetSecretValid", "TargetSecret"}};
    for (size_t i = 0; i < std::size(marks); ++i) {
        EXPECT_EQ(callForFunction("JniIscsiSetInitiatorProperties", {properties}), RM_STATUS_OK);
        set(std::string("LogicalHBA0/InitiatorLoginOptions/Authentication/") + marks[i].second + "=");
        const Java lacking = readProperties();
        EXPECT_EQ(lacking[marks[i].first], false);
        EXPECT_EQ(captureRequest("JniIscsiSetInitiatorProperties", {lacking}).substr(FLAGS_OFFSET, 4),
                  std::string(4, 1).replace(i, 1, 1, 0));
    }
}

TEST_F(IscsiPort, RefusesInitiatorTextsThatAreTooLong)
{
    // The greatest length of each text
    const std::pair<const char*, size_t> rows[] = {
        {"initiatorScsiName", 255}, {"initiatorAlias", 255},   {"defaultScsiName", 255},    {"targetChapName", 511},
        {"initiatorChapName", 511}, {"targetChapSecret", 255}, {"initiatorChapSecret", 255}};
    for (const auto& [name, longest] : rows) {
        const Java properties = createObject("IscsiInitiatorProperties");
        EXPECT_EQ(callForFunction("JniIscsiSetInitiatorProperties", {properties.set(name, std::string(longest, 'a'))}),
                  RM_STATUS_OK)
            << name;
        agent.sendOrder("forget");
        EXPECT_EQ(
            callForFunction("JniIscsiSetInitiatorProperties", {properties.set(name, std::string(longest + 1, 'a'))}),
            RM_STATUS_ERROR);
        EXPECT_EQ(agent.query("opcodes"), "") << name;
    }
}

TEST_F(IscsiPort, ReadsDefaultLoginOptions)
{
    const Java options = read("JniIscsiGetInitiatorDefaultLoginOptions", "IscsiInitiatorDefaultLoginOptions");
    EXPECT_EQ(options.lastArguments("SetIscsiInitiatorDefaultLoginOptions"),
              (JavaList{4, 3, 8192, 262144, 65536, 5, 20, 2, 1, 0, true, false, 0, 1}));
}

TEST_F(IscsiPort, SomeNativesPrintWhichMethodIsMissing)
{
    // The native, the class of its argument, the method that is hidden, and the beginning of the message. Some messages
    // contain the wrong name of a native or a method.
    const std::array<const char*, 4> rows[] = {
        {"JniIscsiGetInitiatorProperties", "IscsiInitiatorProperties", "Wwn.getWwnByte",
         "JniIscsiIscsiGetInitiatorProperties(): no GetWwnByte"},
        {"JniIscsiSetInitiatorProperties", "IscsiInitiatorProperties",
         "IscsiInitiatorProperties.getAuthenticationMethod",
         "JniIscsiSetInitiatorProperties(): no getAuthinticationMethod"},
        {"JniIscsiGetInitiatorDefaultLoginOptions", "IscsiInitiatorDefaultLoginOptions", "Mac.getMacByte",
         "JniIscsiGetIscsiInitiatorGetDefaultLoginOptions(): no GetMacByte"},
        {"JniIscsiGetPortStatistics", "IscsiPortStatistics", "IscsiPortStatistics.SetIscsiPortStatistics",
         "JniIscsiGetPortStatistics(): no SetIscsiPortStatistics"},
    };
    for (const auto& [name, type, member, message] : rows) {
        const Java holder = createObject(type);
        testing::internal::CaptureStdout();
        hideName(member);
        const Java status = callForFunction(name, {holder});
        EXPECT_EQ(testing::internal::GetCapturedStdout(),
                  std::string(" JNI: Java_RmApiJni_") + message + "MethodID.\n");
        EXPECT_EQ(status, BRIDGE_NO_METHOD);
    }
}
