// CTest runs this file on a simulated host.
// ./test.sh tsan also runs this file, to find data races.
#include "RmHost.h"
#include "clients/discoveryclient/tests/ClientTest.h"

namespace {

// Flags of the field specialFeatures of a port. The numbers are not taken from the product's headers, because then the
// tests could not find a mistake in these headers.
constexpr uint32_t CONVERGED = 0x2, ISCSI = 0x4, NIC = 0x8;

// The last bytes of the WWPNs of the ports that portsOfAllKinds() returns. There is no port with UNKNOWN_PORT.
constexpr uint8_t FC_PORT = 1, ISCSI_PORT = 2, NIC_PORT = 3, NIC_PORT_WITH_MISSING_ADDRESS = 4,
                  ISCSI_PORT_WITHOUT_NAMES = 5, UNKNOWN_PORT = 9;

using Names = std::vector<std::string>;

// Returns the WWN that ends with the number. In these tests, the number identifies a port or a virtual port.
HBA_NAME wwn(uint8_t number)
{
    HBA_NAME name;
    memcpy(&name, nameBytes(number).data(), sizeof name);
    return name;
}

Names deviceNamesOf(const RM_NodeInfoEntry* targets, uint32_t count)
{
    Names names;
    for (uint32_t i = 0; i < count; ++i)
        names.push_back(targets[i].OSDeviceName);
    return names;
}

// Returns one port of each kind, with all records that belong to it.
std::vector<std::string> portsOfAllKinds()
{
    // A Fibre Channel port with three targets and three virtual ports. The virtual ports have one, no and two targets.
    // Their WWPNs end with 11, 12 and 13.
    std::string fcPort = portBytes(FC_PORT, {.targets = 3, .vports = 3});
    for (const char* target : {"sda", "sdb", "sdc"})
        fcPort += targetBytes(target);
    fcPort += vportBytes(11, 1) + vportBytes(12, 0) + vportBytes(13, 2);
    for (const char* target : {"sdd", "sde", "sdf"})
        fcPort += targetBytes(target);

    // Only an iSCSI port of a converged adapter has iSCSI names, in a record of 768 bytes.
    const std::string initiatorName = "iqn.one";
    const std::string iscsiPort = portBytes(ISCSI_PORT, {.features = CONVERGED | ISCSI}) + initiatorName +
                                  std::string(768 - initiatorName.size(), 0);
    const std::string iscsiPortWithoutNames = portBytes(ISCSI_PORT_WITHOUT_NAMES, {.features = ISCSI});

    // Only a NIC port has virtual functions. The list of their addresses begins with the number of addresses. In the
    // list of the second port, one of two addresses is missing.
    const std::string nicPort = portBytes(NIC_PORT, {.features = CONVERGED | NIC, .virtualFunctions = 3}) +
                                bytesOf(uint32_t(3)) + nameBytes(31) + nameBytes(32) + nameBytes(33);
    const std::string nicPortWithMissingAddress =
        portBytes(NIC_PORT_WITH_MISSING_ADDRESS, {.features = CONVERGED | NIC, .virtualFunctions = 2}) +
        bytesOf(uint32_t(1)) + nameBytes(41) + nameBytes(0);

    return {fcPort, iscsiPort, nicPort, nicPortWithMissingAddress, iscsiPortWithoutNames};
}

constexpr uint32_t CAPACITY = 4;  // of the buffers in the functions below

void checkTargets()
{
    // HBADisc_GetTargetMappings() returns the number of targets that did not fit into the buffer.
    RM_NodeInfoEntry targets[CAPACITY];
    uint32_t count = 2;
    EXPECT_EQ(HBADisc_GetTargetMappings(wwn(FC_PORT), targets, &count), 1);
    EXPECT_EQ(deviceNamesOf(targets, count), (Names{"sda", "sdb"}));
    count = CAPACITY;
    EXPECT_EQ(HBADisc_GetTargetMappings(wwn(FC_PORT), targets, &count), 0);
    EXPECT_EQ(deviceNamesOf(targets, count), (Names{"sda", "sdb", "sdc"}));
    count = CAPACITY;
    EXPECT_EQ(HBADisc_GetTargetMappings(wwn(ISCSI_PORT), targets, &count), 0);
    EXPECT_EQ(count, 0u);
}

void checkVirtualPorts()
{
    // The port has three virtual ports. HBADisc_GetVPorts() returns the number of virtual ports that did not fit into
    // the buffer.
    discovery_vport_info vports[2];
    uint32_t count = 2;
    EXPECT_EQ(HBADisc_GetVPorts(wwn(FC_PORT), vports, &count), 1);
    ASSERT_EQ(count, 2u);
    EXPECT_EQ(vports[1].wwpn, wwn(12));

    RM_NodeInfoEntry targets[CAPACITY];
    const struct {
        uint8_t vport;
        Names expectedTargets;
    } rows[] = {
        {.vport = 11, .expectedTargets = {"sdd"}},
        {.vport = 12, .expectedTargets = {}},
        {.vport = 13, .expectedTargets = {"sde", "sdf"}},
        {.vport = 14, .expectedTargets = {}},  // the port has no such virtual port
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << "virtual port " << int(row.vport));
        count = CAPACITY;
        EXPECT_EQ(HBADisc_GetVPortTargets(wwn(FC_PORT), wwn(row.vport), targets, &count), 0);
        EXPECT_EQ(deviceNamesOf(targets, count), row.expectedTargets);
    }
}

