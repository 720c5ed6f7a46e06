// CTest runs this file on a simulated host: --scenario 256_ports.scn
#include <chrono>

#include "simulation/testing/InventoryTest.h"
#include "simulation/testing/Timing.h"

class InventorySizeTest : public InventoryTest {};

TEST_F(InventorySizeTest, IsBuiltQuicklyFor256Ports)
{
    // The host has 256 ports. The inventory does not need the HBA API, whose adapters take a long time to open.
    constexpr int ANY_BOARD = -1;
    initializeLocalAdapters();
    sim::resetCallCounts();
    EXPECT_TRUE(canBeDoneWithin(std::chrono::seconds(3), [this] {
        inventory.ClearFeatureList();
        inventory.InitFeatureList();
    }));
    EXPECT_EQ(inventory.GetHbaPortList()->size(), 256u);
    EXPECT_EQ(sim::callCount(ANY_BOARD, "HBA_OpenAdapter"), 0u);
}
