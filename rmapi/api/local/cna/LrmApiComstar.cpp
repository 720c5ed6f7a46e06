// Functions for local ports that run in target mode.
#include "RmCna.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/config/port/NicSettings.h"

// Reads the counters of a port that offers storage to other hosts.
RM_STATUS LRM_GetComstarPortStatistics(HBA_NAME port, RM_ComstarPortStats* statistics)
{
    if (!statistics)
        return RM_STATUS_ERROR_INVALID_ARG;
    const int board = RizGetBoardNumber(&port);
    // Board numbers from MAX_BOARDS on are functions of converged adapters, which have no such statistics.
    if (board < 0 || board >= MAX_BOARDS)
        return RM_STATUS_ERROR_INVALID_HANDLE;
    return CRM_GetComstarPortStatistics(board, statistics);
}
