// Requests to hosts that the caller identifies by their IP address, and not by their 8-byte address (HBA_NAME).
#pragma once

#include "RmHost.h"

RM_API RM_STATUS RRM_RegisterWithManagementHost(const char* thisHost, uint8_t unregister, void* unused,
                                                RM_IP_INFO host);
RM_API RM_STATUS RRM_GetHostIpAddrs(uint32_t* count, RM_IP_INFO* addresses, RM_IP_INFO host);
