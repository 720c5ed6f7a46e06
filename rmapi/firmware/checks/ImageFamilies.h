// A table of the firmware that each family of the older adapters (SLI-3) accepts. The ids say for which adapters a
// program was built (see ProgramId::family()).
#pragma once

#include <string_view>

#include "rmapi/adapters/flash/Images.h"

// Returns 0 if the table contains the lowest byte of the value, and 1 if not. The first byte of the table is the number
// of the ids that follow.
int checkId(int value, const uint8_t* table);

// A list of ids. The constructor expects a text such as "41 43 C0".
struct IdList {
    uint8_t table[8] = {};

    consteval IdList(const char* ids)
    {
        constexpr std::string_view DIGITS = "0123456789ABCDEF";
        constexpr size_t ID_WIDTH = 3;  // two digits and a blank
        const std::string_view text = ids;
        for (size_t i = 0; i < text.size(); i += ID_WIDTH)
            table[++table[0]] = static_cast<uint8_t>(DIGITS.find(text[i]) << 4 | DIGITS.find(text[i + 1]));
    }
    bool contains(uint8_t id) const { return checkId(id, table) == 0; }
    bool accepts(uint8_t id) const { return table[0] == 0 || contains(id); }  // an empty list accepts all ids
};

// This family only accepts signed firmware. It is also the only family that accepts FWC images (see ImageFile.h).
constexpr uint32_t FAMILY_QUENOR = 0xF180;
// This family refuses all files that contain a single program.
constexpr uint32_t FAMILY_WITHOUT_PROGRAMS = 0xF300;
constexpr uint32_t FAMILY_WITH_REVISION_RULE = 0xF800;  // see isRevisionTooNew()

// A row of the table. ImageFile.h explains the kinds of images (AWC, DWC, BWC and FWC).
struct ImageFamily {
    enum FlashLayout : uint8_t {
        FLAT,       // the adapter accepts files with one absolute image, and single programs whose ids are in its row
        FLAT_OPEN,  // like FLAT, but the adapter accepts single programs with any id
        AREAS,      // the adapter accepts files with several absolute images, each for its own area of flash
        KERNEL,     // the adapter accepts only AWC images
    };
    // How the family recognizes its AWC images
    enum KernelRule : uint8_t {
        TYPE,  // by the image type (see GetAbsImageType())
        // By the variant, which GetAbsImageType() reads from the same byte as the type. Some families accept only one
        // variant of a type.
        VARIANT,
        // By the image type. For adapters that were made for a server manufacturer, the variant must match, too.
        OEM_VARIANT,
    };

    uint16_t code;
    FlashLayout flashLayout;
    uint16_t imageType;  // the value that GetAbsImageType() returns for the AWC images of the family
    KernelRule kernelRule;
    // The number of the family in an Sra, the description of a firmware file (see RmFirmware.h). 0 if RM_GetSra() does
    // not support the family.
    uint8_t hbaType;
    // The ids of the accepted programs of each type. With the layout AREAS, `sli2` is also for DWC images, and
    // `bootBios` also for BWC images.
    IdList firmware, bootBios, sli1, sli2, sli3;

    bool isFlat() const { return flashLayout == FLAT || flashLayout == FLAT_OPEN; }
    bool acceptsAllPrograms() const { return flashLayout == FLAT_OPEN; }
    // Returns the accepted ids for a type of programs (a ProgramType), or null if there are none. isOem says that the
    // adapter was made for a server manufacturer.
    const IdList* findAcceptedIds(uint8_t type, bool isOem) const;
    // Returns the number by which the description of a file (Sra::Hba_type) identifies the family. For some types of
    // programs, this number differs from hbaType.
    uint8_t getHbaTypeForProgramType(uint8_t programType) const;
    // Like getHbaTypeForProgramType(), but returns 0 if the family does not accept the id of the program.
    uint8_t getHbaTypeIfProgramIsAccepted(const ProgramId& id, bool isOem) const;
};

const ImageFamily* findImageFamily(uint32_t code);  // returns null if the family is unknown

// The ids of firmware in absolute images, for families without an expansion ROM. Some ids are missing in
// ImageFamily::firmware, because the family accepts such firmware only as a part of an image, and not as a single
// program.
struct FlatImages {
    uint16_t family;
    IdList firmware;
};
inline constexpr FlatImages FLAT_IMAGES[] = {{0x1AE5, "01 02 09 80"}, {0xF700, "11 12 90"},   {0xF800, "21 22 23 A0"},
                                             {0xF900, "41 42 43 C0"}, {0xF085, "B0"},         {0xF095, "D0"},
                                             {0xF980, "61 63 E0"},    {0xF098, "71 72 73 F0"}};

// Returns whether a program is too new for an adapter of FAMILY_WITH_REVISION_RULE. The argument idWord is the first
// word of the program's id. Always returns false for other families.
bool isRevisionTooNew(uint32_t family, uint32_t idWord);
