// Changes parameters in the running driver.
#include <string_view>

#include "common/Log.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/config/driver/DriverParamsRecords.h"

// The queue depth of the disks is a special case: the kernel can change it at any time, although the driver reads this
// parameter only when it is loaded.
static bool isQueueDepthRequest(const char* request)
{
    return std::string_view(request).starts_with("lun-queue-depth=");
}

// Changes a parameter of one board. If the board does not have the parameter, sets `isMissingOnBoard` to true, and
// returns RM_STATUS_OK without a change.
static RM_STATUS setParamOnBoard(int board, HBA_NAME port, const char* request, uint32_t flags, bool& isMissingOnBoard)
{
    RequestedParam param{};
    const RM_STATUS status = parseRequestAndFindParam(board, port, request, param);
    // The driver does not list a parameter that the board does not have, or lists it with the flag PARAM_EXCLUDED.
    isMissingOnBoard = status == RM_STATUS_ERROR_PARAM_NAME || param.record.flags & PARAM_EXCLUDED;
    if (isMissingOnBoard)
        return RM_STATUS_OK;
    if (status != RM_STATUS_OK)
        return status;
    if (!param.isInRange() && !param.isDefault())  // some parameters have a default value outside their limits
        return RM_STATUS_ERROR_PARAM_RANGE;

    // A parameter that needs a restart cannot be changed in the running driver. The only exception is a permanent
    // change of the queue depth for all ports.
    const bool isSetOnDisks = isQueueDepthRequest(request) && (flags & SET_PARAM_GLOBAL);
    const bool isAcceptedException = isSetOnDisks && (flags & SET_PARAM_PERMANENT);
    const bool needsRestart =
        param.record.activation == DRIVER_CLASS_AFTER_REBOOT || param.record.activation == DRIVER_CLASS_AFTER_RELOAD;
    if (needsRestart && !isAcceptedException)
        return RM_STATUS_ERROR_PARAM_NOT_DYNAMIC;
    return isSetOnDisks ? SetLunQueueDepthUnixSysfs(board, port, param.value)
                        : SetCfgParamUnix(board, port, param.index, param.value);
}

// Changes a parameter of all boards that have it. Changes nothing if the driver does not list the parameter for
// `chosenPort`. If none of the boards has the parameter, sets `isMissingOnAllBoards` to true, and returns RM_STATUS_OK.
static RM_STATUS setParamOnAllBoards(HBA_NAME chosenPort, const char* request, uint32_t flags,
                                     bool& isMissingOnAllBoards)
{
    // Check the request before any board is changed.
    RequestedParam param;
    if (const RM_STATUS status = parseRequestAndFindParam(BOARD_OF_PORT, chosenPort, request, param))
        return status;

    isMissingOnAllBoards = true;
    for (int board = 0; board < static_cast<int>(RizGetDovoveBoardCount()); ++board) {
        HBA_NAME port;
        if (RizGetWwpn(board, &port) != RM_STATUS_OK) {
            LogMessage2(LogFp, "ERROR: SdpLinuxDynamic: RizGetWwpn() failed");
            continue;
        }
        if (!IsDovoveHBA(&port))
            continue;
        bool isMissingOnBoard = false;
        if (const RM_STATUS status = setParamOnBoard(board, port, request, flags, isMissingOnBoard))
            return status;
        isMissingOnAllBoards &= isMissingOnBoard;
    }
    return RM_STATUS_OK;
}

// Makes a temporary change for SetDriverParam() ("Sdp"): changes a parameter in the running driver, for one port or for
// all ports.
RM_STATUS SdpLinuxDynamic(HBA_NAME port, const char* request, uint32_t flags, uint32_t)
{
    // Change the parameter on all boards, or only on the board of `port` (BOARD_OF_PORT). If the parameter does not
    // exist there, setParamOnAllBoards() and setParamOnBoard() return RM_STATUS_OK, and set `isMissingOnAllBoards` to
    // true.
    bool isMissingOnAllBoards = false;
    const RM_STATUS status = flags & SET_PARAM_GLOBAL
                                 ? setParamOnAllBoards(port, request, flags, isMissingOnAllBoards)
                                 : setParamOnBoard(BOARD_OF_PORT, port, request, flags, isMissingOnAllBoards);
    if (status == RM_STATUS_OK && isMissingOnAllBoards)
        return RM_STATUS_ERROR_PARAM_NAME;
    return status;
}
