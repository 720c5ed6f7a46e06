// Lists and changes driver parameters on Solaris. On Linux, only tests call these functions.
//
// They have the same parameters and results as the functions in DriverParams.h. In addition, they return
// RM_STATUS_ERROR if the driver does not report its name.
//
// On release 5.10 of Solaris, a driver has one configuration file. On later releases, it has two: a *primary*
// file and a *legacy* file. The driver uses the value in the legacy file only if the primary file does not
// contain the parameter.
#pragma once

#include "RmParams.h"

RM_API RM_STATUS GetDriverParamsSolaris(HBA_NAME port, uint32_t* count);
RM_API RM_STATUS GetDriverParamsGlobalSolaris(HBA_NAME port, uint32_t* count);
RM_API RM_STATUS SetDriverParamSolaris(HBA_NAME port, const char* request, uint32_t flags);

// ---- The steps of SetDriverParamSolaris()

// Changes the value of a parameter in the running driver, but not in the configuration files. With SET_PARAM_GLOBAL,
// changes the value for all ports that have the same driver as `port`, and otherwise only for `port`.
RM_STATUS SdpSolarisDynamic(HBA_NAME port, const char* request, uint32_t flags);
// Changes the global entry in the configuration files, and removes the entries for single instances. Also accepts
// "ddi-forceattach", which is not a parameter of the driver but an option of the operating system.
RM_STATUS SdpSolarisPermGlobal(HBA_NAME port, const char* request, uint32_t flags);
// Changes the entry for the port's instance of the driver in the configuration files.
RM_STATUS SdpSolarisPermSpecific(HBA_NAME port, const char* request, uint32_t flags);

// Returns 1 if the driver's primary configuration file enables "target-mode" for at least one port, or else 0.
// `driverName` is "tvxfc" or "trvxs". A null pointer and all other names stand for "trvxs".
RM_API int isTargetModeParamEnabled(const char* driverName);
