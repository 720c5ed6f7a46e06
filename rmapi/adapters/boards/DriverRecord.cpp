#include "rmapi/adapters/boards/DriverRecord.h"

#include <cstring>

#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/boards/Families.h"

// A record that comes back as it was sent is none.
static int readVersion(int board, uint8_t version, KdlDrvInfo& info)
{
    const KdlDrvInfo asked{.version = version};
    info = asked;
    const int status = KDL_GetDrvInfo(board, &info);
    return status == KDL_OK && memcmp(&info, &asked, sizeof info) == 0 ? int(KDL_FAILED) : status;
}

static int readNames(int board, KdlDrvInfo& info)
{
    const int status = readVersion(board, KDL_DRV_INFO_NAMES, info);
    return status == KDL_OK && info.wwpn == HBA_NAME{} ? int(KDL_FAILED) : status;
}

int readDriverRecord(int board, KdlDrvInfo& info)
{
    if (readVersion(board, KDL_DRV_INFO_FEATURES, info) != KDL_OK) {
        KdlDrvInfo names;
        if (const int failed = readNames(board, names))
            return failed;
        // Only a driver that does not know the newer record refuses it again.
        if (readVersion(board, KDL_DRV_INFO_FEATURES, info) != KDL_OK)
            info = names;
    }
    if (info.version < KDL_DRV_INFO_FEATURES) {  // a driver may also answer with the record that it knows
        info.features = 0;
        info.sliMode = sliLevelOfDevice(getBoardPciInfo(board).device);
    }
    return KDL_OK;
}

int readPortWwn(int board, HBA_NAME& port)
{
    KdlDrvInfo info;
    if (readNames(board, info) != KDL_OK)  // perhaps only this once
        if (const int failed = readNames(board, info))
            return failed;
    port = info.wwpn;
    return KDL_OK;
}
