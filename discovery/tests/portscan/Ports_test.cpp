// run: simhost --scenario small_host.scn --net portscan-ports=10.56.0.1
// run: threads
#include "HbaApi.h"
#include "discovery/tests/portscan/PortscanTest.h"
#include "discovery/tests/portscan/WholeList.h"
#include "simulation/adapters/Targets.h"
#include "simulation/simhost/Host.h"

namespace {

constexpr HBA_NAME VIRTUAL_PORT{{0x28, 0, 0, 0, 0, 0, 0, 1}};

// The remote port has a virtual port.
class Ports : public PortscanTest {
protected:
    Ports() : PortscanTest("portscan-ports=10.56.0", "adapterctl add-virtual-port 0 28:00:00:00:00:00:00:01") {}

    void start()
    {
        ASSERT_EQ(HBADisc_StartupEx(ON_REQUEST, ON_REQUEST, ALL_HOSTS), ACCEPTED);
        EXPECT_EQ(waitForCycleEnd(), REQUESTED_CYCLE_WITH_CHANGE);
    }

    // Returns all ports in the order of the list.
    static std::vector<hba_discovery_info_V3> read()
    {
        std::vector<hba_discovery_info_V3> ports;
        hba_discovery_info_V3 info;
        const int count = HBADisc_GetFirstHbaV3(&info);
        for (bool more = count != 0; more; more = HBADisc_GetNextHbaV3(&info))
            ports.push_back(info);
        EXPECT_EQ(ports.size(), size_t(count));
        return ports;
    }

    const HBA_NAME first = wwpnOf(port(0xE200)), second = wwpnOf(port(0xE200, 1));
};

}  // namespace

TEST_F(Ports, OfLocalAndRemoteHostsAreListed)
{
    start();
    const std::vector<hba_discovery_info_V3> ports = read();
    ASSERT_EQ(ports.size(), 3u);
    EXPECT_EQ(ports[0].info.wwpn, first);
    EXPECT_EQ(ports[1].info.wwpn, second);
    for (const hba_discovery_info_V3& port : ports) {
        const bool isLocal = &port != &ports[2];
        EXPECT_EQ(port.localPort, isLocal);
        EXPECT_EQ(port.proxyOnly, !isLocal);
        EXPECT_EQ(port.hasProxyIp, !isLocal);
        EXPECT_EQ(port.linkStatus, uint32_t(HBA_PORTSTATE_ONLINE));
        EXPECT_EQ(port.targetCount, 2u);
        EXPECT_EQ(port.vportCount, isLocal ? 0u : 1u);
        EXPECT_EQ(port.info.adapterType, isLocal ? ADAPTER_TYPE_LOCAL | 0xE200u : 0xF400u);
    }

    alignas(system_discovery_info) static char
        memory[sizeof(system_discovery_info) + DISC_MAX_SYSTEM_HBAS * sizeof(hba_discovery_info)];
    auto* host = reinterpret_cast<system_discovery_info*>(memory);
    ASSERT_EQ(HBADisc_GetFirstSystem(host), 2);
    EXPECT_STREQ(host->hostName, ports[0].info.hostName);
    EXPECT_EQ(host->localHost, 1u);
    ASSERT_EQ(host->hbaCount, 2u);
    EXPECT_EQ(memcmp(&host->hbas[1], &ports[1], sizeof(hba_discovery_info)), 0);
    EXPECT_EQ(HBADisc_GetNextSystem(host), 1);
    EXPECT_EQ(host->localHost, 0u);
    EXPECT_EQ(HBADisc_GetNextSystem(host), 0);
}

