// Helpers for tests of the functions that convert records between host order and network order. A test defines a
// record, and the bytes that must be sent for it.
#pragma once

#include <gtest/gtest.h>

#include <cstring>
#include <string>
#include <string_view>
#include <vector>

using Bytes = std::vector<uint8_t>;

// Expected bytes at an offset of the converted record. The content consists of hexadecimal digits. If textWidth is not
// 0, the content is a text instead, in a field of this width.
struct WirePiece {
    size_t offset;
    std::string_view content;
    size_t textWidth = 0;

    Bytes bytes() const
    {
        if (textWidth) {
            Bytes field(textWidth);
            memcpy(field.data(), content.data(), content.size());
            return field;
        }
        Bytes bytes;
        std::string digits;
        for (char digit : content) {
            if (digit != ' ')
                digits += digit;
            if (digits.size() == 2) {
                bytes.push_back(uint8_t(std::stoi(digits, nullptr, 16)));
                digits.clear();
            }
        }
        return bytes;
    }
};

// Bytes that are not sent have this value in the source record.
constexpr uint8_t NOT_SENT = 0x77;
// Bytes that the conversion must not change have this value in the destination. The two highest bits are the same in
// both values. So the tests also work for a byte of which only these two bits are sent.
constexpr uint8_t UNTOUCHED = 0x66;

// Returns a record whose bytes are all NOT_SENT. The test then sets the fields that are sent.
template <typename Record>
Record emptySample()
{
    Record record;
    memset(&record, NOT_SENT, sizeof record);
    return record;
}

template <typename Record>
Bytes bytesOf(const Record& record)
{
    const uint8_t* const bytes = reinterpret_cast<const uint8_t*>(&record);
    return Bytes(bytes, bytes + sizeof record);
}

// Converts the record into network order, back into host order, and in place. Checks each result. The pieces are the
// bytes that must be sent; the function must not change any other bytes.
template <typename Record, typename Swap>
void expectOnWire(Swap swap, const Record& record, const std::vector<WirePiece>& pieces)
{
    Bytes wire(sizeof record, UNTOUCHED);
    Bytes inPlace(sizeof record, NOT_SENT);
    for (const WirePiece& piece : pieces) {
        const Bytes bytes = piece.bytes();
        ASSERT_LE(piece.offset + bytes.size(), sizeof record);
        std::copy(bytes.begin(), bytes.end(), wire.begin() + ptrdiff_t(piece.offset));
        std::copy(bytes.begin(), bytes.end(), inPlace.begin() + ptrdiff_t(piece.offset));
    }

    Record sent;
    memset(&sent, UNTOUCHED, sizeof sent);
    swap(&sent, &record);
    EXPECT_EQ(bytesOf(sent), wire);

    Record received = emptySample<Record>();
    swap(&received, &sent);
    EXPECT_EQ(bytesOf(received), bytesOf(record));

    swap(&received, &received);
    EXPECT_EQ(bytesOf(received), inPlace);
}

// Like expectOnWire(), for a list that consists of two words and of two copies of the entry.
template <typename List, typename Entry>
void expectListOnWire(void (*swap)(List*, const List*, uint32_t), const Entry& entry, std::vector<WirePiece> pieces)
{
    struct Sample {
        uint32_t head[2];
        Entry entries[2];
    };
    std::vector<WirePiece> both = {{0, "00000002 0A0B0C0D"}};
    for (WirePiece piece : pieces)
        for (size_t place : {offsetof(Sample, entries[0]), offsetof(Sample, entries[1])})
            both.push_back({place + piece.offset, piece.content, piece.textWidth});
    const auto swapTwo = [swap](Sample* to, const Sample* from) {
        swap(reinterpret_cast<List*>(to), reinterpret_cast<const List*>(from), 2);
    };
    expectOnWire(swapTwo, Sample{{2, 0x0A0B0C0D}, {entry, entry}}, both);
}
