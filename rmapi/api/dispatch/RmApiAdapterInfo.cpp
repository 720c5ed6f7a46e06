// The ports of a host and their numbers: where the calls run.
#include "RmAdapterInfo.h"
#include "RmStorage.h"
#include "rmapi/api/dispatch/Dispatch.h"
#include "rmapi/remote/cim/CimApi.h"
#include "rmapi/remote/requests/RrmApiPorts.h"

RM_STATUS RM_GetBoardNumber(HBA_NAME, HBA_NAME port, uint32_t* board)
{
    return dispatch(
        port, [&] { return LRM_GetBoardNumber(port, board); }, RM_STATUS_ERROR_NOT_SUPPORTED);
}

RM_STATUS RM_GetAllNodeAddr(HBA_NAME host, RM_NodeAddrList* list)
{
    return dispatchByHost(
        host, [&] { return LRM_GetAllNodeAddr(host, list); }, [&] { return RRM_GetAllNodeAddr(host, list); },
        [&] { return CIM_GetAllNodeAddr(host, list); });
}
