#include "rmapi/adapters/outofservice/Restarts.h"

#include <syslog.h>

#include "common/HexText.h"
#include "common/LetterCase.h"
#include "common/Settings.h"
#include "common/SystemLog.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/flash/HalfWritten.h"

// Returns true if the adapter may restart. If its firmware is half-written, writes a message to the system log and
// returns false.
bool canRestartOrLogReason(int board)
{
    const uint8_t parts = findHalfWrittenFirmwareParts(board);
    if (!parts)
        return true;
    HBA_NAME port{};
    RizGetWwpn(board, &port);
    CRM_SystemLog(
        LOG_ERR,
        "Adapter %s is not restarted: a firmware update has broken off, and the adapter would not start again. "
        "Download the whole firmware %sto it first.",
        upperCase(formatWwn(port)).c_str(), parts == PART_BOOT_CODE ? "with its boot code " : "");
    return false;
}

// Returns KDL_NOT_SUPPORTED if the adapter must not restart. The kind of the reset is a value KDL_RESET_*.
int resetPort(int board, uint32_t kind)
{
    return canRestartOrLogReason(board) ? KDL_ResetAdapter(board, kind) : KDL_NOT_SUPPORTED;
}

int restartByCommand(int board, const RepeatedCommand& command, SliMailbox& mailbox)
{
    return canRestartOrLogReason(board) ? sendCommandWithRetries(board, command, mailbox) : KDL_NOT_SUPPORTED;
}

int returnAdapterToDriver(int board, int attempts)
{
    if (!canRestartOrLogReason(board))  // the adapter restarts when it is returned to the driver
        return KDL_NOT_SUPPORTED;
    return repeatUntilResultIs(
        KDL_OK, [=] { return SetBrdEnv(board, KDL_BOARD_ONLINE); }, attempts);
}

int repeatUntilResultIs(int expected, const std::function<int()>& call, int attempts)
{
    constexpr uint32_t PAUSE = 500'000;  // microseconds
    int result = call();
    for (int attempt = 1; attempt < attempts && result != expected; ++attempt) {
        riz_usleep(PAUSE);
        result = call();
    }
    return result;
}
