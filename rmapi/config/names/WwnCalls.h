// Functions that read, change and restore the names (WWPN and WWNN) of a local port.
#pragma once

#include "RmNames.h"

// These functions return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the names of the port cannot be changed. For a port in
// target mode, they return RM_STATUS_ERROR_TARGET_MODE, except for _IntWWNMgmtAvailable().
RM_API RM_STATUS _IntWWNMgmtAvailable(HBA_NAME port, uint32_t* version);  // `version` can be null
RM_API RM_STATUS _IntWWNMgmtGetCapability(HBA_NAME port, uint32_t* capability);
RM_API RM_STATUS _IntWWNMgmtRead(HBA_NAME port, uint32_t kind, HBA_NAME* wwpn, HBA_NAME* wwnn, RM_WWN_STATUS* status);
RM_API RM_STATUS _IntWWNMgmtChange(HBA_NAME port, HBA_NAME wwpn, HBA_NAME wwnn, uint32_t kind, RM_WWN_STATUS* status);
RM_API RM_STATUS _IntWWNMgmtRestore(HBA_NAME port, uint32_t kind, RM_WWN_STATUS* status);

// Ends the management of names in this process. Waits until a running change has finished. If one of the functions
// above is called later, it reads the names of the ports again.
void stopAndRemoveWwnManager();
