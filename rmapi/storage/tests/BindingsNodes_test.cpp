// run: simhost --speed 20
#include <gmock/gmock.h>

#include <filesystem>

#include "common/locks/Semaphores.h"
#include "platform/testing/StorageTest.h"
#include "rmapi/adapters/commands/Kdl.h"
#include "rmapi/storage/Bindings.h"

using testing::ElementsAre;

namespace {

using NodeList = ListWithRoom<RM_NodeInfo, 64>;

class NodeTest : public StorageTest {
protected:
    // A port with a disk target, an NVMe target, one that is both, one that the driver maps nothing to, and the two
    // that every port has.
    NodeTest()
    {
        const std::vector<sim::Lun> disk{{.number = 0}};
        addTarget(m_port, disk);
        addTarget(m_port, {{.number = 1, .isNamespace = 1}}, "nqn.one");
        addTarget(m_port, disk, "nqn.two");
        addTarget(m_port, {});
        m_port.changeSetting("target.3.flags", "0xA0");
        m_port.changeSetting("target.4.flags", "0x85");
    }

    std::string deviceOf(size_t place) const
    {
        return m_device + "/device/rport-" + std::to_string(m_port->scsiHost) + ":0-" +
               std::to_string(sim::targets(m_port)[place].number);
    }

    // Names of the nodes in the order of the targets.
    std::vector<size_t> places(NodeList& list) const
    {
        std::vector<size_t> places;
        const auto all = sim::targets(m_port);
        for (const RM_NodeInfoEntry* node = list->entries; node < list->entries + list->NumberOfEntries; ++node)
            places.push_back(std::find_if(all.begin(), all.end(),
                                          [&](const sim::Target& each) { return nameOf(each.wwpn) == node->wwpn; }) -
                             all.begin());
        return places;
    }

    sim::Port& m_port = port(0xF400);
    HBA_NAME m_name = nameOf(m_port);
    std::string m_device = "/sys/class/scsi_host/host" + std::to_string(m_port->scsiHost);
    LocalAdapter m_adapter{m_name};
};

}  // namespace

TEST_F(NodeTest, ListsEveryTargetWithItsDevice)
{
    NodeList list;
    list->NumberOfEntries = 5;
    EXPECT_EQ(GetAllNodeInfo(m_name, m_adapter.handle(), list), 7u);
    ASSERT_EQ(list->NumberOfEntries, 6u) << "without the fabric's own ports";
    ASSERT_EQ(GetAllNodeInfo(m_name, m_adapter.handle(), list), 0u);
    ASSERT_EQ(list->NumberOfEntries, 6u);

    const RM_NodeInfoEntry& disk = list->entries[2];
    const sim::Target& target = sim::targets(m_port)[2];
    EXPECT_EQ(disk.wwpn, nameOf(target.wwpn));
    EXPECT_EQ(disk.wwnn, nameOf(target.wwnn));
    EXPECT_EQ(disk.d_id, target.fcId);
    EXPECT_EQ(disk.targetID, 2u);
    EXPECT_EQ(disk.Type, 2u);
    EXPECT_EQ(disk.nodeState, 0x23u);
    for (size_t i = 0; i < 6; ++i)
        EXPECT_EQ(list->entries[i].OSDeviceName, deviceOf(i));
    EXPECT_EQ(list->entries[3].Type, 8u);
    EXPECT_EQ(list->entries[3].nodeState, 0x40u);
    EXPECT_EQ(list->entries[5].Type, 8u);
    EXPECT_EQ(list->entries[5].targetID, 0u);

    // What sysfs does not show.
    m_port.changeSetting("target.1.flags", "0x08");  // no node
    m_port.changeSetting("target.2.flags", "0x0C");
    std::filesystem::rename("/sys/class/fc_remote_ports", "/sys/class/gone");
    ASSERT_EQ(GetAllNodeInfo(m_name, m_adapter.handle(), list), 0u);
    ASSERT_EQ(list->NumberOfEntries, 5u);
    EXPECT_EQ(list->entries[0].OSDeviceName, m_device + "/device/target" + std::to_string(m_port->scsiHost) + ":0:0");
    EXPECT_EQ(list->entries[1].OSDeviceName, m_device);
    EXPECT_STREQ(list->entries[2].OSDeviceName, "Not Available");
    std::filesystem::rename("/sys/class/gone", "/sys/class/fc_remote_ports");

    strcpy(m_port->driverVersion, "7.4.1");
    ASSERT_EQ(GetAllNodeInfo(m_name, m_adapter.handle(), list), 0u);
    EXPECT_EQ(list->entries[3].OSDeviceName, m_device + "0,3");
}

