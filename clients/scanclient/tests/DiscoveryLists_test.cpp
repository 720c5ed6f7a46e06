// run: simhost
// run: threads
#include "RmHost.h"
#include "clients/scanclient/tests/ClientTest.h"

namespace {

constexpr uint32_t MULTI_FUNCTION = 2, ISCSI = 4, NIC = 8;

HBA_NAME name(uint8_t number)
{
    HBA_NAME name;
    memcpy(&name, nameBytes(number).data(), sizeof name);
    return name;
}

std::vector<std::string> namesOf(const RM_NodeInfoEntry* targets, uint32_t count)
{
    std::vector<std::string> names;
    for (uint32_t i = 0; i < count; ++i)
        names.push_back(targets[i].OSDeviceName);
    return names;
}

using Names = std::vector<std::string>;

std::vector<std::string> portsOfEveryKind()
{
    std::string fc = portBytes(1, {.targets = 3, .vports = 3});
    for (const char* target : {"sda", "sdb", "sdc"})
        fc += targetBytes(target);
    fc += vportBytes(11, 1) + vportBytes(12, 0) + vportBytes(13, 2);
    for (const char* target : {"sdd", "sde", "sdf"})
        fc += targetBytes(target);

    const std::string iscsi = portBytes(2, {.features = MULTI_FUNCTION | ISCSI}) + "iqn.one" + std::string(761, 0);
    const std::string nic = portBytes(3, {.features = MULTI_FUNCTION | NIC, .virtualFunctions = 3}) +
                            bytesOf(uint32_t(3)) + nameBytes(31) + nameBytes(32) + nameBytes(33);
    const std::string torn = portBytes(4, {.features = MULTI_FUNCTION | NIC, .virtualFunctions = 2}) +
                             bytesOf(uint32_t(1)) + nameBytes(41) + nameBytes(0);
    return {fc, iscsi, nic, torn, portBytes(5, {.features = ISCSI})};
}

// Everything that the calls tell about the ports above.
void checkPorts()
{
    RM_NodeInfoEntry targets[4];
    uint32_t count = 2;
    EXPECT_EQ(HBADisc_GetTargetMappings(name(1), targets, &count), 1);
    EXPECT_EQ(namesOf(targets, count), (Names{"sda", "sdb"}));
    count = 4;
    EXPECT_EQ(HBADisc_GetTargetMappings(name(1), targets, &count), 0);
    EXPECT_EQ(namesOf(targets, count), (Names{"sda", "sdb", "sdc"}));
    count = 4;
    EXPECT_EQ(HBADisc_GetTargetMappings(name(2), targets, &count), 0);
    EXPECT_EQ(count, 0u);

    discovery_vport_info vports[2];
    count = 2;
    EXPECT_EQ(HBADisc_GetVPorts(name(1), vports, &count), 1);
    ASSERT_EQ(count, 2u);
    EXPECT_EQ(vports[1].wwpn, name(12));
    const std::pair<uint8_t, Names> owners[] = {{11, {"sdd"}}, {12, {}}, {13, {"sde", "sdf"}}, {14, {}}};
    for (const auto& [vport, expected] : owners) {
        count = 4;
        EXPECT_EQ(HBADisc_GetVPortTargets(name(1), name(vport), targets, &count), 0);
        EXPECT_EQ(namesOf(targets, count), expected);
    }

    discovery_iscsi_names names{};
    EXPECT_EQ(HBADisc_GetiSCSINames(name(1), &names), 0);
    EXPECT_EQ(HBADisc_GetiSCSINames(name(5), &names), 0);
    EXPECT_EQ(HBADisc_GetiSCSINames(name(2), &names), 1);
    EXPECT_STREQ(names.initiatorName, "iqn.one");

    alignas(discovery_vf_addrs) char block[4 + 4 * 8];
    auto& addresses = *reinterpret_cast<discovery_vf_addrs*>(block);
    const struct {
        uint8_t port;
        uint32_t room, copied;
        int left;
    } cases[] = {{3, 4, 3, 0}, {3, 2, 2, 1}, {1, 4, 0, 0}, {4, 4, 0, 0}, {9, 4, 0, 0}};
    for (const auto& row : cases) {
        SCOPED_TRACE(int(row.port));
        addresses.count = row.room;
        EXPECT_EQ(HBADisc_GetVirtualFunctionAddrs(name(row.port), &addresses), row.left);
        EXPECT_EQ(addresses.count, row.copied);
    }
    addresses.count = 4;
    HBADisc_GetVirtualFunctionAddrs(name(3), &addresses);
    EXPECT_EQ(addresses.addresses[2], name(33));
}

class DiscoveryLists : public ClientTest {};

TEST_F(DiscoveryLists, TellWhatWasPushed)
{
    ScriptedDaemon daemon(portsOfEveryKind());
    ASSERT_TRUE(HBADisc_Startup(0));
    EXPECT_EQ(listedPorts(), (std::vector{1, 2, 3, 4, 5}));
    checkPorts();

    // Both lengths of the record in one iteration, and nothing beyond the shorter one.
    struct {
        hba_discovery_info info;
        char behind = 'x';
    } record;
    hba_discovery_info_V3 longRecord;
    EXPECT_EQ(HBADisc_GetFirstHba(&record.info), 5);
    EXPECT_EQ(record.info.targetCount, 3u);
    EXPECT_EQ(HBADisc_GetNextHbaV3(&longRecord), 1);
    EXPECT_EQ(longRecord.specialFeatures, MULTI_FUNCTION | ISCSI);
    EXPECT_EQ(HBADisc_GetNextHba(&record.info), 1);
    EXPECT_EQ(record.info.info.wwpn, name(3));
    EXPECT_EQ(record.behind, 'x');
}

TEST_F(DiscoveryLists, IterationKeepsItsListThroughPushesAndTheEnd)
{
    ScriptedDaemon daemon(portsOfEveryKind());
    start(daemon, 4);
    hba_discovery_info_V3 info;
    ASSERT_EQ(HBADisc_GetFirstHbaV3(&info), 5);

    std::atomic<int> calls = 0;
    HBADisc_RegisterCallBack([](uint32_t, void* calls) { ++*static_cast<std::atomic<int>*>(calls); }, 4, &calls);
    ASSERT_TRUE(daemon.waitForRegistrations(2));
    daemon.setPorts({portBytes(1)});
    daemon.push(5);
    while (calls < 2)
        std::this_thread::yield();
    checkPorts();
    HBADisc_Terminate();
    checkPorts();
    EXPECT_EQ(HBADisc_GetNextHbaV3(&info), 1);
    EXPECT_EQ(info.info.wwpn, name(2));

    info.targetCount = 77;
    EXPECT_EQ(HBADisc_GetFirstHbaV3(&info), 0);
    EXPECT_EQ(info.targetCount, 77u);
    EXPECT_EQ(HBADisc_GetNextHbaV3(&info), 0);
    uint32_t count = 5;
    EXPECT_EQ(HBADisc_GetTargetMappings(name(1), nullptr, &count), 0);
    EXPECT_EQ(count, 0u);
}

// The daemon has a table of addresses of its own.
TEST_F(DiscoveryLists, TellTheHostsOfPortsAsThisProcessKnowsThem)
{
    const auto address = [](uint8_t number) {
        return RM_IP_INFO{.address = {0xFD, number}, .port = DEFAULT_OOB_PORT, .flags = RM_IP_V6};
    };
    HBA_NAME another, wanted;
    ASSERT_EQ(RM_AddOOBAddressToLookupTable(&another, address(1)), 0u);
    const HBA_NAME ipv4{{HOST_OUT_OF_BAND, 0, 0x25, 0x5B, 10, 1, 2, 3}};
    const auto portOn = [](uint8_t number, const HBA_NAME& host, const RM_IP_INFO* ip) {
        std::string port = portBytes(number).replace(220, 8, bytesOf(host));
        return ip ? port.replace(312, 4, bytesOf(1u)).replace(316, 20, bytesOf(*ip)) : port;
    };
    const RM_IP_INFO second = address(2);
    const ScriptedDaemon daemon({portOn(1, another, &second), portOn(2, another, &second), portOn(3, another, nullptr),
                                 portOn(4, ipv4, nullptr)});
    ASSERT_TRUE(HBADisc_Startup(0));

    hba_discovery_info info;
    hba_discovery_info_V3 longInfo;
    ASSERT_EQ(HBADisc_GetFirstHba(&info), 4);
    ASSERT_EQ(RM_AddOOBAddressToLookupTable(&wanted, second), 0u);
    EXPECT_EQ(info.proxyHost, wanted);
    ASSERT_EQ(HBADisc_GetNextHbaV3(&longInfo), 1);
    EXPECT_EQ(longInfo.proxyHost, wanted);
    ASSERT_EQ(HBADisc_GetNextHba(&info), 1);
    EXPECT_EQ(info.proxyHost, HBA_NAME{}) << "nobody knows its address";
    ASSERT_EQ(HBADisc_GetNextHba(&info), 1);
    EXPECT_EQ(info.proxyHost, ipv4);
}

// As the functions of an adapter can have.
TEST_F(DiscoveryLists, PortsOfOneName)
{
    ScriptedDaemon daemon({portBytes(1, {.targets = 1}) + targetBytes("sda"),
                           portBytes(1, {.targets = 1}) + targetBytes("sdb"), portBytes(2)});
    ASSERT_TRUE(HBADisc_Startup(0));
    RM_NodeInfoEntry target;
    hba_discovery_info_V3 info;
    int more = HBADisc_GetFirstHbaV3(&info);
    for (const char* expected : {"sda", "sdb", "sdb"}) {
        ASSERT_TRUE(more);
        uint32_t count = 1;
        EXPECT_EQ(HBADisc_GetTargetMappings(name(1), &target, &count), 0);
        EXPECT_STREQ(target.OSDeviceName, expected);
        more = HBADisc_GetNextHbaV3(&info);
    }
}

}  // namespace
