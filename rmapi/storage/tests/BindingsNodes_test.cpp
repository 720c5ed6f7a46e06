// CTest runs this file on a simulated host: --clock-speed 20
#include <gmock/gmock.h>

#include <filesystem>
#include <span>

#include "RmParams.h"
#include "common/locks/Semaphores.h"
#include "rmapi/adapters/commands/Kdl.h"
#include "rmapi/storage/Bindings.h"
#include "simulation/testing/StorageTest.h"

using testing::ElementsAre;

namespace {

using NodeList = ListWithCapacity<RM_NodeInfo, 64>;

constexpr HBA_NAME UNKNOWN_PORT = {{0x10, 0, 1}};

// Nobody knows the meaning of these bits of a nodeState.
constexpr uint32_t STATE_0x01 = 0x01, STATE_0x04 = 0x04, STATE_0x10 = 0x10;

class NodeTest : public StorageTest {
protected:
    // The port sees six targets: the two that every port sees, a disk target, an NVMe target, a target for both
    // protocols, and one without LUNs.
    enum Target : size_t { FIRST = 0, SECOND = 1, DISK = 2, NVME = 3, BOTH_PROTOCOLS = 4, WITHOUT_LUNS = 5 };
    static constexpr size_t TARGETS = 6;
    NodeTest()
    {
        const std::vector<sim::Lun> disk{{.number = 0}};
        const std::vector<sim::Lun> nvmeNamespace{{.number = 1, .isNamespace = 1}};
        addTarget(m_port, disk);
        addTarget(m_port, nvmeNamespace, "nqn.one");
        addTarget(m_port, disk, "nqn.two");
        addTarget(m_port, {});
        m_port.changeSetting("target.3.flags", "0xA0");  // KDL_REMOTE_NVME and _UNMAPPED
        m_port.changeSetting("target.4.flags", "0x85");  // KDL_REMOTE_NVME, _MAPPED and _AUTOMAPPED
    }

    std::string deviceNameOf(size_t targetIndex) const
    {
        return m_hostDevice + "/device/rport-" + std::to_string(m_port->scsiHost) + ":0-" +
               std::to_string(sim::targets(m_port)[targetIndex].number);
    }

    static std::span<RM_NodeInfoEntry> entriesOf(NodeList& list) { return {list->entries, list->NumberOfEntries}; }
    // Returns the indices that the listed targets have among the targets of the port.
    std::vector<size_t> targetIndices(NodeList& list) const
    {
        std::vector<size_t> indices;
        const auto targets = sim::targets(m_port);
        for (const RM_NodeInfoEntry& node : entriesOf(list)) {
            const auto target = std::ranges::find_if(
                targets, [&](const sim::Target& candidate) { return nameFromBytes(candidate.wwpn) == node.wwpn; });
            indices.push_back(target - targets.begin());
        }
        return indices;
    }

    // Returns the device name that the list contains for a target.
    std::string findDeviceName(NodeList& list, Target target) const
    {
        const std::vector<size_t> indices = targetIndices(list);
        for (size_t i = 0; i < indices.size(); ++i)
            if (indices[i] == target)
                return list->entries[i].OSDeviceName;
        return "the target is not in the list";
    }

    sim::Port& m_port = port(ZEVUDE);
    HBA_NAME m_name = wwpnOf(m_port);
    std::string m_hostDevice = "/sys/class/scsi_host/host" + std::to_string(m_port->scsiHost);
    LocalAdapterHandle m_adapter{m_name};
};

}  // namespace

