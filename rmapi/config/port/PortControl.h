// Takes a local port out of service and puts it back into service. Also reads and changes the speed of its link.
#pragma once

#include "RmParams.h"
#include "rmapi/adapters/boards/HbaApiHelpers.h"

// Implements RM_SetPortEnabled() for a local port (see RmPortControl.h). Each value of `enable`
// except for 0 enables the port.
RM_API RM_STATUS CRM_SetPortEnabled(HBA_NAME port, int enable, uint8_t* activation);
// Reads the state of a port: a state of the HBA API, or an additional state of this library (RM_PortStateValue).
// `state` receives 0 if the state cannot be read.
RM_API RM_STATUS CRM_GetPhysPortState(HBA_NAME port, uint8_t* state);
// Reads whether the port is enabled for booting. Returns RM_STATUS_ERROR_NOT_SUPPORTED for a function of a converged
// adapter, and RM_STATUS_ERROR_LIBKDL if the boot settings cannot be read.
RM_API RM_STATUS CRM_isBootEnabled(HBA_NAME port, uint8_t* boot);

// Sets the speed of the link to a value of RM_LinkSpeedCode. Acquires the semaphore of the port.
RM_API RM_STATUS CRM_SetForcedLinkSpeed(HBA_NAME port, int code);
// Sets `supported` to 1 if CRM_SetForcedLinkSpeed() can change the speed of this port, and otherwise to 0.
RM_STATUS getForcedLinkSpeedSupport(HBA_NAME port, uint8_t* supported);
// Reads the speed to which the link is set, for example "16 Gbit/sec" or "Auto Detect", and the mask of the supported
// speeds. Returns RM_STATUS_ERROR_NOT_SUPPORTED if users must set the speed with a driver parameter.
RM_STATUS getFCLinkSpeedAttrs(const HBA_NAME* port, HBA_HANDLE handle, int32_t* capability, char* text, uint32_t size);
// Sets the speed of the link. Valid texts are for example "Auto Detect" and "16 Gbit/sec", or shorter "auto" and "16".
// Returns RM_STATUS_ERROR_INVALID_ARG for other texts. Acquires the semaphore of the port.
RM_STATUS setFCLinkSpeedAttr(HBA_NAME port, const char* text, uint32_t size);
// These functions convert a speed code (RM_LinkSpeedCode) into a text such as "16 Gbit/sec", and back.
// initLinkCodeToSpeedValString() does not support LINK_SPEED_AUTO.
RM_STATUS initLinkCodeToSpeedValString(uint32_t code, char* text, uint32_t size);
RM_STATUS strSpeedValToInitLinkCode(uint16_t* code, const char* text, uint32_t size);
