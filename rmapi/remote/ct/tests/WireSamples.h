// Helpers for tests of the functions that convert records between host order and network order. A test defines a
// record, and the bytes that are expected for it.
#pragma once

#include <gtest/gtest.h>

#include <cstring>
#include <string>
#include <string_view>
#include <vector>

using Bytes = std::vector<uint8_t>;

// Converts hexadecimal digits to bytes. Blanks between the digits are ignored.
inline Bytes parseBytes(std::string_view text)
{
    Bytes bytes;
    std::string digits;
    for (char digit : text) {
        if (digit != ' ')
            digits += digit;
        if (digits.size() == 2) {
            bytes.push_back(uint8_t(std::stoi(digits, nullptr, 16)));
            digits.clear();
        }
    }
    return bytes;
}

// One part of a record in network order. The parts of a record follow each other without gaps. Most parts are written
// as hexadecimal digits.
struct WirePart {
    WirePart(const char* digits) : bytes(parseBytes(digits)) {}
    WirePart(const std::string& digits) : bytes(parseBytes(digits)) {}
    WirePart(Bytes content, bool isPartConverted) : bytes(std::move(content)), isConverted(isPartConverted) {}

    Bytes bytes;
    bool isConverted = true;
};
using WireParts = std::vector<WirePart>;
constexpr bool IS_CONVERTED = true;

// A text that is sent in a field of this width, followed by zeros.
inline WirePart textField(std::string_view text, size_t width)
{
    Bytes field(width);
    memcpy(field.data(), text.data(), text.size());
    return {field, IS_CONVERTED};
}

// Bytes that all have the same value.
inline WirePart repeatedByte(size_t size, uint8_t value)
{
    return {Bytes(size, value), IS_CONVERTED};
}

// Bytes of the record that are not converted, for example spare fields. The destination keeps their values.
inline WirePart notConverted(size_t size)
{
    return {Bytes(size), !IS_CONVERTED};
}

inline WireParts operator+(WireParts parts, const WireParts& more)
{
    parts.insert(parts.end(), more.begin(), more.end());
    return parts;
}

// The value of all bytes that a test does not set in the source record.
constexpr uint8_t UNSET_IN_SOURCE = 0x77;
// The value of all bytes of the destination before the conversion. Bytes that are not converted must keep this value.
//
// The two highest bits must be the same as in UNSET_IN_SOURCE, because only these bits of _RM_ISCSI_TARGET::flags are
// sent. Otherwise, this byte would change in tests that do not set it.
constexpr uint8_t UNSET_IN_DESTINATION = 0x66;

// Returns a record whose bytes are all UNSET_IN_SOURCE. The test then sets the fields that are converted.
template <typename Record>
Record makeUnsetRecord()
{
    Record record;
    memset(&record, UNSET_IN_SOURCE, sizeof record);
    return record;
}

template <typename Record>
Bytes bytesOf(const Record& record)
{
    const uint8_t* const bytes = reinterpret_cast<const uint8_t*>(&record);
    return Bytes(bytes, bytes + sizeof record);
}

// Tests a function that converts a record into network order, back into host order, and in place. `swap` must change
// only the parts of the record that are converted. All other bytes of `record` must be UNSET_IN_SOURCE.
template <typename Record, typename Swap>
void expectOnWire(Swap swap, const Record& record, const WireParts& parts)
{
    // Build the expected bytes: after the conversion into network order, and after the conversion in place.
    Bytes wire(sizeof record, UNSET_IN_DESTINATION);
    Bytes inPlace(sizeof record, UNSET_IN_SOURCE);
    size_t offset = 0;
    for (const WirePart& part : parts) {
        ASSERT_LE(offset + part.bytes.size(), sizeof record) << "the parts are longer than the record";
        if (part.isConverted) {
            std::copy(part.bytes.begin(), part.bytes.end(), wire.begin() + ptrdiff_t(offset));
            std::copy(part.bytes.begin(), part.bytes.end(), inPlace.begin() + ptrdiff_t(offset));
        }
        offset += part.bytes.size();
    }

    Record sent;
    memset(&sent, UNSET_IN_DESTINATION, sizeof sent);
    swap(&sent, &record);
    EXPECT_EQ(bytesOf(sent), wire) << "after the conversion into network order";

    Record received = makeUnsetRecord<Record>();
    swap(&received, &sent);
    EXPECT_EQ(bytesOf(received), bytesOf(record)) << "after the conversion back into host order";

    // Convert `received` in place. It is in host order again, and its unconverted bytes are still UNSET_IN_SOURCE.
    swap(&received, &received);
    EXPECT_EQ(bytesOf(received), inPlace) << "after the conversion in place";
}

// Like expectOnWire(), for a list that contains two copies of `entry`. `entryParts` may leave out unconverted bytes at
// the end of the entry.
template <typename List, typename Entry>
void expectListOnWire(void (*swap)(List*, const List*, uint32_t), const Entry& entry, WireParts entryParts)
{
    struct Sample {
        uint32_t head[2];
        Entry entries[2];
    };
    constexpr uint32_t ENTRY_COUNT = 2;
    size_t restOfEntry = sizeof entry;
    for (const WirePart& part : entryParts)
        restOfEntry -= part.bytes.size();
    entryParts.push_back(notConverted(restOfEntry));
    const auto swapTwo = [swap](Sample* to, const Sample* from) {
        swap(reinterpret_cast<List*>(to), reinterpret_cast<const List*>(from), ENTRY_COUNT);
    };
    expectOnWire(swapTwo, Sample{{ENTRY_COUNT, 0x0A0B0C0D}, {entry, entry}},
                 WireParts{"00000002 0A0B0C0D"} + entryParts + entryParts);
}
