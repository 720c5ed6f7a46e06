// Lists and changes driver parameters on Solaris, like the functions in DriverParams.h. On Linux, only tests call these
// functions. They return RM_STATUS_ERROR if the driver does not report its name.
//
// A driver has one configuration file on release 5.10 of Solaris. On later releases, it has a *primary* and a *legacy*
// file. A value in the primary file has priority.
#pragma once

#include "RmParams.h"

RM_API RM_STATUS GetDriverParamsSolaris(HBA_NAME port, uint32_t* count);
RM_API RM_STATUS GetDriverParamsGlobalSolaris(HBA_NAME port, uint32_t* count);
RM_API RM_STATUS SetDriverParamSolaris(HBA_NAME port, const char* request, uint32_t flags);

// ---- The steps of SetDriverParamSolaris()

// Changes a parameter only in the running driver. SET_PARAM_GLOBAL changes the value for all ports that have the same
// driver as `port`.
RM_STATUS SdpSolarisDynamic(HBA_NAME port, const char* request, uint32_t flags);
// Changes the global entry in the configuration files, and removes the entries for single instances. Also accepts
// "ddi-forceattach", which is not a parameter of the driver but an option of the operating system.
RM_STATUS SdpSolarisPermGlobal(HBA_NAME port, const char* request, uint32_t flags);
// Changes the entry for the port's instance of the driver in the configuration files.
RM_STATUS SdpSolarisPermSpecific(HBA_NAME port, const char* request, uint32_t flags);

// Returns 1 if the driver's primary configuration file enables "target-mode" for at least one port, or else 0.
// `driverName` is "tvxfc" or "trvxs". A null pointer and all other names stand for "trvxs".
RM_API int isTargetModeParamEnabled(const char* driverName);
