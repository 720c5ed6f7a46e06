// Functions that reset, enable and disable local ports.
#include "RmPortControl.h"
#include "common/Log.h"
#include "rmapi/config/port/PortControl.h"
#include "rmapi/firmware/Download.h"

RM_STATUS LRM_ResetHBA(HBA_NAME port, int type)
{
    return RMDL_ResetHBA(&port, uint32_t(type));
}

// Takes a port out of service, or puts it back. `activation` receives what makes the change take effect, for example
// PARAM_AFTER_RESET, or 0 if the port already had this setting.
RM_STATUS LRM_SetPortEnabled(HBA_NAME port, int enable, uint8_t* activation)
{
    trace(TRACE_ENTRY, "LRM_SetPortEnabled:");
    if (!activation)
        return RM_STATUS_ERROR_INVALID_ARG;
    return CRM_SetPortEnabled(port, enable, activation);
}

// Checks whether the host of a port replies. This host always does.
RM_STATUS LRM_QueryHBA(HBA_NAME)
{
    return RM_STATUS_OK;
}

// Not supported: sets both numbers of the version to 0. Programs on this host use RM_GetKdlLibVer() instead.
RM_STATUS LRM_getKdlLibraryVersion(HBA_NAME, int32_t* first, int32_t* second)
{
    if (!first || !second)
        return RM_STATUS_ERROR_INVALID_ARG;
    *first = 0;
    *second = 0;
    return RM_STATUS_ERROR;
}

// ---- Enclosures and switches, which this library does not manage

// Not supported, because this library does not manage enclosures.
RM_STATUS RM_IsSesProcess()
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS RM_GetSwitchConfigParams()
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS RM_SetSwitchConfigParam()
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

// Not supported, because this library does not manage switches.
RM_STATUS RM_SetMultSwitchConfigParams()
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

// Not supported, because this library does not manage enclosures.
RM_STATUS RM_IsDefaultSesPassword()
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
