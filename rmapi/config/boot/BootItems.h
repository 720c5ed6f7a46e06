// Describes the boot settings for the x86 BIOS, EFI and OpenBoot in tables: where the adapter stores a setting, and
// which values are valid.
#pragma once

#include <algorithm>
#include <span>

#include "RmBoot.h"

// Converts the values of a setting into the codes of the adapter, and back. If several rows have the same value, a
// write uses the first row.
struct CodeTable {
    struct Row {
        int32_t value;
        uint32_t code;
    };
    std::span<const Row> rows;
    uint32_t defaultCode = 0;  // the code for a value that is not in the table
    int32_t defaultValue = 0;  // the value for a code that is not in the table
};

// The place of a setting in the image of a region: the bits of `mask` in the little-endian number at `offset`.
struct ImageField {
    enum Kind : uint8_t { NOT_IN_IMAGE, FLAG, NUMBER, CODE };
    Kind kind = NOT_IN_IMAGE;
    uint8_t offset = 0;
    uint32_t mask = 0;
    const CodeTable* codeTable = nullptr;

    int32_t load(const uint8_t* image) const;
    // Writes a value into an image, in which the bits of this field must still be zero.
    void storeInImage(uint8_t* image, int32_t value) const;
};

constexpr ImageField flagAt(uint8_t offset, uint32_t mask)
{
    return {ImageField::FLAG, offset, mask};
}
constexpr ImageField numberAt(uint8_t offset, uint32_t mask)
{
    return {ImageField::NUMBER, offset, mask};
}
// The codes are not shifted: for the mask 0x0C, they are 0x00, 0x04, 0x08 and 0x0C.
constexpr ImageField codeAt(uint8_t offset, uint32_t mask, const CodeTable& codeTable)
{
    return {ImageField::CODE, offset, mask, &codeTable};
}

constexpr uint32_t BYTE_MASK = 0xFF;
constexpr uint32_t DID_MASK = 0xFFFFFF;

// The values that a setting can have.
struct Limits {
    int32_t max;  // the maximum that the caller receives in RM_BOOT_PARAM::Max
    int32_t min = 0;
    int32_t defaultValue = 0;
    uint32_t acceptedMax = uint32_t(max);  // the largest valid value; some settings accept larger values than `max`
    bool acceptsNotApplicable = false;

    bool allows(int32_t value) const
    {
        return (uint32_t(value) >= uint32_t(min) && uint32_t(value) <= acceptedMax) ||
               (acceptsNotApplicable && value == BOOT_NOT_APPLICABLE);
    }
};

constexpr Limits ON_OR_OFF{1}, FOUR_CHOICES{3};
// The speed, the topology and the loop address depend on each other, so areValidLinkSettings() checks them together.
// Therefore `acceptedMax` lets every value pass. Callers only receive `max` as information, in RM_BOOT_PARAM::Max.
constexpr Limits SPEED_LIMITS{.max = 8, .acceptedMax = UINT32_MAX},
    TOPOLOGY_LIMITS{.max = 3, .acceptedMax = UINT32_MAX}, LOOP_ADDRESS_LIMITS{.max = 239, .acceptedMax = UINT32_MAX};

// A row of the table: a setting, its valid values, and its place in the flash region.
template <typename Record>
struct BootSetting {
    RM_BOOT_PARAM Record::*member;
    Limits limits;
    ImageField field = {};
};

// The table of all settings. Callers of the functions below can pass the table as an array, because `type_identity_t`
// makes the compiler deduce the type `Record` only from the first argument.
template <typename Record>
using BootSettingsTable = std::type_identity_t<std::span<const BootSetting<Record>>>;

// Clears the record, and fills in the default, the minimum and the maximum of each setting.
template <typename Record>
void clearSettingsAndSetLimits(Record& record, BootSettingsTable<Record> settings)
{
    record = {};
    for (const BootSetting<Record>& setting : settings)
        record.*setting.member = {
            .Default = setting.limits.defaultValue, .Min = setting.limits.min, .Max = setting.limits.max};
}

// Reads the settings from the image of a region. A setting that is not in the image keeps its value.
template <typename Record>
void loadSettingsFromImage(Record& record, BootSettingsTable<Record> settings, const uint8_t* image)
{
    record.Configured = 1;
    for (const BootSetting<Record>& setting : settings)
        if (setting.field.kind != ImageField::NOT_IN_IMAGE)
            (record.*setting.member).Value = setting.field.load(image);
}

template <typename Record>
void storeSettingsInImage(const Record& record, BootSettingsTable<Record> settings, uint8_t* image)
{
    for (const BootSetting<Record>& setting : settings)
        setting.field.storeInImage(image, (record.*setting.member).Value);
}

template <typename Record>
bool areValidSettings(const Record& record, BootSettingsTable<Record> settings)
{
    return std::ranges::all_of(settings, [&](const BootSetting<Record>& setting) {
        return setting.limits.allows((record.*setting.member).Value);
    });
}

// The speeds in Gbit/s, and the codes for them in the settings for the x86 BIOS and for OpenBoot.
inline constexpr CodeTable::Row SPEED_CODES[] = {{0, 0}, {1, 1}, {2, 2}, {4, 4}, {8, 8}, {16, 17}, {32, 20}, {64, 23}};

// Each image begins with a signature of four characters. initRegionImageWithSignature() fills all bytes after the
// signature with `fill`.
bool hasSignature(const uint8_t* image, const char* signature);
void initRegionImageWithSignature(uint8_t* image, size_t size, const char* signature, uint8_t fill = 0);
