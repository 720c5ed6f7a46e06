// What the functions of ConfigRegions.h share among themselves: which way leads to an adapter's regions, and the
// mailbox.
#pragma once

#include <algorithm>

#include "common/Log.h"
#include "rmapi/adapters/boards/Families.h"
#include "rmapi/adapters/commands/Kdl.h"
#include "rmapi/adapters/commands/Mailbox.h"
#include "rmapi/adapters/flash/ConfigRegions.h"

// Newer Fibre Channel adapters: names and boot state are read with commands of their own.
inline bool hasNameAndBootCommands(int board)
{
    return isDirezovFC(board) || isZevude(board);
}

// The driver library reads and writes regions itself.
inline bool canDriverAccessRegions(int board)
{
    return IsDrusselUsingBoardNum(board) || hasNameAndBootCommands(board);
}

// Room for the largest sizes that rm.conf may set. Smaller ones than the commands need would cut names in two.
struct RegionMailbox : SliMailbox {
    uint8_t extraBytes[256];

    int issue(int board)
    {
        constexpr uint32_t LEAST = DATA_START / 4 + 6;  // the longest answer that counts
        return BFS_IssueMboxWithRetry(board, this, static_cast<int>(std::max(Options.regionReadInputWords, LEAST)),
                                      static_cast<int>(std::max(Options.regionReadOutputWords, LEAST)), 3, 100);
    }
    int readMemory(int board, uint32_t address, uint32_t words)
    {
        constexpr uint8_t MEMORY = 0x11;
        *this = {};
        command() = MBX_DUMP_MEMORY;
        bytes[4] = MEMORY;
        setWord(3, address);
        setWord(4, words);
        return issue(board);
    }
};
static_assert(sizeof(RegionMailbox) == 512);

// 0 for the success of a command on a region; 217: it was never written.
inline RM_STATUS convertRegionStatus(int result, const SliMailbox& mailbox)
{
    constexpr int16_t NEVER_WRITTEN = -9, NO_SUCH_REGION = -3;
    const auto status = static_cast<int16_t>(mailbox.status());
    if (result == KDL_OK)
        return RM_STATUS_OK;
    if ((result == KDL_MAILBOX_FAILED || result == -1) && (status == NEVER_WRITTEN || status == NO_SUCH_REGION))
        return RM_STATUS_ERROR_REGION_NOT_INITIALIZED;
    return RM_STATUS_ERROR;
}
