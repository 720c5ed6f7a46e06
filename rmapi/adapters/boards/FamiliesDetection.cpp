// Which family a board belongs to, told by its chip, its device id and, for some, by a closer look.
#include <algorithm>
#include <cstdio>
#include <optional>

#include "common/Bytes.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/boards/DriverRecord.h"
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
    KdlDrvInfo info;
    const uint32_t level = readDriverRecord(board, info) == KDL_OK ? info.sliMode : sliLevelOfDevice(getBoardPciInfo(board).device);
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
    const bool inWord2 = hasChip(mailbox.word(2)) && getBoardPciInfo(board).device != DEVICE_WITH_CHIP_IN_WORD_3;
    return chipIn(mailbox.word(inWord2 ? 2 : 3));
}

// ---- Closer looks

namespace {
// A board that is looked at more closely. When something cannot be read, no answer counts.
class Look {
public:
    explicit Look(int board) : m_board(board) {}

    bool hasFailed() const { return m_hasFailed; }

    bool isVariant() const { return adapters[m_board].flags & KDL_BOARD_VARIANT; }
    // Another function of the same PCI device is a board too.
    bool isDualChannel() const
    {
        const BoardPciInfo own = getBoardPciInfo(m_board);
        for (int each = 0; each < MAX_BOARDS; ++each) {
            const BoardPciInfo other = getBoardPciInfo(each);
            if (other.device && other.bus == own.bus && other.slot == own.slot && other.function != own.function)
                return true;
        }
        return false;
    }
    bool isMultiFunction() { return !ids().singleFunction; }
    bool isPellixBlade()
    {
        return isPellixBladeBoard(ids().device, ids().vendor, ids().subsystem, ids().subsystemVendor);
    }
    bool isGastrelBlade()
    {
        return isPellixGastrelBladeBoard(ids().device, ids().vendor, ids().subsystem, ids().subsystemVendor);
    }
    bool isQuostin() { return ::isQuostin(ids()); }
    template <uint32_t FAMILY>
    bool isSilvarOf()
    {
        return findSilvarFamily(ids()) == FAMILY;
    }
    bool hasLargeSram()
    {
        constexpr uint32_t LARGE = 0x7FFFC;
        uint32_t size = 0, second = 0;
        m_hasFailed |= GetMaxSramSize(m_board, &size, &second) != 0;
        return size == LARGE;
    }

private:
    const PciIds& ids()
    {
        if (!m_ids) {
            m_ids.emplace();
            m_hasFailed |= !getOrReadPciIds(m_board, *m_ids);
        }
        return *m_ids;
    }

    int m_board;
    std::optional<PciIds> m_ids;
    bool m_hasFailed = false;
};
}  // namespace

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

// ---- Family

namespace {
struct Rule {
    int chip;
    int device;
    uint32_t family;
    bool (*test)(Look& look) = nullptr;
};
}  // namespace

static constexpr int ANY = -1;

template <auto QUESTION>
static bool ask(Look& look)
{
    return (look.*QUESTION)();
}

