#include <gtest/gtest.h>

#include <cstring>
#include <utility>

#include "common/Bytes.h"
#include "rmapi/adapters/commands/Mailbox.h"
#include "rmapi/config/port/NicSettings.h"

TEST(ComstarStatistics, CopyDoesNotContainReservedBytes)
{
    RM_ComstarPortStats fromDriver, copy{};
    memset(&fromDriver, 0x5A, sizeof fromDriver);
    CRM_XfrKdlComstarPortStatistics(&copy, &fromDriver);

    memset(fromDriver.reserved, 0, sizeof fromDriver.reserved);
    EXPECT_EQ(memcmp(&copy, &fromDriver, sizeof copy), 0);
}

TEST(ComstarStatistics, ConvertsByteOrderOfRemoteHost)
{
    RM_ComstarPortStats sent;
    memset(&sent, 0x5A, sizeof sent);
    sent.first = 7;
    storeBe<uint64_t>(&sent.writeIOs[0], 1);
    storeBe<uint64_t>(&sent.readIOs[15], 2);
    storeBe<uint64_t>(&sent.totals[6], 3);
    storeBe<uint32_t>(&sent.counters[15], 4);

    RM_ComstarPortStats received{};
    CRM_XfrRMComstarPortStatistics(&received, &sent);
    EXPECT_EQ(received.first, 7);
    EXPECT_EQ(received.reserved[6], 0x5A);
    EXPECT_EQ(received.writeIOs[0], 1u);
    EXPECT_EQ(received.readIOs[15], 2u);
    EXPECT_EQ(received.totals[6], 3u);
    EXPECT_EQ(received.counters[15], 4u);

    // A big-endian host does not convert anything.
    const uint32_t endian = std::exchange(gHostEndian, 1);
    CRM_XfrRMComstarPortStatistics(&received, &sent);
    gHostEndian = endian;
    EXPECT_EQ(memcmp(&received, &sent, sizeof sent), 0);
}
