// CTest runs this file on a simulated host: --scenario small_host.scn --net jni-iscsi-port=10.171.0.1
// The network "jni-iscsi-port" connects this host with the remote host of the tests (see docs/testing.md).
#include "RmAttributes.h"
#include "common/AttributeList.h"
#include "jni/iscsi/tests/IscsiTest.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

constexpr HBA_NAME FUNCTION = ISCSI_FUNCTION;
constexpr int ADD = 1, DELETE = 0;  // what to do with an entry of the route table or the ARP table

class IscsiPort : public IscsiTest {
protected:
    IscsiPort() : IscsiTest("jni-iscsi-port=10.171.0.2") {}

    // ---- The settings of the remote function, read without a native

    uint32_t readPortAttribute(uint16_t tag) const
    {
        uint32_t block[512], size = sizeof block;
        EXPECT_EQ(RM_GetPortAttributes(host, FUNCTION, reinterpret_cast<RM_AttributeBlock*>(block), &size),
                  RM_STATUS_OK);
        return AttributeValues(block, sizeof block).number(tag, UINT32_MAX);
    }
    _RM_NIC_CONFIG readStoredNetwork() const
    {
        _RM_NIC_CONFIG config{};
        EXPECT_EQ(RM_Ini_GetNetworkProperties(host, FUNCTION, &config), RM_STATUS_OK);
        return config;
    }
    _RM_QOS_INFO readStoredLimits() const
    {
        _RM_QOS_INFO limits{};
        EXPECT_EQ(RM_GetQoS(host, FUNCTION, &limits), RM_STATUS_OK);
        return limits;
    }
    std::vector<_RM_ROUTE_TABLE_ENTRY> readStoredRoutes() const
    {
        const SizedList<_RM_ROUTE_TABLE> table(4);
        EXPECT_EQ(RM_Ini_GetRouteTable(host, FUNCTION, table), RM_STATUS_OK);
        return {table->entries, table->entries + table->num_entries};
    }
    _RM_ISCSI_INITIATOR_PROPERTIES readStoredInitiator() const
    {
        _RM_ISCSI_INITIATOR_PROPERTIES properties{};
        _RM_ISCSI_DEFAULT_LOGIN_OPTIONS defaults;
        EXPECT_EQ(RM_iSCSI_GetInitiatorProperties(host, FUNCTION, &properties, &defaults), RM_STATUS_OK);
        return properties;
    }

    // ---- Natives

    Java readNetwork() const { return readWithNative("JniGetIscsiNicConfig", "IscsiNicConfig"); }
    Java writeNetwork(const Java& settings) const { return callForFunction("JniSetIscsiNicConfig", {settings}); }
    Java readInitiator() const { return readWithNative("JniIscsiGetInitiatorProperties", "IscsiInitiatorProperties"); }
    Java writeInitiator(const Java& properties) const
    {
        return callForFunction("JniIscsiSetInitiatorProperties", {properties});
    }

    // Lets the remote host report this value for an attribute, or no such attribute if the value is empty.
    void setAttribute(int tag, const std::string& value) const
    {
        agent.sendOrder("tag " + std::to_string(tag) + "=" + value);
    }
};

}  // namespace

// ---- Attributes

