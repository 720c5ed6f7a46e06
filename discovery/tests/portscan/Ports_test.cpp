// CTest runs this file on a simulated host: --scenario small_host.scn --net portscan-ports=10.56.0.1
// ./test.sh tsan also runs this file, to find data races.
// docs/testing.md explains the lines above.
#include "HbaApi.h"
#include "discovery/tests/portscan/PortscanTest.h"
#include "discovery/tests/portscan/WholeList.h"
#include "simulation/adapters/Targets.h"
#include "simulation/simhost/Host.h"

namespace {

constexpr HBA_NAME VIRTUAL_PORT{{0x28, 0, 0, 0, 0, 0, 0, 1}};

// Discovery finds three ports, and lists them in this order: the two local ports, and the remote port. The remote port
// has a virtual port. Each port has two targets.
class Ports : public PortscanTest {
protected:
    Ports() : PortscanTest("portscan-ports=10.56.0", "adapterctl add-virtual-port 0 28:00:00:00:00:00:00:01") {}

    static constexpr int PORTS = 3;

    // Returns all ports in the order in which HBADisc_GetFirstHbaV3() and HBADisc_GetNextHbaV3() return them.
    static std::vector<hba_discovery_info_V3> readPorts()
    {
        std::vector<hba_discovery_info_V3> ports;
        hba_discovery_info_V3 info;
        const int count = HBADisc_GetFirstHbaV3(&info);
        for (bool more = count != 0; more; more = HBADisc_GetNextHbaV3(&info))
            ports.push_back(info);
        EXPECT_EQ(ports.size(), size_t(count));
        return ports;
    }

    static HBA_NAME firstTargetOf(sim::Port& port) { return loadLe<HBA_NAME>(sim::targets(port)[0].wwpn); }

    sim::Port &firstAdapterPort = port(DIREZOV_G5), &secondAdapterPort = port(DIREZOV_G5, 1);
    const HBA_NAME firstWwpn = wwpnOf(firstAdapterPort), secondWwpn = wwpnOf(secondAdapterPort);
};

}  // namespace

TEST_F(Ports, OfLocalAndRemoteHostsAreListed)
{
    // The list contains the two ports of the local host, and then the port of the remote host, which has a virtual
    // port.
    startAndFindPorts();
    const std::vector<hba_discovery_info_V3> ports = readPorts();
    ASSERT_EQ(ports.size(), 3u);
    EXPECT_EQ(ports[0].info.wwpn, firstWwpn);
    EXPECT_EQ(ports[1].info.wwpn, secondWwpn);
    constexpr size_t REMOTE_PORT = 2;
    for (size_t i = 0; i < ports.size(); ++i) {
        const hba_discovery_info_V3& port = ports[i];
        const bool isLocal = i != REMOTE_PORT;
        SCOPED_TRACE(isLocal ? "a local port" : "the remote port");
        EXPECT_EQ(port.localPort, isLocal);
        EXPECT_EQ(port.proxyOnly, !isLocal);
        EXPECT_EQ(port.hasProxyIp, !isLocal);
        EXPECT_EQ(port.linkStatus, uint32_t(HBA_PORTSTATE_ONLINE));
        EXPECT_EQ(port.targetCount, 2u);
        EXPECT_EQ(port.vportCount, isLocal ? 0u : 1u);
        EXPECT_EQ(port.info.adapterType, isLocal ? ADAPTER_TYPE_LOCAL | DIREZOV_G5 : ZEVUDE);
    }

    // Discovery can also list the two hosts, each with its ports. The record of a host has space for the largest number
    // of ports.
    alignas(system_discovery_info) static char
        memory[sizeof(system_discovery_info) + DISC_MAX_SYSTEM_HBAS * sizeof(hba_discovery_info)];
    auto* host = reinterpret_cast<system_discovery_info*>(memory);
    constexpr int HOSTS = 2, NEXT_HOST_FOUND = 1;
    ASSERT_EQ(HBADisc_GetFirstSystem(host), HOSTS);
    EXPECT_STREQ(host->hostName, ports[0].info.hostName);
    EXPECT_EQ(host->localHost, 1u);
    ASSERT_EQ(host->hbaCount, 2u);
    // The record of a port in hbas is shorter. It has the same fields as the beginning of hba_discovery_info_V3.
    EXPECT_EQ(memcmp(&host->hbas[1], &ports[1], sizeof(hba_discovery_info)), 0)
        << "the second port of the local host differs from the port in the list";
    EXPECT_EQ(HBADisc_GetNextSystem(host), NEXT_HOST_FOUND);
    EXPECT_EQ(host->localHost, 0u);
    EXPECT_EQ(HBADisc_GetNextSystem(host), END_OF_ITERATION) << "there is no third host";
}

