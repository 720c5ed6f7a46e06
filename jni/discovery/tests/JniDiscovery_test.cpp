// CTest runs this file on a simulated host: --scenario small_host.scn --net jni-scan=10.91.0.1,fd91::1 --clock-speed 2
// docs/testing.md explains these options.
#include <map>

#include "jni/discovery/tests/DiscoveryTest.h"
#include "simulation/testing/ConvergedNames.h"
#include "simulation/testing/Processes.h"
#include "simulation/testing/TestAgent.h"

namespace {

constexpr HBA_NAME REMOTE_PORT = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x50, 0, 0}};  // a port of small_host2.scn

// The state of a port, as Java receives it
constexpr int LINK_UP = 2, LINK_DOWN = 6;

class Discovery : public DiscoveryTest {
protected:
    struct Change {
        int64_t type;  // an HbaListEvent
        HBA_NAME port;
        bool operator==(const Change&) const = default;
    };

    static constexpr int ALL_ITEMS = 0;  // an argument of JniDirectedDiscoveryUpdate(): read everything about the port

    // Requests that discovery reads port 1 again, and waits for the event at the end.
    void waitForEndOfDirectedDiscovery(int queue) const
    {
        EXPECT_EQ(callNative("JniDirectedDiscoveryUpdate", {port1, ALL_ITEMS}), RM_STATUS_OK);
        ASSERT_TRUE(waitUntil([&] {
            if (hasEvent(queue))
                return waitForNextEvent(queue)["eventID"] == HBALIST_DIRECTED_DONE;
            // If an older list of ports arrives after the request, the library takes it for the reply, and does not
            // report HBALIST_DIRECTED_DONE. So repeat the request.
            callNative("JniDirectedDiscoveryUpdate", {port1, ALL_ITEMS});
            return false;
        }));
    }

    // Reads the events of a queue up to the end of a directed discovery, which reads a single port. Returns the changes
    // of ports, but no new ports.
    std::vector<Change> readChangesUntilEndOfDirectedDiscovery(int queue) const
    {
        std::vector<Change> changes;
        for (;;) {
            const Java event = waitForNextEvent(queue);
            if (event["eventID"] == HBALIST_DIRECTED_DONE)
                return changes;
            const bool isEndOfCycle = event["port"] == nullptr;
            if (isEndOfCycle)
                continue;
            EXPECT_THAT(getPortName(event), testing::AnyOf(port1, port2)) << "only local ports are expected";
            if (event["eventID"] != HBALIST_ADDED)
                changes.push_back({event["eventID"].number(), getPortName(event)});
        }
    }

    static std::map<HBA_NAME, Java> waitForNewPorts(int queue, size_t count)
    {
        std::map<HBA_NAME, Java> events;
        while (events.size() < count) {
            const Java event = waitForNextEvent(queue);
            if (event["eventID"] == HBALIST_ADDED)
                events[getPortName(event)] = event;
        }
        return events;
    }

    const HBA_NAME port1 = wwpnOf(port(DIREZOV_G5)), port2 = wwpnOf(port(DIREZOV_G5, 1));
};

}  // namespace

TEST_F(Discovery, EventQueueCanBeLimitedToLocalPorts)
{
    sim::TestAgent agent("jni-scan=10.91.0.2", "", "small_host2.scn");
    const int localQueue = startDiscovery(LOCAL_PORTS), queue = startDiscovery(ALL_PORTS);

    // Add a remote host. The event queue for all ports must receive an event for this change, and for each change that
    // follows.
    ASSERT_EQ(addHost("10.91.0.2"), OOB_HOST_ADDED);
    waitForEvent(queue, HBALIST_ADDED, REMOTE_PORT);

    // Unplug the cable of port 1, which has the board number 0.
    runAdapterctl("link 0 unplugged");
    const Java unpluggedPort = waitForEvent(queue, HBALIST_INFO_CHANGED, port1)["port"];
    EXPECT_EQ(unpluggedPort["linkA"], LINK_DOWN);
    EXPECT_EQ(unpluggedPort["localIp"], 0x0A5B0001) << "the address of this host is 10.91.0.1";

    // Add a target to port 2, which has the board number 1.
    runAdapterctl("add-target 1 50:00:00:00:00:00:00:09 1");
    const Java targets = waitForEvent(queue, HBALIST_TARGETS_CHANGED, port2)["targetList"];
    std::vector<HBA_NAME> targetNames;
    for (const Java& target : targets.elements())
        targetNames.push_back(target["portWwn"].name());
    EXPECT_THAT(targetNames, testing::Contains(HBA_NAME{{0x50, 0, 0, 0, 0, 0, 0, 9}}));

    // Stop the agent. Discovery must report that it no longer finds the port of the remote host.
    agent.stop();
    waitForEvent(queue, HBALIST_UNDISCOVERED, REMOTE_PORT);

    // The event queue for local ports must have received only events of local ports. Port 1 has also lost its targets,
    // because its cable is unplugged.
    waitForEndOfDirectedDiscovery(queue);
    EXPECT_EQ(readChangesUntilEndOfDirectedDiscovery(localQueue),
              (std::vector<Change>{
                  {HBALIST_INFO_CHANGED, port1}, {HBALIST_TARGETS_CHANGED, port1}, {HBALIST_TARGETS_CHANGED, port2}}));
}