void checkIscsiNames()
{
    constexpr int HAS_NAMES = 1, NO_NAMES = 0;
    discovery_iscsi_names names{};
    EXPECT_EQ(HBADisc_GetiSCSINames(wwn(FC_PORT), &names), NO_NAMES);
    EXPECT_EQ(HBADisc_GetiSCSINames(wwn(ISCSI_PORT_WITHOUT_NAMES), &names), NO_NAMES);
    EXPECT_EQ(HBADisc_GetiSCSINames(wwn(ISCSI_PORT), &names), HAS_NAMES);
    EXPECT_STREQ(names.initiatorName, "iqn.one");
}

void checkAddressesOfVirtualFunctions()
{
    // HBADisc_GetVirtualFunctionAddrs() returns the number of addresses that did not fit into the buffer.
    alignas(discovery_vf_addrs) char buffer[sizeof(uint32_t) + CAPACITY * sizeof(HBA_NAME)];
    auto& addresses = *reinterpret_cast<discovery_vf_addrs*>(buffer);
    const struct {
        uint8_t port;
        uint32_t capacity;
        uint32_t expectedCount;
        int expectedResult;
    } rows[] = {
        {.port = NIC_PORT, .capacity = 4, .expectedCount = 3, .expectedResult = 0},
        {.port = NIC_PORT, .capacity = 2, .expectedCount = 2, .expectedResult = 1},
        {.port = FC_PORT, .capacity = 4, .expectedCount = 0, .expectedResult = 0},
        // If an address is missing, the function returns none. But the buffer is large enough, so the result is 0.
        {.port = NIC_PORT_WITH_MISSING_ADDRESS, .capacity = 4, .expectedCount = 0, .expectedResult = 0},
        {.port = UNKNOWN_PORT, .capacity = 4, .expectedCount = 0, .expectedResult = 0},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << "port " << int(row.port) << ", capacity " << row.capacity);
        addresses.count = row.capacity;
        EXPECT_EQ(HBADisc_GetVirtualFunctionAddrs(wwn(row.port), &addresses), row.expectedResult);
        EXPECT_EQ(addresses.count, row.expectedCount);
    }
    // NIC_PORT has three virtual functions. Their addresses end with 31, 32 and 33 (see portsOfAllKinds()).
    addresses.count = CAPACITY;
    HBADisc_GetVirtualFunctionAddrs(wwn(NIC_PORT), &addresses);
    EXPECT_EQ(addresses.addresses[2], wwn(33));
}

// Reads the details of the ports from portsOfAllKinds() through the library, and checks all of them.
void checkDetailsOfAllPorts()
{
    checkTargets();
    checkVirtualPorts();
    checkIscsiNames();
    checkAddressesOfVirtualFunctions();
}

class DiscoveryLists : public ClientTest {
protected:
    // The results of HBADisc_GetNextHba() and HBADisc_GetNextHbaV3(). The functions that begin an iteration, such as
    // HBADisc_GetFirstHba(), return the number of ports instead.
    static constexpr int NEXT_PORT_FOUND = 1, END_OF_ITERATION = 0;
};

