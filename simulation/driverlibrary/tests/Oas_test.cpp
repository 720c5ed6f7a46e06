// run: simhost
#include "common/Bytes.h"
#include "rmapi/adapters/commands/Kdl.h"
#include "simulation/adapters/Targets.h"
#include "simulation/testing/AdapterTest.h"

namespace {

struct List {
    uint32_t count;
    uint32_t reserved;
    OASDriverEntry entries[4];
};

}  // namespace

using Oas = AdapterTest;

TEST_F(Oas, SettingsAreKeptInTheirList)
{
    sim::Port& port = this->port(0xE300);
    const HBA_NAME self = wwpnOf(port);
    const HBA_NAME target = loadLe<HBA_NAME>(sim::targets(port)[1].wwpn);
    const auto read = [&](uint32_t selector, uint32_t room) {
        List list{room, 0, {}};
        const int result =
            KDL_GetOASLunList(port->board, &self, &target, selector, reinterpret_cast<OASDriverList*>(&list));
        EXPECT_EQ(result, list.count > room ? 7 : 0);
        return list;
    };
    const OASSetRecord record{.version = 1, .state = 1, .priority = 5, .reserved = {}, .lun = 1};
    EXPECT_EQ(KDL_SetOASLun(port->board, &self, &target, 0, KDL_OAS_CURRENT, 1), 0);
    EXPECT_EQ(KDL_SetOASLunV2(port->board, &self, &target, KDL_OAS_CURRENT, &record), 0);
    EXPECT_EQ(KDL_SetOASLunV2(port->board, &self, &target, KDL_OAS_CONFIGURED, &record), 0);
    EXPECT_EQ(KDL_SetOASLun(port->board, &self, &target, 1, KDL_OAS_CURRENT, 0), 0);

    EXPECT_EQ(read(KDL_OAS_CURRENT, 1).count, 2u);
    const List current = read(KDL_OAS_CURRENT, 4);
    EXPECT_EQ(current.entries[0].state, 1);
    EXPECT_EQ(current.entries[1].state, 0);
    EXPECT_EQ(current.entries[1].priority, 5);
    EXPECT_EQ(loadBe<uint64_t>(current.entries[1].fcpLun), 1ull << 48);
    ASSERT_EQ(read(KDL_OAS_CONFIGURED, 4).count, 1u);

    sim::reloadDriver();  // begins with what is configured
    const List reloaded = read(KDL_OAS_CURRENT, 4);
    ASSERT_EQ(reloaded.count, 1u);
    EXPECT_EQ(reloaded.entries[0].lun, 1u);
    EXPECT_EQ(reloaded.entries[0].state, 1);
}

TEST_F(Oas, TellsWhatIsMissing)
{
    sim::Port& port = this->port(0xE300);
    const HBA_NAME self = wwpnOf(port), target = loadLe<HBA_NAME>(sim::targets(port)[0].wwpn);
    const auto set = [&](const HBA_NAME& initiator, const HBA_NAME& to, uint64_t lun) {
        return KDL_SetOASLun(port->board, &initiator, &to, lun, KDL_OAS_CURRENT, 1);
    };
    EXPECT_EQ(set(target, target, 0), 15);
    EXPECT_EQ(set(self, self, 0), 5);
    EXPECT_EQ(set(self, target, 77), 1);
    port.changeSetting("oas", "0");
    EXPECT_EQ(set(self, target, 0), 33);
    port->features &= ~KDL_FEATURE_OAS;
    EXPECT_EQ(set(self, target, 0), KDL_NOT_SUPPORTED);
}
