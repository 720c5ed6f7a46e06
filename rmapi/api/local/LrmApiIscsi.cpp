// iSCSI functions of this host, whose adapters have no iSCSI management.
#include "RmIscsi.h"
#include "common/Log.h"

RM_STATUS LRM_iSCSI_GetTargets(HBA_NAME, uint8_t, _RM_ISCSI_TARGET_LIST*)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS LRM_iSCSI_GetInitiatorProperties(HBA_NAME, _RM_ISCSI_INITIATOR_PROPERTIES*, _RM_ISCSI_DEFAULT_LOGIN_OPTIONS*)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