TEST_F(IscsiPort, ReadsAdapterAttributes)
{
    const struct {
        const char* title;
        int tag;  // the number of the attribute
        bool isText;
        Java valueIfMissing;  // what Java receives if the attribute is missing; null if the native must fail then
    } rows[] = {
        {"serial number", SerialNumber, true, nullptr},
        {"operational firmware", OperationalName, true, "Unknown"},
        {"firmware version", FirmwareVersion, true, nullptr},
        {"health", FirmwareStatus, false, 2},
        // The front end and the management API have different names for the next two versions.
        {"boot code version", BootBiosVersion, true, "Unknown"},
        {"option ROM version", BootCodeVersion, true, "Unknown"},
        {"model", Model, true, nullptr},
        {"driver name", DriverName, true, "Unknown"},
        {"driver version", DriverVersion, true, "Unknown"},
        {"device", DeviceId, false, nullptr},
        {"subsystem", SubsystemDeviceId, false, nullptr},
        {"vendor", VendorId, false, nullptr},
        {"subsystem vendor", SubsystemVendorId, false, nullptr},
        {"kind of adapter", FunctionType, false, nullptr},
        {"boot state", BootBiosState, false, 0},
    };
    // At first, the remote host reports the attributes of its simulated adapter. Its driver has the name "friscsi".
    EXPECT_EQ(readWithNative("JniGetIscsiHbaAttributes", "IscsiHbaAttributes")["driverName"], "friscsi");

    // Each attribute gets a value that contains its tag, such as "text515". So the test fails if the native confuses
    // two attributes.
    const auto setDistinctValue = [&](const auto& row) {
        const std::string tag = std::to_string(row.tag);
        setAttribute(row.tag, row.isText ? "text" + tag : tag);
        return row.isText ? Java("text" + tag) : Java(row.tag);
    };
    JavaList allValues;
    for (const auto& row : rows)
        allValues.push_back(setDistinctValue(row));
    EXPECT_EQ(readWithNative("JniGetIscsiHbaAttributes", "IscsiHbaAttributes").lastArguments("SetIscsiHbaAttributes"),
              allValues);

    // The remote host reports all attributes except one. Each attribute is missing once: setAttribute() removes it if
    // the new value is empty.
    for (size_t i = 0; i < std::size(rows); ++i) {
        const auto& row = rows[i];
        SCOPED_TRACE(std::string("missing attribute: ") + row.title);
        const bool isRequired = row.valueIfMissing == nullptr;
        JavaList expected = allValues;
        expected[i] = row.valueIfMissing;
        setAttribute(row.tag, "");
        const Java holder = createObject("IscsiHbaAttributes");
        EXPECT_EQ(callForFunction("JniGetIscsiHbaAttributes", {holder}),
                  isRequired ? BRIDGE_NO_ATTRIBUTE : int(RM_STATUS_OK));
        EXPECT_EQ(holder.lastArguments("SetIscsiHbaAttributes"), isRequired ? Java() : expected);
        setDistinctValue(row);  // the attribute must not be missing in the next round
    }
}

TEST_F(IscsiPort, ReadsPortAttributes)
{
    const auto readArguments = [&] {
        return readWithNative("JniGetIscsiPortAttributes", "IscsiPortAttributes")
            .lastArguments("SetIscsiPortAttributes");
    };

    // Java receives only the lowest byte of speeds and states. So 260 becomes 4. The attributes that are not set here
    // have the values of converged_kinds.tree.
    constexpr int MAC = 770, SUPPORTED_SPEED = 778, SPEED = 779, STATE = 774;
    setAttribute(SUPPORTED_SPEED, "260");
    setAttribute(SPEED, "8");
    setAttribute(STATE, "6");
    EXPECT_EQ(readArguments(), (JavaList{FUNCTION, 0,   // MAC address, and a number that is always 0
                                         8342, 25, 90,  // attributes 784, 785 and 786, whose meaning is not known
                                         4, 8, 6,       // supported speed, speed, state
                                         2, 16}));      // attributes 802 (physical state) and 801

    // Missing attributes become 0. An empty value removes an attribute.
    for (const int tag : {784, 785, 786, SUPPORTED_SPEED, SPEED, STATE, 802, 801})
        setAttribute(tag, "");
    EXPECT_EQ(readArguments(), (JavaList{FUNCTION, 0, 0, 0, 0, 0, 0, 0, 0, 0}));

    // The MAC address is required. If it is missing, the Java object keeps its old address.
    setAttribute(MAC, "");
    const Java holder = createObject("IscsiPortAttributes").set("mac", SECOND_NIC);
    EXPECT_EQ(callForFunction("JniGetIscsiPortAttributes", {holder}), BRIDGE_NO_ATTRIBUTE);
    EXPECT_EQ(holder["mac"], SECOND_NIC);
}

TEST_F(IscsiPort, ReadsStatistics)
{
    // Each counter has a different value in converged_kinds.tree. But the iSCSI function is logged in to one target.
    // This login adds 1 to "sessionCount" and to "loginAcceptResponses".
    const struct {
        const char* name;
        Java value;
    } expected[] = {
        {"nodeRoles", 120},
        {"portalCount", 130},
        {"nodeCount", 110},
        {"sessionCount", 1},
        {"sessionFailureCount", 210},
        {"sessionDigestErrors", 200},
        {"sessionConnectionTimeout", 180},
        {"formatErrors", 220},
        {"loginFailures", 50},
        {"lastFailureTime", 10},
        {"loginAcceptResponses", 21},
        {"loginOtherFailureResponses", 70},
        {"loginRedirectResponses", 80},
        {"loginAuthFailureResponses", 30},
        {"loginAuthFailures", 40},
        {"loginNegFailures", 60},
        {"logoutNormals", 90},
        {"logoutOthers", 100},
        {"portRowStatus", 170},
        {"portalRole", 150},
        {"portalProtocol", 140},
        {"portalTag", 160},
        {"lastFailureType", "Authentication"},
        {"lastSessionFailureType", "Connection timeout"},
        {"lastFailureTargetAddress", "192.168.20.99"},
        {"lastSessionRemoteNodeName", "iqn.2001-04.com.example:gone"},
        {"lastFailureTargetName", "iqn.2001-04.com.example:locked"},
    };
    const Java statistics = readWithNative("JniIscsiGetPortStatistics", "IscsiPortStatistics");
    EXPECT_EQ(statistics.lastArguments("SetIscsiPortStatistics").size(), int(std::size(expected)));
    for (const auto& row : expected)
        EXPECT_EQ(statistics[row.name], row.value) << row.name;
}

