#include "rmapi/adapters/boards/DriverRecord.h"

#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/boards/Families.h"

// A record without a port name is none.
static int readVersion(int board, uint8_t version, KdlDrvInfo& info)
{
    info = {.version = version};
    const int status = KDL_GetDrvInfo(board, &info);
    return status == KDL_OK && info.wwpn == HBA_NAME{} ? int(KDL_FAILED) : status;
}

int readDriver(int board, KdlDrvInfo& info)
{
    if (readVersion(board, KDL_DRV_INFO_FEATURES, info) == KDL_OK)
        return KDL_OK;
    KdlDrvInfo names;
    const int failed = readVersion(board, KDL_DRV_INFO_NAMES, names);
    // Only a driver that does not know the newer record refuses it again.
    if (failed || readVersion(board, KDL_DRV_INFO_FEATURES, info) == KDL_OK)
        return failed;
    info = names;
    info.sliMode = sliLevelOfDevice(placeOf(board).device);
    return KDL_OK;
}
