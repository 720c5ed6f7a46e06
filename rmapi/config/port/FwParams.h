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

// Reads all parameters. If one of them cannot be read, its record contains the reason in `status`. Before the call,
// `count` is the capacity of `params`. After the call, it is the number of parameters. Returns RM_STATUS_OK, or
// RM_STATUS_ERROR_BUFFER_TOO_SMALL if the capacity is less than FW_PARAM_COUNT.
RM_STATUS GetFwParams(HBA_NAME port, RM_FwParam* params, uint32_t* count);
// Sets the parameter param->name to param->value. The other fields receive the limits and the default value of the
// parameter, and when the change takes effect. Returns RM_STATUS_OK, or
// - RM_STATUS_ERROR_INVALID_ARG if there is no parameter with this name,
// - RM_STATUS_ERROR_PARAM_VALUE if the value is not from 0 to 255, or not valid for the parameter,
// - RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the parameter cannot be set.
RM_STATUS SetFwParam(HBA_NAME port, RM_FwParam* param);
// Reads the value of a parameter, for example 1 if FA-PWWN is enabled. `name` can be shorter than the name of the
// parameter: if several names begin with this text, the function reads the first of these parameters. Returns
// RM_STATUS_ERROR_PARAM_VALUE if there is none, and the reason if the value cannot be read.
RM_STATUS FwEpts_IsFwParamEnabled(HBA_NAME port, const char* name, uint8_t* value);

// Writes the limits and the default value of the parameter param->name into the record, and also when a change of the
// parameter takes effect (param->activation). Returns RM_STATUS_ERROR_INVALID_ARG if there is no parameter with this
// name.
RM_STATUS GetFwParamDefaultInfo(HBA_NAME port, RM_FwParam* param);
// Like GetFwParamDefaultInfo(), for all parameters of congestion management. Also writes the names of the parameters.
// Returns RM_STATUS_ERROR_INVALID_ARG if `count` is not CONGESTION_PARAM_COUNT.
RM_STATUS GetFwParamCongestionDefaultInfo(RM_FwParam* params, int count);

// These functions copy records into a message for a remote host, or out of such a message. SwapFwParams() also reverses
// the byte order of the numbers. Neither function changes the field `status` of the destination.
void SwapFwParams(RM_FwParam* destination, const RM_FwParam* source, int count);
void CopyFwParams(RM_FwParam* destination, const RM_FwParam* source, int count);

// Reads the statistics of congestion management if `mode` is 0. All other modes are commands to the driver whose effect
// is not documented, so do not use them. If the buffer is too small, returns RM_STATUS_ERROR_BUFFER_TOO_SMALL, and sets
// `size` to the necessary size.
RM_STATUS GetCongestStats(HBA_NAME port, void* buffer, uint32_t* size, uint8_t mode);