TEST_F(NodeTest, ListsAllTargetsWithDeviceNames)
{
    // FIRST, SECOND, DISK, NVME, BOTH_PROTOCOLS and WITHOUT_LUNS are the indices of the port's six targets. The list is
    // too small for the first call, which stores the number of targets in it.
    NodeList list;
    list->NumberOfEntries = TARGETS - 1;
    EXPECT_EQ(GetAllNodeInfo(m_name, m_adapter.handle(), list), RM_STATUS_ERROR_MORE_DATA);
    ASSERT_EQ(list->NumberOfEntries, TARGETS);
    ASSERT_EQ(GetAllNodeInfo(m_name, m_adapter.handle(), list), RM_STATUS_OK);
    ASSERT_EQ(list->NumberOfEntries, TARGETS);

    // FIRST and SECOND have the SCSI target numbers 0 and 1, and DISK has the next number. Nobody knows the meaning of
    // the bit STATE_0x01.
    const RM_NodeInfoEntry& disk = list->entries[DISK];
    const sim::Target& diskTarget = sim::targets(m_port)[DISK];
    EXPECT_EQ(disk.wwpn, nameFromBytes(diskTarget.wwpn));
    EXPECT_EQ(disk.wwnn, nameFromBytes(diskTarget.wwnn));
    EXPECT_EQ(disk.d_id, diskTarget.fcId);
    EXPECT_EQ(disk.targetID, 2u);
    EXPECT_EQ(disk.Type, NODE_BY_WWPN);
    EXPECT_EQ(disk.nodeState, NODE_STATE_FCP | NODE_STATE_READY | STATE_0x01);

    // These two targets have no SCSI LUNs, so the driver does not assign a SCSI target number to them.
    EXPECT_EQ(list->entries[NVME].Type, NODE_UNMAPPED);
    EXPECT_EQ(list->entries[NVME].nodeState, NODE_STATE_NVME);
    EXPECT_EQ(list->entries[WITHOUT_LUNS].Type, NODE_UNMAPPED);
    EXPECT_EQ(list->entries[WITHOUT_LUNS].targetID, 0u);

    for (size_t i = 0; i < TARGETS; ++i)
        EXPECT_EQ(list->entries[i].OSDeviceName, deviceNameOf(i)) << "target " << i;

    // The next call tests two things together. First, the driver now reports a flag whose meaning is not known. A
    // target with this flag has the device name of the local port. SECOND has only this flag, so it is not listed.
    const char* const FLAG_0x08 = "0x08";
    const char* const FLAG_0x08_AND_MAPPED = "0x0C";
    m_port.changeSetting("target.1.flags", FLAG_0x08);             // SECOND
    m_port.changeSetting("target.2.flags", FLAG_0x08_AND_MAPPED);  // DISK

    // Second, there are no remote ports in sysfs. So the device name of FIRST is made from its SCSI target number 0.
    // The NVMe target has no such number, and so no device name.
    std::filesystem::rename("/sys/class/fc_remote_ports", "/sys/class/gone");
    ASSERT_EQ(GetAllNodeInfo(m_name, m_adapter.handle(), list), RM_STATUS_OK);
    ASSERT_EQ(list->NumberOfEntries, TARGETS - 1);
    EXPECT_EQ(findDeviceName(list, FIRST), m_hostDevice + "/device/target" + std::to_string(m_port->scsiHost) + ":0:0");
    EXPECT_EQ(findDeviceName(list, DISK), m_hostDevice);
    EXPECT_EQ(findDeviceName(list, NVME), "Not Available");
    std::filesystem::rename("/sys/class/gone", "/sys/class/fc_remote_ports");

    // The device names of an old driver consist of the host, the bus and the SCSI target number. BOTH_PROTOCOLS has the
    // number 3, because it follows DISK: NVME has no number.
    strcpy(m_port->driverVersion, "7.4.1");
    ASSERT_EQ(GetAllNodeInfo(m_name, m_adapter.handle(), list), RM_STATUS_OK);
    EXPECT_EQ(findDeviceName(list, BOTH_PROTOCOLS), m_hostDevice + "0,3");
}

