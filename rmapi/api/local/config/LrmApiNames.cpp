// Functions for the port names (WWPN and WWNN) and the features of local ports.
#include "RmAttributes.h"
#include "RmNames.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/config/names/WwnCalls.h"

RM_STATUS LRM_GetWWNCapability(HBA_NAME port, uint32_t* capability)
{
    return _IntWWNMgmtGetCapability(port, capability);
}

RM_STATUS LRM_ReadWWN(HBA_NAME port, uint32_t kind, HBA_NAME* wwpn, HBA_NAME* wwnn, RM_WWN_STATUS* status)
{
    return _IntWWNMgmtRead(port, kind, wwpn, wwnn, status);
}

RM_STATUS LRM_ChangeWWN(HBA_NAME port, HBA_NAME wwpn, HBA_NAME wwnn, uint32_t kind, RM_WWN_STATUS* status)
{
    return _IntWWNMgmtChange(port, wwpn, wwnn, kind, status);
}

RM_STATUS LRM_RestoreWWN(HBA_NAME port, uint32_t kind, RM_WWN_STATUS* status)
{
    return _IntWWNMgmtRestore(port, kind, status);
}

RM_STATUS LRM_GetHBAFeature(HBA_NAME port, uint32_t tag, uint32_t* value)
{
    return _IntGetHBAFeature(port, tag, value);
}

RM_STATUS LRM_GetHBAFeatureList(HBA_NAME port, uint32_t count, uint8_t* values)
{
    return _IntGetHBAFeatureList(port, count, values);
}
