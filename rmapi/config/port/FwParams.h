// Reads and changes the firmware parameters of a port, which are identified by their names. The names are not
// case-sensitive, except in FwEpts_IsFwParamEnabled().
#pragma once

#include <strings.h>

#include "RmParams.h"

constexpr int FW_PARAM_COUNT = 9;
constexpr int CONGESTION_PARAM_COUNT = 5;

inline bool isNamed(const RM_FwParam& param, const char* name)
{
    return strncasecmp(param.name, name, sizeof param.name) == 0;
}

// Reads all parameters. If a parameter cannot be read, its record contains the reason in `status`. `count` is the
// capacity of `params`, and receives the number of parameters.
RM_STATUS GetFwParams(HBA_NAME port, RM_FwParam* params, uint32_t* count);
// Sets the parameter param->name to param->value. The other fields receive the limits and the default value, and when
// the change takes effect. Returns RM_STATUS_ERROR_INVALID_ARG if there is no parameter with this name.
RM_STATUS SetFwParam(HBA_NAME port, RM_FwParam* param);
// Reads the value of a parameter. If several names begin with `name`, reads the first of these parameters. Returns
// RM_STATUS_ERROR_PARAM_VALUE if there is none.
RM_STATUS FwEpts_IsFwParamEnabled(HBA_NAME port, const char* name, uint8_t* value);

// Writes the limits and the default value of the parameter param->name into the record, and also when a change takes
// effect.
RM_STATUS GetFwParamDefaultInfo(HBA_NAME port, RM_FwParam* param);
// Like GetFwParamDefaultInfo(), for all parameters of congestion management. Also writes the names of the parameters.
// Returns RM_STATUS_ERROR_INVALID_ARG if `count` is not CONGESTION_PARAM_COUNT.
RM_STATUS GetFwParamCongestionDefaultInfo(RM_FwParam* params, int count);

// These functions copy records to or from a message for a remote host, except for the field `status`. SwapFwParams()
// also reverses the byte order.
void SwapFwParams(RM_FwParam* destination, const RM_FwParam* source, int count);
void CopyFwParams(RM_FwParam* destination, const RM_FwParam* source, int count);

// Reads the statistics of congestion management. `mode` must be 0, because the effect of all other modes is not
// documented. If the buffer is too small, `size` receives the necessary size.
RM_STATUS GetCongestStats(HBA_NAME port, void* buffer, uint32_t* size, uint8_t mode);
