// Firmware parameters by name. Upper and lower case do not matter in names.
#pragma once

#include <strings.h>

#include "RmParams.h"

constexpr int FW_PARAM_COUNT = 9;
constexpr int CONGESTION_PARAM_COUNT = 5;

inline bool isNamed(const RM_FwParam& param, const char* name)
{
    return strncasecmp(param.name, name, sizeof param.name) == 0;
}

// Fills all parameters, each with the status of reading it. count: the room, at least FW_PARAM_COUNT (else 191); then
// how many the port has.
RM_STATUS GetFwParams(HBA_NAME port, RM_FwParam* params, uint32_t* count);
// Sets the named parameter to the value in the record, and tells there the limits and what activates the change. 4:
// there is no such parameter, 21: no value of any, 251: it cannot be set.
RM_STATUS SetFwParam(HBA_NAME port, RM_FwParam* param);
// The value of the first parameter whose name begins like this; here the case does matter. 21: there is none.
RM_STATUS FwEpts_IsFwParamEnabled(HBA_NAME port, const char* name, uint8_t* value);

// Limits, default value and activation of the named parameter (else 4, or why the port does not tell them), and of the
// five for congestion management.
RM_STATUS GetFwParamDefaultInfo(HBA_NAME port, RM_FwParam* param);
RM_STATUS GetFwParamCongestionDefaultInfo(RM_FwParam* params, int count);

// Between the order of this host and that in which records travel, and plain; the status stays behind.
void SwapFwParams(RM_FwParam* destination, const RM_FwParam* source, int count);
void CopyFwParams(RM_FwParam* destination, const RM_FwParam* source, int count);

// mode 0 reads the statistics; 191 and the size needed when there is too little room.
RM_STATUS GetCongestStats(HBA_NAME port, void* buffer, uint32_t* size, uint8_t mode);
