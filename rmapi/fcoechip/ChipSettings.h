// Reads and changes the settings of the FCoE chip. Each function acquires the semaphore of the port, and uses
// maintenance mode if the port is not online. RmChip.h describes the status codes.
#pragma once

#include "RmChip.h"

// ---- Parameters

// Returns RM_STATUS_ERROR_NOT_DOVOVE_PORT if the board has no port name. Pass 0 for `switchMode` if the caller already
// has a ChipSession (see ChipSession.h).
RM_API RM_STATUS CRM_GetZozoviParams(int board, ZozoviParams* params, uint32_t switchMode);
RM_API RM_STATUS CRM_SetZozoviParam(int board, uint32_t which, uint32_t value);

// Unlike CRM_SetZozoviParam(), the next four functions do not check whether the adapter supports the setting. The
// parameter `which` of CRM_SetZozoviParamPause() must be ZOZOVI_PAUSE_TYPE or ZOZOVI_PPP_PRIORITY.
RM_API RM_STATUS CRM_SetZozoviParamPause(int board, uint32_t which, uint32_t value);
RM_API RM_STATUS CRM_SetZozoviParamFcoeCos(int board, uint32_t value);
RM_API RM_STATUS CRM_SetZozoviParamUifPortType(int board, uint32_t value);
RM_API RM_STATUS CRM_SetZozoviParamFcoeFormat(int board, uint32_t value);

// Converts the parameters that a remote host has sent. They are big-endian words.
RM_API void CRM_XfrZozoviParams(ZozoviParams* params, const void* reply);

// ---- DCB and FIP

RM_API RM_STATUS CRM_GetAddlParams(int board, AddlCeeParams* params);
RM_API RM_STATUS CRM_SetCEEParamPfcFlag(int board, uint32_t flag);
RM_API RM_STATUS CRM_GetEtsPgInfo(int board, EtsPgInfo* info);
RM_API RM_STATUS CRM_SetEtsPgInfo(int board, const EtsPgSetting* groups);
RM_API RM_STATUS CRM_GetFcoeFipParams(int board, FcoeFipParams* params);
// Writes the settings in `params`. Also sets `params->version` to 1.
RM_API RM_STATUS CRM_SetFcoeFipParams(int board, FcoeFipParams* params);
// Reads the list of FCoE forwarders. `list->count` is the capacity of the list before the call. Returns
// RM_STATUS_ERROR_NO_RESOURCE if there is too little memory.
RM_API RM_STATUS CRM_GetFcfList(int board, RM_CHIP_FCF_LIST* list);
