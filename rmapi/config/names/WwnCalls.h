// Names of a local port: reading them, changing them and setting them back.
#pragma once

#include "RmNames.h"

// 9 for a target port, 251 for a port whose names cannot be changed.
RM_API RM_STATUS _IntWWNMgmtAvailable(HBA_NAME port, uint32_t* version);  // which may be null
RM_API RM_STATUS _IntWWNMgmtGetCapability(HBA_NAME port, uint32_t* capability);
RM_API RM_STATUS _IntWWNMgmtRead(HBA_NAME port, uint32_t kind, HBA_NAME* wwpn, HBA_NAME* wwnn, RM_WWN_STATUS* status);
RM_API RM_STATUS _IntWWNMgmtChange(HBA_NAME port, HBA_NAME wwpn, HBA_NAME wwnn, uint32_t kind, RM_WWN_STATUS* status);
RM_API RM_STATUS _IntWWNMgmtRestore(HBA_NAME port, uint32_t kind, RM_WWN_STATUS* status);

// Waits for a change that is under way, and forgets the ports: the next call starts anew.
void stopWWNMgmt();
