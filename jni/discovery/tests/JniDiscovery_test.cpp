// run: simhost --scenario small_host.scn --net jni-discovery=10.91.0.1,fd91::1 --speed 2
#include <map>

#include "jni/discovery/tests/DiscoveryTest.h"
#include "simulation/testing/ConvergedNames.h"
#include "simulation/testing/Processes.h"
#include "simulation/testing/TestAgent.h"

namespace {

constexpr HBA_NAME REMOTE_PORT = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x50, 0, 0}};  // a port of small_host2.scn

class Discovery : public DiscoveryTest {
protected:
    const HBA_NAME port1 = wwpnOf(port(0xE200)), port2 = wwpnOf(port(0xE200, 1));
};

}  // namespace

TEST_F(Discovery, SlotCanBeLimitedToLocalPorts)
{
    sim::TestAgent agent("jni-discovery=10.91.0.2", "", "small_host2.scn");
    const int localSlot = startDiscovery(true), slot = startDiscovery(false);

    // The slot without this limit receives an event for each change: a new remote port, a local port without a link, a
    // new target, and a remote host that does not reply any more.
    ASSERT_EQ(addHost("10.91.0.2"), OOB_HOST_ADDED);
    waitForEvent(slot, HBALIST_ADDED, REMOTE_PORT);
    adapterctl("link 0 unplugged");
    const Java unpluggedPort = waitForEvent(slot, HBALIST_INFO_CHANGED, port1)["port"];
    constexpr int LINK_DOWN = 6;
    EXPECT_EQ(unpluggedPort["linkA"], LINK_DOWN);
    EXPECT_EQ(unpluggedPort["localIp"], 0x0A5B0001);  // 10.91.0.1
    adapterctl("add-target 1 50:00:00:00:00:00:00:09 1");
    const Java targets = waitForEvent(slot, HBALIST_TARGETS_CHANGED, port2)["targetList"];
    EXPECT_TRUE(std::ranges::any_of(targets.elements(), [](const Java& target) {
        return target["portWwn"] == HBA_NAME{{0x50, 0, 0, 0, 0, 0, 0, 9}};
    }));
    agent.stop();
    waitForEvent(slot, HBALIST_UNDISCOVERED, REMOTE_PORT);

    // Request a directed discovery, and wait for its end. If an earlier push arrives after the request, it counts as
    // the reply and causes no event at the end. So the request is repeated.
    EXPECT_EQ(callNative("JniDirectedDiscoveryUpdate", {port1, 0}), RM_STATUS_OK);
    ASSERT_TRUE(waitUntil([&] {
        if (callNative("JniAreDiscoveryEntriesAvailable", {slot}) == true)
            return waitForNextEvent(slot)["eventID"] == HBALIST_DIRECTED_DONE;
        callNative("JniDirectedDiscoveryUpdate", {port1, 0});
        return false;
    }));

    // The other slot has received only the changes of local ports.
    struct Change {
        int64_t type;
        HBA_NAME port;
        bool operator==(const Change&) const = default;
    };
    std::vector<Change> localChanges;
    for (;;) {
        const Java event = waitForNextEvent(localSlot);
        if (event["eventID"] == HBALIST_DIRECTED_DONE)
            break;
        if (event["port"] == nullptr)
            continue;
        EXPECT_THAT(getPortName(event), testing::AnyOf(port1, port2));
        if (event["eventID"] != HBALIST_ADDED)
            localChanges.push_back({event["eventID"].number(), getPortName(event)});
    }
    EXPECT_EQ(localChanges,
              (std::vector<Change>{
                  {HBALIST_INFO_CHANGED, port1}, {HBALIST_TARGETS_CHANGED, port1}, {HBALIST_TARGETS_CHANGED, port2}}));
}

