// Answers straight from the driver library to what everything asks, until the inventory gives them. Weak, and linked
// before the lists of what is missing: the real functions replace them. A function that has one goes from here.
#include "platform/kdl/Kdl.h"
#include "rmapi/adapters/Capabilities.h"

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
