// Functions that read, change and restore the names (WWPN and WWNN) of a local port.
#pragma once

#include "RmNames.h"

// These functions return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the names of the port cannot be changed. All of them
// except _IntWWNMgmtAvailable() return RM_STATUS_ERROR_TARGET_MODE for a port in target mode.
RM_API RM_STATUS _IntWWNMgmtAvailable(HBA_NAME port, uint32_t* version);  // version can be null
RM_API RM_STATUS _IntWWNMgmtGetCapability(HBA_NAME port, uint32_t* capability);
RM_API RM_STATUS _IntWWNMgmtRead(HBA_NAME port, uint32_t kind, HBA_NAME* wwpn, HBA_NAME* wwnn, RM_WWN_STATUS* status);
RM_API RM_STATUS _IntWWNMgmtChange(HBA_NAME port, HBA_NAME wwpn, HBA_NAME wwnn, uint32_t kind, RM_WWN_STATUS* status);
RM_API RM_STATUS _IntWWNMgmtRestore(HBA_NAME port, uint32_t kind, RM_WWN_STATUS* status);

// Waits until a running change has finished, and discards what was read about the ports. The next call of a function
// above reads the ports again.
void stopWWNMgmt();
