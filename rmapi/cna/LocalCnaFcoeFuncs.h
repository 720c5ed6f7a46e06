// FCoE and the ports of converged adapters.
#pragma once

#include "HbaApi.h"
#include "RmFcoe.h"
#include "rmapi/adapters/commands/Kdl.h"

using FCoEFIPParams = RM_FCOE_FIP_PARAMS;

// ---- Forwarders, and how a port finds them. These go to the driver, and give its status. 186: no record; 5: no such
// port; 251: it does not speak FCoE.

RM_API RM_STATUS RIZ_CNA_FCOE_GetFIPParams(HBA_NAME port, FCoEFIPParams* params);
RM_API RM_STATUS RIZ_CNA_FCOE_SetFIPParams(HBA_NAME port, const FCoEFIPParams* params);
// Both lists have one entry, whatever their count. The write puts the flags that it sends into the caller's entry.
RM_API RM_STATUS RIZ_CNA_FCOE_GetFCFConnectList(HBA_NAME port, RM_FCF_CONNECT_LIST* list);
RM_API RM_STATUS RIZ_CNA_FCOE_SetFCFConnectList(HBA_NAME port, RM_FCF_CONNECT_LIST* list);
// 351: the link is down; 12 for each failure of the driver, with the count that it tells.
RM_API RM_STATUS RIZ_CNA_FCOE_GetFcfList(HBA_NAME port, RM_FCF_LIST* list);

// The driver's records in the log, under TRACE_DETAIL.
RM_API void printKDLParams(const char* title, int status, const KdlFipParams* params);
RM_API void printKDLConnectListParams(const char* title, int status, const KdlFcfConnectList* list);
RM_API void printFCFList(const char* title, int status, const KdlFcfList* list);

// ---- Ports

// 0 with zeros for what is no converged FCoE function. Takes the port's semaphore (64).
RM_API RM_STATUS RIZ_CNA_FCOE_GetPortAttributes(HBA_NAME port, HBA_PORTATTRIBUTES* attributes);
RM_API RM_STATUS RIZ_CNA_FCOE_isBootEnabled(HBA_NAME port, uint8_t* enabled);  // never

// The physical port of a function: a MalState. 251: it is no converged function.
RM_API RM_STATUS RIZ_CNA_GetPortEnabled(HBA_NAME function, uint8_t* state);
// Takes it out of service (0) or back into it (1). 221: the host boots from one of its functions.
RM_API RM_STATUS RIZ_CNA_SetPortEnabled(HBA_NAME function, uint8_t enable);
