// Reads and changes the firmware parameters of a local port. The functions in FwParams.h identify the same parameters
// by their names.
//
// The functions that set a parameter acquire the semaphore of the port. The functions that read a parameter do not.
//
// All functions return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port does not support the parameter. The output
// parameters change only if the status is RM_STATUS_OK.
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
// parameter into each record, for example "CGN-MODE". `count` must be CONGESTION_PARAM_COUNT.
RM_API RM_STATUS CRM_GetCongestionParams(HBA_NAME port, RM_FwParam* params, int count);
RM_API RM_STATUS CRM_SetCgnParam(HBA_NAME port, const RM_FwParam* param);
// Reads the statistics of congestion management (CONGESTION_STATISTICS_SIZE bytes). `mode` must be 0, because the
// effect of all other modes is not documented. Acquires the semaphore of the port.
RM_API RM_STATUS CRM_GetCongestionStats(HBA_NAME port, void* buffer, uint32_t size, int mode);

// These two functions read and change the topology that the port uses after each restart: 2 is a loop, and 3 is point
// to point. With 0 and 1, which only older adapters support, the port chooses the topology.
RM_API RM_STATUS CRM_GetFwParamTopology(HBA_NAME port, uint8_t* code);
RM_API RM_STATUS CRM_SetFwParamTopology(HBA_NAME port, int code);
