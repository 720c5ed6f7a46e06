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
// These functions call the driver library and return its status. Before the call, they return
// - RM_STATUS_ERROR_NULL_BUFFER if the record is null;
// - RM_STATUS_ERROR_WWN_FORMAT if there is no such port;
// - RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port does not support FCoE.

RM_API RM_STATUS RIZ_CNA_FCOE_GetFIPParams(HBA_NAME port, FCoEFIPParams* params);
RM_API RM_STATUS RIZ_CNA_FCOE_SetFIPParams(HBA_NAME port, const FCoEFIPParams* params);
// The next two functions always use exactly one entry of the list, because the driver library supports only one.
// RIZ_CNA_FCOE_SetFCFConnectList() also changes `list->entries[0].flags`, which the caller sees after the call:
// - FCF_CONNECT_SWITCH_NAME is set if `switch_name` is a valid name. It is cleared if all bits of the name are 1, which
//   stands for any switch.
// - FCF_CONNECT_FABRIC_NAME depends on `fabric_name` in the same way.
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
// Takes the physical port of a function out of service if `enable` is 0, or brings the port back if `enable` is 1.
// Returns RM_STATUS_ERROR_BOOT_ENABLED if a function of this port is enabled for booting, because the port must then
// stay in service.
RM_API RM_STATUS RIZ_CNA_SetPortEnabled(HBA_NAME function, uint8_t enable);
