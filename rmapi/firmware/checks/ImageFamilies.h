// What each family of the older adapters takes. An id is the byte of a program id that tells what a program, or an
// image, was built for.
#pragma once

#include <string_view>

#include "rmapi/adapters/flash/Images.h"

// 0 when the low byte of the value is one of a table's entries, whose number stands before them; else 1.
int checkId(int value, const uint8_t* table);

// Written as "41 43 C0". One without entries takes any id.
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

constexpr uint32_t FAMILY_QUENOR = 0xF180;  // it takes only signed firmware, and alone takes FWC images
constexpr uint32_t FAMILY_WITHOUT_PROGRAMS = 0xF300;
constexpr uint32_t FAMILY_WITH_REVISION_RULE = 0xF800;

struct ImageFamily {
    enum FlashLayout : uint8_t {
        FLAT,       // one image is written from a fixed base on
        FLAT_OPEN,  // the same, but a single program is written whatever its id
        AREAS,      // AWC images; DWC images with the ids of its SLI-2 overlay; BWC images with those of its boot BIOS
        KERNEL,     // only AWC images
    };
    // How an AWC image is told: by its image type, by the variant byte, by both on an OEM's adapter.
    enum KernelRule : uint8_t { TYPE, VARIANT, OEM_VARIANT };

    uint16_t code;
    FlashLayout flashLayout;
    uint16_t imageType;  // of its AWC images, as GetAbsImageType tells it
    KernelRule kernelRule;
    uint8_t hbaType;  // as an Sra tells it; 0: no file is verified for the family
    IdList firmware, bootBios, sli1, sli2, sli3;

    bool isFlat() const { return flashLayout == FLAT || flashLayout == FLAT_OPEN; }
    // Null for programs that an adapter never starts with.
    const IdList* findAcceptedIds(uint8_t type, bool oem) const;
    // The type of adapter that a program is verified for: hbaTypeOf its type, or 0 when no list names it.
    uint8_t findVerifiedHbaType(const ProgramId& id, bool oem) const;
    uint8_t hbaTypeOf(uint8_t type) const;
};

const ImageFamily* findImageFamily(uint32_t code);  // null for one that is not known

// An image for a fixed base tells the family that it was built for: by its image type, or by the id of the firmware in
// it. Not each of these ids is taken as a single program too.
struct FlatImages {
    uint16_t family;
    IdList firmware;
};
inline constexpr FlatImages FLAT_IMAGES[] = {{0x1AE5, "01 02 09 80"}, {0xF700, "11 12 90"},   {0xF800, "21 22 23 A0"},
                                             {0xF900, "41 42 43 C0"}, {0xF085, "B0"},         {0xF095, "D0"},
                                             {0xF980, "61 63 E0"},    {0xF098, "71 72 73 F0"}};

// Revisions that are too new for FAMILY_WITH_REVISION_RULE.
bool isRevisionTooNew(uint32_t family, uint32_t idWord);
