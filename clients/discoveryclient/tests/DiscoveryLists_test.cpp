// run: simhost
// run: threads
#include "RmHost.h"
#include "clients/discoveryclient/tests/ClientTest.h"

namespace {

// Flags of a port's specialFeatures, written out here like all numbers in ScriptedDaemon.h.
constexpr uint32_t CONVERGED = 0x2, ISCSI = 0x4, NIC = 0x8;

// The ports of portsOfAllKinds(), by the last bytes of their WWPNs.
constexpr uint8_t FC_PORT = 1, ISCSI_PORT = 2, NIC_PORT = 3, NIC_PORT_WITH_MISSING_ADDRESS = 4,
                  ISCSI_PORT_WITHOUT_NAMES = 5, UNKNOWN_PORT = 9;

using Names = std::vector<std::string>;

HBA_NAME nameWith(uint8_t number)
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
    // A Fibre Channel port with three targets and three virtual ports. These have one, no and two targets.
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

    // The addresses of virtual functions: their number, and one name for each virtual function
    const std::string nicPort = portBytes(NIC_PORT, {.features = CONVERGED | NIC, .virtualFunctions = 3}) +
                                bytesOf(uint32_t(3)) + nameBytes(31) + nameBytes(32) + nameBytes(33);
    const std::string nicPortWithMissingAddress =
        portBytes(NIC_PORT_WITH_MISSING_ADDRESS, {.features = CONVERGED | NIC, .virtualFunctions = 2}) +
        bytesOf(uint32_t(1)) + nameBytes(41) + nameBytes(0);

    return {fcPort, iscsiPort, nicPort, nicPortWithMissingAddress, iscsiPortWithoutNames};
}

// Checks the details of the ports from portsOfAllKinds().
void checkDetails()
{
    constexpr uint32_t CAPACITY = 4;

    // Targets. The function returns the number of targets that did not fit.
    RM_NodeInfoEntry targets[CAPACITY];
    uint32_t count = 2;
    EXPECT_EQ(HBADisc_GetTargetMappings(nameWith(FC_PORT), targets, &count), 1);
    EXPECT_EQ(deviceNamesOf(targets, count), (Names{"sda", "sdb"}));
    count = CAPACITY;
    EXPECT_EQ(HBADisc_GetTargetMappings(nameWith(FC_PORT), targets, &count), 0);
    EXPECT_EQ(deviceNamesOf(targets, count), (Names{"sda", "sdb", "sdc"}));
    count = CAPACITY;
    EXPECT_EQ(HBADisc_GetTargetMappings(nameWith(ISCSI_PORT), targets, &count), 0);
    EXPECT_EQ(count, 0u);

    // Virtual ports and their targets
    discovery_vport_info vports[2];
    count = 2;
    EXPECT_EQ(HBADisc_GetVPorts(nameWith(FC_PORT), vports, &count), 1);
    ASSERT_EQ(count, 2u);
    EXPECT_EQ(vports[1].wwpn, nameWith(12));
    const struct {
        uint8_t vport;
        Names expectedTargets;
    } vportRows[] = {
        {.vport = 11, .expectedTargets = {"sdd"}},
        {.vport = 12, .expectedTargets = {}},
        {.vport = 13, .expectedTargets = {"sde", "sdf"}},
        {.vport = 14, .expectedTargets = {}},  // unknown
    };
    for (const auto& row : vportRows) {
        SCOPED_TRACE(testing::Message() << "virtual port " << int(row.vport));
        count = CAPACITY;
        EXPECT_EQ(HBADisc_GetVPortTargets(nameWith(FC_PORT), nameWith(row.vport), targets, &count), 0);
        EXPECT_EQ(deviceNamesOf(targets, count), row.expectedTargets);
    }

    // iSCSI names. The function returns 1 if the port has them.
    discovery_iscsi_names names{};
    EXPECT_EQ(HBADisc_GetiSCSINames(nameWith(FC_PORT), &names), 0);
    EXPECT_EQ(HBADisc_GetiSCSINames(nameWith(ISCSI_PORT_WITHOUT_NAMES), &names), 0);
    EXPECT_EQ(HBADisc_GetiSCSINames(nameWith(ISCSI_PORT), &names), 1);
    EXPECT_STREQ(names.initiatorName, "iqn.one");

    // Addresses of virtual functions. The function returns the number of addresses that did not fit.
    alignas(discovery_vf_addrs) char buffer[sizeof(uint32_t) + CAPACITY * sizeof(HBA_NAME)];
    auto& addresses = *reinterpret_cast<discovery_vf_addrs*>(buffer);
    const struct {
        uint8_t port;
        uint32_t capacity;
        uint32_t expectedCount;
        int expectedResult;
    } addressRows[] = {
        {.port = NIC_PORT, .capacity = 4, .expectedCount = 3, .expectedResult = 0},
        {.port = NIC_PORT, .capacity = 2, .expectedCount = 2, .expectedResult = 1},
        {.port = FC_PORT, .capacity = 4, .expectedCount = 0, .expectedResult = 0},
        {.port = NIC_PORT_WITH_MISSING_ADDRESS, .capacity = 4, .expectedCount = 0, .expectedResult = 0},
        {.port = UNKNOWN_PORT, .capacity = 4, .expectedCount = 0, .expectedResult = 0},
    };
    for (const auto& row : addressRows) {
        SCOPED_TRACE(testing::Message() << "port " << int(row.port) << ", capacity " << row.capacity);
        addresses.count = row.capacity;
        EXPECT_EQ(HBADisc_GetVirtualFunctionAddrs(nameWith(row.port), &addresses), row.expectedResult);
        EXPECT_EQ(addresses.count, row.expectedCount);
    }
    addresses.count = CAPACITY;
    HBADisc_GetVirtualFunctionAddrs(nameWith(NIC_PORT), &addresses);
    EXPECT_EQ(addresses.addresses[2], nameWith(33));
}

