// The settings of the FCoE chip. Each call takes the port's semaphore, and has the chip in maintenance mode meanwhile
// unless the port is online. Statuses as in RmChip.h.
#pragma once

#include "RmChip.h"

// ---- Parameters

// 190 for a board without a name. Without switchMode the semaphore and the mode are the caller's matter.
RM_API RM_STATUS CRM_GetZozoviParams(int board, ZozoviParams* params, uint32_t switchMode);
RM_API RM_STATUS CRM_SetZozoviParam(int board, uint32_t which, uint32_t value);

// These do not ask what the adapter is. The first sets ZOZOVI_PAUSE_TYPE or ZOZOVI_PPP_PRIORITY and keeps the other.
RM_API RM_STATUS CRM_SetZozoviParamPause(int board, uint32_t which, uint32_t value);
RM_API RM_STATUS CRM_SetZozoviParamFcoeCos(int board, uint32_t value);
RM_API RM_STATUS CRM_SetZozoviParamUifPortType(int board, uint32_t value);
RM_API RM_STATUS CRM_SetZozoviParamFcoeFormat(int board, uint32_t value);

// From the big-endian words of another host's reply.
RM_API void CRM_XfrZozoviParams(ZozoviParams* params, const void* wire);

// ---- DCB and FIP

RM_API RM_STATUS CRM_GetAddlParams(int board, AddlCeeParams* params);
RM_API RM_STATUS CRM_SetCEEParamPfcFlag(int board, uint32_t flag);
RM_API RM_STATUS CRM_GetEtsPgInfo(int board, EtsPgInfo* info);
RM_API RM_STATUS CRM_SetEtsPgInfo(int board, const EtsPgSetting* groups);
RM_API RM_STATUS CRM_GetFcoeFipParams(int board, FcoeFipParams* params);
RM_API RM_STATUS CRM_SetFcoeFipParams(int board, FcoeFipParams* params);  // sets its version
RM_API RM_STATUS CRM_GetFcfList(int board, RM_CHIP_FCF_LIST* list);       // of any room; 8 without memory for it
