// Trunks, transceivers and the flash part: where the calls run.
#include "RmParams.h"
#include "rmapi/api/dispatch/Dispatch.h"
#include "rmapi/remote/cim/CimApi.h"
#include "rmapi/remote/requests/RrmApiLinks.h"

RM_STATUS RM_SetTrunkMode(HBA_NAME host, HBA_NAME port, int mode)
{
    return dispatch(
        host, port, [&] { return LRM_SetTrunkMode(port, mode); }, [&] { return RRM_SetTrunkMode(host, port, mode); },
        [&] { return CIM_SetTrunkMode(host, port, mode); });
}

RM_STATUS RM_GetTrunkInfo(HBA_NAME host, HBA_NAME port, RM_TRUNK_INFO* info)
{
    return dispatch(
        host, port, [&] { return LRM_GetTrunkInfo(port, info); }, [&] { return RRM_GetTrunkInfo(host, port, info); },
        [&] { return CIM_GetTrunkInfo(host, port, info); });
}

RM_STATUS RM_GetSffData(HBA_NAME host, HBA_NAME port, RM_SFF_DATA* data, uint32_t* size)
{
    return dispatch(
        host, port, [&] { return LRM_GetSffData(port, data, size); },
        [&] { return RRM_GetSffData(host, port, data, size); }, [&] { return CIM_GetSffData(host, port, data, size); });
}

RM_STATUS RM_GetTrunkedSffData(HBA_NAME host, HBA_NAME port, const RM_TRUNK_INFO* trunk, RM_TRUNKED_SFF_DATA* data,
                               uint32_t* size)
{
    return dispatch(
        host, port, [&] { return LRM_GetTrunkedSffData(port, trunk, data, size); },
        [&] { return RRM_GetTrunkedSffData(host, port, data, size); },
        [&] { return CIM_GetTrunkedSffData(host, port, trunk, data, size); });
}