// The first row that fits tells the family.
// clang-format off
static constexpr Rule RULES[] = {
    {0x4838, ANY, 0xFB00},

    {0x2634, 0xFC50, 0xFC50},
    {0x2634, 0xE100, 0xE10A, ask<&Look::isSilvarOf<0xE10A>>},
    {0x2634, 0xE100, 0xE10C, ask<&Look::isSilvarOf<0xE10C>>},
    {0x2634, 0xE131, 0xE131},
    {0x2634, ANY, 0xE100},

    {0x1ACC, ANY, 0x1AE5},

    {0x1004, 0xF100, 0xF10B, ask<&Look::isPellixBlade>},
    {0x1004, 0xF100, 0xF10A, ask<&Look::isQuostin>},
    {0x1004, 0xF100, 0x338F, ask<&Look::isGastrelBlade>},
    {0x1004, 0xF015, 0xF015},
    {0x1004, 0xF011, 0xF011},
    {0x1004, 0xF104, 0xF104},
    {0x1004, 0xF112, 0xF112},
    {0x1004, 0xF111, 0xF111},
    {0x1004, 0xF180, 0xF180},
    {0x1004, 0xFC40, 0xFC40},
    {0x1004, ANY, 0xF100},

    {0x0577, 0xFE00, 0xFE0D, ask<&Look::isMultiFunction>},
    {0x0577, 0xFC20, 0xFC2D, ask<&Look::isMultiFunction>},
    {0x0577, 0xFC20, 0xFC20},
    {0x0577, 0xFE05, 0xFED5, ask<&Look::isMultiFunction>},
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

    {0x0364, 0xFD00, 0xFD0D, ask<&Look::isMultiFunction>},
    {0x0364, 0xFC10, 0xFC1D, ask<&Look::isMultiFunction>},
    {0x0364, 0xFC10, 0xFC10},
    {0x0364, 0xF0D5, 0xF0D5},
    {0x0364, 0xF0D1, 0xF0D1},
    {0x0364, 0xFD11, 0xFD11},
    {0x0364, 0xFD12, 0xFD12},
    {0x0364, ANY, 0xFD00},

    {0x0012, 0xF0A1, 0xF0A1},
    {0x0012, 0xF0A5, 0xFDA5, ask<&Look::isDualChannel>},
    {0x0012, 0xF0A5, 0xF0A5},
    {0x0012, 0xFC00, 0xFC00},
    {0x0012, ANY, 0xFA0D, ask<&Look::isDualChannel>},
    {0x0012, ANY, 0xFA00},

    {0x0020, ANY, 0xF700},

    {0x0021, ANY, 0xF185, ask<&Look::isVariant>},
    {0x0021, ANY, 0xF800},

    {0x0025, ANY, 0xF185, ask<&Look::isVariant>},
    {0x0025, ANY, 0xF802},

    {0x0026, ANY, 0xF912, ask<&Look::isVariant>},
    {0x0026, 0xF095, 0xF295},
    {0x0026, ANY, 0xF902},

    {0x0028, 0xF095, 0xF095},
    {0x0028, ANY, 0xF900},

    {0x0038, 0xF098, 0xF098},
    {0x0038, ANY, 0xF98D, ask<&Look::hasLargeSram>},
    {0x0038, ANY, 0xF980},
};
// clang-format on

// Of SLI-4 boards; those that are not here are of no family.
static constexpr uint16_t FAMILIES_BY_DEVICE[] = {
    0x0704, 0x0214, 0x0714, 0x0724, 0xE200, 0xE260, 0xE300, 0xF400, 0xF500,
};

RM_STATUS readFamily(int board, uint32_t& family)
{
    family = 0;
    const uint16_t device = getBoardPciInfo(board).device;
    Look look(board);
    if (device >> 8 == 0xF3)
        family = 0xF300;
    else if (device == 0xF085)
        family = look.isVariant() ? 0xF185 : 0xF085;
    else if (sliLevelOfDevice(device) == KDL_SLI_4)
        family = std::ranges::count(FAMILIES_BY_DEVICE, device) ? device : 0;
    if (family || !device || sliLevelOfDevice(device) == KDL_SLI_4)
        return RM_STATUS_OK;

    const uint16_t chip = ReadJedecID(board);
    for (const Rule& rule : RULES)
        if (!family && rule.chip == chip && (rule.device == ANY || rule.device == device) &&
            (!rule.test || rule.test(look)))
            family = rule.family;
    if (chip && !look.hasFailed())
        return RM_STATUS_OK;
    family = 0;
    const RM_STATUS silence = getNoResponseStatus();
    return silence ? silence : RM_STATUS_ERROR_MAILBOX_FAILED;
}

uint32_t GetAdapterFamily(int board)
{
    if (board >= MAX_BOARDS)
        printf("GetAdapterFamily: board >= MAXHOSTADAPTERS. board=%d\n", board);
    uint32_t family = 0;
    return isFCorFCoEAdapterByBoardNum(board) && readFamily(board, family) == RM_STATUS_OK ? family : 0;
}
