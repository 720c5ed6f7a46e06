// run: simhost --scenario bindings.scn
#include "simulation/adapters/Bindings.h"

#include "rmapi/adapters/commands/Kdl.h"
#include "simulation/testing/AdapterTest.h"

namespace {

// The scenario has 19 targets. The two addresses of the fabric follow them in the list.
constexpr size_t TARGETS = 19, FABRIC_ADDRESSES = 2;
constexpr uint32_t FABRIC_CONTROLLER = 0xFFFFFC, FABRIC_LOGIN = 0xFFFFFE;

// Values of the parameter "kind" of AddBind().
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
    constexpr uint32_t ALL_FLAGS_OF_SCENARIO = 0xFD;
    const std::vector<KdlBinding> list = listBindings(port(0xF100));
    ASSERT_EQ(list.size(), TARGETS + FABRIC_ADDRESSES);
    uint32_t flags = 0;
    for (const KdlBinding& entry : list)
        flags |= entry.flags;
    EXPECT_EQ(flags, ALL_FLAGS_OF_SCENARIO);
    EXPECT_EQ(list[TARGETS].portId, FABRIC_CONTROLLER);
    EXPECT_EQ(list[TARGETS + 1].portId, FABRIC_LOGIN);

    // Without a link, the list is empty.
    sim::setLink(port(0xF100), sim::LinkState::Unplugged);
    KdlBindingList none{};
    EXPECT_EQ(GetFcpBindList(port(0xF100)->board, &none), KDL_OK);
    EXPECT_EQ(none.count, 0u);
}

TEST_F(Bindings, AddsBindingOrReportsWhyNot)
{
    sim::Port& port = this->port(0xF100);
    const KdlBinding third = listBindings(port)[2];
    const uint64_t absentName = 0x0102030405060708;
    const uint32_t absentAddress = 0x010203;
    const struct {
        char kind;
        const void* identifier;
        uint32_t target;
        int error;
    } rows[] = {
        {.kind = BY_WWPN, .identifier = &third.wwpn, .target = third.target, .error = 0},
        {.kind = BY_WWPN, .identifier = &third.wwpn, .target = third.target + 1, .error = EBUSY},
        {.kind = BY_WWNN, .identifier = &absentName, .target = third.target, .error = ENOENT},
        {.kind = BY_WWNN, .identifier = &absentName, .target = 100, .error = 0},
        {.kind = BY_ADDRESS, .identifier = &absentAddress, .target = 100, .error = ENOENT},
        {.kind = BY_ADDRESS, .identifier = &absentAddress, .target = 101, .error = 0},
        {.kind = BY_LOOP_ADDRESS, .identifier = &third.portId, .target = third.target, .error = ENOENT},
        {.kind = UNKNOWN_KIND, .identifier = &absentName, .target = 102, .error = EINVAL},
    };
    for (const auto& row : rows) {
        errno = 0;
        EXPECT_EQ(AddBind(port->board, row.kind, row.identifier, row.target), row.error ? KDL_FAILED : KDL_OK);
        EXPECT_EQ(errno, row.error) << row.kind << row.target;
    }

    // The bindings to absent targets stand between the targets and the fabric addresses.
    const std::vector<KdlBinding> list = listBindings(port);
    ASSERT_EQ(list.size(), TARGETS + 2 + FABRIC_ADDRESSES);
    const KdlBinding& byName = list[TARGETS];
    EXPECT_EQ(byName.target, 100u);
    EXPECT_EQ(byName.kind, uint32_t{KDL_BIND_WWNN});
    EXPECT_EQ(memcmp(&byName.wwnn, &absentName, sizeof absentName), 0);
    EXPECT_EQ(byName.flags, uint32_t{KDL_REMOTE_MAPPED});
    const KdlBinding& byAddress = list[TARGETS + 1];
    EXPECT_EQ(byAddress.target, 101u);
    EXPECT_EQ(byAddress.portId, absentAddress);
}
