// The implementation of some functions of RmServices.h for ports of this host.
#pragma once

#include "RmParams.h"

// Reads the priority levels that the fabric offers, and the driver's setting for priorities. Returns
// RM_STATUS_ERROR_HW_NOT_SUPPORTED if the port does not belong to an SLI-4 Fibre Channel adapter.
RM_API RM_STATUS CRM_GetPriorityLevelList(HBA_NAME port, _RM_PRIORITY_LEVEL_LIST* list);

// Runs a firmware command through the management service, which writes the output to a file. Returns
// RM_STATUS_ERROR_NOT_SUPPORTED if the port does not belong to a converged adapter.
RM_API RM_STATUS CRM_RunFwCli(HBA_NAME port, const char* command, const char* outputFile);

// Does nothing and returns RM_STATUS_OK, because ports do not support target mode on Linux.
RM_API RM_STATUS CRM_UpdateTargetMode(HBA_NAME port);

// These functions are not supported. They always return RM_STATUS_ERROR_NOT_SUPPORTED.
RM_API RM_STATUS CRM_GetQFPAPriorityList(HBA_NAME port, void* list);
RM_API RM_STATUS CRM_GetVMIDMapping(HBA_NAME port, void* mapping);
RM_API RM_STATUS CRM_UpdateVMIDMapping(HBA_NAME port, void* mapping);
