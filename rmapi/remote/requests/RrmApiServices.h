// Requests that start the discovery daemon of a remote host, and that test the connection to its agent.
#pragma once

#include "RmServices.h"

// valueForAgent is sent with the request. Pass 0: only the agent knows the meaning of other values.
RM_API RM_STATUS RRM_StartDiscoveryDaemon(HBA_NAME host, uint64_t valueForAgent);
RM_API RM_STATUS RRM_Test(HBA_NAME host, HBA_NAME port, RM_TestRecord* record);
