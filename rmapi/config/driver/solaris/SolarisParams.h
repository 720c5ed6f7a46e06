// Driver parameters on Solaris. These functions are never called on Linux, except by tests.
//
// They have the same parameters and results as the functions in DriverParams.h. In addition, they return
// RM_STATUS_ERROR if the driver does not report its name.
//
// On release 5.10 of Solaris, a driver has one configuration file. On later releases, it has a *primary* file and a
// *legacy* file. The values in the legacy file are valid for parameters that are not in the primary file.
#pragma once

#include "RmParams.h"

RM_API RM_STATUS GetDriverParamsSolaris(HBA_NAME port, uint32_t* count);
RM_API RM_STATUS GetDriverParamsGlobalSolaris(HBA_NAME port, uint32_t* count);
RM_API RM_STATUS SetDriverParamSolaris(HBA_NAME port, const char* request, uint32_t flags);

// ---- The steps of SetDriverParamSolaris()

// Changes the running driver. With SET_PARAM_GLOBAL, changes all boards that have the same driver as the port.
RM_STATUS SdpSolarisDynamic(HBA_NAME port, const char* request, uint32_t flags);
// Changes the global entry in the configuration files, and removes the entries for single instances. Also accepts
// "ddi-forceattach", which is not a parameter of the driver but an option of the operating system.
RM_STATUS SdpSolarisPermGlobal(HBA_NAME port, const char* request, uint32_t flags);
// Changes the entry for the port's instance of the driver.
RM_STATUS SdpSolarisPermSpecific(HBA_NAME port, const char* request, uint32_t flags);

// Returns 1 if the driver's primary file enables "target-mode", for all instances or for one, or else 0.
RM_API int isTargetModeParamEnabled(const char* driverName);
