#include "rmapi/adapters/boards/DriverRecord.h"

#include <cstring>

#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/boards/Families.h"

// Reads the driver's record of a port, in the form with this version number. Some drivers report success without
// filling the record, so an unchanged record counts as a failure.
static int readDriverAndPortInfoInVersion(int board, uint8_t version, KdlDrvInfo& info)
{
    const KdlDrvInfo request{.version = version};
    info = request;
    const int status = KDL_GetDrvInfo(board, &info);
    return status == KDL_OK && memcmp(&info, &request, sizeof info) == 0 ? int(KDL_FAILED) : status;
}

// Reads the old version of the record, which contains only the names of the port. Fails if the WWPN is missing.
static int readPortNamesFromDriver(int board, KdlDrvInfo& info)
{
    const int status = readDriverAndPortInfoInVersion(board, KDL_DRV_INFO_NAMES, info);
    return status == KDL_OK && info.wwpn == HBA_NAME{} ? int(KDL_FAILED) : status;
}

int readDriverAndPortInfo(int board, KdlDrvInfo& info)
{
    if (readDriverAndPortInfoInVersion(board, KDL_DRV_INFO_FEATURES, info) != KDL_OK) {
        // Read the old version of the record. If this fails too, another attempt with the new version is useless.
        KdlDrvInfo names;
        if (const int failed = readPortNamesFromDriver(board, names))
            return failed;
        // The first attempt may have failed for a temporary reason, so try the new version again. If this fails, the
        // driver does not support it.
        if (readDriverAndPortInfoInVersion(board, KDL_DRV_INFO_FEATURES, info) != KDL_OK)
            info = names;
    }
    if (info.version < KDL_DRV_INFO_FEATURES) {  // some old drivers return the old record instead of an error
        info.features = 0;
        info.sliMode = getSliLevelOfDevice(getBoardPciInfo(board).device);
    }
    return KDL_OK;
}

int readPortWwn(int board, HBA_NAME& port)
{
    KdlDrvInfo info;
    if (readPortNamesFromDriver(board, info) != KDL_OK)  // this can be a temporary failure, so try once more
        if (const int failed = readPortNamesFromDriver(board, info))
            return failed;
    port = info.wwpn;
    return KDL_OK;
}
