// Functions that read and change the trunks of a local adapter. A trunk consists of several links that work as one
// port. Parameters and status codes are explained in RmParams.h.
#pragma once

#include "RmParams.h"

struct KdlTrunkInfo;

RM_API RM_STATUS CRM_SetTrunkMode(HBA_NAME port, int mode);  // acquires the semaphore of the port
// The functions that read do not acquire the semaphore, because a caller that reads a transceiver already holds it.
// They return RM_STATUS_ERROR if the adapter does not report its trunks, or reports an invalid combination of links.
RM_API RM_STATUS CRM_GetTrunkInfo(HBA_NAME port, RM_TRUNK_INFO* info);
RM_API RM_STATUS CRM_IsTrunkingActive(HBA_NAME port, int* active);
// Sets `lane` to the first lane of the port's trunk, or to 0 if the driver does not support trunks. Returns
// RM_STATUS_ERROR if the trunk cannot be read.
RM_STATUS findFirstLane(HBA_NAME port, uint32_t& lane);

// Like KDL_GetTrunkInfo(), but reads the links from the topology of the adapter. This function is not used.
int MOCK_KDL_GetTrunkInfo(int board, KdlTrunkInfo* info);
