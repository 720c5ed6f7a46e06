// Answers straight from the driver library to what everything asks, until the inventory gives them. Weak, and linked
// before the lists of what is missing: the real functions replace them. A function that has one goes from here.
#include "common/AttributeList.h"
#include "platform/kdl/Kdl.h"
#include "rmapi/adapters/AttributeBlocks.h"
#include "rmapi/adapters/BoardMap.h"
#include "rmapi/adapters/Capabilities.h"
#include "rmapi/adapters/Families.h"

#define INTERIM __attribute__((weak))

static KdlDrvInfo driverInfo(int board)
{
    KdlDrvInfo info{.version = 4};
    if (KDL_GetDrvInfo(board, &info) != KDL_OK)
        info = {};
    return info;
}

INTERIM int RizIsSli4(int board)
{
    return driverInfo(board).sliMode >= 4;
}

INTERIM RM_STATUS RizGetFCAttrInt32ByBoardNum(int board, uint32_t tag, uint32_t* value)
{
    if (tag != SliMode)
        return RM_STATUS_ERROR_NOT_SUPPORTED;
    *value = driverInfo(board).sliMode;
    return RM_STATUS_OK;
}

INTERIM bool hasFeature(const HBA_NAME& port, uint32_t tag)
{
    return tag == FEATURE_SECURE_FW_SUPPORTED && isDirezovG6(RizGetBoardNumber(&port));
}

// Only the driver's version.
INTERIM RM_STATUS buildHbaAttributes(const HBA_NAME* port, void* entries, uint32_t* count, uint16_t* used,
                                     uint16_t size)
{
    const LocalAdapter adapter(*port);
    if (!adapter)
        return RM_STATUS_ERROR_NOT_FOUND;
    HBA_ADAPTERATTRIBUTES attributes{};
    if (const HBA_STATUS failed = HBA_GetAdapterAttributes(adapter.handle(), &attributes))
        return failed;
    *count = 0;
    *used = sizeof *count;
    const char* end =
        appendStringAttribute(count, static_cast<char*>(entries), DriverVersion, attributes.DriverVersion, used, size);
    return end ? RM_STATUS_OK : RM_STATUS_ERROR_BUFFER_TOO_SMALL;
}
