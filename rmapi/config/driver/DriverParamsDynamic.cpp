// Changes parameters in the running driver.
#include <string_view>

#include "common/Log.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/config/driver/DriverParamsRecords.h"

// Returns whether a request changes the queue depth of the disks. This parameter is a special case: the driver reads
// the parameter only when the driver is loaded, but the kernel can change the queue depth of each disk at any time.
static bool isQueueDepthRequest(const char* request)
{
    return std::string_view(request).starts_with("lun-queue-depth=");
}

// Changes a parameter of one board. If the board does not have the parameter, sets `isMissing` to true, and returns
// RM_STATUS_OK without a change.
static RM_STATUS setParamOnBoard(int board, HBA_NAME port, const char* request, uint32_t flags, bool& isMissing)
{
    RequestedParam param;
    if (const RM_STATUS status = parseParamRequest(board, port, request, param))
        return status;
    isMissing = param.record.flags & PARAM_EXCLUDED;
    if (isMissing)
        return RM_STATUS_OK;
    if (!param.isInRange() && !param.isDefault())
        return RM_STATUS_ERROR_PARAM_RANGE;

    // With SET_PARAM_GLOBAL, the queue depth is set on each disk, which needs no restart of the driver. But such a
    // request is refused if it does not also contain SET_PARAM_PERMANENT.
    const bool isSetOnDisks = isQueueDepthRequest(request) && (flags & SET_PARAM_GLOBAL);
    const bool needsRestart =
        param.record.activation == DRIVER_CLASS_AFTER_REBOOT || param.record.activation == DRIVER_CLASS_AFTER_RELOAD;
    if (needsRestart && !(isSetOnDisks && (flags & SET_PARAM_PERMANENT)))
        return RM_STATUS_ERROR_PARAM_NOT_DYNAMIC;
    return isSetOnDisks ? SetLunQueueDepthUnixSysfs(board, port, param.value)
                        : SetCfgParamUnix(board, port, param.index, param.value);
}

// Changes a parameter of all boards that have it. Sets `isMissing` to true if none of the boards has the parameter.
static RM_STATUS setParamOnAllBoards(const char* request, uint32_t flags, bool& isMissing)
{
    isMissing = true;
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
        isMissing &= isMissingOnBoard;
    }
    return RM_STATUS_OK;
}

RM_STATUS SdpLinuxDynamic(HBA_NAME port, const char* request, uint32_t flags, uint32_t)
{
    bool isMissing = false;
    const RM_STATUS status = flags & SET_PARAM_GLOBAL ? setParamOnAllBoards(request, flags, isMissing)
                                                      : setParamOnBoard(BOARD_OF_PORT, port, request, flags, isMissing);
    if (status == RM_STATUS_OK && isMissing)
        return RM_STATUS_ERROR_PARAM_NAME;
    return status;
}