TEST_F(NodeTest, SelectsByProtocol)
{
    const auto select = [&](int kind, uint32_t room = 6) {
        NodeList list;
        list->NumberOfEntries = room;
        EXPECT_EQ(GetAllNodeInfoV2(m_name, m_adapter.handle(), kind, list), 0u);
        for (const RM_NodeInfoEntry* node = list->entries; node < list->entries + list->NumberOfEntries; ++node)
            EXPECT_EQ(node->isNvme, (node->nodeState & NODE_STATE_NVME) ? 1u : 0u);
        return places(list);
    };
    EXPECT_THAT(select(NODES_FCP), ElementsAre(0, 1, 2, 4, 5));
    EXPECT_THAT(select(NODES_NVME, 2), ElementsAre(3, 4));
    EXPECT_THAT(select(0x100 | NODES_ALL), ElementsAre(0, 1, 2, 3, 4, 5));

    // More than the usual number.
    for (int i = 0; i < 10; ++i)
        addTarget(m_port, {{.number = 0}});
    NodeList list;
    list->NumberOfEntries = 14;
    EXPECT_EQ(GetAllNodeInfoV2(m_name, m_adapter.handle(), NODES_FCP, list), 7u);
    EXPECT_EQ(list->NumberOfEntries, 15u);
    EXPECT_EQ(GetAllNodeInfoV2(m_name, m_adapter.handle(), NODES_FCP, list), 0u);
    EXPECT_EQ(places(list).back(), 15u);

    for (int kind : {0, 4})
        EXPECT_EQ(GetAllNodeInfoV2(m_name, m_adapter.handle(), kind, list), 4u);
    EXPECT_EQ(GetAllNodeInfoV2(m_name, m_adapter.handle(), NODES_ALL, nullptr), 186u);
    const HBA_NAME old = nameOf(port(0xF100));
    const LocalAdapter adapter(old);
    EXPECT_EQ(GetAllNodeInfoV2(old, adapter.handle(), NODES_NVME, list), 251u);
    EXPECT_EQ(GetAllNodeInfoV2(old, adapter.handle(), 0, list), 0u);
    EXPECT_EQ(list->NumberOfEntries, 2u);
}

TEST_F(NodeTest, TellsWhyThereIsNoList)
{
    NodeList list;
    list->NumberOfEntries = 8;
    const auto read = [&] { return GetAllTgtNodes(m_name, m_adapter.handle(), NODES_ALL, list); };
    {
        const AdapterLock lock(m_port->board);
        EXPECT_EQ(GetSolarisAllNodeInfo(m_name, m_port->board, 5, list), 64u);
        EXPECT_EQ(read(), 64u);
        EXPECT_EQ(list->NumberOfEntries, 0u);
    }
    list->NumberOfEntries = 8;
    sim::inject({.call = "HBA_GetAdapterPortAttributes", .times = 1, .result = 8});
    EXPECT_EQ(read(), 0u) << "old data are read anew";
    sim::inject({.call = "HBA_GetAdapterPortAttributes", .times = 1, .result = 1});
    EXPECT_EQ(read(), 1u);
    EXPECT_EQ(AdapterLock(m_port->board).status(), 0u) << "the semaphore is free again";
    sim::inject({.call = "HBA_GetAdapterAttributes", .times = 1, .result = 1});
    EXPECT_EQ(read(), 185u) << "the type of the driver decides which names are told";
    const int later = sim::inject({.call = "HBA_GetAdapterAttributes", .skip = 1, .times = 1, .result = 1});
    list->NumberOfEntries = 8;
    EXPECT_EQ(read(), 0u);
    EXPECT_EQ(list->entries[0].OSDeviceName, deviceOf(0));
    sim::withdraw(later);

    // A list that grows all the time: it says how much room it wanted last.
    sim::inject({.call = "GetFcpBindList", .times = 0, .result = 7, .execute = true});
    EXPECT_EQ(read(), 7u);
    EXPECT_EQ(list->NumberOfEntries, 8u);

    EXPECT_EQ(GetAllNodeInfo({{0x10, 0, 1}}, 0, list), 3u);
}

TEST(NodeState, FollowsFromTheDriversFlags)
{
    const std::pair<uint32_t, uint32_t> STATES[] = {
        {0x00, 0x20}, {0x01, 0x20}, {0x04, 0x33}, {0x05, 0x23}, {0x08, 0x29}, {0x10, 0x24}, {0x20, 0x20},
        {0x40, 0x22}, {0x80, 0x40}, {0x81, 0x60}, {0x84, 0x53}, {0x85, 0x63}, {0xFD, 0x6F},
    };
    for (const auto& [flags, expected] : STATES) {
        uint32_t state = 0x100;
        SetNodeState(flags, &state);
        EXPECT_EQ(state, expected | 0x100) << std::hex << flags;
    }
}