TEST_F(IscsiPort, DisablesAndEnablesPort)
{
    constexpr uint32_t ONLINE = 2, OUT_OF_SERVICE = 22;  // values of the attribute PhysicalPortState
    constexpr int AT_ONCE = 1;                           // the change has taken effect
    const struct {
        const char* title;
        bool isEnabled;
        uint32_t expectedState;
    } rows[] = {{"disable", false, OUT_OF_SERVICE}, {"enable", true, ONLINE}};
    for (const auto& row : rows) {
        SCOPED_TRACE(row.title);
        const Java state = createObject("PortState").set("portEnabled", row.isEnabled);
        EXPECT_EQ(callForFunction("JniSetPortState", {state}), RM_STATUS_OK);
        EXPECT_EQ(state.lastArguments("setDynamicProperty"), JavaList{AT_ONCE});
        EXPECT_EQ(readPortAttribute(PhysicalPortState), row.expectedState);
    }
    EXPECT_EQ(readWithNative("JniGetPortState", "PortState").lastArguments("setPortEnabled"), JavaList{false})
        << "this native always reports a disabled port";

    // The port can also be identified by a Java Wwn. The last number of the reply says that the change takes effect
    // after a reset of the port.
    constexpr uint32_t UNUSED = 0, AFTER_RESET = 5;
    setReply(opcodes::SET_PORT_ENABLED, formatWords({UNUSED, UNUSED, AFTER_RESET}));
    const Java state = createObject("PortState");
    EXPECT_EQ(callNative("JniSetPortState", {host, createObject("Wwn", {ISCSI_FUNCTION}), state}), RM_STATUS_OK);
    EXPECT_EQ(state["dynamicProperty"], AFTER_RESET);
}

TEST_F(IscsiPort, EnablesAndDisablesBooting)
{
    // Java passes 1 to disable booting, and 2 to enable it. All other values are invalid. The port attribute is 0 if
    // booting is disabled, and 1 if it is enabled.
    const struct {
        int javaValue;
        RM_STATUS expectedStatus;
        uint32_t expectedAttribute;
    } rows[] = {
        {1, RM_STATUS_OK, 0},
        {0, RM_STATUS_ERROR_PARAM_VALUE, 0},
        {-1, RM_STATUS_ERROR_PARAM_VALUE, 0},
        {2, RM_STATUS_OK, 1},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << "Java passes " << row.javaValue);
        forgetReceivedRequests();
        EXPECT_EQ(callForFunction("JniIscsiSetPortBootEnable", {createIntHolder(row.javaValue)}), row.expectedStatus);
        EXPECT_EQ(agent.receivedRequests().empty(), row.expectedStatus != RM_STATUS_OK)
            << "only a valid value may cause a request";
        EXPECT_EQ(readPortAttribute(IscsiBootBiosState), row.expectedAttribute);
    }
}

// ---- LUNs

