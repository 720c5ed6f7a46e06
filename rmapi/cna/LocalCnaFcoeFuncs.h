// FCoE and the ports of converged adapters.
#pragma once

#include "RmTypes.h"

// Takes the physical port of a function out of service (0) or back into it (1). 221: the host boots from one of its
// functions.
RM_STATUS RIZ_CNA_SetPortEnabled(HBA_NAME function, uint8_t enable);
