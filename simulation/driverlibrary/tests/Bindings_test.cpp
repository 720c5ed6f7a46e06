// CTest runs this file on a simulated host: --scenario bindings.scn
//
// A binding is a fixed SCSI target number for a remote port.
#include "simulation/adapters/Bindings.h"

#include "rmapi/adapters/commands/Kdl.h"
#include "simulation/testing/AdapterTest.h"

namespace {

// The driver's list of remote ports contains the 19 targets of the scenario, and then two addresses of the fabric.
constexpr size_t TARGETS = 19, FABRIC_ADDRESSES = 2;
constexpr uint32_t FABRIC_CONTROLLER = 0xFFFFFC, FABRIC_LOGIN = 0xFFFFFE;

// Values of the parameter "kind" of AddBind(), which says how a binding identifies its remote port.
constexpr char BY_WWNN = 'N', BY_WWPN = 'P', BY_ADDRESS = 'D', BY_LOOP_ADDRESS = 'A', UNKNOWN_KIND = 'X';

std::vector<KdlBinding> listBindings(const sim::Port& port)
{
    // A list without capacity receives only the number of bindings.
    KdlBindingList count{};
    EXPECT_EQ(GetFcpBindList(port->board, &count), KDL_MORE_DATA);

    std::vector<uint8_t> block(sizeof count + count.count * sizeof(KdlBinding));
    auto* list = reinterpret_cast<KdlBindingList*>(block.data());
    list->count = count.count;
    EXPECT_EQ(GetFcpBindList(port->board, list), KDL_OK);
    return {list->entries, list->entries + list->count};
}

}  // namespace

using Bindings = AdapterTest;

TEST_F(Bindings, ListsTargetsAndFabricAddressesWhileLinkIsUp)
{
    const std::vector<KdlBinding> list = listBindings(port(PELLIX));
    ASSERT_EQ(list.size(), TARGETS + FABRIC_ADDRESSES);

    // The list begins with the targets. The scenario sets different flags for each target, for example with
    // "target.3.flags = 0x05".
    for (size_t i = 0; i < TARGETS; ++i) {
        const std::string key = "target." + std::to_string(i) + ".flags";
        EXPECT_EQ(list[i].flags, port(PELLIX).getNumericSetting(key.c_str())) << key;
    }

    // The list ends with the two addresses of the fabric. The driver never assigns a SCSI target number to them.
    EXPECT_EQ(list[TARGETS].portId, FABRIC_CONTROLLER);
    EXPECT_EQ(list[TARGETS].flags, uint32_t{KDL_REMOTE_UNMAPPED});
    EXPECT_EQ(list[TARGETS + 1].portId, FABRIC_LOGIN);
    EXPECT_EQ(list[TARGETS + 1].flags, uint32_t{KDL_REMOTE_UNMAPPED});

    // Without a link, the list is empty.
    sim::setLink(port(PELLIX), sim::LinkState::Unplugged);
    KdlBindingList none{};
    EXPECT_EQ(GetFcpBindList(port(PELLIX)->board, &none), KDL_OK);
    EXPECT_EQ(none.count, 0u);
}

TEST_F(Bindings, AddsBindingOrReportsWhyNot)
{
    // The port sees the target `present`, which could be any target of the scenario. It does not see the targets with
    // the absent name and the absent address.
    sim::Port& port = this->port(PELLIX);
    const KdlBinding present = listBindings(port)[2];
    const uint64_t absentName = 0x0102030405060708;
    const uint32_t absentAddress = 0x010203;

    // Each row tries to assign a SCSI target number to one of these targets. The bindings of earlier rows still exist.
    // After a failure, AddBind() stores the reason in errno.
    constexpr int SUCCESS = 0, TARGET_HAS_OTHER_NUMBER = EBUSY, NUMBER_IN_USE = ENOENT, UNKNOWN_KIND_ERROR = EINVAL;
    const struct {
        const char* title;
        char kind;
        const void* identifier;
        uint32_t number;
        int error;
    } rows[] = {
        {"present target, its current number", BY_WWPN, &present.wwpn, present.target, SUCCESS},
        {"present target, a different number", BY_WWPN, &present.wwpn, present.target + 1, TARGET_HAS_OTHER_NUMBER},
        {"absent name, number of the present target", BY_WWNN, &absentName, present.target, NUMBER_IN_USE},
        {"absent name, free number", BY_WWNN, &absentName, 100, SUCCESS},
        {"absent address, number of the absent name", BY_ADDRESS, &absentAddress, 100, NUMBER_IN_USE},
        {"absent address, free number", BY_ADDRESS, &absentAddress, 101, SUCCESS},
        // The target already has this number. But this binding identifies the target by its address and not by its
        // name, so the driver takes it for another target.
        {"second binding with the same number", BY_LOOP_ADDRESS, &present.portId, present.target, NUMBER_IN_USE},
        {"unknown kind of binding", UNKNOWN_KIND, &absentName, 102, UNKNOWN_KIND_ERROR},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.title);
        errno = 0;
        EXPECT_EQ(AddBind(port->board, row.kind, row.identifier, row.number), row.error ? KDL_FAILED : KDL_OK);
        EXPECT_EQ(errno, row.error);
    }

    // The two bindings to absent targets stand between the visible targets and the fabric addresses.
    constexpr size_t ABSENT_TARGETS = 2;
    const std::vector<KdlBinding> list = listBindings(port);
    ASSERT_EQ(list.size(), TARGETS + ABSENT_TARGETS + FABRIC_ADDRESSES);
    const KdlBinding& byName = list[TARGETS];
    EXPECT_EQ(byName.target, 100u);
    EXPECT_EQ(byName.kind, uint32_t{KDL_BIND_WWNN});
    EXPECT_EQ(memcmp(&byName.wwnn, &absentName, sizeof absentName), 0);
    EXPECT_EQ(byName.flags, uint32_t{KDL_REMOTE_MAPPED});
    const KdlBinding& byAddress = list[TARGETS + 1];
    EXPECT_EQ(byAddress.target, 101u);
    EXPECT_EQ(byAddress.portId, absentAddress);
}
