// Ports that are taken out of service, and the speed of their links.
#pragma once

#include "RmParams.h"
#include "rmapi/adapters/boards/HbaApiHelpers.h"

// Takes a port out of service, which lasts over restarts, or back into it (the low byte of enable). activation tells
// what brings the change about: 0 nothing has changed, else an RM_ParamActivation. 2: the port or its driver knows no
// such setting, 221: the host boots from it, 12: the driver refused.
RM_API RM_STATUS CRM_SetPortEnabled(HBA_NAME port, int enable, uint8_t* activation);
// Of the HBA API, or an RM_PortStateValue (RmAttributes.h); 0: unknown.
RM_API RM_STATUS CRM_GetPhysPortState(HBA_NAME port, uint8_t* state);
// 2 for a converged function, 12 when it could not be read.
RM_API RM_STATUS CRM_isBootEnabled(HBA_NAME port, uint8_t* boot);

// An RM_LinkSpeedCode. Takes the port's semaphore, and gives its status when it does not get it.
RM_API RM_STATUS CRM_SetForcedLinkSpeed(HBA_NAME port, int code);
RM_STATUS getForcedLinkSpeedSupport(HBA_NAME port, uint8_t* supported);  // 1 or 0
// The speed to which the port is set, as a text, and what it can do. 2: the driver sets the speed; 4: a code without a
// text.
RM_STATUS getFCLinkSpeedAttrs(const HBA_NAME* port, HBA_HANDLE handle, int32_t* capability, char* text, uint32_t size);
// "Auto Detect", "16 Gbit/sec", or shorter: "auto", "16". 4 for other texts. Takes the port's semaphore.
RM_STATUS setFCLinkSpeedAttr(HBA_NAME port, const char* text, uint32_t size);
// Between the codes (RM_LinkSpeedCode) and these texts; the first knows no text for LINK_SPEED_AUTO. 4: there is none.
RM_STATUS initLinkCodeToSpeedValString(uint32_t code, char* text, uint32_t size);
RM_STATUS strSpeedValToInitLinkCode(uint16_t* code, const char* text, uint32_t size);
