// Ports that are taken out of service, and the speed of their links.
#pragma once

#include "RmParams.h"

// Takes a port out of service, which lasts over restarts, or back into it (the low byte of enable). activation tells
// what brings the change about: 0 nothing has changed, else an RM_ParamActivation. 2: the port or its driver knows no
// such setting, 221: the host boots from it, 12: the driver refused.
RM_API RM_STATUS CRM_SetPortEnabled(HBA_NAME port, int enable, uint8_t* activation);
// Of the HBA API, or an RM_PortStateValue (RmAttributes.h); 0: unknown.
RM_API RM_STATUS CRM_GetPhysPortState(HBA_NAME port, uint8_t* state);
// 2 for a converged function, 12 when it could not be read.
RM_API RM_STATUS CRM_isBootEnabled(HBA_NAME port, uint8_t* boot);

// These two take no semaphore. The state is one of KDL_LINK_*; 1: it cannot be read.
RM_API RM_STATUS CRM_GetLinkInfo(int board, uint8_t* linkState);
// Whether the link is to stay down after a restart. 2: the port knows no such setting.
RM_API RM_STATUS CRM_GetPersistLinkDownCfg(int board, uint8_t* held);

// An RM_LinkSpeedCode. Takes the port's semaphore, and gives its status when it does not get it.
RM_API RM_STATUS CRM_SetForcedLinkSpeed(HBA_NAME port, int code);
RM_STATUS getForcedLinkSpeedSupport(HBA_NAME port, uint8_t* supported);  // 1 or 0