TEST_F(Ports, DetailsAreReadFromACopyOfTheList)
{
    // HBADisc_GetTargetMappings() returns the number of targets that did not fit into the buffer. This is 0 if all
    // targets were copied, and also if nothing was found. `count` is the capacity before the call, and the number of
    // copied targets after it.
    constexpr int ALL_COPIED = 0, ONE_LEFT = 1, NOTHING_FOUND = 0;
    constexpr int ADDRESSES_COPIED = 0, UNKNOWN_PORT = 2;  // results of HBADisc_GetVirtualFunctionAddrs()
    constexpr uint32_t CAPACITY = 4;

    // Before discovery has started, nothing is found.
    RM_NodeInfoEntry targets[CAPACITY];
    uint32_t count = CAPACITY;
    discovery_vf_addrs functions{.count = 0};
    discovery_iscsi_names names;
    memset(&names, 'x', sizeof names);
    EXPECT_EQ(HBADisc_GetTargetMappings(firstWwpn, targets, &count), NOTHING_FOUND);
    EXPECT_EQ(count, 0u) << "discovery has not started";
    EXPECT_EQ(HBADisc_GetVirtualFunctionAddrs(firstWwpn, &functions), UNKNOWN_PORT);
    EXPECT_EQ(HBADisc_GetiSCSINames(firstWwpn, &names), 0) << "no names must be found";
    EXPECT_STREQ(names.alias, "");

    // The buffer has space for one of two targets.
    startAndFindPorts();
    count = 1;
    EXPECT_EQ(HBADisc_GetTargetMappings(firstWwpn, targets, &count), ONE_LEFT);
    EXPECT_EQ(count, 1u);
    EXPECT_EQ(targets[0].wwpn, firstTargetOf(firstAdapterPort));
    EXPECT_EQ(HBADisc_GetVirtualFunctionAddrs(firstWwpn, &functions), ADDRESSES_COPIED);
    EXPECT_EQ(HBADisc_GetVirtualFunctionAddrs({}, &functions), UNKNOWN_PORT);

    // The second port loses a target. HBADisc_GetTargetMappings() must still return the old data, because only
    // HBADisc_GetFirstHba() replaces the copy of the list that it reads.
    ASSERT_TRUE(sim::removeTarget(secondAdapterPort, firstTargetOf(secondAdapterPort).wwn));
    ASSERT_EQ(HBADisc_DirectedDiscoveryUpdate(secondWwpn, DISC_UPDATE_TARGETS), ACCEPTED);
    EXPECT_EQ(waitForReason(), PORT_UPDATE_WITH_CHANGE);
    count = CAPACITY;
    EXPECT_EQ(HBADisc_GetTargetMappings(secondWwpn, targets, &count), ALL_COPIED);
    EXPECT_EQ(count, 2u) << "the copy must still contain the removed target";

    // During an iteration, only the targets of the current port are found. HBADisc_GetiSCSITargets() is another name of
    // HBADisc_GetTargetMappings().
    hba_discovery_info info;
    ASSERT_EQ(HBADisc_GetFirstHba(&info), PORTS);
    count = CAPACITY;
    EXPECT_EQ(HBADisc_GetTargetMappings(secondWwpn, targets, &count), NOTHING_FOUND);
    EXPECT_EQ(count, CAPACITY) << "the second port is not the current one, so the count must not change";
    EXPECT_EQ(HBADisc_GetNextHba(&info), NEXT_PORT_FOUND);
    count = CAPACITY;
    EXPECT_EQ(HBADisc_GetiSCSITargets(secondWwpn, targets, &count), ALL_COPIED);
    EXPECT_EQ(count, 1u) << "the removed target must be missing now";

    // The third port is the remote one, which has a virtual port.
    EXPECT_EQ(HBADisc_GetNextHba(&info), NEXT_PORT_FOUND);
    discovery_vport_info vport;
    count = 1;
    EXPECT_EQ(HBADisc_GetVPorts(info.info.wwpn, &vport, &count), ALL_COPIED);
    ASSERT_EQ(count, 1u);
    EXPECT_EQ(vport.wwpn, VIRTUAL_PORT);

    // The buffer has space for one of the virtual port's targets.
    count = 1;
    EXPECT_EQ(HBADisc_GetVPortTargets(info.info.wwpn, VIRTUAL_PORT, targets, &count), int(vport.targetCount) - 1);
    EXPECT_EQ(count, 1u);
    count = 1;
    EXPECT_EQ(HBADisc_GetVPortTargets(info.info.wwpn, firstWwpn, targets, &count), NOTHING_FOUND);
    EXPECT_EQ(count, 0u) << "this is not the name of a virtual port";
    EXPECT_EQ(HBADisc_GetNextHba(&info), END_OF_ITERATION);
}

