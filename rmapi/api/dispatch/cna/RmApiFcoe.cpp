// The public functions for FCoE: FIP parameters and forwarders. Each function calls its implementation for local ports,
// for remote ports or for CIM hosts (see Dispatch.h).
#include "rmapi/api/dispatch/Call.h"
#include "rmapi/remote/cim/CimApi.h"
#include "rmapi/remote/requests/cna/FcoeRequests.h"

RM_STATUS RM_CNA_FCOE_GetFIPParams(HBA_NAME host, HBA_NAME port, RM_FCOE_FIP_PARAMS* params)
{
    return Call(host, port, params)
        .traceFunctionName()
        .requireNonNull(params)
        .runLocalRemoteOrCim(LRM_CNA_FCOE_GetFIPParams, RRM_CNA_FCOE_GetFIPParams, CIM_CNA_FCOE_GetFIPParams);
}

RM_STATUS RM_CNA_FCOE_SetFIPParams(HBA_NAME host, HBA_NAME port, const RM_FCOE_FIP_PARAMS* params)
{
    return Call(host, port, params)
        .traceFunctionName()
        .requireNonNull(params)
        .runLocalRemoteOrCim(LRM_CNA_FCOE_SetFIPParams, RRM_CNA_FCOE_SetFIPParams, CIM_CNA_FCOE_SetFIPParams);
}

RM_STATUS RM_CNA_FCOE_GetFCFConnectList(HBA_NAME host, HBA_NAME port, RM_FCF_CONNECT_LIST* list)
{
    return Call(host, port, list)
        .traceFunctionName()
        .requireNonNull(list)
        .runLocalRemoteOrCim(LRM_CNA_FCOE_GetFCFConnectList, RRM_CNA_FCOE_GetFCFConnectList,
                             CIM_CNA_FCOE_GetFCFConnectList);
}

RM_STATUS RM_CNA_FCOE_SetFCFConnectList(HBA_NAME host, HBA_NAME port, const RM_FCF_CONNECT_LIST* list)
{
    return Call(host, port, list)
        .traceFunctionName()
        .requireNonNull(list)
        .runLocalRemoteOrCim(LRM_CNA_FCOE_SetFCFConnectList, RRM_CNA_FCOE_SetFCFConnectList,
                             CIM_CNA_FCOE_SetFCFConnectList);
}

RM_STATUS RM_CNA_FCOE_GetFcfList(HBA_NAME host, HBA_NAME port, RM_FCF_LIST* list)
{
    return Call(host, port, list)
        .traceFunctionName()
        .requireNonNull(list)
        .runLocalRemoteOrCim(LRM_CNA_FCOE_GetFcfList, RRM_CNA_FCOE_GetFcfList, CIM_CNA_FCOE_GetFCFList);
}
