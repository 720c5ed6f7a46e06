#include "common/AttributeList.h"

#include <gtest/gtest.h>

#include <cstring>
#include <vector>

#include "common/Bytes.h"
#include "common/HexText.h"

using namespace std::literals;

// A list begins with the number of its entries. Each entry begins with its tag and its length.
static constexpr uint16_t LIST_HEADER_SIZE = 4, ENTRY_HEADER_SIZE = 4;

// Returns the bytes of an entry, for a tag and a length below 256.
static std::string formatAttribute(char tag, const std::string& value)
{
    return std::string{tag, 0, char(value.size()), 0} + value;
}

TEST(AttributeList, StoresTagLengthAndPaddedValueOfEachEntry)
{
    // Write entries into a buffer whose unused bytes must not change.
    constexpr uint8_t UNUSED = 0xEE;
    alignas(4) uint8_t buffer[64];
    memset(buffer, UNUSED, sizeof buffer);
    AttributeWriter list(buffer, sizeof buffer);
    list.addBytes(1, "\1\2\3\4\5\6", 6);
    list.addNumber32(2, 0x11223344);
    list.addText(3, "abcd");
    list.addText(4, "abc");
    list.addText(5, "");

    // Texts end with at least one NUL, and are padded to a multiple of 4 bytes.
    const std::string numberOfEntries = "\5\0\0\0"s;
    const std::string expected = numberOfEntries + formatAttribute(1, "\1\2\3\4\5\6") +
                                 formatAttribute(2, "\x44\x33\x22\x11") + formatAttribute(3, "abcd\0\0\0\0"s) +
                                 formatAttribute(4, "abc\0"s) + formatAttribute(5, "\0\0\0\0"s);
    ASSERT_EQ(list.listLength(), expected.size());
    EXPECT_EQ(hexText(buffer, expected.size()), hexText(expected.data(), expected.size()));
    EXPECT_EQ(buffer[expected.size()], UNUSED);
}

TEST(AttributeList, ReadsBackAppendedEntries)
{
    // Append an empty value, two numbers and a text, with the tags 1 to 4.
    alignas(4) char buffer[64];
    uint32_t count = 0;
    uint16_t used = LIST_HEADER_SIZE;
    char* end = appendBinaryCharAttribute(&count, buffer + LIST_HEADER_SIZE, 1, nullptr, 0, &used, sizeof buffer);
    end = appendInt16Attribute(&count, end, 2, 0x1122, &used, sizeof buffer);
    end = appendInt64Attribute(&count, end, 3, 0x1122334455667788, &used, sizeof buffer);
    end = appendStringAttribute(&count, end, 4, "abcd", &used, sizeof buffer);
    ASSERT_EQ(end, buffer + used);
    EXPECT_EQ(count, 4u);

    // Read the same entries. Numbers are little-endian.
    const std::string expectedValues[] = {"", "\x22\x11", "\x88\x77\x66\x55\x44\x33\x22\x11", "abcd\0\0\0\0"s};
    char* entry = buffer + LIST_HEADER_SIZE;
    int expectedTag = 1;
    for (const std::string& expected : expectedValues) {
        uint16_t tag, length;
        char* value;
        entry = getNextAttr(entry, &tag, &value, &length);
        EXPECT_EQ(tag, expectedTag);
        EXPECT_EQ(std::string(value, length), expected);
        ++expectedTag;
    }
    EXPECT_EQ(entry, end);
}

TEST(AttributeList, DoesNotChangeIfAnEntryDoesNotFit)
{
    // The buffer has exactly the size that a list with one number needs.
    constexpr uint16_t SIZE = LIST_HEADER_SIZE + ENTRY_HEADER_SIZE + sizeof(uint32_t);
    constexpr uint16_t FIRST_TAG = 7, SECOND_TAG = 8;
    alignas(4) char buffer[SIZE];
    uint32_t count = 0;
    uint16_t used = LIST_HEADER_SIZE;
    char* end = appendInt32Attribute(&count, buffer + LIST_HEADER_SIZE, FIRST_TAG, 1, &used, SIZE);
    ASSERT_EQ(end, buffer + SIZE);

    // A second number does not fit.
    EXPECT_EQ(appendInt32Attribute(&count, end, SECOND_TAG, 1, &used, SIZE), nullptr);
    EXPECT_EQ(count, 1u);
    EXPECT_EQ(used, SIZE);
}

TEST(AttributeList, ReturnsOnlyCompleteEntries)
{
    // A list has two entries, but its header says that there are 1000.
    constexpr uint16_t NUMBER = 10, TEXT = 11, MISSING = 12;  // tags
    constexpr uint16_t TEXT_LENGTH = 8;                       // "port" and four NULs
    alignas(4) uint8_t buffer[64];
    AttributeWriter list(buffer, sizeof buffer);
    list.addNumber64(NUMBER, 5);
    const uint32_t endOfFirst = list.listLength();
    ASSERT_EQ(endOfFirst, LIST_HEADER_SIZE + ENTRY_HEADER_SIZE + sizeof(uint64_t));
    list.addText(TEXT, "port");
    const uint32_t endOfSecond = list.listLength();
    ASSERT_EQ(endOfSecond, endOfFirst + ENTRY_HEADER_SIZE + TEXT_LENGTH);
    storeLe<uint32_t>(buffer, 1000);

    // Cut the list after each number of bytes. Each shorter list has its own buffer of exactly this size, so that the
    // address sanitizer finds reads beyond its end.
    for (uint32_t size = 0; size <= endOfSecond; ++size) {
        const std::vector<uint8_t> shorterList(buffer, buffer + size);
        uint32_t expectedCount = 0;
        if (size >= endOfFirst)
            expectedCount = 1;
        if (size >= endOfSecond)
            expectedCount = 2;
        EXPECT_EQ(countCompleteAttributes(shorterList.data(), shorterList.size()), expectedCount) << size << " bytes";
    }

    // Find the text by its tag. The list has no entry with the tag MISSING.
    Attribute entry;
    ASSERT_TRUE(AttributeReader(buffer, endOfSecond).find(TEXT, entry));
    EXPECT_EQ(entry.length, TEXT_LENGTH);
    EXPECT_FALSE(AttributeReader(buffer, endOfSecond).find(MISSING, entry));
}
