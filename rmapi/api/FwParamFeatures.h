// The adapter settings behind the firmware parameters. Setters hold the port's semaphore from their first read to the
// write; getters take none and may be called while it is held.
#pragma once

#include "RmParams.h"

RM_STATUS CRM_GetFecEnable(HBA_NAME port, uint8_t* enabled);
RM_STATUS CRM_SetFecEnable(HBA_NAME port, int enable);
RM_STATUS CRM_GetFwParamFaPwwn(HBA_NAME port, uint8_t* on);
RM_STATUS CRM_SetFwParamFaPwwn(HBA_NAME port, int on);
RM_STATUS CRM_GetFwParamDynamicDPort(HBA_NAME port, uint8_t* on);
RM_STATUS CRM_SetFwParamDynamicDPort(HBA_NAME port, int on);
RM_STATUS CRM_GetCongestionParams(HBA_NAME port, RM_FwParam* params, int count);
RM_STATUS CRM_SetCgnParam(HBA_NAME port, const RM_FwParam* param);
RM_STATUS CRM_GetFwParamTopology(HBA_NAME port, uint8_t* code);
RM_STATUS CRM_SetFwParamTopology(HBA_NAME port, int code);
RM_STATUS CRM_GetCongestionStats(HBA_NAME port, void* buffer, uint32_t size, int mode);
