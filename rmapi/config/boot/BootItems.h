// The forms of boot settings differ in values. Each has a table of its items, which gives the initial record, reading,
// writing and validation.
#pragma once

#include <algorithm>
#include <span>

#include "RmBoot.h"

// How values stand in an image. Where several rows have one value, the first is written.
struct CodeTable {
    struct Row {
        int32_t value;
        uint32_t code;
    };
    std::span<const Row> rows;
    uint32_t defaultCode = 0;  // for values without a row
    int32_t defaultValue = 0;  // for codes without a row
};

// Bits of the little-endian number that begins at a byte of an image.
struct ImageField {
    enum Kind : uint8_t { NOT_IN_IMAGE, FLAG, NUMBER, CODE };
    Kind kind = NOT_IN_IMAGE;
    uint8_t offset = 0;
    uint32_t mask = 0;
    const CodeTable* codeTable = nullptr;

    int32_t load(const uint8_t* image) const;
    void store(uint8_t* image, int32_t value) const;  // into bits that are clear
};

constexpr ImageField flagAt(uint8_t offset, uint32_t mask)
{
    return {ImageField::FLAG, offset, mask};
}
constexpr ImageField numberAt(uint8_t offset, uint32_t mask)
{
    return {ImageField::NUMBER, offset, mask};
}
constexpr ImageField codeAt(uint8_t offset, uint32_t mask, const CodeTable& codeTable)
{
    return {ImageField::CODE, offset, mask, &codeTable};
}

constexpr uint32_t DID_MASK = 0xFFFFFF;

struct Limits {
    int32_t max;  // as records tell it
    int32_t min = 0;
    int32_t defaultValue = 0;
    uint32_t acceptedMax = uint32_t(max);  // that is accepted
    bool acceptsNotApplicable = false;

    bool allows(int32_t value) const
    {
        return (uint32_t(value) >= uint32_t(min) && uint32_t(value) <= acceptedMax) ||
               (acceptsNotApplicable && value == BOOT_NOT_APPLICABLE);
    }
};

constexpr Limits ON_OR_OFF{1}, FOUR_CHOICES{3};
// What these three may be depends on the port and on each other: see isValidLink.
constexpr Limits SPEED_LIMITS{.max = 8, .acceptedMax = UINT32_MAX}, TOPOLOGY_LIMITS{.max = 3, .acceptedMax = UINT32_MAX},
    LOOP_ADDRESS_LIMITS{.max = 239, .acceptedMax = UINT32_MAX};

template <typename Record>
struct BootItem {
    RM_BOOT_PARAM Record::*member;
    Limits limits;
    ImageField field = {};
};

template <typename Record>
using BootItems = std::type_identity_t<std::span<const BootItem<Record>>>;

template <typename Record>
void initItems(Record& record, BootItems<Record> items)
{
    record = {};
    for (const BootItem<Record>& item : items)
        record.*item.member = {.Default = item.limits.defaultValue, .Min = item.limits.min, .Max = item.limits.max};
}

template <typename Record>
void loadItems(Record& record, BootItems<Record> items, const uint8_t* image)
{
    record.Configured = 1;
    for (const BootItem<Record>& item : items)
        if (item.field.kind != ImageField::NOT_IN_IMAGE)
            (record.*item.member).Value = item.field.load(image);
}

template <typename Record>
void storeItems(const Record& record, BootItems<Record> items, uint8_t* image)
{
    for (const BootItem<Record>& item : items)
        item.field.store(image, (record.*item.member).Value);
}

template <typename Record>
bool areValidItems(const Record& record, BootItems<Record> items)
{
    return std::ranges::all_of(
        items, [&](const BootItem<Record>& item) { return item.limits.allows((record.*item.member).Value); });
}

// The x86 and the OpenBoot form code speeds alike.
inline constexpr CodeTable::Row SPEED_CODES[] = {{0, 0}, {1, 1}, {2, 2}, {4, 4}, {8, 8}, {16, 17}, {32, 20}, {64, 23}};

// An image begins with the four characters of its signature.
bool hasSignature(const uint8_t* image, const char* signature);
void initImage(uint8_t* image, size_t size, const char* signature, uint8_t fill = 0);
