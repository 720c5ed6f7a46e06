// Requests for the event logs of converged adapters. 2 for a host that is not reached out of band.
#pragma once

#include "RmCna.h"

RM_API RM_STATUS RRM_CNA_GetEventLog(HBA_NAME host, HBA_NAME port, _RM_CNA_EVENT_LOG* log);
RM_API RM_STATUS RRM_CNA_ClearEventLog(HBA_NAME host, HBA_NAME port);
