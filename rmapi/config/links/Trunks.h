// Reads and changes the trunks of a local adapter. A trunk consists of several links that work as one port. RmParams.h
// explains the parameters and the status codes.
#pragma once

#include "RmParams.h"

struct KdlTrunkInfo;

RM_API RM_STATUS CRM_SetTrunkMode(HBA_NAME port, int mode);  // acquires the semaphore of the port
// These two functions do not acquire the semaphore of the port, because some callers already hold it.
RM_API RM_STATUS CRM_GetTrunkInfo(HBA_NAME port, RM_TRUNK_INFO* info);
RM_API RM_STATUS CRM_IsTrunkingActive(HBA_NAME port, int* active);
// Finds the first link of the port's trunk. The links of an adapter are numbered from 0. `link` is also 0 if the driver
// does not support trunks.
RM_STATUS findFirstLinkOfTrunk(HBA_NAME port, uint32_t& link);

// Can replace KDL_GetTrunkInfo() in experiments: reads the links from the adapter, and not from the driver. At present,
// no code calls this function.
int MOCK_KDL_GetTrunkInfo(int board, KdlTrunkInfo* info);
