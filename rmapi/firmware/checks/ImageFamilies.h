// A table of the firmware that each family of the older adapters accepts. In this file, an id is the byte of a program
// id that says for which adapter a program or image was built.
#pragma once

#include <string_view>

#include "rmapi/adapters/flash/Images.h"

// Returns 0 if the table contains the low byte of the value, and 1 otherwise. The first byte of the table is the number
// of ids that follow.
int checkId(int value, const uint8_t* table);

// A list of ids, written as "41 43 C0". An empty list accepts all ids.
struct IdList {
    uint8_t table[8] = {};

    consteval IdList(const char* ids)
    {
        constexpr std::string_view DIGITS = "0123456789ABCDEF";
        const std::string_view text = ids;
        for (size_t i = 0; i < text.size(); i += 3)
            table[++table[0]] = static_cast<uint8_t>(DIGITS.find(text[i]) << 4 | DIGITS.find(text[i + 1]));
    }
    bool contains(uint8_t id) const { return checkId(id, table) == 0; }
    bool accepts(uint8_t id) const { return table[0] == 0 || contains(id); }
};

// This family only accepts signed firmware. It is also the only family that accepts FWC images.
constexpr uint32_t FAMILY_QUENOR = 0xF180;
constexpr uint32_t FAMILY_WITHOUT_PROGRAMS = 0xF300;
constexpr uint32_t FAMILY_WITH_REVISION_RULE = 0xF800;

struct ImageFamily {
    enum FlashLayout : uint8_t {
        FLAT,       // the adapter takes one absolute image, which is written from a fixed address on
        FLAT_OPEN,  // like FLAT, but single programs are accepted with any id
        AREAS,      // each image has its own area; DWC images need an id of sli2, BWC images an id of bootBios
        KERNEL,     // the adapter accepts only AWC images
    };
    // How an AWC image is recognised: by its image type, by its variant byte, or by both if the adapter is from an OEM.
    enum KernelRule : uint8_t { TYPE, VARIANT, OEM_VARIANT };

    uint16_t code;
    FlashLayout flashLayout;
    uint16_t imageType;  // the value that GetAbsImageType() returns for its AWC images
    KernelRule kernelRule;
    uint8_t hbaType;  // the value of Hba_type in an Sra; 0 if RM_GetSra() does not support the family
    IdList firmware, bootBios, sli1, sli2, sli3;

    bool isFlat() const { return flashLayout == FLAT || flashLayout == FLAT_OPEN; }
    // Returns the ids that the family accepts for a type of program. Null for types with which an adapter never starts.
    const IdList* findAcceptedIds(uint8_t type, bool oem) const;
    // Returns hbaTypeOf() the program's type if the family accepts the id of the program, and 0 otherwise.
    uint8_t findVerifiedHbaType(const ProgramId& id, bool oem) const;
    // Returns the Hba_type of an Sra for programs of this type.
    uint8_t hbaTypeOf(uint8_t type) const;
};

const ImageFamily* findImageFamily(uint32_t code);  // null if the family is unknown

// Absolute images for families without an expansion ROM. An image shows for which family it was built, either by its
// image type or by the id of the firmware in it. Some of these ids are only accepted in an image, and not as a single
// program.
struct FlatImages {
    uint16_t family;
    IdList firmware;
};
inline constexpr FlatImages FLAT_IMAGES[] = {{0x1AE5, "01 02 09 80"}, {0xF700, "11 12 90"},   {0xF800, "21 22 23 A0"},
                                             {0xF900, "41 42 43 C0"}, {0xF085, "B0"},         {0xF095, "D0"},
                                             {0xF980, "61 63 E0"},    {0xF098, "71 72 73 F0"}};

// Returns whether a program has a revision that is too new for FAMILY_WITH_REVISION_RULE. Always false for other
// families.
bool isRevisionTooNew(uint32_t family, uint32_t idWord);