TEST_F(IscsiPort, ListsLunsAndReadsTheirAttributes)
{
    // The target has 300 LUNs, but the first buffer of the native has space for only 256. So the native has to send its
    // request twice.
    agent.sendOrder("iscsi-luns 300");
    changeSetting("LogicalHBA0/Target2/LUN3/LUNType=12");  // "LUN3" is only the name of the second LUN in the settings
    const Java luns = createObject("ArrayList");
    ASSERT_EQ(callForFunction("JniGetIscsiLunList", {DATABASE_TARGET, luns}), RM_STATUS_OK);
    EXPECT_THAT(getReceivedOpcodes(), ElementsAre(opcodes::ISCSI_LUNS, opcodes::ISCSI_LUNS));

    // The second LUN has the number 5. The remote host has added 298 LUNs with the numbers 1004 to 1301.
    constexpr int LUN = 5, TYPE = 12, LAST_LUN = 1301;
    ASSERT_EQ(luns.size(), 300);
    EXPECT_EQ(luns[1].lastArguments("SetIscsiLunInfo"), (JavaList{LUN, TYPE}));
    EXPECT_EQ(luns[299]["lunNumber"], LAST_LUN);

    // Read the attributes of the second LUN: serial number, block size, capacity, model, vendor and name.
    ASSERT_EQ(callForFunction("JniGetIscsiLunAttributes", {DATABASE_TARGET, luns[1]}), RM_STATUS_OK);
    EXPECT_EQ(luns[1].lastArguments("SetIscsiLunInfo"),
              (JavaList{"DB-0005", "4096", "2048 GB", "Array 9000", "EXAMPLE", "0000000000000500"}));

    // The list of a target without LUNs is empty. If the name of the target is null, the front end expects the status
    // BRIDGE_NO_CLASS, although no class is missing.
    const Java emptyList = createObject("ArrayList");
    EXPECT_EQ(callForFunction("JniGetIscsiLunList", {ARCHIVE_TARGET, emptyList}), RM_STATUS_OK);
    EXPECT_EQ(callForFunction("JniGetIscsiLunList", {nullptr, emptyList}), BRIDGE_NO_CLASS);

    // The remote host announces 600 LUNs, but only sends 300. So the native must fail, and list nothing.
    agent.sendOrder("surplus 300");
    EXPECT_EQ(callForFunction("JniGetIscsiLunList", {DATABASE_TARGET, emptyList}), RM_STATUS_ERROR_PARAM_VALUE);
    EXPECT_EQ(emptyList.size(), 0);
}

// ---- Network

TEST_F(IscsiPort, WritesAndReadsNetworkSettings)
{
    // Read the settings, and write them back unchanged. The stored settings must remain the same.
    const _RM_NIC_CONFIG before = readStoredNetwork();
    const Java settings = readNetwork();
    EXPECT_EQ(writeNetwork(settings), RM_STATUS_OK);
    EXPECT_EQ(formatHex(bytesOf(readStoredNetwork())), formatHex(bytesOf(before)));

    // Change the IPv4 addresses and the VLAN. Only the lower 16 bits of the VLAN are used.
    constexpr int VLAN = 0x102, IGNORED_BITS = 0x10000;
    settings.set("ipv4Address", createTcpIpInfo("10.9.1.5"));
    settings.set("subnetMask", createTcpIpInfo("255.255.0.0"));
    settings.set("ipv4DefaultGateway", createTcpIpInfo("10.9.0.1"));
    settings.set("vlanID", IGNORED_BITS | VLAN).set("priority", 6);
    ASSERT_EQ(writeNetwork(settings), RM_STATUS_OK);
    const _RM_NIC_CONFIG after = readStoredNetwork();
    EXPECT_EQ(text(after.IPAddress), "10.9.1.5");
    EXPECT_EQ(text(after.SubnetMask), "255.255.0.0");
    EXPECT_EQ(text(after.Gateway), "10.9.0.1");
    EXPECT_EQ(after.VLANID, VLAN);
    EXPECT_EQ(after.VLANPriority, 6);
    EXPECT_EQ(after.VLANEnabled, 1);
    EXPECT_EQ(after.DHCPEnabled, 0);

    // Java receives the seven addresses first, and then the other settings. The IPv6 addresses come from
    // converged.tree. Remote hosts do not report whether IPv4 is available, so Java receives false.
    const JavaList all = readNetwork().lastArguments("SetIscsiNicConfigBrief").elements();
    const auto firstSetting = all.begin() + 7;
    std::vector<std::string> addresses;
    for (const Java& address : std::span(all.begin(), firstSetting))
        addresses.push_back(formatAddress(address));
    EXPECT_THAT(addresses, ElementsAre("10.9.1.5", "255.255.0.0", "10.9.0.1", "fe80::d0:f0ff:fe51:13", "fd20::5",
                                       "fd21::5", "fd20::1"));
    EXPECT_EQ(Java(JavaList(firstSetting, all.end())), (JavaList{VLAN, 6,      // VLAN and its priority
                                                                 false,        // whether DHCP is enabled
                                                                 false, true,  // whether IPv4 and IPv6 are available
                                                                 false,        // whether IPv6 addresses are automatic
                                                                 0, 0,         // two bytes without a known meaning
                                                                 true}));      // whether the VLAN is enabled

    // Enable DHCP, and disable the VLAN.
    ASSERT_EQ(writeNetwork(settings.set("dhcpEnabled", true).set("vlanEnabled", false)), RM_STATUS_OK);
    EXPECT_EQ(readStoredNetwork().DHCPEnabled, 1);
    EXPECT_EQ(readStoredNetwork().VLANEnabled, 0);
}

