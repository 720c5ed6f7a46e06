// The public functions for the list of ports. Each function calls its implementation for local ports, for remote ports
// or for CIM hosts (see Dispatch.h).
#include "RmAdapterInfo.h"
#include "RmStorage.h"
#include "rmapi/api/dispatch/Dispatch.h"
#include "rmapi/remote/cim/CimApi.h"
#include "rmapi/remote/requests/RrmApiPorts.h"

// Lists the WWPNs of a host's ports.
RM_STATUS RM_GetAllNodeAddr(HBA_NAME host, RM_NodeAddrList* list)
{
    if (!list)
        return RM_STATUS_ERROR_INVALID_ARG;
    return dispatchByHost(
        host, [&] { return LRM_GetAllNodeAddr(host, list); }, [&] { return RRM_GetAllNodeAddr(host, list); },
        [&] { return CIM_GetAllNodeAddr(host, list); });
}
