// Firmware parameters by name.
#pragma once

#include "RmParams.h"

// Declares the calls that read, set and copy RM_FwParam entries; those that concern a port take
// its HBA_NAME and answer with an RM_STATUS.
constexpr int FW_PARAM_COUNT = 9;
constexpr int CONGESTION_PARAM_COUNT = 5;

RM_STATUS GetFwParams(HBA_NAME port, RM_FwParam* params, uint32_t* count);
RM_STATUS SetFwParam(HBA_NAME port, const RM_FwParam* param);
RM_STATUS FwEpts_IsFwParamEnabled(HBA_NAME port, const char* name, uint8_t* value);
RM_STATUS GetFwParamDefaultInfo(HBA_NAME port, RM_FwParam* param);
RM_STATUS GetFwParamCongestionDefaultInfo(RM_FwParam* params, int count);
// Like CopyFwParams, takes the destination first and returns nothing, so a caller learns of no
// failure.
void SwapFwParams(RM_FwParam* destination, const RM_FwParam* source, int count);
void CopyFwParams(RM_FwParam* destination, const RM_FwParam* source, int count);
RM_STATUS GetCongestStats(HBA_NAME port, void* buffer, uint32_t* size, uint8_t mode);