TEST_F(IscsiPort, WritesUnknownNetworkFieldsBackUnchanged)
{
    // The remote host reports an address of 16 bytes, but marks it as an IPv4 address, which has only four bytes. Some
    // fields of the record have no known meaning.
    constexpr uint32_t UNUSED = 0;
    _RM_NIC_CONFIG record{
        .IPAddress = parseIp("fd20::9"), .nicByteA = 0xA1, .nicByteB = 0xB2, .value3 = 3, .Ipv6Available = 1};
    record.IPAddress.flags = 0;  // means IPv4
    record.Ipv6Gateway = record.IPAddress;
    setReply(opcodes::NETWORK_SETTINGS, formatWords({UNUSED, UNUSED}) + formatHex(bytesOf(record)));

    // Both fields contain the same bytes, and are marked as IPv4. "ipv4Address" must have only the first four bytes,
    // but "ipv6Gateway" always contains an IPv6 address.
    const Java settings = readNetwork();
    EXPECT_EQ(settings["nicByteA"], 0xA1);
    EXPECT_EQ(settings["nicByteB"], 0xB2);
    EXPECT_EQ(settings["ipv4Address"]["ipAddr"], toAddressBytes("fd20::"));
    EXPECT_EQ(settings["ipv6Gateway"]["ipAddr"], toAddressBytes("fd20::9"));

    // The native sends the first part of the record unchanged. This part ends before the IPv6 settings.
    constexpr size_t RECORD_OFFSET = 24, SIZE_BEFORE_IPV6 = 80;
    EXPECT_EQ(formatHex(captureRequest("JniSetIscsiNicConfig", {settings}).substr(RECORD_OFFSET, SIZE_BEFORE_IPV6)),
              formatHex(bytesOf(record).substr(0, SIZE_BEFORE_IPV6)));
}

TEST_F(IscsiPort, WritesNothingIfSettingsAreIncomplete)
{
    // The native reads the present settings before it writes the new ones. The remote host replies to this read with a
    // record that is too short. So the native must not write.
    const Java settings = readNetwork();
    constexpr size_t TOO_SHORT = 40;
    setReply(opcodes::NETWORK_SETTINGS, formatZeroBytes(TOO_SHORT));
    forgetReceivedRequests();
    EXPECT_NE(writeNetwork(settings), RM_STATUS_OK);
    EXPECT_THAT(getReceivedOpcodes(), ElementsAre(opcodes::NETWORK_SETTINGS));
}

TEST_F(IscsiPort, UsesIpv6AddressesOfUserOnlyIfTheyAreSetManually)
{
    // If the port chooses its IPv6 addresses itself, or has no IPv6, JniSetIscsiNicConfig must not use the addresses of
    // the user.
    const struct {
        const char* title;
        const char* state;    // of IPv6 on the port
        bool isAutoAssigned;  // what the user has chosen in Java
        const char* expectedGateway;
        int expectedReads;  // how often the native reads the gateway from Java when it writes the settings
    } rows[] = {
        {"the user sets the addresses", "Manual", false, "fd20::1", 1},
        {"the port chooses its addresses", "Manual", true, "fd20::1", 0},
        {"the port has no IPv6", "N/A", false, "::", 0},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.title);
        changeSetting(std::string("Network/TCPIPConfiguration/IPv6Configuration/IPv6State=") + row.state);
        const Java settings = readNetwork().set("ipv6AutoAssign", row.isAutoAssigned);
        EXPECT_EQ(settings["ipv6Gateway"]["ipAddr"], toAddressBytes(row.expectedGateway));
        EXPECT_EQ(writeNetwork(settings), RM_STATUS_OK);
        EXPECT_EQ(std::ranges::count(listCallsIntoJava(), "IscsiNicConfig.getIpv6Gateway"), row.expectedReads);
    }
}