class DiscoveryLists : public ClientTest {};

TEST_F(DiscoveryLists, ContainPortsWithAllDetails)
{
    ScriptedDaemon daemon(portsOfAllKinds());
    ASSERT_TRUE(HBADisc_Startup(0));
    EXPECT_EQ(listedPorts(), (std::vector{1, 2, 3, 4, 5}));
    checkDetails();

    // One iteration can use both types of the record. The short one must not be written beyond its end.
    struct {
        hba_discovery_info info;
        char nextByte = 'x';
    } shortRecord;
    hba_discovery_info_V3 longRecord;
    EXPECT_EQ(HBADisc_GetFirstHba(&shortRecord.info), 5);
    EXPECT_EQ(shortRecord.info.targetCount, 3u);
    EXPECT_EQ(HBADisc_GetNextHbaV3(&longRecord), 1);
    EXPECT_EQ(longRecord.specialFeatures, CONVERGED | ISCSI);
    EXPECT_EQ(HBADisc_GetNextHba(&shortRecord.info), 1);
    EXPECT_EQ(shortRecord.info.info.wwpn, nameWith(NIC_PORT));
    EXPECT_EQ(shortRecord.nextByte, 'x');
}

TEST_F(DiscoveryLists, IterationKeepsItsListAfterPushAndEndOfClient)
{
    ScriptedDaemon daemon(portsOfAllKinds());
    restartClient(daemon, DISC_REASON_CHANGED);
    hba_discovery_info_V3 info;
    ASSERT_EQ(HBADisc_GetFirstHbaV3(&info), 5);

    // A push replaces the list. This callback only counts, because listing the ports would begin another iteration.
    std::atomic<int> callbackCount = 0;
    const auto countCallback = [](uint32_t, void* count) { ++*static_cast<std::atomic<int>*>(count); };
    HBADisc_RegisterCallBack(countCallback, DISC_REASON_CHANGED, &callbackCount);
    ASSERT_TRUE(daemon.waitForRegistrations(2));
    daemon.setPorts({portBytes(1)});
    daemon.push(CYCLE_WITH_CHANGE);
    while (callbackCount < 2)
        std::this_thread::yield();
    checkDetails();
    HBADisc_Terminate();
    checkDetails();
    EXPECT_EQ(HBADisc_GetNextHbaV3(&info), 1);
    EXPECT_EQ(info.info.wwpn, nameWith(ISCSI_PORT));

    // After the end, the next iteration has no ports.
    info.targetCount = 77;
    EXPECT_EQ(HBADisc_GetFirstHbaV3(&info), 0);
    EXPECT_EQ(info.targetCount, 77u) << "the record must stay unchanged";
    EXPECT_EQ(HBADisc_GetNextHbaV3(&info), 0);
    uint32_t count = 5;
    EXPECT_EQ(HBADisc_GetTargetMappings(nameWith(FC_PORT), nullptr, &count), 0);
    EXPECT_EQ(count, 0u);
}

