// The functions with which programs register callbacks for events of local ports. Events of remote ports are not
// supported. Therefore this file also contains the RM_ functions, which are normally in rmapi/api/dispatch.
#include "RmPortEvents.h"
#include "rmapi/events/PortEvents.h"

RM_STATUS LRM_RegisterForAdapterPortEvents(PortEventCallback callback, HBA_NAME port, const CNA_PortEventType_s* type,
                                           void** handle)
{
    // RegisterForAdapterPortEvents() refuses a null callback with a status of its own.
    if (callback && (!type || !handle))
        return RM_STATUS_ERROR_INVALID_ARG;
    return RegisterForAdapterPortEvents(callback, port, type, handle);
}

RM_STATUS LRM_UnRegisterForAdapterPortEvents(void* handle)
{
    return UnRegisterForAdapterPortEvents(handle);
}

RM_STATUS RM_RegisterForAdapterPortEvents(PortEventCallback callback, HBA_NAME port, const CNA_PortEventType_s* type,
                                          void** handle)
{
    return LRM_RegisterForAdapterPortEvents(callback, port, type, handle);
}

RM_STATUS RM_UnRegisterForAdapterPortEvents(void* handle)
{
    return LRM_UnRegisterForAdapterPortEvents(handle);
}
