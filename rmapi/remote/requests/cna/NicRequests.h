// Requests for the NIC functions and the target-mode ports of remote hosts.
#pragma once

#include "RmCna.h"

RM_API RM_STATUS RRM_SetPhyPortSpeedSettings(HBA_NAME host, HBA_NAME port, const char* speed, RM_PHY_SPEED_MODE mode,
                                             int32_t cableLength);
RM_API RM_STATUS RRM_GetVirtualFunctionProperties(HBA_NAME host, HBA_NAME port, HBA_NAME address,
                                                  RM_VF_PROPERTIES* properties);
RM_API RM_STATUS RRM_GetComstarPortStatistics(HBA_NAME host, HBA_NAME port, RM_ComstarPortStats* statistics);
