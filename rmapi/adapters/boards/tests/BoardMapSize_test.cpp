// run: simhost --scenario 256_ports.scn
#include <chrono>

#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/LocalAdapters.h"
#include "simulation/testing/Timing.h"

class BoardMapSizeTest : public AdapterTest {};

TEST_F(BoardMapSizeTest, ManyAdaptersStartInAMoment)
{
    ASSERT_TRUE(canBeDoneWithin(std::chrono::seconds(3), [] {
        sim::resetCallCounts();
        EXPECT_EQ(startLocalAdapters(), 256);
    }));
    for (int board = 0; board < 256; ++board)
        EXPECT_GE(RizBrdNumToHbaApiBrdNum(board), 0);
    EXPECT_LE(sim::callCount(-1, "HBA_OpenAdapter"), 2u * 256);  // once for the map, once for the semaphores
}
