// run: simhost --scenario bindings.scn
#include "simulation/adapters/Bindings.h"

#include "rmapi/adapters/commands/Kdl.h"
#include "simulation/testing/AdapterTest.h"

namespace {

std::vector<KdlBinding> listBindings(const sim::Port& port)
{
    KdlBindingList count{};
    EXPECT_EQ(GetFcpBindList(port->board, &count), 7);
    std::vector<uint8_t> block(sizeof count + count.count * sizeof(KdlBinding));
    auto* list = reinterpret_cast<KdlBindingList*>(block.data());
    list->count = count.count;
    EXPECT_EQ(GetFcpBindList(port->board, list), 0);
    return {list->entries, list->entries + list->count};
}

}  // namespace

using Bindings = AdapterTest;

TEST_F(Bindings, ListHoldsTargetsAndFabricAddresses)
{
    const std::vector<KdlBinding> list = listBindings(port(0xF100));
    ASSERT_EQ(list.size(), 19u + 2u);
    uint32_t seen = 0;
    for (const KdlBinding& entry : list)
        seen |= entry.flags;
    EXPECT_EQ(seen, 0xFDu);
    EXPECT_EQ(list[19].portId, 0xFFFFFCu);
    EXPECT_EQ(list[20].portId, 0xFFFFFEu);

    sim::setLink(port(0xF100), sim::LinkState::Unplugged);
    KdlBindingList none{};
    EXPECT_EQ(GetFcpBindList(port(0xF100)->board, &none), 0);
    EXPECT_EQ(none.count, 0u);
}

TEST_F(Bindings, AddedOnesAreListedOrTellWhyNot)
{
    sim::Port& port = this->port(0xF100);
    const KdlBinding third = listBindings(port)[2];
    const uint64_t absent = 0x0102030405060708;
    const uint32_t address = 0x010203;
    const struct {
        char kind;
        const void* identifier;
        uint32_t target;
        int error;
    } rows[] = {
        {'P', &third.wwpn, third.target, 0},
        {'P', &third.wwpn, third.target + 1, EBUSY},
        {'N', &absent, third.target, ENOENT},
        {'N', &absent, 100, 0},
        {'D', &address, 100, ENOENT},
        {'D', &address, 101, 0},
        {'A', &third.portId, third.target, ENOENT},
        {'X', &absent, 102, EINVAL},
    };
    for (const auto& row : rows) {
        errno = 0;
        EXPECT_EQ(AddBind(port->board, row.kind, row.identifier, row.target), row.error ? 1 : 0);
        EXPECT_EQ(errno, row.error) << row.kind << row.target;
    }
    const std::vector<KdlBinding> list = listBindings(port);
    ASSERT_EQ(list.size(), 23u);
    EXPECT_EQ(list[19].target, 100u);
    EXPECT_EQ(list[19].kind, 1u);
    EXPECT_EQ(memcmp(&list[19].wwnn, &absent, 8), 0);
    EXPECT_EQ(list[19].flags, 0x04u);
    EXPECT_EQ(list[20].target, 101u);
    EXPECT_EQ(list[20].portId, address);
}
