/*
 * Checks the two functions that copy COMSTAR port statistics, by filling a source record with a
 * known byte and comparing the copy with what should arrive.
 */
#include <gtest/gtest.h>

#include <cstring>
#include <utility>

#include "common/Bytes.h"
#include "common/HexText.h"
#include "rmapi/adapters/commands/Mailbox.h"
#include "rmapi/config/port/NicSettings.h"

TEST(ComstarStatistics, CopyDoesNotContainReservedBytes)
{
    constexpr uint8_t ANY_BYTE = 0x5A;
    RM_ComstarPortStats fromDriver, copy{};
    memset(&fromDriver, ANY_BYTE, sizeof fromDriver);
    CRM_XfrKdlComstarPortStatistics(&copy, &fromDriver);

    RM_ComstarPortStats expected = fromDriver;
    // The source has 0x5A here but `copy` began as zeros, so a reserved byte that was copied would
    // show up as a difference.
    memset(expected.reserved, 0, sizeof expected.reserved);
    EXPECT_EQ(hexText(&copy, sizeof copy), hexText(&expected, sizeof expected));
}

TEST(ComstarStatistics, ConvertsByteOrderOfRemoteHost)
{
    // A remote host sends all counters as big-endian numbers.
    constexpr uint8_t ANY_BYTE = 0x5A;
    RM_ComstarPortStats sent;
    memset(&sent, ANY_BYTE, sizeof sent);
    sent.first = 7;
    // First and last elements are set, to catch a loop that misses an end. Unswapped, this 1 would
    // read as 0x0100000000000000 on a little-endian host.
    storeBe<uint64_t>(&sent.writeIOs[0], 1);
    storeBe<uint64_t>(&sent.readIOs[15], 2);
    storeBe<uint64_t>(&sent.totals[6], 3);
    storeBe<uint32_t>(&sent.counters[15], 4);

    RM_ComstarPortStats received{};
    CRM_XfrRMComstarPortStatistics(&received, &sent);
    EXPECT_EQ(received.first, 7);
    EXPECT_EQ(received.reserved[6], ANY_BYTE);
    EXPECT_EQ(received.writeIOs[0], 1u);
    EXPECT_EQ(received.readIOs[15], 2u);
    EXPECT_EQ(received.totals[6], 3u);
    EXPECT_EQ(received.counters[15], 4u);

    // A big-endian host does not convert anything.
    constexpr uint32_t BIG_ENDIAN_HOST = 1;
    // The byte order is a global variable, so the old value is put back before the check, for
    // later tests.
    const uint32_t endian = std::exchange(gHostEndian, BIG_ENDIAN_HOST);
    CRM_XfrRMComstarPortStatistics(&received, &sent);
    gHostEndian = endian;
    EXPECT_EQ(hexText(&received, sizeof received), hexText(&sent, sizeof sent));
}
