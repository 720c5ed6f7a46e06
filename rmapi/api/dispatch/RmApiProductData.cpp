// The public functions for product data. Each function calls its implementation for local ports, for remote ports or
// for CIM hosts (see Dispatch.h).
#include "rmapi/api/dispatch/Call.h"
#include "rmapi/remote/cim/CimApi.h"
#include "rmapi/remote/requests/RrmApiProductData.h"

RM_STATUS RM_GetVPD(HBA_NAME host, HBA_NAME port, uint8_t* buffer, uint32_t* length)
{
    return Call(host, port, buffer, length).runLocalRemoteOrCim(LRM_GetVPD, RRM_GetVPD, CIM_GetVPD);
}

RM_STATUS RM_GetVPDV2(HBA_NAME host, HBA_NAME port, int32_t kind, uint8_t* buffer, uint32_t* length)
{
    return Call(host, port, kind, buffer, length).runLocalRemoteOrCim(LRM_GetVPDV2, RRM_GetVPDV2, CIM_GetVPDV2);
}
