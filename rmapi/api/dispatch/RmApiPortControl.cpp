// Control of ports: where the calls run, and the wait for adapters that restart.
#include "RmPortControl.h"
#include "common/Log.h"
#include "rmapi/api/dispatch/Dispatch.h"
#include "rmapi/remote/cim/CimApi.h"
#include "rmapi/remote/requests/RrmApiPortControl.h"

static constexpr int LONGEST_RESTART = 90;  // seconds

RM_STATUS RM_ResetHBA(HBA_NAME host, HBA_NAME port)
{
    constexpr int TYPE = 1;
    if (isCimHost(host))
        return CIM_ResetHBA(host, port, TYPE);
    const RM_STATUS status = dispatch(
        port, [&] { return LRM_ResetHBA(port, TYPE); }, [&] { return RRM_ResetHBA(host, port, TYPE); });
    if (status != RM_STATUS_OK && !isRestarting(status))
        return status;
    return waitForAdapter(host, port, LONGEST_RESTART);
}

RM_STATUS RM_SetPortEnabled(HBA_NAME host, HBA_NAME port, int enable, uint8_t* activation)
{
    trace(TRACE_ENTRY, "RM_SetPortEnabled:");
    const RM_STATUS status = dispatch(
        host, port, [&] { return LRM_SetPortEnabled(port, enable, activation); },
        [&] { return RRM_SetPortEnabled(host, port, enable, activation); },
        [&] { return CIM_SetPortEnabled(host, port, enable, activation); });
    return isRestarting(status) ? waitForAdapter(host, port, LONGEST_RESTART) : status;
}

RM_STATUS RM_GetStatus(HBA_NAME host, HBA_NAME port, uint32_t value)
{
    constexpr RM_STATUS NOT_HERE = RM_STATUS(-1);
    return dispatch(port, NOT_HERE, [&] { return RRM_GetStatus(host, port, value); });
}

RM_STATUS RM_getKdlLibraryVersion(HBA_NAME host, HBA_NAME port, int32_t* first, int32_t* second)
{
    return dispatch(
        port, [&] { return LRM_getKdlLibraryVersion(port, first, second); },
        [&] { return RRM_getKdlLibraryVersion(host, port, first, second); });
}
