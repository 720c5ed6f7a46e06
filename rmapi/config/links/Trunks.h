// Trunks: links of an adapter that work as one port. Statuses are those of RmParams.h.
#pragma once

#include "RmParams.h"

struct KdlTrunkInfo;

RM_API RM_STATUS CRM_SetTrunkMode(HBA_NAME port, int mode);  // takes the port's semaphore
// These take none: the transceiver is read under it. 1: the adapter does not tell, or what it tells is no trunk mode.
RM_API RM_STATUS CRM_GetTrunkInfo(HBA_NAME port, RM_TRUNK_INFO* info);
RM_API RM_STATUS CRM_IsTrunkingActive(HBA_NAME port, int* active);
// The adapter's lane with which the port's trunk begins; 0 where the driver knows no trunks. 1: the adapter does not
// tell.
RM_STATUS findFirstLane(HBA_NAME port, uint32_t& lane);

// The links of the record from the adapter's topology, as KDL_GetTrunkInfo would tell them. Nothing calls it.
int MOCK_KDL_GetTrunkInfo(int board, KdlTrunkInfo* info);
