// run: simhost
#include <memory>

#include "RmStorage.h"
#include "rmapi/storage/Bindings.h"
#include "simulation/testing/StorageTest.h"

namespace {

constexpr HBA_NAME HERE{}, CIM_HOST{{0xFE}}, ELSEWHERE{{0xFF, 0, 0, 0, 10, 9, 9, 9}},
    STRANGER{{0x10, 0, 0, 0, 0, 0, 0, 9}};

class NodeInfo : public StorageTest {
protected:
    RM_NodeInfo* list(uint32_t room)
    {
        m_words = std::make_unique<uint64_t[]>((sizeof(RM_NodeInfo) + room * sizeof(RM_NodeInfoEntry)) / 8);
        auto* list = reinterpret_cast<RM_NodeInfo*>(m_words.get());
        list->NumberOfEntries = room;
        return list;
    }

private:
    std::unique_ptr<uint64_t[]> m_words;
};

}  // namespace

TEST_F(NodeInfo, ListsTheTargetsOfAPort)
{
    sim::Port& port = this->port(0xF400);
    const HBA_NAME disks[] = {targetWwpn(port, 0), targetWwpn(port, 1)};
    const HBA_NAME nvme = addTarget(port, {{.number = 1, .isNamespace = 1}}, "nqn.one");
    const struct {
        int kind;
        std::vector<HBA_NAME> targets;
    } rows[] = {{NODES_FCP, {disks[0], disks[1]}}, {NODES_NVME, {nvme}}, {NODES_ALL, {disks[0], disks[1], nvme}}};
    for (const auto& row : rows) {
        RM_NodeInfo* nodes = list(0);
        EXPECT_EQ(RM_GetAllNodeInfoV2(HERE, wwpnOf(port), row.kind, nodes), 7u);
        ASSERT_EQ(nodes->NumberOfEntries, row.targets.size());
        nodes = list(3);
        EXPECT_EQ(RM_GetAllNodeInfoV2(HERE, wwpnOf(port), row.kind, nodes), 0u);
        ASSERT_EQ(nodes->NumberOfEntries, row.targets.size());
        for (size_t i = 0; i < row.targets.size(); ++i)
            EXPECT_EQ(nodes->entries[i].wwpn, row.targets[i]) << row.kind;
    }
    RM_NodeInfo* nodes = list(3);
    EXPECT_EQ(RM_GetAllNodeInfo(HERE, wwpnOf(port), nodes), 0u);
    EXPECT_EQ(nodes->NumberOfEntries, 2u) << "those of SCSI";
    EXPECT_EQ(RM_GetAllNodeInfoV2(HERE, wwpnOf(port), 4, nodes), 4u);
}

TEST_F(NodeInfo, NeedsAPortThatKnowsTargets)
{
    const HBA_NAME name = wwpnOf(port(0xE300));
    EXPECT_EQ(RM_GetAllNodeInfo(HERE, name, nullptr), 186u);
    EXPECT_EQ(LRM_GetAllNodeInfo(STRANGER, list(1)), 5u);
    EXPECT_EQ(RM_GetAllNodeInfoV2(ELSEWHERE, STRANGER, 0x102, list(1)), 122u);
    EXPECT_EQ(RM_GetAllNodeInfoV2(CIM_HOST, name, NODES_NVME, list(1)), 2u);
    EXPECT_EQ(RM_GetAllNodeInfo(CIM_HOST, name, list(1)), 2u);
    inventory.GetHbaPortObject(name)->m_Features[FEATURE_TARGETMAP] = 0;
    EXPECT_EQ(RM_GetAllNodeInfo(HERE, name, list(1)), 251u);
}
