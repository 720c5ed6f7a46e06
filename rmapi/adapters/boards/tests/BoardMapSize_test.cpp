// CTest runs this file on a simulated host: --scenario 256_ports.scn
#include <chrono>

#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/LocalAdapters.h"
#include "simulation/testing/Timing.h"

class BoardMapSizeTest : public AdapterTest {};

TEST_F(BoardMapSizeTest, IsBuiltQuicklyFor256Ports)
{
    // The simulated host has as many ports as the board map can contain.
    static constexpr int PORTS = 256, ANY_BOARD = -1;
    ASSERT_TRUE(canBeDoneWithin(std::chrono::seconds(3), [] {
        sim::resetCallCounts();
        EXPECT_EQ(initializeLocalAdapters(), PORTS);
    }));
    for (int board = 0; board < PORTS; ++board)
        EXPECT_GE(RizBrdNumToHbaApiBrdNum(board), 0);
    EXPECT_LE(sim::callCount(ANY_BOARD, "HBA_OpenAdapter"), 2u * PORTS)
        << "each adapter may be opened twice: for the map and for the semaphores";
}