TEST_F(Discovery, JavaReceivesAllTypesOfRemotePorts)
{
    // Add a host with converged adapters, and wait until it is in the list. Then start discovery again, because this
    // creates an event for each port in the list.
    constexpr size_t PORT_COUNT = 10;
    const sim::TestAgent agent("jni-scan=10.91.0.2,fd91::2", "", "converged.scn");
    const int queue = startDiscovery(ALL_PORTS);
    ASSERT_EQ(addHost("fd91::2"), OOB_HOST_ADDED);
    waitForEvent(queue, HBALIST_ADDED, FC_PORT);
    ASSERT_EQ(callNative("JniInitiateDiscovery", {ALL_PORTS, queue}), RM_STATUS_OK);
    const std::map<HBA_NAME, Java> events = waitForNewPorts(queue, PORT_COUNT);

    // SetPortInfo() has different parameters for each type of port. The constants name its arguments. Their values are
    // defined in converged.scn and converged.tree.
    const auto getPortInfo = [&](HBA_NAME port) { return events.at(port)["port"].lastArguments("SetPortInfo"); };
    const auto getNodeName = [](HBA_NAME port) {
        port.wwn[0] = 0x20;
        return port;
    };
    const Java hostAddress = getPortInfo(FC_PORT)[0];
    const HBA_NAME fabric = {{0x10, 0, 0x02, 0xA5, 0xA5, 0, 0, 1}};
    constexpr char HOST_NAME[] = "jni-scan-2";  // the network, and the last number of the address 10.91.0.2
    constexpr char MAKER[] = "Dovove";
    constexpr char FC_MODEL[] = "KZ16002", CNA_MODEL[] = "KZ10102", SRIOV_MODEL[] = "KZ14102";
    constexpr char FC_SERIAL_NUMBER[] = "KZ50217002", CNA_SERIAL_NUMBER[] = "KZ50217001",
                   SRIOV_SERIAL_NUMBER[] = "KZ50217003";
    constexpr int UNKNOWN = 1;  // an argument without a known meaning; the front end always expects a 1
    constexpr int NO_LOCAL_IP = 0, NO_SUB_ADAPTER = 0;
    constexpr int BINDINGS = 0x1002;  // targets can be bound by their WWPN, and automatically
    constexpr bool HAS_AGENT = true, IS_TARGET = false;
    // clang-format off
    constexpr int FC_PCI_BUS = 0;
    constexpr char PORT_NUMBER[] = "0";
    EXPECT_EQ(getPortInfo(FC_PORT),
              (JavaList{hostAddress, FC_PORT, getNodeName(FC_PORT), fabric, DIREZOV_G5, HOST_NAME, MAKER, FC_MODEL,
                        UNKNOWN, HAS_AGENT, LINK_UP, BINDINGS, NO_LOCAL_IP, FUNCTION_FC_SLI4, FC_SERIAL_NUMBER,
                        PORT_NUMBER, IS_TARGET, FC_PCI_BUS, NO_SUB_ADAPTER}));

    // For functions of converged adapters, Java receives two link states: one of the function's own link, and one of
    // the physical port. Only an FCoE function has a node name. For other functions, Java receives a MAC address.
    EXPECT_EQ(getPortInfo(FCOE_FUNCTION),
              (JavaList{hostAddress, FCOE_FUNCTION, getNodeName(FCOE_FUNCTION), fabric, BRONDEL_FCOE, HOST_NAME, MAKER,
                        CNA_MODEL, UNKNOWN, HAS_AGENT, LINK_UP, LINK_UP, BINDINGS, NO_LOCAL_IP,
                        FUNCTION_CNA | FUNCTION_FCOE, CNA_SERIAL_NUMBER, IS_TARGET,
                        /* port */ 0, /* PCI function */ 2, /* PCI bus */ 0x21, NO_SUB_ADAPTER}));
    constexpr int ISCSI_ADAPTER = 0x0712, SRIOV_ADAPTER = 0x0720;  // PCI device ids
    EXPECT_EQ(getPortInfo(ISCSI_FUNCTION),
              (JavaList{hostAddress, ISCSI_FUNCTION, ISCSI_FUNCTION, "iqn.2001-04.com.example:host-five",
                        "iqn.2001-04.com.example:02-d0-f0-51-00-13", "Host five", ISCSI_ADAPTER, HOST_NAME, MAKER,
                        CNA_MODEL, UNKNOWN, HAS_AGENT, LINK_UP, LINK_UP, NO_LOCAL_IP, FUNCTION_CNA | FUNCTION_ISCSI,
                        CNA_SERIAL_NUMBER, /* port */ 1, /* PCI function */ 3, /* PCI bus */ 0x21, NO_SUB_ADAPTER}));
    const HBA_NAME assignedAddress = {{6, 0xAA, 0, 0, 0, 0x21}};  // set by the administrator
    EXPECT_EQ(getPortInfo(SRIOV_NIC),
              (JavaList{hostAddress, SRIOV_NIC, assignedAddress, SRIOV_ADAPTER, HOST_NAME, MAKER, SRIOV_MODEL, UNKNOWN,
                        HAS_AGENT, LINK_UP, LINK_UP, NO_LOCAL_IP,
                        FUNCTION_CNA | FUNCTION_NIC | FUNCTION_EXTENDED_ATTRIBUTES, SRIOV_SERIAL_NUMBER,
                        /* port */ 2, /* PCI function */ 1, /* PCI bus */ 0x42, NO_SUB_ADAPTER}));
    // clang-format on

    // Java also receives the targets of the iSCSI function, and the virtual functions of the NIC.
    constexpr bool HAS_SESSIONS = true, IS_CONNECTED = true;
    EXPECT_EQ(events.at(ISCSI_FUNCTION)["targetList"][0].lastArguments("SetIscsiTargetInfo"),
              (JavaList{hostAddress, "iqn.2001-04.com.example:database", "Database", HAS_SESSIONS, IS_CONNECTED,
                        ISCSI_FUNCTION}));
    const HBA_NAME virtualFunction = {{6, 0xBB, 0, 0, 0, 1}};
    EXPECT_EQ(events.at(SRIOV_NIC)["vfList"][0].lastArguments("setVFInfo"),
              (JavaList{hostAddress, SRIOV_NIC, virtualFunction}));

    // Java receives the IP address of the agent: fd91::2.
    constexpr int TCP_PORT = 23333, IS_V6 = 1;
    const std::vector<uint8_t> address = {0xFD, 0x91, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 2};
    EXPECT_EQ(events.at(FC_PORT)["port"]["ipInfo"].lastArguments("setIpInfo"), (JavaList{address, TCP_PORT, IS_V6}));

    // Other native methods can reach the host with the address in the event.
    const Java ports = createObject("ArrayList");
    EXPECT_EQ(callNative("JniGetAllNodeAddr", {hostAddress.name(), ports}), RM_STATUS_OK);
    EXPECT_EQ(ports.size(), 2) << "the host has one port for Fibre Channel and one for FCoE";
    const Java attributes = createObject("HbaAttributes");
    constexpr bool IS_NEW_THREAD = false;
    EXPECT_EQ(callNative("JniGetAdapterAttributes", {hostAddress.name(), FC_PORT, attributes, IS_NEW_THREAD}),
              RM_STATUS_OK);
    constexpr int SERIAL_NUMBER = 3;
    EXPECT_EQ(attributes.lastArguments("SetHbaAttributes")[SERIAL_NUMBER], FC_SERIAL_NUMBER)
        << "the serial number must be the same as in the event";
}