// A process refers to the IP addresses of remote hosts by names from its own lookup table. The daemon has another
// table, so the client must replace the daemon's names by names of this process.
TEST_F(DiscoveryLists, ConvertHostNamesToLookupTableOfThisProcess)
{
    const auto ipAddress = [](uint8_t number) {
        return RM_IP_INFO{.address = {0xFD, number}, .port = DEFAULT_OOB_PORT, .flags = RM_IP_V6};
    };
    // Returns a port that was found through this host, with or without the IP address of the host.
    const auto portOnHost = [](uint8_t number, const HBA_NAME& proxyHost, const RM_IP_INFO* proxyIp) {
        constexpr size_t PROXY_HOST = 220, HAS_PROXY_IP = 312, PROXY_IP = 316;  // offsets in the record
        std::string port = portBytes(number).replace(PROXY_HOST, 8, bytesOf(proxyHost));
        if (proxyIp)
            port.replace(HAS_PROXY_IP, 4, bytesOf(1u)).replace(PROXY_IP, 20, bytesOf(*proxyIp));
        return port;
    };

    // In this process, the name that the daemon uses for address 2 belongs to address 1.
    HBA_NAME daemonsName;
    ASSERT_EQ(RM_AddOOBAddressToLookupTable(&daemonsName, ipAddress(1)), RM_STATUS_OK);
    const RM_IP_INFO address2 = ipAddress(2);
    const HBA_NAME ipv4Name{{HOST_OUT_OF_BAND, 0, 0x25, 0x5B, 10, 1, 2, 3}};  // contains the address itself
    const ScriptedDaemon daemon({portOnHost(1, daemonsName, &address2), portOnHost(2, daemonsName, &address2),
                                 portOnHost(3, daemonsName, nullptr), portOnHost(4, ipv4Name, nullptr)});
    ASSERT_TRUE(HBADisc_Startup(0));

    hba_discovery_info info;
    hba_discovery_info_V3 longInfo;
    HBA_NAME expectedName;
    ASSERT_EQ(HBADisc_GetFirstHba(&info), 4);
    ASSERT_EQ(RM_AddOOBAddressToLookupTable(&expectedName, address2), RM_STATUS_OK);
    EXPECT_EQ(info.proxyHost, expectedName);
    ASSERT_EQ(HBADisc_GetNextHbaV3(&longInfo), 1);
    EXPECT_EQ(longInfo.proxyHost, expectedName);
    ASSERT_EQ(HBADisc_GetNextHba(&info), 1);
    EXPECT_EQ(info.proxyHost, HBA_NAME{}) << "without its address, the host cannot be named";
    ASSERT_EQ(HBADisc_GetNextHba(&info), 1);
    EXPECT_EQ(info.proxyHost, ipv4Name);
}

// The functions of an adapter can have the same WWPN.
TEST_F(DiscoveryLists, DistinguishPortsWithSameName)
{
    ScriptedDaemon daemon({portBytes(1, {.targets = 1}) + targetBytes("sda"),
                           portBytes(1, {.targets = 1}) + targetBytes("sdb"), portBytes(2)});
    ASSERT_TRUE(HBADisc_Startup(0));

    // During an iteration, the WWPN means the port that was read last.
    RM_NodeInfoEntry target;
    hba_discovery_info_V3 info;
    int isFound = HBADisc_GetFirstHbaV3(&info);
    for (const char* expectedTarget : {"sda", "sdb", "sdb"}) {
        ASSERT_TRUE(isFound);
        uint32_t count = 1;
        EXPECT_EQ(HBADisc_GetTargetMappings(nameWith(1), &target, &count), 0);
        EXPECT_STREQ(target.OSDeviceName, expectedTarget);
        isFound = HBADisc_GetNextHbaV3(&info);
    }
}

}  // namespace
