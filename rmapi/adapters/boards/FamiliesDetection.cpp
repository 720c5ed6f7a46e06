// Which family a board belongs to, told by its chip, its device id and, for some, by a closer look.
#include <linux/pci_regs.h>

#include <cstdio>

#include "common/Bytes.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/boards/Families.h"
#include "rmapi/adapters/commands/Mailbox.h"

// ---- Chip id

static constexpr uint16_t DEVICE_WITH_CHIP_IN_WORD_3 = 0xF700;

static uint16_t chipIn(uint32_t word)
{
    return uint16_t(word >> 12);
}

static bool hasChip(uint32_t word)
{
    return word >> 4;
}

static bool isSli4(int board)
{
    KdlDrvInfo info{.version = KDL_DRV_INFO_FEATURES};
    const uint32_t level =
        KDL_GetDrvInfo(board, &info) == KDL_OK ? info.sliMode : sliLevelOfDevice(placeOf(board).device);
    return level == KDL_SLI_4;
}

uint16_t ReadJedecID(int board)
{
    if (isSli4(board)) {
        Sli4Mailbox mailbox{};
        return ReadRev4(board, &mailbox, 0) == 0 && hasChip(mailbox.word(2)) ? chipIn(mailbox.word(2)) : 0;
    }
    SliMailbox mailbox{};
    if (ReadRev(board, &mailbox, 0) != 0 && ReadRev(board, &mailbox, 1) != 0)
        return 0;
    const bool inWord2 = hasChip(mailbox.word(2)) && placeOf(board).device != DEVICE_WITH_CHIP_IN_WORD_3;
    return chipIn(mailbox.word(inWord2 ? 2 : 3));
}

// ---- Closer looks

static int isVariant(int board)
{
    return (adapters[board].flags & KDL_BOARD_VARIANT) != 0;
}

static int isMultiFunction(int board)
{
    uint8_t config[PCI_CFG_SPACE_SIZE];
    return ReadPciCfg(board, config, 0, sizeof config) == KDL_OK && config[PCI_HEADER_TYPE] == MULTI_FUNCTION_HEADER;
}

// Another function of the same PCI device is a board too.
static int isDualChannel(int board)
{
    const BoardPlace own = placeOf(board);
    for (int each = 0; each < MAX_BOARDS; ++each) {
        const BoardPlace other = placeOf(each);
        if (other.device && other.bus == own.bus && other.slot == own.slot && other.function != own.function)
            return 1;
    }
    return 0;
}

static int hasLargeSram(int board)
{
    constexpr uint32_t LARGE = 0x7FFFC;
    uint32_t size = 0;
    uint32_t second = 0;
    return GetMaxSramSize(board, &size, &second) == 0 && size == LARGE;
}

int GetMaxSramSize(int board, uint32_t* size, uint32_t* second)
{
    constexpr uint32_t ADDRESS = 0x788;
    uint32_t words[2];
    const int status = DumpMemory(board, words, ADDRESS, 2);
    if (status != 0)
        return status;
    *size = words[0];
    *second = words[1];
    return 0;
}

template <uint32_t FAMILY>
static int isSilvarOf(int board)
{
    uint32_t family = 0;
    return IsSilvar(board, &family) && family == FAMILY;
}

// ---- Family

namespace {
struct Rule {
    int chip;
    int device;
    uint32_t family;
    int (*test)(int board) = nullptr;
};
}  // namespace

static constexpr int ANY = -1;

