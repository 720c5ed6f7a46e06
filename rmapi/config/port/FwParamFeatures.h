// Reads and changes the firmware parameters of a local port. There are two functions for each parameter. FwParams.h
// contains functions for the same parameters, which identify a parameter by its name.
//
// The functions that set a parameter acquire the semaphore of the port. The functions that read a parameter do not
// acquire it, so the caller can already hold the semaphore.
//
// All functions return
// - RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port does not support the parameter,
// - RM_STATUS_ERROR_NOT_DOVOVE_PORT if no local port has this WWPN,
// - or the status of the failed command to the adapter.
// The output parameters change only if the status is RM_STATUS_OK.
#pragma once

#include "RmParams.h"

constexpr uint32_t CONGESTION_STATISTICS_SIZE = 48;

// These two functions read and change whether forward error correction is enabled.
RM_API RM_STATUS CRM_GetFecEnable(HBA_NAME port, uint8_t* enabled);
RM_API RM_STATUS CRM_SetFecEnable(HBA_NAME port, int enable);
// These two functions read and change whether the fabric assigns the WWPN of the port.
RM_API RM_STATUS CRM_GetFwParamFaPwwn(HBA_NAME port, uint8_t* on);
RM_API RM_STATUS CRM_SetFwParamFaPwwn(HBA_NAME port, int on);
// These two functions read and change whether the switch controls the D_Port tests of the port (dynamic D_Port).
// CRM_SetFwParamDynamicDPort() returns RM_STATUS_ERROR_SAME_VALUES if the port already has this setting.
RM_API RM_STATUS CRM_GetFwParamDynamicDPort(HBA_NAME port, uint8_t* on);
RM_API RM_STATUS CRM_SetFwParamDynamicDPort(HBA_NAME port, int on);

// These two functions read and change the parameters of congestion management. The caller must write the name of a
// parameter into each record, for example "CGN-MODE". `count` must be CONGESTION_PARAM_COUNT. The functions return
// RM_STATUS_ERROR_INVALID_ARG if a name, value or count is invalid, and RM_STATUS_ERROR_BAD_DATA if the configuration
// on the adapter is incomplete.
RM_API RM_STATUS CRM_GetCongestionParams(HBA_NAME port, RM_FwParam* params, int count);
RM_API RM_STATUS CRM_SetCgnParam(HBA_NAME port, const RM_FwParam* param);
// Reads the statistics of congestion management (CONGESTION_STATISTICS_SIZE bytes) if `mode` is 0. All other modes are
// commands to the driver whose effect is not documented, so do not use them. Returns
// RM_STATUS_ERROR_NO_CONGESTION_STATISTICS if the driver has no statistics. Acquires the semaphore of the port.
RM_API RM_STATUS CRM_GetCongestionStats(HBA_NAME port, void* buffer, uint32_t size, int mode);

// These two functions read and change the topology that the port uses after each restart: 2 is a loop, and 3 is point
// to point. With the codes 0 and 1, the port chooses one of these topologies itself. Only older adapters support these
// two codes. CRM_SetFwParamTopology() returns RM_STATUS_ERROR_PARAM_VALUE if the adapter does not support the code.
RM_API RM_STATUS CRM_GetFwParamTopology(HBA_NAME port, uint8_t* code);
RM_API RM_STATUS CRM_SetFwParamTopology(HBA_NAME port, int code);
