// Requests to the services of other hosts.
#pragma once

#include "RmTypes.h"

RM_API RM_STATUS RRM_StartDiscoveryDaemon(HBA_NAME host, uint64_t passed);
