// FCoE and the ports of converged adapters.
#pragma once

#include "HbaApi.h"
#include "RmTypes.h"

// 0 with zeros for what is no converged FCoE function. Takes the port's semaphore (64).
RM_API RM_STATUS RIZ_CNA_FCOE_GetPortAttributes(HBA_NAME port, HBA_PORTATTRIBUTES* attributes);

// The physical port of a function: a MalState. 251: it is no converged function.
RM_API RM_STATUS RIZ_CNA_GetPortEnabled(HBA_NAME function, uint8_t* state);
// Takes it out of service (0) or back into it (1). 221: the host boots from one of its functions.
RM_API RM_STATUS RIZ_CNA_SetPortEnabled(HBA_NAME function, uint8_t enable);
