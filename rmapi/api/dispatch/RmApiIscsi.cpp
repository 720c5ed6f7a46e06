// iSCSI functions: where the calls run.
#include "RmIscsi.h"
#include "common/Log.h"
#include "rmapi/api/dispatch/Dispatch.h"
#include "rmapi/remote/requests/IscsiRequests.h"

RM_STATUS RM_iSCSI_GetTargets(HBA_NAME host, HBA_NAME port, uint8_t refresh, _RM_ISCSI_TARGET_LIST* list)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    if (!list)
        return RM_STATUS_ERROR_NULL_BUFFER;
    return dispatch(
        port, [&] { return LRM_iSCSI_GetTargets(port, refresh, list); },
        [&] { return RRM_iSCSI_GetTargets(host, port, refresh, list); });
}

RM_STATUS RM_iSCSI_GetInitiatorProperties(HBA_NAME host, HBA_NAME port, _RM_ISCSI_INITIATOR_PROPERTIES* properties,
                                          _RM_ISCSI_DEFAULT_LOGIN_OPTIONS* options)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    if (!properties || !options)
        return RM_STATUS_ERROR_NULL_BUFFER;
    return dispatch(
        port, [&] { return LRM_iSCSI_GetInitiatorProperties(port, properties, options); },
        [&] { return RRM_iSCSI_GetInitiatorProperties(host, port, properties, options); });
}
