// The forms of boot settings differ in values. Each has a table of its items, which gives the initial record, reading,
// writing and validation.
#pragma once

#include <algorithm>
#include <span>

#include "RmBoot.h"

// How values stand in an image. Where several rows have one value, the first is written.
struct Coding {
    struct Row {
        int32_t value;
        uint32_t code;
    };
    std::span<const Row> rows;
    uint32_t otherCode = 0;  // for values without a row
    int32_t otherValue = 0;  // for codes without a row
};

// Bits of the little-endian number that begins at a byte of an image.
struct Place {
    enum Kind : uint8_t { ELSEWHERE, FLAG, NUMBER, CODE };
    Kind kind = ELSEWHERE;
    uint8_t offset = 0;
    uint32_t mask = 0;
    const Coding* coding = nullptr;

    int32_t load(const uint8_t* image) const;
    void store(uint8_t* image, int32_t value) const;  // into bits that are clear
};

constexpr Place flagAt(uint8_t offset, uint32_t mask)
{
    return {Place::FLAG, offset, mask};
}
constexpr Place numberAt(uint8_t offset, uint32_t mask)
{
    return {Place::NUMBER, offset, mask};
}
constexpr Place codeAt(uint8_t offset, uint32_t mask, const Coding& coding)
{
    return {Place::CODE, offset, mask, &coding};
}

constexpr uint32_t DID_BITS = 0xFFFFFF;

struct Limits {
    int32_t max;  // as records tell it
    int32_t min = 0;
    int32_t usual = 0;
    uint32_t largest = uint32_t(max);  // that is accepted
    bool mayNotApply = false;

    bool allow(int32_t value) const
    {
        return (uint32_t(value) >= uint32_t(min) && uint32_t(value) <= largest) ||
               (mayNotApply && value == BOOT_NOT_APPLICABLE);
    }
};

constexpr Limits ON_OR_OFF{1}, FOUR_CHOICES{3};
// What these three may be depends on the port and on each other: see isValidLink.
constexpr Limits SPEEDS{.max = 8, .largest = UINT32_MAX}, TOPOLOGIES{.max = 3, .largest = UINT32_MAX},
    LOOP_ADDRESSES{.max = 239, .largest = UINT32_MAX};

template <typename Record>
struct Item {
    RM_BOOT_PARAM Record::*member;
    Limits limits;
    Place place = {};
};

template <typename Record>
using Items = std::type_identity_t<std::span<const Item<Record>>>;

template <typename Record>
void initItems(Record& record, Items<Record> items)
{
    record = {};
    for (const Item<Record>& item : items)
        record.*item.member = {.Default = item.limits.usual, .Min = item.limits.min, .Max = item.limits.max};
}

template <typename Record>
void loadItems(Record& record, Items<Record> items, const uint8_t* image)
{
    record.Configured = 1;
    for (const Item<Record>& item : items)
        if (item.place.kind != Place::ELSEWHERE)
            (record.*item.member).Value = item.place.load(image);
}

template <typename Record>
void storeItems(const Record& record, Items<Record> items, uint8_t* image)
{
    for (const Item<Record>& item : items)
        item.place.store(image, (record.*item.member).Value);
}

template <typename Record>
bool areValidItems(const Record& record, Items<Record> items)
{
    return std::ranges::all_of(
        items, [&](const Item<Record>& item) { return item.limits.allow((record.*item.member).Value); });
}

// The x86 and the OpenBoot form code speeds alike.
inline constexpr Coding::Row SPEED_CODES[] = {{0, 0}, {1, 1}, {2, 2}, {4, 4}, {8, 8}, {16, 17}, {32, 20}, {64, 23}};

// An image begins with the four characters of its signature.
bool isSigned(const uint8_t* image, const char* signature);
void beginImage(uint8_t* image, size_t size, const char* signature, uint8_t fill = 0);
