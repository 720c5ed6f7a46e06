#include "rmapi/api/local/PortRecovery.h"

#include "common/Log.h"
#include "rmapi/adapters/boards/HbaApiPort.h"
#include "rmapi/firmware/chip/ChipSession.h"

static bool isKnownOnline(int board)
{
    uint32_t state = HBA_PORTSTATE_UNKNOWN;
    return readPortState(board, state) == RM_STATUS_OK && state == HBA_PORTSTATE_ONLINE;
}

// Marks may be old: the port may have come back in another way, or a reloaded driver have given its number to another
// one. So, unlike the guards, this never resets, and does not end a loopback on a port that carries traffic.
void bringPortBack(int board, uint8_t marks)
{
    const uint8_t states = marks & (IN_DUMP_ENVIRONMENT | IN_LOOPBACK | IN_CHIP_MAINTENANCE);
    if (!states)
        return;
    LogMessage2(LogFp, "bringPortBack: board %d was left out of service; marks=%x\n", board, marks);
    bool isBack = true;
    if (states & IN_DUMP_ENVIRONMENT)
        isBack &= DumpEnvironment(board).end(Reset::Never) == RM_STATUS_OK;
    if (states & IN_LOOPBACK && isKnownOnline(board))
        clearHeldPort(board, IN_LOOPBACK);
    else if (states & IN_LOOPBACK)
        isBack &= LoopbackMode(board).end(Reset::Never) == RM_STATUS_OK;
    if (states & IN_CHIP_MAINTENANCE)
        isBack &= ChipMaintenance(board).end() == RM_STATUS_OK;
    if (!isBack)
        LogMessage2(LogFp, "bringPortBack: board %d has not come back and may need a reset\n", board);
}
