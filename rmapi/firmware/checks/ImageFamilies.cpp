#include "rmapi/firmware/checks/ImageFamilies.h"

#include <algorithm>

namespace {

using enum ImageFamily::FlashLayout;
using enum ImageFamily::KernelRule;

constexpr IdList ANY = "";
constexpr IdList BOOT_11 = "11 12 13 14 15 16";
constexpr IdList BOOT_19 = "19 1A 1B 1D 1E 1F";
constexpr IdList BOOT_21 = "21 22 23 24 25 26";
constexpr IdList BOOT_31 = "31 32 33 35 36";
constexpr IdList BOOT_39 = "39 3A 3B 3D 3E 3F";
constexpr IdList BOOT_41 = "41 42 43 44 45 46";
constexpr IdList BOOT_51 = "51 52 53 55 56";
constexpr IdList BOOT_59 = "59 5A 5B 5D 5E 5F";
constexpr IdList BOOT_61 = "61 62 63 64 65 66 67";
constexpr IdList BOOT_71 = "71 72 73 75 76 77";
constexpr IdList BOOT_79 = "79 7A 7B 7D 7E 7F";
constexpr IdList BOOT_81 = "81 82 83 85 86 87";
constexpr IdList BOOT_91 = "91 92 93 95 96 97";
constexpr IdList BOOT_A1 = "A1 A2 A3 A5 A6 A7";
constexpr IdList BOOT_A9 = "A9 AA AB AD AE AF";
constexpr IdList BOOT_B1 = "B1 B2 B3 B5 B6 B7";
constexpr IdList BOOT_C1 = "C1 C2 C3 C5 C6 C7";
constexpr IdList BOOT_D1 = "D1 D2 D3 D5 D6 D7";
constexpr IdList BOOT_E1 = "E1 E2 E3 E5 E6 E7";
constexpr IdList BOOT_F1 = "F1 F2 F3 F5 F6 F7";
constexpr IdList OVERLAY_21 = "21 22 23 2A 2B";
constexpr IdList OVERLAY_81 = "81 83 8A 8B 8C";

// The columns are the members of ImageFamily (see ImageFamilies.h).
//
// clang-format off
constexpr ImageFamily FAMILIES[] = {
//   family  flash      AWC type and rule    Hba   ids: firmware  boot BIOS   SLI-1       SLI-2          SLI-3
    {0x1AE5, FLAT,      0x1AE5, TYPE,        0x01, "01 02 09 80", "01",       "01 09",    "01 09 0A",    ANY},
    {0x338F, AREAS,     0xF100, TYPE,        0x2E, "78",          BOOT_79,    ANY,        "74",          "74"},
    {0xE100, AREAS,     0xE100, TYPE,        0x2F, "A1",          BOOT_A1,    ANY,        ANY,           "A1"},
    {0xE10A, AREAS,     0xE100, TYPE,        0x2F, "A1",          BOOT_A1,    ANY,        ANY,           "A1"},
    {0xE10C, AREAS,     0xE100, TYPE,        0x2F, "A1",          BOOT_A1,    ANY,        ANY,           "A1"},
    {0xE131, AREAS,     0xE100, TYPE,        0x2F, "A1",          BOOT_A1,    ANY,        ANY,           "A1"},
    {0xF011, AREAS,     0xF011, TYPE,        0x29, "48",          "49 4D 4E", ANY,        "42",          "42"},
    {0xF015, AREAS,     0xF015, TYPE,        0x28, "28",          "29 2D 2E", ANY,        "29",          "29"},
    {0xF085, FLAT,      0xF085, TYPE,        0x06, "B0",          BOOT_31,    "31",       "31",          ANY},
    {0xF095, FLAT,      0xF095, TYPE,        0x0A, "D0",          BOOT_51,    "51",       "51",          ANY},
    {0xF098, AREAS,     0xF098, TYPE,        0x0C, "F0",          BOOT_71,    "71",       "71",          ANY},
    {0xF0A1, AREAS,     0xF0A1, TYPE,        0x13, "B2 B8",       BOOT_B1,    "B2",       "B2",          "B2"},
    {0xF0A5, AREAS,     0xF0A5, TYPE,        0x11, "98",          BOOT_91,    "91",       "91",          "91"},
    {0xF0D1, AREAS,     0xF0D1, TYPE,        0x17, "A8",          BOOT_A9,    "A2",       "A2",          "A2"},
    {0xF0D5, AREAS,     0xF0D5, TYPE,        0x16, "D8",          BOOT_D1,    "D1",       "D1",          "D1"},
    {0xF0E1, AREAS,     0xF0E1, TYPE,        0x1B, "18",          BOOT_19,    "12",       "12",          "12"},
    {0xF0E5, AREAS,     0xF0E5, TYPE,        0x1A, "F8",          BOOT_F1,    "F1",       "F1",          "F1"},
    {0xF0F5, AREAS,     0xF0F5, TYPE,        0x21, "38",          BOOT_39,    "32",       "32",          "32"},
    {0xF0F6, AREAS,     0xF0F5, TYPE,        0x21, "38",          BOOT_39,    "32",       "32",          "32"},
    {0xF0F7, AREAS,     0xF0F5, TYPE,        0x21, "38",          BOOT_39,    "32",       "32",          "32"},
    {0xF100, AREAS,     0xF100, TYPE,        0x27, "78",          BOOT_79,    ANY,        "73",          "73"},
    {0xF104, AREAS,     0xF100, TYPE,        0x27, "78",          BOOT_79,    ANY,        "73",          "73"},
    {0xF10A, AREAS,     0xF100, TYPE,        0x27, "78",          BOOT_79,    ANY,        "73",          "73"},
    {0xF10B, AREAS,     0xF100, TYPE,        0x2E, "78",          BOOT_79,    ANY,        "79",          "79"},
    {0xF111, AREAS,     0xF100, TYPE,        0x27, "78",          BOOT_79,    ANY,        "73",          "73"},
    {0xF112, AREAS,     0xF100, TYPE,        0x27, "78",          BOOT_79,    ANY,        "73",          "73"},
    {0xF180, AREAS,     0xF180, TYPE,        0x2B, "72",          BOOT_79,    ANY,        "73",          "72"},
    {0xF185, FLAT_OPEN, 0xF085, TYPE,        0x06, "B0",          BOOT_31,    "31",       "31",          ANY},
    {0xF295, FLAT,      0xF095, TYPE,        0x0A, "D0",          BOOT_51,    "51",       "51",          ANY},
    {0xF300, FLAT_OPEN, 0xF300, TYPE,        0,    ANY,           ANY,        ANY,        ANY,           ANY},
    {0xF700, FLAT,      0xF700, TYPE,        0x03, "11 12 90",    BOOT_11,    "11",       "11 1A",       ANY},
    {0xF800, FLAT,      0xF800, TYPE,        0x04, "21 22 23 A0", BOOT_21,    "21 22 23", OVERLAY_21,    ANY},
    {0xF802, FLAT,      0xF800, TYPE,        0x04, "21 22 23 A0", BOOT_21,    "21 22 23", "21 22 23",    ANY},
    {0xF900, FLAT,      0xF900, TYPE,        0x07, "41 43 C0",    BOOT_41,    "41 43",    "41 43 4A 4B", ANY},
    {0xF902, FLAT,      0xF900, TYPE,        0x07, "41 43 C0",    BOOT_41,    "41 43",    "41 43 4A 4B", ANY},
    {0xF912, FLAT_OPEN, 0xF095, TYPE,        0x0A, "D0",          BOOT_51,    "51",       "51",          ANY},
    {0xF980, AREAS,     0xF980, TYPE,        0x0D, "63 E0",       BOOT_61,    "63",       "63 6B 6C",    ANY},
    {0xF98D, AREAS,     0xF980, TYPE,        0x0E, "61 E0",       BOOT_61,    "61",       "61 6A",       ANY},
    {0xFA00, AREAS,     0xFA00, TYPE,        0x0F, "81 83 88",    BOOT_81,    "81 83",    OVERLAY_81,    OVERLAY_81},
    {0xFA0D, AREAS,     0xFA00, TYPE,        0x0F, "81 83 88",    BOOT_81,    "81 83",    OVERLAY_81,    OVERLAY_81},
    {0xFB00, KERNEL,    0xFB00, TYPE,        0,    ANY,           ANY,        ANY,        ANY,           ANY},
    {0xFC00, AREAS,     0xFA00, TYPE,        0x1C, "81 83 88",    "84",       "81 83",    OVERLAY_81,    OVERLAY_81},
    {0xFC10, AREAS,     0xFD00, VARIANT,     0x1D, "C3 C8",       "C4",       "C3",       "C3",          "C3"},
    {0xFC1D, AREAS,     0xFD00, VARIANT,     0x1E, "C1 C8",       "C4",       "C1",       "C1",          "C1"},
    {0xFC20, AREAS,     0xFE00, VARIANT,     0x1F, "E3 E8",       "E4",       "E3",       "E3",          "E3"},
    {0xFC2D, AREAS,     0xFE00, VARIANT,     0x20, "E1 E8",       "E4",       "E1",       "E1",          "E1"},
    {0xFC40, AREAS,     0xF100, TYPE,        0x2A, "78",          "7C",       ANY,        "73",          "73"},
    {0xFC50, AREAS,     0xE100, TYPE,        0x30, "A1",          "A4",       ANY,        ANY,           "A1"},
    {0xFD00, AREAS,     0xFD00, OEM_VARIANT, 0x14, "C1 C3 C8",    BOOT_C1,    "C3",       "C3 CB",       "C3 CB CC"},
    {0xFD0D, AREAS,     0xFD00, OEM_VARIANT, 0x15, "C1 C3 C8",    BOOT_C1,    "C1",       "C1",          "C1 CB CC"},
    {0xFD11, AREAS,     0xFD00, VARIANT,     0x22, "C3 C8",       BOOT_C1,    "C3",       "C3",          "C3"},
    {0xFD12, AREAS,     0xFD00, VARIANT,     0x23, "C1 C8",       BOOT_C1,    "C1",       "C1",          "C1"},
    {0xFDA5, AREAS,     0xF0A5, TYPE,        0x11, "98",          BOOT_91,    "91",       "91",          "91"},
    {0xFE00, AREAS,     0xFE00, OEM_VARIANT, 0x19, "E3 E8",       BOOT_E1,    "E3",       "E3 EA EB EC", "E3 EA EB EC"},
    {0xFE04, AREAS,     0xFE00, VARIANT,     0x26, "E1 E8",       BOOT_E1,    "E1",       "EB",          "EB"},
    {0xFE05, AREAS,     0xFE05, TYPE,        0x2C, "50",          BOOT_59,    ANY,        "53",          "53"},
    {0xFE0D, AREAS,     0xFE00, OEM_VARIANT, 0x18, "E1 E8",       BOOT_E1,    "E1",       "E1 EA EB EC", "E1 EA EB EC"},
    {0xFE11, AREAS,     0xFE00, VARIANT,     0x24, "E3 E8",       BOOT_E1,    "E3",       "E3",          "E3"},
    {0xFE12, AREAS,     0xFE00, VARIANT,     0x25, "E1 E8",       BOOT_E1,    "E1",       "E1",          "E1"},
    {0xFED5, AREAS,     0xFE05, TYPE,        0x2D, "50",          BOOT_59,    ANY,        "59",          "59"},
};
// clang-format on

// The ids of the SLI-3 overlays for adapters that were made for a server manufacturer (OEM). For these adapters, they
// replace the SLI-3 ids in FAMILIES.
constexpr struct {
    uint16_t family;
    IdList ids;
} OEM_SLI3[] = {{0xF100, "73 7C"},       {0xF10A, "73 7C"},          {0xFD00, "CD C3 CB CC"},
                {0xFD0D, "CE C1 CB CC"}, {0xFE00, "ED E3 EA EB EC"}, {0xFE0D, "EE E1 EA EB EC"}};

// Replaces values in a row of the table FAMILIES, for programs of one type. This only affects an Sra, the description
// of a firmware file that RM_GetSra() returns (see RmFirmware.h).
struct FamilyOverride {
    uint16_t family;
    uint8_t type;      // the ProgramType for which the values are replaced
    uint8_t hbaType;   // replaces ImageFamily::hbaType
    IdList ids = ANY;  // replaces the accepted ids; ANY means that the ids in the table are valid
};
constexpr FamilyOverride FAMILY_OVERRIDES[] = {
    {0xF185, PROGRAM_SLI2, 0x05, "39"}, {0xF802, PROGRAM_SLI2, 0x04, OVERLAY_21},
    {0xF98D, PROGRAM_BOOT_BIOS, 0x0D},  {0xFC00, PROGRAM_FIRMWARE, 0x0F},
    {0xFC00, PROGRAM_SLI1, 0x0F},       {0xFC00, PROGRAM_SLI2, 0x0F},
    {0xFC00, PROGRAM_SLI3, 0x0F},
};

// Returns the values that replace those in the table FAMILIES for programs of this type. Returns null if the values in
// the table are valid.
const FamilyOverride* findFamilyOverride(uint16_t family, uint8_t type)
{
    const auto found =
        std::ranges::find_if(FAMILY_OVERRIDES, [&](auto& row) { return row.family == family && row.type == type; });
    return found == std::end(FAMILY_OVERRIDES) ? nullptr : found;
}

}  // namespace