// The first row that fits tells the family.
// clang-format off
static constexpr Rule RULES[] = {
    {0x4838, ANY, 0xFB00},

    {0x2634, 0xFC50, 0xFC50},
    {0x2634, 0xE100, 0xE10A, isSilvarOf<0xE10A>},
    {0x2634, 0xE100, 0xE10C, isSilvarOf<0xE10C>},
    {0x2634, 0xE131, 0xE131},
    {0x2634, ANY, 0xE100},

    {0x1ACC, ANY, 0x1AE5},

    {0x1004, 0xF100, 0xF10B, isPellixBlade},
    {0x1004, 0xF100, 0xF10A, isQuostin},
    {0x1004, 0xF100, 0x338F, isGastrelBlade},
    {0x1004, 0xF015, 0xF015},
    {0x1004, 0xF011, 0xF011},
    {0x1004, 0xF104, 0xF104},
    {0x1004, 0xF112, 0xF112},
    {0x1004, 0xF111, 0xF111},
    {0x1004, 0xF180, 0xF180},
    {0x1004, 0xFC40, 0xFC40},
    {0x1004, ANY, 0xF100},

    {0x0577, 0xFE00, 0xFE0D, isMultiFunction},
    {0x0577, 0xFC20, 0xFC2D, isMultiFunction},
    {0x0577, 0xFC20, 0xFC20},
    {0x0577, 0xFE05, 0xFED5, isMultiFunction},
    {0x0577, 0xFE05, 0xFE05},
    {0x0577, 0xF0E5, 0xF0E5},
    {0x0577, 0xF0E1, 0xF0E1},
    {0x0577, 0xFE11, 0xFE11},
    {0x0577, 0xFE12, 0xFE12},
    {0x0577, 0xFE04, 0xFE04},
    {0x0577, ANY, 0xFE00},

    {0x0510, 0xF0F6, 0xF0F6},
    {0x0510, 0xF0F7, 0xF0F7},
    {0x0510, ANY, 0xF0F5},

    {0x0364, 0xFD00, 0xFD0D, isMultiFunction},
    {0x0364, 0xFC10, 0xFC1D, isMultiFunction},
    {0x0364, 0xFC10, 0xFC10},
    {0x0364, 0xF0D5, 0xF0D5},
    {0x0364, 0xF0D1, 0xF0D1},
    {0x0364, 0xFD11, 0xFD11},
    {0x0364, 0xFD12, 0xFD12},
    {0x0364, ANY, 0xFD00},

    {0x0012, 0xF0A1, 0xF0A1},
    {0x0012, 0xF0A5, 0xFDA5, isDualChannel},
    {0x0012, 0xF0A5, 0xF0A5},
    {0x0012, 0xFC00, 0xFC00},
    {0x0012, ANY, 0xFA0D, isDualChannel},
    {0x0012, ANY, 0xFA00},

    {0x0020, ANY, 0xF700},

    {0x0021, ANY, 0xF185, isVariant},
    {0x0021, ANY, 0xF800},

    {0x0025, ANY, 0xF185, isVariant},
    {0x0025, ANY, 0xF802},

    {0x0026, ANY, 0xF912, isVariant},
    {0x0026, 0xF095, 0xF295},
    {0x0026, ANY, 0xF902},

    {0x0028, 0xF095, 0xF095},
    {0x0028, ANY, 0xF900},

    {0x0038, 0xF098, 0xF098},
    {0x0038, ANY, 0xF98D, hasLargeSram},
    {0x0038, ANY, 0xF980},

    {ANY, 0x0704, 0x0704},
    {ANY, 0x0214, 0x0214},
    {ANY, 0x0714, 0x0714},
    {ANY, 0x0724, 0x0724},
    {ANY, 0xE200, 0xE200},
    {ANY, 0xE260, 0xE260},
    {ANY, 0xE300, 0xE300},
    {ANY, 0xF400, 0xF400},
    {ANY, 0xF500, 0xF500},
};
// clang-format on

uint32_t GetAdapterFamily(int board)
{
    if (board >= MAX_BOARDS)
        printf("GetAdapterFamily: board >= MAXHOSTADAPTERS. board=%d\n", board);
    if (!isFCorFCoEAdapterByBoardNum(board))
        return 0;

    const uint16_t device = placeOf(board).device;
    if (device >> 8 == 0xF3)
        return 0xF300;
    if (device == 0xF085)
        return isVariant(board) ? 0xF185 : 0xF085;

    const uint16_t chip = ReadJedecID(board);
    for (const Rule& rule : RULES)
        if ((rule.chip == ANY || rule.chip == chip) && (rule.device == ANY || rule.device == device) &&
            (!rule.test || rule.test(board)))
            return rule.family;
    return 0;
}
