#include "common/AttributeList.h"

#include <gtest/gtest.h>

#include <cstring>
#include <vector>

#include "common/Bytes.h"

TEST(AttributeList, ContainsEntriesInTheirFormat)
{
    // Write entries into a buffer whose unused bytes must not change.
    constexpr uint8_t UNUSED = 0xEE;
    alignas(4) uint8_t buffer[64];
    memset(buffer, UNUSED, sizeof buffer);
    AttributeWriter list(buffer, sizeof buffer);
    list.binary(1, "\1\2\3\4\5\6", 6);
    list.number32(2, 0x11223344);
    list.text(3, "abcd");
    list.text(4, "abc");
    list.text(5, "");

    const uint8_t expected[] = {5, 0, 0, 0,                                      // number of entries
                                1, 0, 6, 0, 1,    2,    3,    4,    5, 6,        // tag, length, value
                                2, 0, 4, 0, 0x44, 0x33, 0x22, 0x11,              //
                                3, 0, 8, 0, 'a',  'b',  'c',  'd',  0, 0, 0, 0,  // texts are padded
                                4, 0, 4, 0, 'a',  'b',  'c',  0,                 //
                                5, 0, 4, 0, 0,    0,    0,    0};
    ASSERT_EQ(list.listLength(), sizeof expected);
    EXPECT_EQ(memcmp(buffer, expected, sizeof expected), 0);
    EXPECT_EQ(buffer[sizeof expected], UNUSED);
}

TEST(AttributeList, ReadsBackAppendedEntries)
{
    alignas(4) char buffer[64];
    uint32_t count = 0;
    uint16_t used = 4;
    char* end = appendBinaryCharAttribute(&count, buffer + 4, 1, nullptr, 0, &used, sizeof buffer);
    end = appendInt16Attribute(&count, end, 2, 0x1122, &used, sizeof buffer);
    end = appendInt64Attribute(&count, end, 3, 0x1122334455667788, &used, sizeof buffer);
    end = appendStringAttribute(&count, end, 4, "abcd", &used, sizeof buffer);
    ASSERT_EQ(end, buffer + used);
    EXPECT_EQ(count, 4u);

    char* entry = buffer + 4;
    for (const auto& [expectedTag, expected] : std::vector<std::pair<int, std::string>>{
             {1, ""}, {2, "\x22\x11"}, {3, "\x88\x77\x66\x55\x44\x33\x22\x11"}, {4, {"abcd\0\0\0", 8}}}) {
        uint16_t tag, length;
        char* value;
        entry = getNextAttr(entry, &tag, &value, &length);
        EXPECT_EQ(tag, expectedTag);
        EXPECT_EQ(std::string(value, length), expected);
    }
    EXPECT_EQ(entry, end);
}

TEST(AttributeList, DoesNotChangeIfAnEntryDoesNotFit)
{
    alignas(4) char buffer[12];  // enough for one entry
    uint32_t count = 0;
    uint16_t used = 4;
    char* end = appendInt32Attribute(&count, buffer + 4, 7, 1, &used, sizeof buffer);
    ASSERT_EQ(end, buffer + 12);
    EXPECT_EQ(appendInt32Attribute(&count, end, 8, 1, &used, sizeof buffer), nullptr);
    EXPECT_EQ(count, 1u);
    EXPECT_EQ(used, 12);
}

TEST(AttributeList, ReturnsOnlyCompleteEntries)
{
    alignas(4) uint8_t buffer[64];
    AttributeWriter list(buffer, sizeof buffer);
    list.number64(10, 5);
    list.text(11, "port");
    constexpr uint32_t TOO_HIGH_COUNT = 1000;
    storeLe(buffer, TOO_HIGH_COUNT);

    // Read the list after it has been cut at each position. The first entry ends at byte 16, the second one at byte 28.
    for (uint32_t size = 0; size <= list.listLength(); ++size) {
        std::vector<uint8_t> cut(buffer, buffer + size);  // so that the address sanitizer finds reads beyond the end
        EXPECT_EQ(countWholeAttributes(cut.data(), cut.size()), (size >= 16) + (size >= 28)) << size;
    }
    Attribute entry;
    ASSERT_TRUE(AttributeReader(buffer, list.listLength()).find(11, entry));
    EXPECT_EQ(entry.length, 8);
    EXPECT_FALSE(AttributeReader(buffer, list.listLength()).find(12, entry));
}
