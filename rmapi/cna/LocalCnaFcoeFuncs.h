// Reads and changes the FCoE settings of local ports, and takes ports of converged adapters out of service.
#pragma once

#include "HbaApi.h"
#include "RmFcoe.h"
#include "rmapi/adapters/commands/Kdl.h"

using FCoEFIPParams = RM_FCOE_FIP_PARAMS;

// ---- Forwarders, and how a port finds them
//
// A forwarder (FCF) is a switch through which an FCoE port logs in to a Fibre Channel fabric.
//
// These functions return the status of the driver library, or
// - RM_STATUS_ERROR_NULL_BUFFER if the record is null;
// - RM_STATUS_ERROR_WWN_FORMAT if there is no such port;
// - RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port does not support FCoE.

RM_API RM_STATUS RIZ_CNA_FCOE_GetFIPParams(HBA_NAME port, FCoEFIPParams* params);
RM_API RM_STATUS RIZ_CNA_FCOE_SetFIPParams(HBA_NAME port, const FCoEFIPParams* params);
// The next two functions use only `list->entries[0]`. RIZ_CNA_FCOE_SetFCFConnectList() also changes the flags of this
// entry:
// - FCF_CONNECT_SWITCH_NAME says whether the port may only log in at `switch_name`.
// - FCF_CONNECT_FABRIC_NAME says the same for `fabric_name`.
// - Two flags of unknown meaning are always set.
RM_API RM_STATUS RIZ_CNA_FCOE_GetFCFConnectList(HBA_NAME port, RM_FCF_CONNECT_LIST* list);
RM_API RM_STATUS RIZ_CNA_FCOE_SetFCFConnectList(HBA_NAME port, RM_FCF_CONNECT_LIST* list);
// Returns RM_STATUS_ERROR_LINK_DOWN if the port has no link. Returns RM_STATUS_ERROR_LIBKDL if the driver library fails
// for any reason; `list->count` is then the count that the driver library has returned.
RM_API RM_STATUS RIZ_CNA_FCOE_GetFcfList(HBA_NAME port, RM_FCF_LIST* list);

// The next three functions write a record of the driver library to the log if TRACE_DETAIL is enabled.
RM_API void printKDLParams(const char* title, int status, const KdlFipParams* params);
RM_API void printKDLConnectListParams(const char* title, int status, const KdlFcfConnectList* list);
RM_API void printFCFList(const char* title, int status, const KdlFcfList* list);

// ---- Ports

// Returns RM_STATUS_OK and clears `attributes` if the port is not an FCoE function of a converged adapter. Returns
// RM_STATUS_ERROR_HBA_BUSY if the semaphore of the port cannot be acquired.
RM_API RM_STATUS RIZ_CNA_FCOE_GetPortAttributes(HBA_NAME port, HBA_PORTATTRIBUTES* attributes);
// Sets `enabled` to 0 for every port, and returns RM_STATUS_OK. The library does not check whether an FCoE port is
// enabled for booting.
RM_API RM_STATUS RIZ_CNA_FCOE_isBootEnabled(HBA_NAME port, uint8_t* enabled);

// Reads whether the physical port of a function is in service. `state` receives a value of MalState. Returns
// RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the function does not belong to a converged adapter.
RM_API RM_STATUS RIZ_CNA_GetPortEnabled(HBA_NAME function, uint8_t* state);
// Takes the physical port of a function out of service (`enable` is 0), or brings it back (1). Returns
// RM_STATUS_ERROR_BOOT_ENABLED if a function of this port is enabled for booting.
RM_API RM_STATUS RIZ_CNA_SetPortEnabled(HBA_NAME function, uint8_t enable);
