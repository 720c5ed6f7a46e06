// Finds the family of an adapter from its device id and the id of its chip. For some adapters, the family also depends
// on other data, such as the subsystem ids.
#include <algorithm>
#include <cstdio>
#include <optional>

#include "common/Bytes.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/boards/DriverRecord.h"
#include "rmapi/adapters/boards/Families.h"
#include "rmapi/adapters/commands/Mailbox.h"

// ---- Chip id

static constexpr uint16_t DEVICE_WITH_CHIP_IN_OTHER_WORD = 0xF700;

// Returns the chip id from a 32-bit word of the reply to MBX_READ_REV. The word contains the id in its bits 12 to 27.
static uint16_t getChipId(uint32_t word)
{
    return uint16_t(word >> 12);
}

// In a word without a chip id, only the lowest 4 bits can be set.
static bool containsChipId(uint32_t word)
{
    return word >> 4;
}

static bool isSli4(int board)
{
    KdlDrvInfo info;
    const uint32_t level = readDriverAndPortInfo(board, info) == KDL_OK
                               ? info.sliMode
                               : getSliLevelOfDevice(getBoardPciInfo(board).device);
    return level == KDL_SLI_4;
}

// Reads the id of the adapter's chip. Returns 0 if it cannot be read.
uint16_t ReadJedecID(int board)
{
    constexpr int UNUSED = 0;
    constexpr int DEFAULT_FORM = 0, SLI3_FORM = 1;        // the two forms of the reply that ReadRev() can request
    constexpr size_t CHIP_WORD = 2, OTHER_CHIP_WORD = 3;  // 32-bit words of the reply that can contain the chip id
    if (isSli4(board)) {
        Sli4Mailbox mailbox{};
        const bool isRead = ReadRev4(board, &mailbox, UNUSED) == 0;
        return isRead && containsChipId(mailbox.word(CHIP_WORD)) ? getChipId(mailbox.word(CHIP_WORD)) : 0;
    }
    SliMailbox mailbox{};
    if (ReadRev(board, &mailbox, DEFAULT_FORM) != 0 && ReadRev(board, &mailbox, SLI3_FORM) != 0)
        return 0;
    const bool isInFirstWord =
        containsChipId(mailbox.word(CHIP_WORD)) && getBoardPciInfo(board).device != DEVICE_WITH_CHIP_IN_OTHER_WORD;
    return getChipId(mailbox.word(isInFirstWord ? CHIP_WORD : OTHER_CHIP_WORD));
}

// ---- Additional checks

namespace {
// Checks that distinguish adapters with the same chip and device id. If data for one of the checks could not be read,
// hasFailed() returns true, and the results of all checks are invalid.
class BoardInspection {
public:
    explicit BoardInspection(int board) : m_board(board) {}

    bool hasFailed() const { return m_hasFailed; }

