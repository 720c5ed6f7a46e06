// CTest runs this file on a simulated host.
//
// Tests the lists for optimised access storage (OAS). When the driver is loaded, the configured list replaces the
// current list.
#include <algorithm>
#include <mutex>

#include "common/Bytes.h"
#include "rmapi/adapters/commands/Kdl.h"
#include "simulation/adapters/Targets.h"
#include "simulation/adapters/VirtualPorts.h"
#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/Processes.h"

namespace {

// An OASDriverList with memory for four entries.
struct List {
    uint32_t count;
    uint32_t reserved;
    OASDriverEntry entries[4];
};

constexpr uint8_t DISABLED = 0, ENABLED = 1;

}  // namespace

using Oas = AdapterTest;

TEST_F(Oas, CurrentAndConfiguredListAreIndependentUntilDriverIsReloaded)
{
    sim::Port& port = this->port(DIREZOV_G6);
    const HBA_NAME initiator = wwpnOf(port);
    const HBA_NAME target = loadLe<HBA_NAME>(sim::targets(port)[1].wwpn);
    // Reads the current or the configured list. If the capacity is too small, the call reports the number of all
    // entries.
    const auto readList = [&](uint32_t selector, uint32_t capacity) {
        List list{capacity, 0, {}};
        const int result =
            KDL_GetOASLunList(port->board, &initiator, &target, selector, reinterpret_cast<OASDriverList*>(&list));
        EXPECT_EQ(result, list.count > capacity ? KDL_MORE_DATA : KDL_OK);
        return list;
    };

    // The test adds the LUNs 0 and 1 to the current list, and only LUN 1 to the configured list.
    constexpr uint64_t LUN_0 = 0, LUN_1 = 1;
    constexpr uint8_t PRIORITY = 5;
    const OASSetRecord enableLun1{.version = 1, .state = ENABLED, .priority = PRIORITY, .reserved = {}, .lun = LUN_1};
    EXPECT_EQ(KDL_SetOASLun(port->board, &initiator, &target, LUN_0, KDL_OAS_CURRENT, ENABLED), KDL_OK);
    EXPECT_EQ(KDL_SetOASLunV2(port->board, &initiator, &target, KDL_OAS_CURRENT, &enableLun1), KDL_OK);
    EXPECT_EQ(KDL_SetOASLunV2(port->board, &initiator, &target, KDL_OAS_CONFIGURED, &enableLun1), KDL_OK);

    // The test disables LUN 1 in the current list. LUN 1 remains in this list, but has the state DISABLED. The
    // configured list does not change.
    EXPECT_EQ(KDL_SetOASLun(port->board, &initiator, &target, LUN_1, KDL_OAS_CURRENT, DISABLED), KDL_OK);
    constexpr uint64_t FCP_FORMAT_OF_LUN_1 = 0x0001'0000'0000'0000;
    EXPECT_EQ(readList(KDL_OAS_CURRENT, 1).count, 2u);
    const List current = readList(KDL_OAS_CURRENT, 4);
    EXPECT_EQ(current.entries[0].state, ENABLED);
    EXPECT_EQ(current.entries[1].state, DISABLED);
    EXPECT_EQ(current.entries[1].priority, PRIORITY);
    EXPECT_EQ(loadBe<uint64_t>(current.entries[1].fcpLun), FCP_FORMAT_OF_LUN_1);
    ASSERT_EQ(readList(KDL_OAS_CONFIGURED, 4).count, 1u);

    // When the driver is loaded, the configured list replaces the current list. The process that loads the driver does
    // not use the driver library.
    EXPECT_EQ(runAdapterctl("reload-driver"), 0);
    const List reloaded = readList(KDL_OAS_CURRENT, 4);
    ASSERT_EQ(reloaded.count, 1u);
    EXPECT_EQ(reloaded.entries[0].lun, LUN_1);
    EXPECT_EQ(reloaded.entries[0].state, ENABLED);
}

TEST_F(Oas, PortAndItsVirtualPortHaveDifferentLists)
{
    sim::Port& port = this->port(DIREZOV_G6);
    const HBA_NAME physical = wwpnOf(port), virtualPort{{0x2F, 0, 0, 0, 0, 0, 0, 1}};
    const HBA_NAME target = loadLe<HBA_NAME>(sim::targets(port)[1].wwpn);
    sim::VirtualPort added{};
    std::ranges::copy(virtualPort.wwn, added.wwpn);
    {
        std::lock_guard lock(port);
        ASSERT_TRUE(sim::addVirtualPort(port, added));
    }
    const auto countLuns = [&](const HBA_NAME& initiator) {
        List list{.count = 4};
        EXPECT_EQ(KDL_GetOASLunList(port->board, &initiator, &target, KDL_OAS_CURRENT,
                                    reinterpret_cast<OASDriverList*>(&list)),
                  KDL_OK);
        return list.count;
    };

    constexpr uint64_t LUN_0 = 0;
    EXPECT_EQ(KDL_SetOASLun(port->board, &virtualPort, &target, LUN_0, KDL_OAS_CURRENT, ENABLED), KDL_OK);
    EXPECT_EQ(countLuns(virtualPort), 1u);
    EXPECT_EQ(countLuns(physical), 0u);
}

TEST_F(Oas, ReportsWhyLunCannotBeEnabled)
{
    constexpr uint64_t LUN_0 = 0, UNKNOWN_LUN = 77;
    sim::Port& port = this->port(DIREZOV_G6);
    const HBA_NAME self = wwpnOf(port), target = loadLe<HBA_NAME>(sim::targets(port)[0].wwpn);
    const auto enableLun = [&](const HBA_NAME& from, const HBA_NAME& to, uint64_t lun) {
        return KDL_SetOASLun(port->board, &from, &to, lun, KDL_OAS_CURRENT, ENABLED);
    };

    // In each of these calls, one argument is wrong. The initiator must be the port itself, and the target must be a
    // remote port.
    EXPECT_EQ(enableLun(target, target, LUN_0), KDL_OAS_INITIATOR_UNKNOWN);
    EXPECT_EQ(enableLun(self, self, LUN_0), KDL_OAS_TARGET_UNKNOWN);
    EXPECT_EQ(enableLun(self, target, UNKNOWN_LUN), KDL_FAILED);

    // A parameter of the real driver can disable OAS. The setting "oas = 0" simulates this.
    port.changeSetting("oas", "0");
    EXPECT_EQ(enableLun(self, target, LUN_0), KDL_OAS_DISABLED);

    // Without the feature KDL_FEATURE_OAS, the adapter does not support OAS at all.
    port->features &= ~KDL_FEATURE_OAS;
    EXPECT_EQ(enableLun(self, target, LUN_0), KDL_NOT_SUPPORTED);
}
