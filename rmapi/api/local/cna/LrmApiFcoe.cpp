// Functions for the FCoE settings of local converged adapters.
#include <cstring>

#include "RmFcoe.h"
#include "common/Log.h"
#include "rmapi/cna/LocalCnaFcoeFuncs.h"

RM_STATUS LRM_CNA_FCOE_GetFIPParams(HBA_NAME port, RM_FCOE_FIP_PARAMS* params)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return RIZ_CNA_FCOE_GetFIPParams(port, params);
}

RM_STATUS LRM_CNA_FCOE_SetFIPParams(HBA_NAME port, const RM_FCOE_FIP_PARAMS* params)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return RIZ_CNA_FCOE_SetFIPParams(port, params);
}

RM_STATUS LRM_CNA_FCOE_GetFCFConnectList(HBA_NAME port, RM_FCF_CONNECT_LIST* list)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return RIZ_CNA_FCOE_GetFCFConnectList(port, list);
}

RM_STATUS LRM_CNA_FCOE_SetFCFConnectList(HBA_NAME port, const RM_FCF_CONNECT_LIST* list)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    if (!list)
        return RM_STATUS_ERROR_NULL_BUFFER;
    // RIZ_CNA_FCOE_SetFCFConnectList() modifies the flags of the first entry, but the caller's list is constant. So
    // pass a copy. The function ignores all other entries.
    alignas(RM_FCF_CONNECT_LIST) uint8_t copy[sizeof *list + sizeof *list->entries] = {};
    const bool hasEntry = list->numberOfEntries != 0;
    memcpy(copy, list, hasEntry ? sizeof copy : sizeof *list);
    return RIZ_CNA_FCOE_SetFCFConnectList(port, reinterpret_cast<RM_FCF_CONNECT_LIST*>(copy));
}

RM_STATUS LRM_CNA_FCOE_GetFcfList(HBA_NAME port, RM_FCF_LIST* list)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return RIZ_CNA_FCOE_GetFcfList(port, list);
}