TEST_F(IscsiPort, SetsAndReadsBandwidthLimits)
{
    // Only the lower 16 bits of each limit and of the kind of limits are used.
    constexpr int IGNORED_BITS = 0x10000, LIMIT_BITS = 1, LIMIT_BYTES_AND_OPERATIONS = 2;
    const Java limits = createObject("QosInfo")
                            .set("maxBytesPerSecond", IGNORED_BITS + 50000)
                            .set("maxIOsPerSecond", 700)
                            .set("maxBitsPerSecond", 80);
    const struct {
        const char* title;
        int kind;
        _RM_QOS_INFO expectedRecord;
        JavaList expectedInJava;  // bytes, operations, bits
    } rows[] = {
        {"limit bytes and operations",
         IGNORED_BITS + LIMIT_BYTES_AND_OPERATIONS,
         {.valid = 1, .kind = LIMIT_BYTES_AND_OPERATIONS, .MaxBytesPerSecond = 50000, .MaxIOsPerSecond = 700},
         {50000, 700, 0}},
        {"limit bits", LIMIT_BITS, {.valid = 1, .kind = LIMIT_BITS, .MaxBitsPerSecond = 80}, {0, 0, 80}},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.title);
        ASSERT_EQ(callForFunction("JniSetQOSInfo", {row.kind, limits}), RM_STATUS_OK);
        EXPECT_EQ(formatHex(bytesOf(readStoredLimits())), formatHex(bytesOf(row.expectedRecord)));
        EXPECT_EQ(readWithNative("JniGetQOSInfo", "QosInfo").lastArguments("SetQosInfo"), row.expectedInJava);

        // Read the limits, and write them back unchanged. The stored limits must remain the same.
        EXPECT_EQ(callForFunction("JniSetQOSInfo", {row.kind, readWithNative("JniGetQOSInfo", "QosInfo")}),
                  RM_STATUS_OK);
        EXPECT_EQ(formatHex(bytesOf(readStoredLimits())), formatHex(bytesOf(row.expectedRecord)));
    }

    // The adapter has an upper and a lower limit for bits per second. JniSetQOSInfo must have set the upper limit.
    EXPECT_THAT(agent.query("property " + std::string(ISCSI_NODE) + "LogicalHBA0/iSCSIQoS/MaxBitsPerSecond"),
                testing::StartsWith("80"));
}

TEST_F(IscsiPort, AddsListsAndDeletesRoutes)
{
    // The port already has one route. Add an IPv6 route and an IPv4 route. Any action except ADD deletes a route.
    constexpr int ALSO_DELETE = 2;
    const struct {
        const char *destination, *mask, *gateway;
        int actionToDelete;
    } routes[] = {{"fd30::1", "ffff::2", "fd20::3", ALSO_DELETE}, {"10.7.0.0", "255.255.0.0", "10.0.0.3", DELETE}};
    for (const auto& route : routes) {
        SCOPED_TRACE(route.destination);
        const Java gateway = createTcpIpInfo(route.gateway);
        const Java info = createObject("RoutingInfo")
                              .set("destination", createTcpIpInfo(route.destination))
                              .set("subnetMask", createTcpIpInfo(route.mask))
                              .set("gateway", gateway)
                              .set("ipVersion", gateway["version"]);
        EXPECT_EQ(callForFunction("JniAddOrDeleteRoute", {info, ADD}), RM_STATUS_OK);
        EXPECT_THAT(readStoredRoutes().back().Gateway, testing::ElementsAreArray(toAddressBytes(route.gateway)));
    }

    // List all three routes, and delete the new routes, which follow the old route.
    const Java list = readWithNative("JniGetIscsiRoutingTable", "ArrayList");
    ASSERT_EQ(list.size(), 3);
    for (int i = 0; i < 2; ++i) {
        SCOPED_TRACE(routes[i].destination);
        const Java info = list[i + 1];
        EXPECT_EQ(formatAddress(info["destination"]), routes[i].destination);
        EXPECT_EQ(formatAddress(info["subnetMask"]), routes[i].mask);
        EXPECT_EQ(formatAddress(info["gateway"]), routes[i].gateway);
        EXPECT_EQ(callForFunction("JniAddOrDeleteRoute", {info, routes[i].actionToDelete}), RM_STATUS_OK);
    }
    EXPECT_EQ(readStoredRoutes().size(), 1u);
}

