// CTest runs this file on a simulated host.
#include <memory>

#include "simulation/adapters/Targets.h"
#include "simulation/hbaapi/tests/HbaTest.h"

namespace {

// Creates a list of the HBA API with this capacity.
template <typename List>
std::unique_ptr<List, void (*)(void*)> makeList(HBA_UINT32 capacity)
{
    auto* list = static_cast<List*>(calloc(1, sizeof(List) + capacity * sizeof(List::entry)));
    list->NumberOfEntries = capacity;
    return {list, free};
}

class HbaMapping : public HbaTest {
protected:
    sim::Port& m_port = port(DIREZOV_G6);
    const HBA_WWN m_name = loadLe<HBA_WWN>(m_port->wwpn);
    HBA_HANDLE m_handle = openAdapter(m_port);
};

}  // namespace

TEST_F(HbaMapping, MappingListsEachLunWithItsDevice)
{
    // The port sees two targets with two LUNs each.
    constexpr HBA_UINT32 LUNS = 2 * 2;

    // A list that is too small receives the number of all entries.
    auto tooSmall = makeList<HBA_FCPTARGETMAPPING>(LUNS - 1);
    EXPECT_EQ(HBA_GetFcpTargetMapping(m_handle, tooSmall.get()), HBA_STATUS_ERROR_MORE_DATA);
    EXPECT_EQ(tooSmall->NumberOfEntries, LUNS);

    // A larger list receives the number of its valid entries.
    auto mapping = makeList<HBA_FCPTARGETMAPPINGV2>(2 * LUNS);
    ASSERT_EQ(HBA_GetFcpTargetMappingV2(m_handle, m_name, mapping.get()), HBA_STATUS_OK);
    ASSERT_EQ(mapping->NumberOfEntries, LUNS);

    // The last entry is the second LUN of the second target. Each LUN has a device of its own.
    const HBA_FCPSCSIENTRYV2* const entries = mapping->entry;
    const HBA_FCPSCSIENTRYV2 &last = entries[LUNS - 1], &secondLast = entries[LUNS - 2];
    const sim::Target& target = sim::targets(m_port)[1];
    EXPECT_EQ(last.ScsiId.ScsiTargetNumber, 1u);
    EXPECT_EQ(last.ScsiId.ScsiOSLun, 1u);
    EXPECT_STREQ(last.ScsiId.OSDeviceName, (std::string("/dev/") + sim::luns(m_port, target)[1].deviceName).c_str());
    EXPECT_STRNE(last.ScsiId.OSDeviceName, secondLast.ScsiId.OSDeviceName);
    EXPECT_TRUE(isSameName(last.FcpId.PortWWN, target.wwpn));
    EXPECT_EQ(last.FcpId.FcId, target.fcId);
}

