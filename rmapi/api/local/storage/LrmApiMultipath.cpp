// Functions for the multipath driver, which is supported only on remote hosts. For local ports, only the conversions
// between port names and board numbers work.
#include "RmMultipath.h"
#include "rmapi/adapters/boards/BoardMap.h"

// The number of the port's driver instance is its board number.
RM_STATUS LRM_mplGetAdapterDriverDeviceInstance(HBA_NAME port, int32_t* instance)
{
    if (!instance)
        return RM_STATUS_ERROR_INVALID_ARG;
    const int board = RizGetBoardNumber(&port);
    *instance = board < 0 ? 0 : board;
    return board < 0 ? RM_STATUS_ERROR_INVALID_HANDLE : RM_STATUS_OK;
}

// Finds the port with this board number.
RM_STATUS LRM_mplGetAdapterWwn(HBA_NAME, int32_t instance, HBA_NAME* name)
{
    return name ? RM_STATUS(RizGetWwpn(instance, name)) : RM_STATUS_ERROR_INVALID_ARG;
}

// Not supported, because this host has no multipath driver.
RM_STATUS LRM_IsHostRendlowEnabled(HBA_NAME, int32_t* enabled, char*)
{
    if (!enabled)
        return RM_STATUS_ERROR_INVALID_ARG;
    *enabled = 0;
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
