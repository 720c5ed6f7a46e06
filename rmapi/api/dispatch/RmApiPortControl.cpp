// Control of ports: where the calls run, and the wait for adapters that restart.
#include "RmPortControl.h"
#include "common/Log.h"
#include "rmapi/api/dispatch/Call.h"
#include "rmapi/remote/cim/CimApi.h"
#include "rmapi/remote/requests/RrmApiPortControl.h"

RM_STATUS RM_ResetHBA(HBA_NAME host, HBA_NAME port)
{
    constexpr int TYPE = 1;
    if (isCimHost(host))
        return CIM_ResetHBA(host, port, TYPE);
    const RM_STATUS status = Call(host, port, TYPE).run(LRM_ResetHBA, RRM_ResetHBA);
    if (status != RM_STATUS_OK && !isRestarting(status))
        return status;
    return waitForAdapter(host, port, LONGEST_RESTART);
}

RM_STATUS RM_SetPortEnabled(HBA_NAME host, HBA_NAME port, int enable, uint8_t* activation)
{
    trace(TRACE_ENTRY, "RM_SetPortEnabled:");
    const RM_STATUS status =
        Call(host, port, enable, activation).run(LRM_SetPortEnabled, RRM_SetPortEnabled, CIM_SetPortEnabled);
    return isRestarting(status) ? waitForAdapter(host, port, LONGEST_RESTART) : status;
}

RM_STATUS RM_GetStatus(HBA_NAME host, HBA_NAME port, uint32_t value)
{
    constexpr RM_STATUS NOT_HERE = RM_STATUS(-1);
    return Call(host, port, value).run(NOT_HERE, RRM_GetStatus);
}

RM_STATUS RM_getKdlLibraryVersion(HBA_NAME host, HBA_NAME port, int32_t* first, int32_t* second)
{
    return Call(host, port, first, second)
        .require(first && second, RM_STATUS_ERROR_INVALID_ARG)
        .run(LRM_getKdlLibraryVersion, RRM_getKdlLibraryVersion);
}