TEST_F(IscsiPort, AddsListsAndDeletesArpEntries)
{
    // The ARP table contains the MAC addresses that belong to IP addresses.

    // The table already has 298 entries. Add two entries with the same MAC address. A MAC address has six bytes, so the
    // last two bytes of the Java object are ignored.
    constexpr uint32_t OLD_ENTRIES = 298;
    constexpr HBA_NAME MAC = {{6, 5, 4, 3, 2, 1}}, MAC_AND_OTHER_BYTES = {{6, 5, 4, 3, 2, 1, 9, 9}};
    agent.sendOrder("neighbours " + std::to_string(OLD_ENTRIES));
    for (const char* address : {"fd20::77", "192.168.20.77"}) {
        const Java entry =
            createObject("ArpInfo").set("ipAddress", createTcpIpInfo(address)).set("mac", MAC_AND_OTHER_BYTES);
        EXPECT_EQ(callForFunction("JniAddOrDeleteArp", {entry, ADD}), RM_STATUS_OK) << address;
    }
    const SizedList<_RM_ARP_TABLE> table(OLD_ENTRIES + 2);
    ASSERT_EQ(RM_Ini_GetARPTable(host, FUNCTION, table), RM_STATUS_OK);
    EXPECT_EQ(bytesOf(table->entries[OLD_ENTRIES]),
              bytesOf(_RM_ARP_TABLE_ENTRY{.IPAddress = parseIp("fd20::77"), .MACAddress = {{6, 5, 4, 3, 2, 1}}}));

    // List and delete the new entries.
    const Java list = readWithNative("JniGetIscsiArpTable", "ArrayList");
    ASSERT_EQ(list.size(), OLD_ENTRIES + 2);
    for (const auto& [index, address] :
         {std::pair{int(OLD_ENTRIES), "fd20::77"}, {int(OLD_ENTRIES) + 1, "192.168.20.77"}}) {
        SCOPED_TRACE(address);
        EXPECT_EQ(formatAddress(list[index]["ipAddress"]), address);
        EXPECT_EQ(list[index]["mac"], MAC);
        EXPECT_EQ(callForFunction("JniAddOrDeleteArp", {list[index], DELETE}), RM_STATUS_OK);
    }
    ASSERT_EQ(RM_Ini_GetARPTable(host, FUNCTION, table), RM_STATUS_OK);
    EXPECT_EQ(table->num_entries, OLD_ENTRIES);
}

// ---- Initiator. This is the side that connects to targets. CHAP is the protocol by which both sides
// prove who they are.

TEST_F(IscsiPort, WritesAndReadsInitiator)
{
    // Read the properties, and write them back unchanged. The remote function must keep the same properties.
    const std::string before = bytesOf(readStoredInitiator());
    const Java properties = readInitiator();
    EXPECT_EQ(writeInitiator(properties), RM_STATUS_OK);
    EXPECT_TRUE(bytesOf(readStoredInitiator()) == before) << "the properties must not change";

    constexpr char NAME[] = "iqn.2001-04.com.example:new", DEFAULT_NAME[] = "iqn.2001-04.com.example:02-d0-f0-51-00-13";
    constexpr int MUTUAL_CHAP = 2, NO_DIGEST = 0, CRC32C = 1;
    const JavaList newProperties = {
        NAME,                // name of the initiator
        "New",               // alias of the initiator
        DEFAULT_NAME,        // default name of the initiator
        MUTUAL_CHAP,         // method of authentication
        "vault",             // CHAP name of the target
        "host-five",         // CHAP name of the initiator
        "vault-secret",      // secret of the target
        "initiator-secret",  // secret of the initiator
        true,                // the name of the target is valid
        true,                // the name of the initiator is valid
        true,                // the secret of the target is valid
        true,                // the secret of the initiator is valid
        true,                // InitialR2T
        false,               // ImmediateData
        NO_DIGEST,           // digest of headers
        CRC32C,              // digest of data
    };
    properties.call("SetIscsiInitiatorProperties", newProperties);
    constexpr int IGNORED_BITS = 0x100;  // only the lowest byte of a digest counts
    ASSERT_EQ(writeInitiator(properties.set("dataDigest", IGNORED_BITS | CRC32C)), RM_STATUS_OK);

    // The remote host has stored the new properties.
    _RM_ISCSI_INITIATOR_PROPERTIES expected = {
        .InitiatorAlias = "New",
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
    };
    strcpy(expected.InitiatoriScsiName, NAME);
    strcpy(expected.DefaultiScsiName, DEFAULT_NAME);
    EXPECT_TRUE(bytesOf(readStoredInitiator()) == bytesOf(expected)) << "the properties must be stored completely";
    EXPECT_EQ(readInitiator().lastArguments("SetIscsiInitiatorProperties"), newProperties);

    // The request has a flag for each CHAP name and each secret, which says whether it is valid. In each row, one name
    // or secret is missing, so only its flag must be 0.
    constexpr size_t FLAGS_OFFSET = 2320;
    const struct {
        const char *javaFlag, *property;
        std::string expectedFlags;  // bytes for initiator name, target name, initiator secret and target secret
    } rows[] = {
        {"initiatorNameValid", "InitiatorCHAPName", "00010101"},
        {"targetNameValid", "TargetCHAPName", "01000101"},
        {"initiatorSecretValid", "InitiatorSecret", "01010001"},
        {"targetSecretValid", "TargetSecret", "01010100"},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(std::string("missing property: ") + row.property);
        EXPECT_EQ(writeInitiator(properties), RM_STATUS_OK);
        changeSetting(std::string("LogicalHBA0/InitiatorLoginOptions/Authentication/") + row.property + "=");
        const Java incomplete = readInitiator();
        EXPECT_EQ(incomplete[row.javaFlag], false);
        const std::string request = captureRequest("JniIscsiSetInitiatorProperties", {incomplete});
        EXPECT_EQ(formatHex(request.substr(FLAGS_OFFSET, 4)), row.expectedFlags);
    }
}

