// Functions that read and change the firmware parameters of a local port on the adapter. FwParams.h offers the same
// parameters by their names.
//
// The functions that set a parameter acquire the semaphore of the port. The functions that read a parameter do not, so
// the caller can hold the semaphore.
//
// All functions return
// - RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port does not support the parameter,
// - RM_STATUS_ERROR_NOT_DOVOVE_PORT if no local port has this WWPN,
// - or the status of the failed command to the adapter.
// They change the output parameters only if they return RM_STATUS_OK.
#pragma once

#include "RmParams.h"

constexpr uint32_t CONGESTION_STATISTICS_SIZE = 48;

// Forward error correction
RM_API RM_STATUS CRM_GetFecEnable(HBA_NAME port, uint8_t* enabled);
RM_API RM_STATUS CRM_SetFecEnable(HBA_NAME port, int enable);
// Whether the fabric assigns the WWPN of the port
RM_API RM_STATUS CRM_GetFwParamFaPwwn(HBA_NAME port, uint8_t* on);
RM_API RM_STATUS CRM_SetFwParamFaPwwn(HBA_NAME port, int on);
// Dynamic D_Port. CRM_SetFwParamDynamicDPort() returns RM_STATUS_ERROR_SAME_VALUES if the port already has this
// setting.
RM_API RM_STATUS CRM_GetFwParamDynamicDPort(HBA_NAME port, uint8_t* on);
RM_API RM_STATUS CRM_SetFwParamDynamicDPort(HBA_NAME port, int on);

// Congestion management. The caller sets the names of the parameters in the records, for example "CGN-MODE".
// CRM_GetCongestionParams() needs CONGESTION_PARAM_COUNT records. Both functions return RM_STATUS_ERROR_INVALID_ARG if
// a name, value or count is invalid, and RM_STATUS_ERROR_BAD_DATA if the configuration on the adapter is incomplete.
RM_API RM_STATUS CRM_GetCongestionParams(HBA_NAME port, RM_FwParam* params, int count);
RM_API RM_STATUS CRM_SetCgnParam(HBA_NAME port, const RM_FwParam* param);
// Reads the statistics of congestion management (CONGESTION_STATISTICS_SIZE bytes) if `mode` is 0. Other modes are
// passed on to the driver, and do not use the buffer. Returns RM_STATUS_ERROR_NO_CONGESTION_STATISTICS if the driver
// has no statistics. Acquires the semaphore of the port.
RM_API RM_STATUS CRM_GetCongestionStats(HBA_NAME port, void* buffer, uint32_t size, int mode);

// Persistent topology. The codes 0 and 1 allow failover to another topology, 2 is a loop, and 3 is point to point.
// CRM_SetFwParamTopology() returns RM_STATUS_ERROR_PARAM_VALUE if the adapter does not support this topology.
RM_API RM_STATUS CRM_GetFwParamTopology(HBA_NAME port, uint8_t* code);
RM_API RM_STATUS CRM_SetFwParamTopology(HBA_NAME port, int code);