TEST_F(NodeTest, ListsTargetsOfRequestedProtocol)
{
    const auto listTargets = [&](int kind, uint32_t capacity = TARGETS) {
        NodeList list;
        list->NumberOfEntries = capacity;
        EXPECT_EQ(GetAllNodeInfoV2(m_name, m_adapter.handle(), kind, list), RM_STATUS_OK);
        for (const RM_NodeInfoEntry& node : entriesOf(list))
            EXPECT_EQ(node.isNvme, (node.nodeState & NODE_STATE_NVME) ? 1u : 0u);
        return targetIndices(list);
    };

    // A target that supports both protocols is listed for each of them. The list for NVMe targets has space for exactly
    // two targets. UNUSED_BIT has no effect.
    constexpr int UNUSED_BIT = 0x100, NVME_TARGETS = 2;
    EXPECT_THAT(listTargets(NODES_FCP), ElementsAre(FIRST, SECOND, DISK, BOTH_PROTOCOLS, WITHOUT_LUNS));
    EXPECT_THAT(listTargets(NODES_NVME, NVME_TARGETS), ElementsAre(NVME, BOTH_PROTOCOLS));
    EXPECT_THAT(listTargets(UNUSED_BIT | NODES_ALL),
                ElementsAre(FIRST, SECOND, DISK, NVME, BOTH_PROTOCOLS, WITHOUT_LUNS));

    // The port sees ten more SCSI targets. Internally, the function first creates a list for only 8 targets, so it must
    // create a larger one. Only NVME is not a SCSI target.
    constexpr uint32_t NEW_TARGETS = 10, ALL_TARGETS = TARGETS + NEW_TARGETS, SCSI_TARGETS = ALL_TARGETS - 1;
    constexpr uint32_t TOO_SMALL = SCSI_TARGETS - 1;
    const std::vector<sim::Lun> oneLun{{.number = 0}};
    for (uint32_t i = 0; i < NEW_TARGETS; ++i)
        addTarget(m_port, oneLun);
    NodeList list;
    list->NumberOfEntries = TOO_SMALL;
    EXPECT_EQ(GetAllNodeInfoV2(m_name, m_adapter.handle(), NODES_FCP, list), RM_STATUS_ERROR_MORE_DATA);
    EXPECT_EQ(list->NumberOfEntries, SCSI_TARGETS);
    EXPECT_EQ(GetAllNodeInfoV2(m_name, m_adapter.handle(), NODES_FCP, list), RM_STATUS_OK);
    EXPECT_EQ(targetIndices(list).back(), ALL_TARGETS - 1) << "the last target must be listed";

    // The kind is unknown, or the list is missing.
    for (const int unknownKind : {0, 4})
        EXPECT_EQ(GetAllNodeInfoV2(m_name, m_adapter.handle(), unknownKind, list), RM_STATUS_ERROR_INVALID_ARG)
            << "kind " << unknownKind;
    EXPECT_EQ(GetAllNodeInfoV2(m_name, m_adapter.handle(), NODES_ALL, nullptr), RM_STATUS_ERROR_NULL_BUFFER);

    // This port does not support NVMe, so NVMe targets cannot be requested. Any other kind, even an unknown one, lists
    // the two targets that every port sees.
    constexpr int UNKNOWN_KIND = 0;
    const HBA_NAME portWithoutNvme = wwpnOf(port(PELLIX));
    const LocalAdapterHandle adapter(portWithoutNvme);
    EXPECT_EQ(GetAllNodeInfoV2(portWithoutNvme, adapter.handle(), NODES_NVME, list),
              RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    EXPECT_EQ(GetAllNodeInfoV2(portWithoutNvme, adapter.handle(), UNKNOWN_KIND, list), RM_STATUS_OK);
    EXPECT_EQ(list->NumberOfEntries, 2u);
}

TEST_F(NodeTest, ReportsWhyTargetsCannotBeListed)
{
    constexpr uint32_t CAPACITY = 8;
    NodeList list;
    list->NumberOfEntries = CAPACITY;
    const auto listTargets = [&] { return GetAllTgtNodes(m_name, m_adapter.handle(), NODES_ALL, list); };

    // The semaphore of the port is already held. GetSolarisAllNodeInfo() is the function that lists the targets, also
    // on Linux. GetAllTgtNodes() calls it.
    {
        const AdapterLock semaphore(m_port->board);
        EXPECT_EQ(GetSolarisAllNodeInfo(m_name, m_port->board, LINUX_FROM_8, list), RM_STATUS_ERROR_HBA_BUSY);
        EXPECT_EQ(listTargets(), RM_STATUS_ERROR_HBA_BUSY);
        EXPECT_EQ(list->NumberOfEntries, 0u);
    }

    // The HBA API reports stale data once. The function refreshes the data, and succeeds.
    list->NumberOfEntries = CAPACITY;
    sim::injectFault({.call = "HBA_GetAdapterPortAttributes", .times = 1, .result = HBA_STATUS_ERROR_STALE_DATA});
    EXPECT_EQ(listTargets(), RM_STATUS_OK);

    // The attributes of the port cannot be read. The semaphore must be free again after this failure.
    sim::injectFault({.call = "HBA_GetAdapterPortAttributes", .times = 1, .result = HBA_STATUS_ERROR});
    EXPECT_EQ(listTargets(), RM_STATUS_ERROR);
    EXPECT_EQ(AdapterLock(m_port->board).status(), RM_STATUS_OK);

    // The type of the driver cannot be read. The function needs this type to build the device names of the targets.
    sim::injectFault({.call = "HBA_GetAdapterAttributes", .times = 1, .result = HBA_STATUS_ERROR});
    EXPECT_EQ(listTargets(), RM_STATUS_ERROR_DRIVER_TYPE);

    // HBA_GetAdapterAttributes() succeeds once, and would fail after that. One successful call is enough to find the
    // type of the driver.
    const int secondCallFails =
        sim::injectFault({.call = "HBA_GetAdapterAttributes", .skip = 1, .times = 1, .result = HBA_STATUS_ERROR});
    list->NumberOfEntries = CAPACITY;
    EXPECT_EQ(listTargets(), RM_STATUS_OK);
    EXPECT_EQ(list->entries[0].OSDeviceName, deviceNameOf(0));
    sim::removeFault(secondCallFails);

    // The driver reports at each call that its list does not fit. So the function returns the length of this list,
    // which also contains two services of the fabric.
    constexpr size_t FABRIC_SERVICES = 2;
    sim::injectFault(
        {.call = "GetFcpBindList", .times = sim::ALL_CALLS, .result = KDL_MORE_DATA, .callTakesEffect = true});
    EXPECT_EQ(listTargets(), RM_STATUS_ERROR_MORE_DATA);
    EXPECT_EQ(list->NumberOfEntries, TARGETS + FABRIC_SERVICES);

    // No port of this host has this name.
    constexpr HBA_HANDLE NO_HANDLE = 0;
    EXPECT_EQ(GetAllNodeInfo(UNKNOWN_PORT, NO_HANDLE, list), RM_STATUS_ERROR_INVALID_HANDLE);
}

TEST(NodeState, FollowsFromDriverFlags)
{
    // SetNodeState() converts the flags that the driver reports for a target to state bits. The meaning of the
    // following three flags is not known.
    constexpr uint32_t FLAG_0x08 = 0x08, FLAG_0x10 = 0x10, FLAG_0x40 = 0x40;
    const struct {
        uint32_t driverFlags;
        uint32_t expectedState;
    } rows[] = {
        {0, NODE_STATE_FCP},
        {KDL_REMOTE_AUTOMAPPED, NODE_STATE_FCP},
        {KDL_REMOTE_MAPPED, NODE_STATE_FCP | NODE_STATE_READY | STATE_0x01 | STATE_0x10},
        {KDL_REMOTE_MAPPED | KDL_REMOTE_AUTOMAPPED, NODE_STATE_FCP | NODE_STATE_READY | STATE_0x01},
        {FLAG_0x08, NODE_STATE_FCP | NODE_STATE_PORT_NAME | STATE_0x01},
        {FLAG_0x10, NODE_STATE_FCP | STATE_0x04},
        {KDL_REMOTE_UNMAPPED, NODE_STATE_FCP},
        {FLAG_0x40, NODE_STATE_FCP | NODE_STATE_READY},
        {KDL_REMOTE_NVME, NODE_STATE_NVME},
        {KDL_REMOTE_NVME | KDL_REMOTE_AUTOMAPPED, NODE_STATE_NVME | NODE_STATE_FCP},
        {KDL_REMOTE_NVME | KDL_REMOTE_MAPPED, NODE_STATE_NVME | NODE_STATE_READY | STATE_0x01 | STATE_0x10},
        {KDL_REMOTE_NVME | KDL_REMOTE_MAPPED | KDL_REMOTE_AUTOMAPPED,
         NODE_STATE_NVME | NODE_STATE_FCP | NODE_STATE_READY | STATE_0x01},
        // All flags at once. KDL_REMOTE_AUTOMAPPED prevents STATE_0x10.
        {KDL_REMOTE_NVME | KDL_REMOTE_UNMAPPED | KDL_REMOTE_MAPPED | KDL_REMOTE_AUTOMAPPED | FLAG_0x40 | FLAG_0x10 |
             FLAG_0x08,
         NODE_STATE_NVME | NODE_STATE_FCP | NODE_STATE_PORT_NAME | NODE_STATE_READY | STATE_0x01 | STATE_0x04},
    };
    // The function adds its bits to the previous state.
    constexpr uint32_t PREVIOUS_STATE = 0x100;
    for (const auto& row : rows) {
        uint32_t state = PREVIOUS_STATE;
        SetNodeState(row.driverFlags, &state);
        EXPECT_EQ(state, row.expectedState | PREVIOUS_STATE) << "driver flags 0x" << std::hex << row.driverFlags;
    }
}
