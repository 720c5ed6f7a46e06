// Requests for the features and the names (WWPN and WWNN) of remote ports, and for symbolic names in the fabric.
#pragma once

#include "RmNames.h"
#include "RmTypes.h"

RM_API RM_STATUS RRM_GetHBAFeature(HBA_NAME host, HBA_NAME port, uint32_t tag, uint32_t* value);
RM_API RM_STATUS RRM_GetHBAFeatureList(HBA_NAME host, HBA_NAME port, uint32_t count, uint8_t* values);
RM_API RM_STATUS RRM_GetWWNCapability(HBA_NAME host, HBA_NAME port, uint32_t* capability);
RM_API RM_STATUS RRM_ReadWWN(HBA_NAME host, HBA_NAME port, uint32_t kind, HBA_NAME* wwpn, HBA_NAME* wwnn,
                             RM_WWN_STATUS* status);
RM_API RM_STATUS RRM_ChangeWWN(HBA_NAME host, HBA_NAME port, HBA_NAME wwpn, HBA_NAME wwnn, uint32_t kind,
                               RM_WWN_STATUS* status);
RM_API RM_STATUS RRM_RestoreWWN(HBA_NAME host, HBA_NAME port, uint32_t kind, RM_WWN_STATUS* status);
RM_API RM_STATUS RRM_GetSymbolicNodeName(HBA_NAME host, HBA_NAME node, char name[256]);
