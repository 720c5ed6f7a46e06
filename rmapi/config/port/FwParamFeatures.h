// The adapter settings behind the firmware parameters. Setters hold the port's semaphore from their first read to the
// write; getters take none and may be called while it is held.
//
// 251: the port has no such setting, 190: it is no port of this host; else the status of the adapter command. Outputs
// are written only with 0.
#pragma once

#include "RmParams.h"

constexpr uint32_t CONGESTION_STATISTICS_SIZE = 48;

// Forward error correction.
RM_API RM_STATUS CRM_GetFecEnable(HBA_NAME port, uint8_t* enabled);
RM_API RM_STATUS CRM_SetFecEnable(HBA_NAME port, int enable);
// Port name assigned by the fabric.
RM_API RM_STATUS CRM_GetFwParamFaPwwn(HBA_NAME port, uint8_t* on);
RM_API RM_STATUS CRM_SetFwParamFaPwwn(HBA_NAME port, int on);
// Dynamic D_Port. 378: it is set like this already.
RM_API RM_STATUS CRM_GetFwParamDynamicDPort(HBA_NAME port, uint8_t* on);
RM_API RM_STATUS CRM_SetFwParamDynamicDPort(HBA_NAME port, int on);

// Congestion management: the records name the parameters ("CGN-MODE", ...), five to read and one to set. 4: another
// number, name or value. 188: the port's configuration is too short to hold them.
RM_API RM_STATUS CRM_GetCongestionParams(HBA_NAME port, RM_FwParam* params, int count);
RM_API RM_STATUS CRM_SetCgnParam(HBA_NAME port, const RM_FwParam* param);
// Its statistics, CONGESTION_STATISTICS_SIZE bytes, with mode 0; another mode takes no buffer. 891: the driver keeps
// none. Takes the port's semaphore.
RM_API RM_STATUS CRM_GetCongestionStats(HBA_NAME port, void* buffer, uint32_t size, int mode);

// Persistent topology: 0 and 1 with failover, 2 a loop, 3 point to point. 21: not on this adapter.
RM_API RM_STATUS CRM_GetFwParamTopology(HBA_NAME port, uint8_t* code);
RM_API RM_STATUS CRM_SetFwParamTopology(HBA_NAME port, int code);
