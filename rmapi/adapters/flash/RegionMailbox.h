// RegionMailbox, the buffer for mailbox commands that access the configuration regions in flash, and helper functions.
// The files ConfigRegions*.cpp use them.
#pragma once

#include <algorithm>

#include "common/Log.h"
#include "rmapi/adapters/boards/Families.h"
#include "rmapi/adapters/commands/Kdl.h"
#include "rmapi/adapters/commands/Mailbox.h"
#include "rmapi/adapters/flash/ConfigRegions.h"

// Returns true for Fibre Channel adapters with SLI-4. Some of them do not have region 0. They do not use region 4 for
// the boot setting, but special commands.
inline bool isSli4FcAdapter(int board)
{
    return isDirezovFC(board) || isZevude(board);
}

// Returns true if the driver library has functions that read and write the regions of this adapter.
inline bool canDriverAccessFlashRegions(int board)
{
    return IsDrusselUsingBoardNum(board) || isSli4FcAdapter(board);
}

// A buffer for a mailbox command that accesses a configuration region. It has enough space for the largest numbers of
// words that rm.conf can define.
struct RegionMailbox : SliMailbox {
    uint8_t extraBytes[256];

    int send(int board)
    {
        // With fewer words, the port name and the node name would not be complete. So smaller numbers are ignored.
        constexpr uint32_t MIN_WORDS = DATA_START / 4 + 6;
        constexpr int RETRIES = 3, DELAY_MS = 100;
        return BFS_IssueMboxWithRetry(board, this, static_cast<int>(std::max(Options.regionReadInputWords, MIN_WORDS)),
                                      static_cast<int>(std::max(Options.regionReadOutputWords, MIN_WORDS)), RETRIES,
                                      DELAY_MS);
    }
    int readMemory(int board, uint32_t address, uint32_t words)
    {
        constexpr uint8_t MEMORY = 0x11;
        *this = {};
        command() = MBX_DUMP_MEMORY;
        bytes[4] = MEMORY;
        setWord(3, address);
        setWord(4, words);
        return send(board);
    }
};
static_assert(sizeof(RegionMailbox) == 512);

// Converts the result of a command for a region.
// Returns RM_STATUS_ERROR_REGION_NOT_INITIALIZED if the region was never written.
inline RM_STATUS convertRegionStatus(int result, const SliMailbox& mailbox)
{
    constexpr int OTHER_FAILURE = -1;  // treated like KDL_MAILBOX_FAILED; the cause of this result is not known
    constexpr int16_t NEVER_WRITTEN = -9, NO_SUCH_REGION = -3;
    const auto status = static_cast<int16_t>(mailbox.status());
    if (result == KDL_OK)
        return RM_STATUS_OK;
    if ((result == KDL_MAILBOX_FAILED || result == OTHER_FAILURE) &&
        (status == NEVER_WRITTEN || status == NO_SUCH_REGION))
        return RM_STATUS_ERROR_REGION_NOT_INITIALIZED;
    return RM_STATUS_ERROR;
}
