// Changes of parameters in the running driver.
#include <string_view>

#include "common/Log.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/config/driver/DriverParamsRecords.h"

// The driver takes this one only when it is loaded, but the kernel lets it change for each disk.
static bool isQueueDepth(const char* request)
{
    return std::string_view(request).starts_with("lun-queue-depth=");
}

// excluded: the board does not have the parameter, and nothing was done.
static RM_STATUS setOnBoard(int board, HBA_NAME port, const char* request, uint32_t flags, bool& excluded)
{
    RequestedParam param;
    if (const RM_STATUS status = parseParamRequest(board, port, request, param))
        return status;
    excluded = param.record.flags & PARAM_EXCLUDED;
    if (excluded)
        return RM_STATUS_OK;
    if (!param.isInRange() && !param.isDefault())
        return RM_STATUS_ERROR_PARAM_RANGE;

    const bool isForDisks = isQueueDepth(request) && (flags & SET_PARAM_GLOBAL);
    const bool waits = param.record.activation == DRIVER_CLASS_AFTER_REBOOT || param.record.activation == DRIVER_CLASS_AFTER_RELOAD;
    if (waits && !(isForDisks && (flags & SET_PARAM_PERMANENT)))
        return RM_STATUS_ERROR_PARAM_NOT_DYNAMIC;
    return isForDisks ? SetLunQueueDepthUnixSysfs(board, port, param.value)
                      : SetCfgParamUnix(board, port, param.index, param.value);
}

static RM_STATUS setOnAllBoards(const char* request, uint32_t flags, bool& excluded)
{
    excluded = true;
    for (int board = 0; board < static_cast<int>(RizGetDovoveBoardCount()); ++board) {
        HBA_NAME port;
        if (RizGetWwpn(board, &port) != RM_STATUS_OK) {
            LogMessage2(LogFp, "ERROR: SdpLinuxDynamic: RizGetWwpn() failed");
            continue;
        }
        if (!IsDovoveHBA(&port))
            continue;
        bool excludedHere = false;
        if (const RM_STATUS status = setOnBoard(board, port, request, flags, excludedHere))
            return status;
        excluded &= excludedHere;
    }
    return RM_STATUS_OK;
}

RM_STATUS SdpLinuxDynamic(HBA_NAME port, const char* request, uint32_t flags, uint32_t)
{
    bool excluded = false;
    const RM_STATUS status = flags & SET_PARAM_GLOBAL ? setOnAllBoards(request, flags, excluded)
                                                      : setOnBoard(-1, port, request, flags, excluded);
    if (status == RM_STATUS_OK && excluded)
        return RM_STATUS_ERROR_PARAM_NAME;
    return status;
}
