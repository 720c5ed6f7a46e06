// CTest runs this file on a simulated host.
#include <memory>

#include "RmHost.h"
#include "RmStorage.h"
#include "rmapi/storage/Bindings.h"
#include "simulation/testing/StorageTest.h"

namespace {

constexpr HBA_NAME LOCAL_HOST{}, CIM_HOST{{HOST_CIM}}, REMOTE_HOST{{HOST_OUT_OF_BAND, 0, 0, 0, 10, 9, 9, 9}},
    UNKNOWN_PORT{{0x10, 0, 0, 0, 0, 0, 0, 9}};

class NodeInfo : public StorageTest {
protected:
    // Returns an empty list, which is valid until the next call.
    RM_NodeInfo* createList(uint32_t capacity)
    {
        const size_t size = sizeof(RM_NodeInfo) + capacity * sizeof(RM_NodeInfoEntry);
        m_words = std::make_unique<uint64_t[]>(size / sizeof(uint64_t));
        auto* list = reinterpret_cast<RM_NodeInfo*>(m_words.get());
        list->NumberOfEntries = capacity;
        return list;
    }

private:
    std::unique_ptr<uint64_t[]> m_words;
};

}  // namespace

TEST_F(NodeInfo, ListsTargetsOfRequestedProtocol)
{
    // The port has two SCSI targets and one NVMe target.
    sim::Port& port = this->port(ZEVUDE);
    const HBA_NAME firstScsi = targetWwpn(port, 0), secondScsi = targetWwpn(port, 1);
    const HBA_NAME nvme = addTarget(port, {{.number = 1, .isNamespace = 1}}, "nqn.one");
    const struct {
        const char* title;
        int kind;
        std::vector<HBA_NAME> targets;
    } rows[] = {{"SCSI", NODES_FCP, {firstScsi, secondScsi}},
                {"NVMe", NODES_NVME, {nvme}},
                {"all", NODES_ALL, {firstScsi, secondScsi, nvme}}};
    for (const auto& row : rows) {
        SCOPED_TRACE(row.title);

        // The list has no space for entries. It receives the number of targets.
        RM_NodeInfo* nodes = createList(0);
        EXPECT_EQ(RM_GetAllNodeInfoV2(LOCAL_HOST, wwpnOf(port), row.kind, nodes), RM_STATUS_ERROR_MORE_DATA);
        ASSERT_EQ(nodes->NumberOfEntries, row.targets.size());

        nodes = createList(3);
        EXPECT_EQ(RM_GetAllNodeInfoV2(LOCAL_HOST, wwpnOf(port), row.kind, nodes), RM_STATUS_OK);
        ASSERT_EQ(nodes->NumberOfEntries, row.targets.size());
        for (size_t i = 0; i < row.targets.size(); ++i)
            EXPECT_EQ(nodes->entries[i].wwpn, row.targets[i]) << "target " << i;
    }

    // RM_GetAllNodeInfo() is the first version of the function, and lists only SCSI targets.
    constexpr int UNKNOWN_KIND = 4;
    RM_NodeInfo* nodes = createList(3);
    EXPECT_EQ(RM_GetAllNodeInfo(LOCAL_HOST, wwpnOf(port), nodes), RM_STATUS_OK);
    EXPECT_EQ(nodes->NumberOfEntries, 2u);
    EXPECT_EQ(RM_GetAllNodeInfoV2(LOCAL_HOST, wwpnOf(port), UNKNOWN_KIND, nodes), RM_STATUS_ERROR_INVALID_ARG);
}

TEST_F(NodeInfo, ReportsWhyTargetsCannotBeListed)
{
    // Each of these calls fails for one of these reasons: there is no buffer, the port is unknown, or the host does not
    // support the call.
    constexpr int UNUSED_BIT = 0x100;  // only the lowest byte of the kind is used
    const HBA_NAME port = wwpnOf(this->port(DIREZOV_G6));
    EXPECT_EQ(RM_GetAllNodeInfo(LOCAL_HOST, port, nullptr), RM_STATUS_ERROR_NULL_BUFFER);
    EXPECT_EQ(LRM_GetAllNodeInfo(UNKNOWN_PORT, createList(1)), RM_STATUS_ERROR_WWN_FORMAT);
    EXPECT_EQ(RM_GetAllNodeInfoV2(REMOTE_HOST, UNKNOWN_PORT, UNUSED_BIT | NODES_NVME, createList(1)),
              RM_STATUS_ERROR_LOCAL_ONLY);
    EXPECT_EQ(RM_GetAllNodeInfoV2(CIM_HOST, port, NODES_NVME, createList(1)), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(RM_GetAllNodeInfo(CIM_HOST, port, createList(1)), RM_STATUS_ERROR_NOT_SUPPORTED);

    // The port does not support lists of targets.
    inventory.GetHbaPortObject(port)->m_Features[FEATURE_TARGETMAP] = 0;
    EXPECT_EQ(RM_GetAllNodeInfo(LOCAL_HOST, port, createList(1)), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
}
