// Target-mode ports of this host.
#include "RmCna.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/config/port/NicSettings.h"

RM_STATUS LRM_GetComstarPortStatistics(HBA_NAME port, RM_ComstarPortStats* statistics)
{
    constexpr int LAST_DRIVER_BOARD = 255;  // the functions of converged adapters are numbered behind it
    if (!statistics)
        return RM_STATUS_ERROR_INVALID_ARG;
    const int board = RizGetBoardNumber(&port);
    if (board < 0 || board > LAST_DRIVER_BOARD)
        return RM_STATUS_ERROR_INVALID_HANDLE;
    return CRM_GetComstarPortStatistics(board, statistics);
}
