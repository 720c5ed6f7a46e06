// Reads the record in which the driver describes a port and itself. Call these functions instead of KDL_GetDrvInfo(),
// because they also support old drivers. They return KDL_OK, or the status of the driver library.
#pragma once

#include "rmapi/adapters/commands/Kdl.h"

// Reads the newest version of the record that the driver supports, and stores the version in info.version. If this
// version is older than KDL_DRV_INFO_FEATURES, the features in the record are 0. The record always contains the SLI
// mode, but the name of the port can be zero.
[[nodiscard]] int readDriverAndPortInfo(int board, KdlDrvInfo& info);
// Reads the WWPN of a port. Fails if the driver does not report the name.
[[nodiscard]] int readPortWwn(int board, HBA_NAME& port);