TEST_F(DiscoveryLists, ContainPortsWithAllDetails)
{
    // The daemon sends five ports of different kinds. checkDetailsOfAllPorts() checks their targets and other details.
    ScriptedDaemon daemon(portsOfAllKinds());
    ASSERT_TRUE(HBADisc_Startup(UNUSED_INTERVAL));
    EXPECT_EQ(listedPorts(), (std::vector{1, 2, 3, 4, 5}));
    checkDetailsOfAllPorts();

    // A program can mix the short record of HBADisc_GetNextHba() and the long record of HBADisc_GetNextHbaV3(). The
    // library must not write beyond the short record.
    struct {
        hba_discovery_info info;
        char nextByte = 'x';
    } shortRecord;
    hba_discovery_info_V3 longRecord;
    EXPECT_EQ(HBADisc_GetFirstHba(&shortRecord.info), 5);
    EXPECT_EQ(shortRecord.info.targetCount, 3u);
    EXPECT_EQ(HBADisc_GetNextHbaV3(&longRecord), NEXT_PORT_FOUND);
    EXPECT_EQ(longRecord.specialFeatures, CONVERGED | ISCSI);
    EXPECT_EQ(HBADisc_GetNextHba(&shortRecord.info), NEXT_PORT_FOUND);
    EXPECT_EQ(shortRecord.info.info.wwpn, wwn(NIC_PORT));
    EXPECT_EQ(shortRecord.nextByte, 'x') << "the library has written beyond the short record";
}

TEST_F(DiscoveryLists, IterationKeepsItsListAfterPushAndEndOfClient)
{
    // An iteration reads the ports of a list one after the other. It must be able to continue when this list is
    // replaced.
    ScriptedDaemon daemon(portsOfAllKinds());
    restartClient(daemon, DISC_REASON_CHANGED);
    hba_discovery_info_V3 info;
    ASSERT_EQ(HBADisc_GetFirstHbaV3(&info), 5);

    // A push replaces the list of five ports by a list of one port. The iteration must keep all five ports.
    // restartClient() has registered the client once. The next call registers it again, so each push causes two
    // callbacks.
    constexpr int REGISTRATIONS = 2;
    std::atomic<int> callbackCount = 0;
    const auto countCallback = [](uint32_t, void* count) { ++*static_cast<std::atomic<int>*>(count); };
    HBADisc_RegisterCallBack(countCallback, DISC_REASON_CHANGED, &callbackCount);
    ASSERT_TRUE(daemon.waitForRegistrations(REGISTRATIONS));
    daemon.setPorts({portBytes(1)});
    daemon.push(CYCLE_WITH_CHANGE);
    while (callbackCount < REGISTRATIONS)
        std::this_thread::yield();
    checkDetailsOfAllPorts();

    // HBADisc_Terminate() ends the client. The iteration must still continue, and return the second port of its list.
    HBADisc_Terminate();
    checkDetailsOfAllPorts();
    EXPECT_EQ(HBADisc_GetNextHbaV3(&info), NEXT_PORT_FOUND);
    EXPECT_EQ(info.info.wwpn, wwn(ISCSI_PORT));

    // The client has ended, so a new iteration finds no ports, and the former ports have no targets any more.
    constexpr uint32_t UNCHANGED = 77;
    info.targetCount = UNCHANGED;
    EXPECT_EQ(HBADisc_GetFirstHbaV3(&info), 0) << "there must be no ports";
    EXPECT_EQ(info.targetCount, UNCHANGED) << "the record must stay unchanged";
    EXPECT_EQ(HBADisc_GetNextHbaV3(&info), END_OF_ITERATION);
    uint32_t count = 5;
    EXPECT_EQ(HBADisc_GetTargetMappings(wwn(FC_PORT), nullptr, &count), 0);
    EXPECT_EQ(count, 0u);
}

