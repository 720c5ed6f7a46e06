// Driver parameters on Solaris. No driver type of this platform leads here. Lists, requests, flags and statuses are
// those of ../DriverParams.h; 1 when the driver does not tell what it is.
//
// Release 5.10 has one configuration file for a driver. Later ones have a primary file, and the legacy file in the old
// place, whose entries count where the primary one has none.
#pragma once

#include "RmParams.h"

RM_API RM_STATUS GetDriverParamsSolaris(HBA_NAME port, uint32_t* count);
RM_API RM_STATUS GetDriverParamsGlobalSolaris(HBA_NAME port, uint32_t* count);
RM_API RM_STATUS SetDriverParamSolaris(HBA_NAME port, const char* request, uint32_t flags);

// Its passes. A global one changes the running driver on all boards that have the port's driver.
RM_STATUS SdpSolarisDynamic(HBA_NAME port, const char* request, uint32_t flags);
// Takes the entries of single instances out, and knows "ddi-forceattach" too, which is no parameter of the driver's.
RM_STATUS SdpSolarisPermGlobal(HBA_NAME port, const char* request, uint32_t flags);
RM_STATUS SdpSolarisPermSpecific(HBA_NAME port, const char* request, uint32_t flags);

// 1 when the driver's primary file switches "target-mode" on, for all instances or for one.
RM_API int isTargetModeParamEnabled(const char* driverName);