TEST_F(Ports, HaveTargetsAndVirtualPorts)
{
    constexpr int UNKNOWN_PORT = 2;  // a result of HBADisc_GetVirtualFunctionAddrs()

    // Before discovery has started, nothing is found.
    RM_NodeInfoEntry targets[4];
    uint32_t count = 4;
    discovery_vf_addrs functions{.count = 0};
    discovery_iscsi_names names;
    memset(&names, 'x', sizeof names);
    EXPECT_EQ(HBADisc_GetTargetMappings(first, targets, &count), 0);
    EXPECT_EQ(count, 0u) << "discovery has not started";
    EXPECT_EQ(HBADisc_GetVirtualFunctionAddrs(first, &functions), UNKNOWN_PORT);
    EXPECT_EQ(HBADisc_GetiSCSINames(first, &names), 0);
    EXPECT_STREQ(names.alias, "");

    // The buffer has space for one of two targets.
    start();
    count = 1;
    EXPECT_EQ(HBADisc_GetTargetMappings(first, targets, &count), 1);
    EXPECT_EQ(count, 1u);
    EXPECT_EQ(targets[0].wwpn, loadLe<HBA_NAME>(sim::targets(port(0xE200))[0].wwpn));
    EXPECT_EQ(HBADisc_GetVirtualFunctionAddrs(first, &functions), 0);
    EXPECT_EQ(HBADisc_GetVirtualFunctionAddrs({}, &functions), UNKNOWN_PORT);

    // Without an iteration, these functions use the copy of the list that the first call has made.
    ASSERT_TRUE(sim::removeTarget(port(0xE200, 1), sim::targets(port(0xE200, 1))[0].wwpn));
    ASSERT_EQ(HBADisc_DirectedDiscoveryUpdate(second, DISC_UPDATE_TARGETS), ACCEPTED);
    EXPECT_EQ(waitForReason(), PORT_UPDATE_WITH_CHANGE);
    count = 4;
    EXPECT_EQ(HBADisc_GetTargetMappings(second, targets, &count), 0);
    EXPECT_EQ(count, 2u) << "the copy must still contain the removed target";

    // During an iteration, they find only the current port.
    hba_discovery_info info;
    ASSERT_EQ(HBADisc_GetFirstHba(&info), 3);
    count = 4;
    EXPECT_EQ(HBADisc_GetTargetMappings(second, targets, &count), 0);
    EXPECT_EQ(count, 4u) << "the second port is not the current one, so the count must not change";
    EXPECT_EQ(HBADisc_GetNextHba(&info), 1);
    EXPECT_EQ(HBADisc_GetiSCSITargets(second, targets, &count), 0);
    EXPECT_EQ(count, 1u);
    EXPECT_EQ(HBADisc_GetNextHba(&info), 1);

    // The third port is the remote one, which has a virtual port.
    discovery_vport_info vport;
    count = 1;
    EXPECT_EQ(HBADisc_GetVPorts(info.info.wwpn, &vport, &count), 0);
    ASSERT_EQ(count, 1u);
    EXPECT_EQ(vport.wwpn, VIRTUAL_PORT);
    EXPECT_EQ(HBADisc_GetVPortTargets(info.info.wwpn, VIRTUAL_PORT, targets, &count), int(vport.targetCount) - 1);
    EXPECT_EQ(count, 1u);
    EXPECT_EQ(HBADisc_GetVPortTargets(info.info.wwpn, first, targets, &count), 0);
    EXPECT_EQ(count, 0u) << "this is not the name of a virtual port";
    EXPECT_EQ(HBADisc_GetNextHba(&info), 0);
}

TEST_F(Ports, AreTheSameForClientsOfTheDaemon)
{
    start();
    ASSERT_EQ(system((std::string(sim::BUILD_DIR) + "/tests/clientlist 3 > /tmp/list").c_str()), 0);
    std::string list;
    readWholeFile("/tmp/list", list);
    EXPECT_GT(list.size(), 3 * sizeof(hba_discovery_info_V3));
    EXPECT_TRUE(list == readWholeList());
}

TEST_F(Ports, CanBeIteratedByOneThreadAtATime)
{
    hba_discovery_info info;
    EXPECT_EQ(HBADisc_GetFirstHba(&info), 0);
    start();
    ASSERT_EQ(HBADisc_GetFirstHba(&info), 3);
    EXPECT_EQ(HBADisc_GetNextHba(&info), 1);

    // Another thread has to wait until this thread has reached the end of its iteration.
    std::atomic<bool> hasList = false;
    std::thread other([&] {
        hba_discovery_info_V2 info{};
        EXPECT_EQ(HBADisc_GetNextHbaV2(&info), 0) << "this thread has not started an iteration";
        EXPECT_EQ(HBADisc_GetFirstHbaV2(&info), 3);
        hasList = true;
        while (HBADisc_GetNextHbaV2(&info)) {
        }
    });
    std::this_thread::sleep_for(200ms);
    EXPECT_EQ(HBADisc_GetFirstHba(&info), 3) << "a thread must not wait for its own iteration";
    EXPECT_EQ(HBADisc_GetNextHba(&info), 1);
    EXPECT_EQ(HBADisc_GetNextHba(&info), 1);
    EXPECT_FALSE(hasList);
    EXPECT_EQ(HBADisc_GetNextHba(&info), 0);
    other.join();
    EXPECT_EQ(HBADisc_GetNextHba(&info), 0);
}

TEST_F(Ports, AreManagedThroughTheLocalAgentUnderSecureManagement)
{
    ASSERT_EQ(replaceKeyValue(MAIN_SETTINGS_FILE, "SecureManagement", "enabled"), RM_STATUS_OK);
    start();
    const RM_IP_INFO thisHost{.address = {127, 0, 0, 1}, .port = DEFAULT_OOB_PORT};
    for (const hba_discovery_info_V3& port : read()) {
        EXPECT_EQ(port.proxyOnly, 1u);
        EXPECT_EQ(port.hasProxyIp, 1u);
        EXPECT_EQ(memcmp(&port.proxyIp, &thisHost, sizeof thisHost) == 0, port.localPort == 1);
    }
    replaceKeyValue(MAIN_SETTINGS_FILE, "SecureManagement", "disabled");
}