    // Returns true if the driver has marked the adapter as a special model of its family.
    bool hasVariantFlag() const { return adapters[m_board].flags & KDL_BOARD_VARIANT; }
    // Returns true if another function of the same PCI device is also in the table of adapters.
    bool isDualChannel() const
    {
        const BoardPciInfo own = getBoardPciInfo(m_board);
        for (int board = 0; board < MAX_BOARDS; ++board) {
            const BoardPciInfo other = getBoardPciInfo(board);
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
    bool isSilvarFamily()
    {
        return findSilvarFamily(ids()) == FAMILY;
    }
    bool hasLargeSram()
    {
        constexpr uint32_t LARGE_SIZE = 0x7FFFC;  // only this exact number means the larger memory
        uint32_t size = 0, unused = 0;
        m_hasFailed |= GetMaxSramSize(m_board, &size, &unused) != 0;
        return size == LARGE_SIZE;
    }

private:
    // Returns the PCI ids of the adapter. The first call reads them, and also notes a failure for hasFailed().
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

// Reads the size of the adapter's memory, and the 32-bit word that follows the size.
int GetMaxSramSize(int board, uint32_t* size, uint32_t* second)
{
    constexpr uint32_t SIZE_ADDRESS = 0x788;
    uint32_t words[2];
    const int status = DumpMemory(board, words, SIZE_ADDRESS, std::size(words));
    if (status != 0)
        return status;
    *size = words[0];
    *second = words[1];  // the meaning of this word is not known
    return 0;
}

// ---- Family

namespace {
// A row of the table RULES. An adapter belongs to the family if its chip and its device id match. Some rows also have
// an additional check, which must return true.
struct Rule {
    int chip;
    int device;  // or ANY
    uint32_t family;
    bool (*check)(BoardInspection& inspection) = nullptr;
};
}  // namespace

static constexpr int ANY = -1;

// Calls a member function of BoardInspection. The table RULES contains pointers to such functions, for example
// callBoardCheck<&BoardInspection::isQuostin>.
template <auto CHECK>
static bool callBoardCheck(BoardInspection& inspection)
{
    return (inspection.*CHECK)();
}

// The first matching rule determines the family. So the order matters, but only among the rows with the same chip.
// clang-format off
static constexpr Rule RULES[] = {
    {0x4838, ANY, 0xFB00},

    // Silvar
    {0x2634, 0xFC50, 0xFC50},
    {0x2634, 0xE100, 0xE10A, callBoardCheck<&BoardInspection::isSilvarFamily<0xE10A>>},
    {0x2634, 0xE100, 0xE10C, callBoardCheck<&BoardInspection::isSilvarFamily<0xE10C>>},
    {0x2634, 0xE131, 0xE131},
    {0x2634, ANY, 0xE100},

    // Draxil (the rows for the other chips of this family are near the end of the table)
    {0x1ACC, ANY, 0x1AE5},

    // Pellix
    {0x1004, 0xF100, 0xF10B, callBoardCheck<&BoardInspection::isPellixBlade>},
    {0x1004, 0xF100, 0xF10A, callBoardCheck<&BoardInspection::isQuostin>},
    {0x1004, 0xF100, 0x338F, callBoardCheck<&BoardInspection::isGastrelBlade>},
    {0x1004, 0xF015, 0xF015},
    {0x1004, 0xF011, 0xF011},
    {0x1004, 0xF104, 0xF104},
    {0x1004, 0xF112, 0xF112},
    {0x1004, 0xF111, 0xF111},
    {0x1004, 0xF180, 0xF180},
    {0x1004, 0xFC40, 0xFC40},
    {0x1004, ANY, 0xF100},

    // Caskel
    {0x0577, 0xFE00, 0xFE0D, callBoardCheck<&BoardInspection::isMultiFunction>},
    {0x0577, 0xFC20, 0xFC2D, callBoardCheck<&BoardInspection::isMultiFunction>},
    {0x0577, 0xFC20, 0xFC20},
    {0x0577, 0xFE05, 0xFED5, callBoardCheck<&BoardInspection::isMultiFunction>},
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

    // Ombrel
    {0x0364, 0xFD00, 0xFD0D, callBoardCheck<&BoardInspection::isMultiFunction>},
    {0x0364, 0xFC10, 0xFC1D, callBoardCheck<&BoardInspection::isMultiFunction>},
    {0x0364, 0xFC10, 0xFC10},
    {0x0364, 0xF0D5, 0xF0D5},
    {0x0364, 0xF0D1, 0xF0D1},
    {0x0364, 0xFD11, 0xFD11},
    {0x0364, 0xFD12, 0xFD12},
    {0x0364, ANY, 0xFD00},

    // Kettir
    {0x0012, 0xF0A1, 0xF0A1},
    {0x0012, 0xF0A5, 0xFDA5, callBoardCheck<&BoardInspection::isDualChannel>},
    {0x0012, 0xF0A5, 0xF0A5},
    {0x0012, 0xFC00, 0xFC00},
    {0x0012, ANY, 0xFA0D, callBoardCheck<&BoardInspection::isDualChannel>},
    {0x0012, ANY, 0xFA00},

    // Draxil
    {0x0020, ANY, 0xF700},

    {0x0021, ANY, 0xF185, callBoardCheck<&BoardInspection::hasVariantFlag>},
    {0x0021, ANY, 0xF800},

    {0x0025, ANY, 0xF185, callBoardCheck<&BoardInspection::hasVariantFlag>},
    {0x0025, ANY, 0xF802},

    {0x0026, ANY, 0xF912, callBoardCheck<&BoardInspection::hasVariantFlag>},
    {0x0026, 0xF095, 0xF295},
    {0x0026, ANY, 0xF902},

    {0x0028, 0xF095, 0xF095},
    {0x0028, ANY, 0xF900},

    // Oskelt
    {0x0038, 0xF098, 0xF098},
    {0x0038, ANY, 0xF98D, callBoardCheck<&BoardInspection::hasLargeSram>},
    {0x0038, ANY, 0xF980},
};
// clang-format on

// The device ids of SLI-4 adapters that are also family codes.
// SLI-4 adapters with another device id belong to no family.
static constexpr uint16_t SLI4_FAMILIES[] = {
    0x0704, 0x0214, 0x0714, 0x0724, 0xE200, 0xE260, 0xE300, 0xF400, 0xF500,
};

// Finds the family of an SLI-3 adapter in the table RULES. Reads the id of its chip for this.
static RM_STATUS readFamilyOfSli3Adapter(int board, uint16_t device, uint32_t& family)
{
    const uint16_t chip = ReadJedecID(board);
    BoardInspection inspection(board);
    for (const Rule& rule : RULES) {
        const bool hasIds = rule.chip == chip && (rule.device == ANY || rule.device == device);
        if (hasIds && (!rule.check || rule.check(inspection))) {
            family = rule.family;
            break;
        }
    }
    // If a command has failed, the loop above may have found a wrong family. The chip id is 0 if it could not be read.
    if (chip && !inspection.hasFailed())
        return RM_STATUS_OK;
    family = 0;
    const RM_STATUS noResponse = getReasonForNoReplyToLastCommand();
    return noResponse ? noResponse : RM_STATUS_ERROR_MAILBOX_FAILED;
}

RM_STATUS readFamily(int board, uint32_t& family)
{
    family = 0;  // means that the adapter belongs to no known family
    const uint16_t device = getBoardPciInfo(board).device;
    if (!device)  // the driver does not list this board
        return RM_STATUS_OK;

    // The device id is enough to find the family of all SLI-4 adapters and of some SLI-3 adapters.
    if (device >> 8 == 0xF3)
        family = 0xF300;
    else if (device == 0xF085)  // two families have this device id
        family = BoardInspection(board).hasVariantFlag() ? 0xF185 : 0xF085;
    else if (getSliLevelOfDevice(device) == KDL_SLI_4)
        family = std::ranges::count(SLI4_FAMILIES, device) ? device : 0;
    else
        return readFamilyOfSli3Adapter(board, device, family);
    return RM_STATUS_OK;
}

uint32_t GetAdapterFamily(int board)
{
    if (board >= MAX_BOARDS)  // the function returns 0 for such a number
        printf("GetAdapterFamily: board >= MAXHOSTADAPTERS. board=%d\n", board);
    uint32_t family = 0;
    return isFCorFCoEAdapterByBoardNum(board) && readFamily(board, family) == RM_STATUS_OK ? family : 0;
}