TEST_F(Ports, AreTheSameForClientsOfTheDaemon)
{
    // The program "clientlist" is a client of the discovery daemon. It waits until the daemon has found 3 ports, and
    // then writes all data of these ports to its output.
    startAndFindPorts();
    ASSERT_EQ(system((std::string(sim::BUILD_DIR) + "/tests/clientlist 3 > /tmp/list").c_str()), 0);
    std::string listOfClient;
    readWholeFile("/tmp/list", listOfClient);
    EXPECT_GT(listOfClient.size(), PORTS * sizeof(hba_discovery_info_V3));
    EXPECT_TRUE(listOfClient == readWholeList()) << "the client has received other data than this process";
}

TEST_F(Ports, CanBeIteratedByOneThreadAtATime)
{
    hba_discovery_info info;
    EXPECT_EQ(HBADisc_GetFirstHba(&info), 0) << "discovery has not started, so there are no ports";

    // This thread begins an iteration, and reads two of three ports.
    startAndFindPorts();
    ASSERT_EQ(HBADisc_GetFirstHba(&info), PORTS);
    EXPECT_EQ(HBADisc_GetNextHba(&info), NEXT_PORT_FOUND);

    // Another thread has to wait until this thread has reached the end of its iteration.
    std::atomic<bool> hasOtherThreadBegun = false;
    std::thread otherThread([&] {
        hba_discovery_info_V2 info{};
        EXPECT_EQ(HBADisc_GetNextHbaV2(&info), END_OF_ITERATION) << "this thread has not started an iteration";
        EXPECT_EQ(HBADisc_GetFirstHbaV2(&info), PORTS);
        hasOtherThreadBegun = true;
        while (HBADisc_GetNextHbaV2(&info) == NEXT_PORT_FOUND) {
        }
    });
    std::this_thread::sleep_for(200ms);
    EXPECT_EQ(HBADisc_GetFirstHba(&info), PORTS) << "a thread must not wait for its own iteration";
    EXPECT_EQ(HBADisc_GetNextHba(&info), NEXT_PORT_FOUND);
    EXPECT_EQ(HBADisc_GetNextHba(&info), NEXT_PORT_FOUND);
    EXPECT_FALSE(hasOtherThreadBegun) << "the other thread must wait for the end of this iteration";
    EXPECT_EQ(HBADisc_GetNextHba(&info), END_OF_ITERATION);
    otherThread.join();
    EXPECT_EQ(HBADisc_GetNextHba(&info), END_OF_ITERATION);
}

TEST_F(Ports, AreManagedThroughTheLocalAgentUnderSecureManagement)
{
    // Remote ports are always managed through the agent on their host. Under secure management, local ports are managed
    // through the agent on this host, so their records contain 127.0.0.1.
    ASSERT_EQ(replaceKeyValue(MAIN_SETTINGS_FILE, "SecureManagement", "enabled"), RM_STATUS_OK);
    startAndFindPorts();
    const RM_IP_INFO thisHost{.address = {127, 0, 0, 1}, .port = DEFAULT_OOB_PORT};
    for (const hba_discovery_info_V3& port : readPorts()) {
        SCOPED_TRACE(port.localPort ? "a local port" : "the remote port");
        const bool isManagedThroughThisHost = memcmp(&port.proxyIp, &thisHost, sizeof thisHost) == 0;
        EXPECT_EQ(port.proxyOnly, 1u);
        EXPECT_EQ(port.hasProxyIp, 1u);
        EXPECT_EQ(isManagedThroughThisHost, port.localPort == 1);
    }
    replaceKeyValue(MAIN_SETTINGS_FILE, "SecureManagement", "disabled");
}
