// Requests for the event logs of remote converged adapters. They return RM_STATUS_ERROR_NOT_SUPPORTED if `host` is not
// managed through an agent.
#pragma once

#include "RmCna.h"

RM_API RM_STATUS RRM_CNA_GetEventLog(HBA_NAME host, HBA_NAME port, _RM_CNA_EVENT_LOG* log);
RM_API RM_STATUS RRM_CNA_ClearEventLog(HBA_NAME host, HBA_NAME port);
