// CTest runs this file on a simulated host.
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
    // The buffer contains two words of 4 bytes. The last two bytes are not a whole word, so they must not change.
    uint8_t bytes[10];
    std::iota(std::begin(bytes), std::end(bytes), 0);
    EXPECT_EQ(SwapDataBlock(bytes, bytes, sizeof bytes), 2) << "the function returns the number of words";
    EXPECT_THAT(bytes, ElementsAre(3, 2, 1, 0, 7, 6, 5, 4, 8, 9));
}

TEST_F(DataOrder, ReversesOnlyNumbersInSenseData)
{
    constexpr uint32_t SENSE_SIZE = 18;
    uint8_t sense[SENSE_SIZE + 2], converted[SENSE_SIZE + 2] = {};
    std::iota(std::begin(sense), std::end(sense), 0);

    // The sense data contain two numbers of 4 bytes, which begin at the bytes 3 and 8. The two bytes after the sense
    // data must not change.
    SwapScsiSenseBlock(converted, sense, SENSE_SIZE);
    EXPECT_THAT(converted, ElementsAre(0, 1, 2, 6, 5, 4, 3, 7, 11, 10, 9, 8, 12, 13, 14, 15, 16, 17, 0, 0));

    // On a big-endian host, the numbers already have the right order.
    gHostEndian = 1;
    SwapScsiSenseBlock(converted, sense, SENSE_SIZE);
    gHostEndian = 0;
    EXPECT_THAT(converted, ElementsAre(0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 17, 0, 0));
}