// Returns 0 if the table contains the value. The first byte of the table is the number of its values.
int checkId(int value, const uint8_t* table)
{
    return std::count(table + 1, table + 1 + table[0], static_cast<uint8_t>(value)) == 0;
}

const ImageFamily* findImageFamily(uint32_t code)
{
    const auto found = std::ranges::find(FAMILIES, code, &ImageFamily::code);
    return found == std::end(FAMILIES) ? nullptr : found;
}

const IdList* ImageFamily::findAcceptedIds(uint8_t type, bool isOem) const
{
    switch (type) {
        case PROGRAM_FIRMWARE:
            return &firmware;
        case PROGRAM_BOOT_BIOS:
            return &bootBios;
        case PROGRAM_SLI1:
            return &sli1;
        case PROGRAM_SLI2:
            return &sli2;
        case PROGRAM_SLI3:
            for (const auto& row : OEM_SLI3) {
                if (isOem && row.family == code)
                    return &row.ids;
            }
            return &sli3;
        default:
            return nullptr;
    }
}

// Returns the number that identifies the family in Sra::Hba_type, for a program of this type.
uint8_t ImageFamily::getHbaTypeForProgramType(uint8_t programType) const
{
    const FamilyOverride* replacement = findFamilyOverride(code, programType);
    return replacement ? replacement->hbaType : hbaType;
}

uint8_t ImageFamily::getHbaTypeIfProgramIsAccepted(const ProgramId& id, bool isOem) const
{
    // This function is for files with a single program (.prg). Some families require another id for such a program than
    // for the same program in an image with several programs.
    const FamilyOverride* replacement = findFamilyOverride(code, id.type());
    const bool hasOtherIds = replacement && replacement->ids.table[0];  // table[0] is the number of ids
    const IdList* ids = hasOtherIds ? &replacement->ids : findAcceptedIds(id.type(), isOem);
    return ids && ids->contains(id.family()) ? getHbaTypeForProgramType(id.type()) : 0;
}

bool isRevisionTooNew(uint32_t family, uint32_t idWord)
{
    // Each half of the byte is a digit: 0x38 is the revision 3.8. From 3.0 on, a revision is too new if its second
    // digit is 8 or more.
    constexpr uint8_t FIRST_CHECKED_REVISION = 0x30, EIGHT_OR_MORE = 0x08;
    const uint8_t revision = static_cast<uint8_t>(idWord >> 8);
    return family == FAMILY_WITH_REVISION_RULE && revision >= FIRST_CHECKED_REVISION && revision & EIGHT_OR_MORE;
}