// SetPortInfo() has other parameters for each type of port.
TEST_F(Discovery, JavaReceivesAllTypesOfRemotePorts)
{
    // Wait until the list contains the remote host. Then a new start of discovery creates an event for each port.
    const sim::TestAgent agent("jni-discovery=10.91.0.2,fd91::2", "", "converged.scn");
    const int slot = startDiscovery(false);
    ASSERT_EQ(addHost("fd91::2"), OOB_HOST_ADDED);
    waitForEvent(slot, HBALIST_ADDED, FC_PORT);
    ASSERT_EQ(callNative("JniInitiateDiscovery", {false, slot}), RM_STATUS_OK);
    constexpr size_t PORT_COUNT = 10;
    std::map<HBA_NAME, Java> events;
    while (events.size() < PORT_COUNT) {
        const Java event = waitForNextEvent(slot);
        if (event["eventID"] == HBALIST_ADDED)
            events[getPortName(event)] = event;
    }
    const auto getPortInfo = [&](HBA_NAME port) { return events.at(port)["port"].lastArguments("SetPortInfo"); };

    const Java host = getPortInfo(FC_PORT)[0];
    const HBA_NAME fabric = {{0x10, 0, 0x02, 0xA5, 0xA5, 0, 0, 1}};
    const auto getNodeName = [](HBA_NAME port) {
        port.wwn[0] = 0x20;
        return port;
    };
    constexpr char HOST_NAME[] = "jni-discovery-2", MAKER[] = "Dovove";
    // clang-format off
    EXPECT_EQ(getPortInfo(FC_PORT),
              (JavaList{host, FC_PORT, getNodeName(FC_PORT), fabric, 0xE200, HOST_NAME, MAKER, "KZ16002", 1, true,
                        2, 0x1002, 0, FUNCTION_FC_SLI4, "KZ50217002", "0", false, 0, 0}));
    EXPECT_EQ(getPortInfo(FCOE_FUNCTION),
              (JavaList{host, FCOE_FUNCTION, getNodeName(FCOE_FUNCTION), fabric, 0x0714, HOST_NAME, MAKER, "KZ10102",
                        1, true, 2, 2, 0x1002, 0, FUNCTION_CNA | FUNCTION_FCOE, "KZ50217001", false, 0, 2, 0x21, 0}));
    EXPECT_EQ(getPortInfo(ISCSI_FUNCTION),
              (JavaList{host, ISCSI_FUNCTION, ISCSI_FUNCTION, "iqn.2001-04.com.example:host-five",
                        "iqn.2001-04.com.example:02-d0-f0-51-00-13", "Host five", 0x0712, HOST_NAME, MAKER, "KZ10102",
                        1, true, 2, 2, 0, FUNCTION_CNA | FUNCTION_ISCSI, "KZ50217001", 1, 3, 0x21, 0}));
    EXPECT_EQ(getPortInfo(SRIOV_NIC),
              (JavaList{host, SRIOV_NIC, HBA_NAME{{6, 0xAA, 0, 0, 0, 0x21}}, 0x0720, HOST_NAME, MAKER, "KZ14102",
                        1, true, 2, 2, 0, FUNCTION_CNA | FUNCTION_NIC | FUNCTION_EXTENDED_ATTRIBUTES, "KZ50217003",
                        2, 1, 0x42, 0}));
    // clang-format on
    EXPECT_EQ(events.at(ISCSI_FUNCTION)["targetList"][0].lastArguments("SetIscsiTargetInfo"),
              (JavaList{host, "iqn.2001-04.com.example:database", "Database", true, true, ISCSI_FUNCTION}));
    EXPECT_EQ(events.at(SRIOV_NIC)["vfList"][0].lastArguments("setVFInfo"),
              (JavaList{host, SRIOV_NIC, HBA_NAME{{6, 0xBB, 0, 0, 0, 1}}}));

    // Java also receives the IP address of the host, and an address with which natives can reach the host.
    constexpr int IS_V6 = 1;
    const std::vector<uint8_t> address = {0xFD, 0x91, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 2};
    EXPECT_EQ(events.at(FC_PORT)["port"]["ipInfo"].lastArguments("setIpInfo"), (JavaList{address, 23333, IS_V6}));
    const Java ports = createObject("ArrayList");
    EXPECT_EQ(callNative("JniGetAllNodeAddr", {host.name(), ports}), RM_STATUS_OK);
    EXPECT_EQ(ports.size(), 2) << "the host has one port for Fibre Channel and one for FCoE";
    const Java attributes = createObject("HbaAttributes");
    EXPECT_EQ(callNative("JniGetAdapterAttributes", {host.name(), FC_PORT, attributes, false}), RM_STATUS_OK);
    EXPECT_EQ(attributes.lastArguments("SetHbaAttributes")[3], "KZ50217002") << "the serial number must be the same";
}
