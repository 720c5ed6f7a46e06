#include "rmapi/cna/VirtualFunctions.h"

#include "common/Log.h"
#include "rmapi/config/port/NicSettings.h"

RM_STATUS CRM_GetSriovVfAddrList(HBA_NAME port, RM_VF_LIST* list)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return CRM_GetNicSriovVfAddrList(port, list);
}

RM_STATUS CRM_GetSriovVfProps(HBA_NAME port, HBA_NAME address, RM_VF_PROPERTIES* properties)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return CRM_GetNicSriovVfProps(port, address, properties);
}
