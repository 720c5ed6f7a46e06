// Changes parameters in the running driver.
#include <string_view>

#include "common/Log.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/config/driver/DriverParamsRecords.h"

// The driver reads the queue depth only when it is loaded. But the kernel can change this value for each disk at any
// time.
static bool isQueueDepth(const char* request)
{
    return std::string_view(request).starts_with("lun-queue-depth=");
}

// Sets `isExcluded` if the board does not have the parameter. Then it changes nothing.
static RM_STATUS setOnBoard(int board, HBA_NAME port, const char* request, uint32_t flags, bool& isExcluded)
{
    RequestedParam param;
    if (const RM_STATUS status = parseParamRequest(board, port, request, param))
        return status;
    isExcluded = param.record.flags & PARAM_EXCLUDED;
    if (isExcluded)
        return RM_STATUS_OK;
    if (!param.isInRange() && !param.isDefault())
        return RM_STATUS_ERROR_PARAM_RANGE;

    const bool isForDisks = isQueueDepth(request) && (flags & SET_PARAM_GLOBAL);
    const bool needsRestart =
        param.record.activation == DRIVER_CLASS_AFTER_REBOOT || param.record.activation == DRIVER_CLASS_AFTER_RELOAD;
    if (needsRestart && !(isForDisks && (flags & SET_PARAM_PERMANENT)))
        return RM_STATUS_ERROR_PARAM_NOT_DYNAMIC;
    return isForDisks ? SetLunQueueDepthUnixSysfs(board, port, param.value)
                      : SetCfgParamUnix(board, port, param.index, param.value);
}

// Sets `isExcluded` if no board has the parameter.
static RM_STATUS setOnAllBoards(const char* request, uint32_t flags, bool& isExcluded)
{
    isExcluded = true;
    for (int board = 0; board < static_cast<int>(RizGetDovoveBoardCount()); ++board) {
        HBA_NAME port;
        if (RizGetWwpn(board, &port) != RM_STATUS_OK) {
            LogMessage2(LogFp, "ERROR: SdpLinuxDynamic: RizGetWwpn() failed");
            continue;
        }
        if (!IsDovoveHBA(&port))
            continue;
        bool isExcludedOnBoard = false;
        if (const RM_STATUS status = setOnBoard(board, port, request, flags, isExcludedOnBoard))
            return status;
        isExcluded &= isExcludedOnBoard;
    }
    return RM_STATUS_OK;
}

RM_STATUS SdpLinuxDynamic(HBA_NAME port, const char* request, uint32_t flags, uint32_t)
{
    bool isExcluded = false;
    const RM_STATUS status = flags & SET_PARAM_GLOBAL ? setOnAllBoards(request, flags, isExcluded)
                                                      : setOnBoard(BOARD_OF_PORT, port, request, flags, isExcluded);
    if (status == RM_STATUS_OK && isExcluded)
        return RM_STATUS_ERROR_PARAM_NAME;
    return status;
}