TEST_F(DiscoveryLists, ContainHostAddressesOfThisProcess)
{
    // The address of an IPv6 host refers to a table of IP addresses. Each process has its own table, so the client must
    // replace the addresses that the daemon sends.
    const auto ipAddress = [](uint8_t number) {
        return RM_IP_INFO{.address = {0xFD, number}, .port = DEFAULT_OOB_PORT, .flags = RM_IP_V6};
    };
    // Returns a port with the address of its proxy host, and with the IP address of this host if proxyIp is not null.
    const auto portOnHost = [](uint8_t number, const HBA_NAME& proxyHost, const RM_IP_INFO* proxyIp) {
        constexpr size_t PROXY_HOST = 220, HAS_PROXY_IP = 312, PROXY_IP = 316;  // offsets in the record
        std::string port = portBytes(number).replace(PROXY_HOST, 8, bytesOf(proxyHost));
        if (proxyIp)
            port.replace(HAS_PROXY_IP, 4, bytesOf(1u)).replace(PROXY_IP, 20, bytesOf(*proxyIp));
        return port;
    };

    // In the table of this process, this address refers to IP address 1. In the daemon's table, it refers to IP
    // address 2.
    HBA_NAME sharedAddress;
    ASSERT_EQ(RM_AddOOBAddressToLookupTable(&sharedAddress, ipAddress(1)), RM_STATUS_OK);
    const RM_IP_INFO ip2 = ipAddress(2);

    // For port 3, the IP address of the host is missing. Port 4 has an IPv4 host, whose address does not refer to a
    // table.
    const HBA_NAME ipv4Host{{HOST_OUT_OF_BAND, 0, 0x25, 0x5B, 10, 1, 2, 3}};  // TCP port 0x5B25, IP address 10.1.2.3
    const ScriptedDaemon daemon({portOnHost(1, sharedAddress, &ip2), portOnHost(2, sharedAddress, &ip2),
                                 portOnHost(3, sharedAddress, nullptr), portOnHost(4, ipv4Host, nullptr)});
    ASSERT_TRUE(HBADisc_Startup(UNUSED_INTERVAL));

    // For ports 1 and 2, the client must replace the host address from the daemon by the address that refers to IP
    // address 2 in the table of this process.
    hba_discovery_info info;
    hba_discovery_info_V3 longInfo;
    HBA_NAME expectedAddress;
    ASSERT_EQ(HBADisc_GetFirstHba(&info), 4);
    ASSERT_EQ(RM_AddOOBAddressToLookupTable(&expectedAddress, ip2), RM_STATUS_OK);
    EXPECT_EQ(info.proxyHost, expectedAddress);
    ASSERT_EQ(HBADisc_GetNextHbaV3(&longInfo), NEXT_PORT_FOUND);
    EXPECT_EQ(longInfo.proxyHost, expectedAddress);

    // For port 3, the daemon has not sent the IP address of the host, so proxyHost must be empty. For port 4, proxyHost
    // must be the address that the daemon has sent.
    ASSERT_EQ(HBADisc_GetNextHba(&info), NEXT_PORT_FOUND);
    EXPECT_EQ(info.proxyHost, HBA_NAME{}) << "without its IP address, the host cannot have an address";
    ASSERT_EQ(HBADisc_GetNextHba(&info), NEXT_PORT_FOUND);
    EXPECT_EQ(info.proxyHost, ipv4Host);
}

TEST_F(DiscoveryLists, DistinguishPortsWithSameName)
{
    // The functions of an adapter can have the same WWPN. In this test, the first two ports have the same WWPN, but
    // different targets.
    ScriptedDaemon daemon({portBytes(1, {.targets = 1}) + targetBytes("sda"),
                           portBytes(1, {.targets = 1}) + targetBytes("sdb"), portBytes(2)});
    ASSERT_TRUE(HBADisc_Startup(UNUSED_INTERVAL));

    // If several ports have the same WWPN, HBADisc_GetTargetMappings() returns the targets of the one that the
    // iteration has reached last. The third port has another WWPN.
    RM_NodeInfoEntry target;
    hba_discovery_info_V3 info;
    int isFound = HBADisc_GetFirstHbaV3(&info);
    for (const char* expectedTarget : {"sda", "sdb", "sdb"}) {
        ASSERT_TRUE(isFound);
        uint32_t count = 1;
        EXPECT_EQ(HBADisc_GetTargetMappings(wwn(1), &target, &count), 0);
        EXPECT_STREQ(target.OSDeviceName, expectedTarget);
        isFound = HBADisc_GetNextHbaV3(&info);
    }
}

}  // namespace
