// The public functions for trunks and transceivers. Each function calls its implementation for local ports, for remote
// ports or for CIM hosts (see Dispatch.h).
#include "RmParams.h"
#include "rmapi/api/dispatch/Call.h"
#include "rmapi/remote/cim/CimApi.h"
#include "rmapi/remote/requests/RrmApiLinks.h"

RM_STATUS RM_SetTrunkMode(HBA_NAME host, HBA_NAME port, int mode)
{
    return Call(host, port, mode).runLocalRemoteOrCim(LRM_SetTrunkMode, RRM_SetTrunkMode, CIM_SetTrunkMode);
}

RM_STATUS RM_GetTrunkInfo(HBA_NAME host, HBA_NAME port, RM_TRUNK_INFO* info)
{
    return Call(host, port, info).runLocalRemoteOrCim(LRM_GetTrunkInfo, RRM_GetTrunkInfo, CIM_GetTrunkInfo);
}

// Reads the data of a port's transceiver.
RM_STATUS RM_GetSffData(HBA_NAME host, HBA_NAME port, RM_SFF_DATA* data, uint32_t* size)
{
    return Call(host, port, data, size).runLocalRemoteOrCim(LRM_GetSffData, RRM_GetSffData, CIM_GetSffData);
}

RM_STATUS RM_GetTrunkedSffData(HBA_NAME host, HBA_NAME port, const RM_TRUNK_INFO* trunk, RM_TRUNKED_SFF_DATA* data,
                               uint32_t* size)
{
    // The request to a remote host has no field for `trunk`.
    return dispatchByPort(
        host, port, [&] { return LRM_GetTrunkedSffData(port, trunk, data, size); },
        [&] { return RRM_GetTrunkedSffData(host, port, data, size); },
        [&] { return CIM_GetTrunkedSffData(host, port, trunk, data, size); });
}
