// run: simhost
#include "rmapi/adapters/commands/DataOrder.h"

#include <gmock/gmock.h>

#include <cstring>
#include <numeric>

#include "rmapi/adapters/commands/Mailbox.h"
#include "simulation/testing/AdapterTest.h"

using testing::ElementsAre;

class DataOrder : public AdapterTest {};

TEST_F(DataOrder, ReversesBytesOfEachWholeWord)
{
    uint8_t bytes[10];
    std::iota(std::begin(bytes), std::end(bytes), 0);
    EXPECT_EQ(SwapDataBlock(bytes, bytes, sizeof bytes), 2);
    EXPECT_THAT(bytes, ElementsAre(3, 2, 1, 0, 7, 6, 5, 4, 8, 9));
}

TEST_F(DataOrder, ReversesOnlyNumbersInSenseData)
{
    uint8_t sense[20];
    uint8_t swapped[20] = {};
    std::iota(std::begin(sense), std::end(sense), 0);
    SwapScsiSenseBlock(swapped, sense, 18);
    EXPECT_THAT(swapped, ElementsAre(0, 1, 2, 6, 5, 4, 3, 7, 11, 10, 9, 8, 12, 13, 14, 15, 16, 17, 0, 0));

    // With big-endian data nothing changes.
    gHostEndian = 1;
    SwapScsiSenseBlock(swapped, sense, 18);
    gHostEndian = 0;
    EXPECT_THAT(swapped, ElementsAre(0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 17, 0, 0));
}