TEST_F(IscsiPort, RefusesInitiatorTextsThatAreTooLong)
{
    const struct {
        const char* name;
        size_t maxLength;
    } rows[] = {
        {"initiatorScsiName", 255}, {"initiatorAlias", 255},   {"defaultScsiName", 255},     {"targetChapName", 511},
        {"initiatorChapName", 511}, {"targetChapSecret", 255}, {"initiatorChapSecret", 255},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.name);
        const Java properties = createObject("IscsiInitiatorProperties");
        EXPECT_EQ(writeInitiator(properties.set(row.name, std::string(row.maxLength, 'a'))), RM_STATUS_OK);

        // A longer text must not be truncated. So the native sends nothing.
        forgetReceivedRequests();
        EXPECT_EQ(writeInitiator(properties.set(row.name, std::string(row.maxLength + 1, 'a'))), RM_STATUS_ERROR);
        EXPECT_THAT(getReceivedOpcodes(), IsEmpty());
    }
}

TEST_F(IscsiPort, ReadsDefaultLoginOptions)
{
    // Java must receive the options that converged_kinds.tree defines.
    const Java options = readWithNative("JniIscsiGetInitiatorDefaultLoginOptions", "IscsiInitiatorDefaultLoginOptions");
    EXPECT_EQ(options.lastArguments("SetIscsiInitiatorDefaultLoginOptions"),
              (JavaList{4, 3,                 // largest numbers of connections and of outstanding R2Ts
                        8192, 262144, 65536,  // first burst, largest burst, largest segment
                        5, 20,                // DefaultTime2Wait, DefaultTime2Retain (in seconds)
                        2,                    // level of error recovery
                        1, 0,                 // data PDUs and sequences in order
                        true, false,          // InitialR2T, ImmediateData
                        0, 1}));              // digests of headers and data
}

TEST_F(IscsiPort, SomeNativesPrintWhichMethodIsMissing)
{
    // Some messages contain a wrong name of the native method or of the Java method. They must not change, because
    // somebody may search for them.
    const struct {
        const char *native, *argumentClass, *hiddenMethod, *expectedMessage;
    } rows[] = {
        {.native = "JniIscsiGetInitiatorProperties",
         .argumentClass = "IscsiInitiatorProperties",
         .hiddenMethod = "Wwn.getWwnByte",
         .expectedMessage = "JniIscsiIscsiGetInitiatorProperties(): no GetWwnByte"},
        {.native = "JniIscsiSetInitiatorProperties",
         .argumentClass = "IscsiInitiatorProperties",
         .hiddenMethod = "IscsiInitiatorProperties.getAuthenticationMethod",
         .expectedMessage = "JniIscsiSetInitiatorProperties(): no getAuthinticationMethod"},
        {.native = "JniIscsiGetInitiatorDefaultLoginOptions",
         .argumentClass = "IscsiInitiatorDefaultLoginOptions",
         .hiddenMethod = "Mac.getMacByte",
         .expectedMessage = "JniIscsiGetIscsiInitiatorGetDefaultLoginOptions(): no GetMacByte"},
        {.native = "JniIscsiGetPortStatistics",
         .argumentClass = "IscsiPortStatistics",
         .hiddenMethod = "IscsiPortStatistics.SetIscsiPortStatistics",
         .expectedMessage = "JniIscsiGetPortStatistics(): no SetIscsiPortStatistics"},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.native);
        const Java holder = createObject(row.argumentClass);
        testing::internal::CaptureStdout();
        hideJavaClassOrMethod(row.hiddenMethod);
        const Java status = callForFunction(row.native, {holder});
        EXPECT_EQ(testing::internal::GetCapturedStdout(),
                  std::string(" JNI: Java_RmApiJni_") + row.expectedMessage + "MethodID.\n");
        EXPECT_EQ(status, BRIDGE_NO_METHOD);
    }
}