// A persistent binding is a fixed SCSI target number for a remote port.
TEST_F(HbaMapping, PersistentBindingsAreStoredOrReportWhyNot)
{
    constexpr HBA_BIND_CAPABILITY EXPECTED_CAPABILITY = HBA_CAN_BIND_TO_D_ID | HBA_CAN_BIND_TO_WWPN |
                                                        HBA_CAN_BIND_TO_WWNN | HBA_CAN_BIND_AUTOMAP |
                                                        HBA_CAN_BIND_CONFIGURED;
    HBA_BIND_CAPABILITY capability = 0;
    ASSERT_EQ(HBA_GetBindingCapability(m_handle, m_name, &capability), HBA_STATUS_OK);
    EXPECT_EQ(capability, EXPECTED_CAPABILITY);

    // One call tries to store all these bindings, and writes a status into each of them. They identify the same remote
    // port in different ways.
    const struct {
        const char* title;
        HBA_BIND_TYPE type;
        HBA_UINT32 bus, target;
        HBA_STATUS status;
    } rows[] = {
        {"free target number", HBA_BIND_TO_WWPN, 0, 9, HBA_STATUS_OK},
        {"number of the first binding", HBA_BIND_TO_D_ID, 0, 9, HBA_STATUS_ERROR_LOCAL_SCSIID_BOUND},
        {"another free target number", HBA_BIND_TO_D_ID, 0, 10, HBA_STATUS_OK},
        {"bus 1, which does not exist", HBA_BIND_TO_D_ID, 1, 11, HBA_STATUS_ERROR_LOCAL_BUS},
        {"target number too large", HBA_BIND_TO_WWNN, 0, 255, HBA_STATUS_ERROR_LOCAL_TARGET},
        {"unsupported type", HBA_BIND_TO_LUID, 0, 12, HBA_STATUS_ERROR_NOT_SUPPORTED},
    };
    auto list = makeList<HBA_FCPBINDING2>(std::size(rows));
    HBA_FCPBINDINGENTRY2* const entries = list->entry;
    for (size_t i = 0; i < std::size(rows); ++i) {
        HBA_FCPBINDINGENTRY2& entry = entries[i];
        entry.type = rows[i].type;
        entry.ScsiId.ScsiBusNumber = rows[i].bus;
        entry.ScsiId.ScsiTargetNumber = rows[i].target;
        entry.FcpId = {.FcId = 0x010203, .NodeWWN = {{1}}, .PortWWN = {{2}}, .FcpLun = 0};
    }
    ASSERT_EQ(HBA_SetPersistentBindingV2(m_handle, m_name, list.get()), HBA_STATUS_OK);
    for (size_t i = 0; i < std::size(rows); ++i)
        EXPECT_EQ(entries[i].status, rows[i].status) << rows[i].title;

    // The two bindings with the status HBA_STATUS_OK were stored. This list has space only for the first one.
    auto stored = makeList<HBA_FCPBINDING2>(1);
    EXPECT_EQ(HBA_GetPersistentBindingV2(m_handle, m_name, stored.get()), HBA_STATUS_ERROR_MORE_DATA);
    EXPECT_EQ(stored->NumberOfEntries, 2u);
    EXPECT_EQ(stored->entry->type, HBA_BIND_TYPE{HBA_BIND_TO_WWPN});
    EXPECT_EQ(stored->entry->ScsiId.ScsiTargetNumber, 9u);
    EXPECT_EQ(stored->entry->FcpId.PortWWN.wwn[0], 2);

    // The first binding is removed. A second attempt to remove this binding finds nothing.
    stored->NumberOfEntries = 1;
    EXPECT_EQ(HBA_RemovePersistentBinding(m_handle, m_name, stored.get()), HBA_STATUS_OK);
    EXPECT_EQ(stored->entry->status, HBA_STATUS{HBA_STATUS_OK});
    EXPECT_EQ(HBA_RemovePersistentBinding(m_handle, m_name, stored.get()), HBA_STATUS_OK);
    EXPECT_EQ(stored->entry->status, HBA_STATUS{HBA_STATUS_ERROR_NO_SUCH_BINDING});

    // Only the binding with the target number 10 remains. HBA_RemoveAllPersistentBindings() removes it.
    ASSERT_EQ(HBA_GetPersistentBindingV2(m_handle, m_name, stored.get()), HBA_STATUS_OK);
    EXPECT_EQ(stored->entry->ScsiId.ScsiTargetNumber, 10u);
    EXPECT_EQ(HBA_RemoveAllPersistentBindings(m_handle, m_name), HBA_STATUS_OK);
    ASSERT_EQ(HBA_GetPersistentBindingV2(m_handle, m_name, stored.get()), HBA_STATUS_OK);
    EXPECT_EQ(stored->NumberOfEntries, 0u);

    // The port finds this target, and so recognises it by its name and by its address. It can only have one number.
    const sim::Target& target = sim::targets(m_port)[1];
    stored->NumberOfEntries = 1;
    *stored->entry = {};
    stored->entry->FcpId = {.FcId = target.fcId, .NodeWWN = {}, .PortWWN = loadLe<HBA_WWN>(target.wwpn), .FcpLun = 0};
    const auto storeBinding = [&](HBA_BIND_TYPE type, HBA_UINT32 number) {
        stored->entry->type = type;
        stored->entry->ScsiId.ScsiTargetNumber = number;
        EXPECT_EQ(HBA_SetPersistentBindingV2(m_handle, m_name, stored.get()), HBA_STATUS_OK);
        return stored->entry->status;
    };
    EXPECT_EQ(storeBinding(HBA_BIND_TO_D_ID, 10), HBA_STATUS{HBA_STATUS_OK});
    EXPECT_EQ(storeBinding(HBA_BIND_TO_WWPN, 1), HBA_STATUS{HBA_STATUS_ERROR});

    // A binding by the node name needs a node name: the port name of the target is not enough.
    EXPECT_EQ(storeBinding(HBA_BIND_TO_WWNN, 11), HBA_STATUS{HBA_STATUS_ERROR_TARGET_NODE_WWN});

    // The functions reject the name of a port that does not belong to the adapter.
    constexpr HBA_WWN UNKNOWN_PORT{};
    EXPECT_EQ(HBA_GetBindingCapability(m_handle, UNKNOWN_PORT, &capability), HBA_STATUS_ERROR_ILLEGAL_WWN);
}
