// What the driver tells of a board and of itself.
#pragma once

#include "rmapi/adapters/commands/Kdl.h"

// These are the only ways to KDL_GetDrvInfo. They give 0, or the status of the driver library.

// info.version tells what came: a driver that has no record with features (KDL_DRV_INFO_FEATURES) gives its names
// alone, and then no feature is set. The SLI mode is always there, the port's name may be missing.
[[nodiscard]] int readDriverRecord(int board, KdlDrvInfo& info);
[[nodiscard]] int readPortWwn(int board, HBA_NAME& port);
