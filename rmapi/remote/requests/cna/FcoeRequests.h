// Requests for the FCoE functions of remote hosts. RmFcoe.h describes the arguments and status codes.
#pragma once

#include "RmFcoe.h"

RM_API RM_STATUS RRM_CNA_FCOE_GetFIPParams(HBA_NAME host, HBA_NAME port, RM_FCOE_FIP_PARAMS* params);
RM_API RM_STATUS RRM_CNA_FCOE_SetFIPParams(HBA_NAME host, HBA_NAME port, const RM_FCOE_FIP_PARAMS* params);
RM_API RM_STATUS RRM_CNA_FCOE_GetFCFConnectList(HBA_NAME host, HBA_NAME port, RM_FCF_CONNECT_LIST* list);
RM_API RM_STATUS RRM_CNA_FCOE_SetFCFConnectList(HBA_NAME host, HBA_NAME port, const RM_FCF_CONNECT_LIST* list);
RM_API RM_STATUS RRM_CNA_FCOE_GetFcfList(HBA_NAME host, HBA_NAME port, RM_FCF_LIST* list);
