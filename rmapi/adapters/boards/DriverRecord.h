// Reads the record in which the driver describes a port and itself. Unlike KDL_GetDrvInfo(), these functions also
// support old drivers.
#pragma once

#include "rmapi/adapters/commands/Kdl.h"

// Reads the newest version of the record that the driver supports. Before version KDL_DRV_INFO_FEATURES, the features
// are 0. The name of the port can be zero.
[[nodiscard]] int readDriverAndPortInfo(int board, KdlDrvInfo& info);
// Reads the WWPN of a port. Fails if the driver does not report the name.
[[nodiscard]] int readPortWwn(int board, HBA_NAME& port);
