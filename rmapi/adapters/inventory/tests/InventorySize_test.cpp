// run: simhost --scenario 256_ports.scn
#include <chrono>

#include "platform/testing/InventoryTest.h"

class InventorySizeTest : public InventoryTest {};

TEST_F(InventorySizeTest, ManyPortsAreReadInAMoment)
{
    startLocalAdapters();
    inventory.ClearFeatureList();
    sim::resetCallCounts();
    const auto begin = std::chrono::steady_clock::now();
    inventory.InitFeatureList();
    EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(1));
    EXPECT_EQ(inventory.GetHbaPortList()->size(), 256u);
    EXPECT_EQ(sim::callCount(-1, "HBA_OpenAdapter"), 0u);
}
