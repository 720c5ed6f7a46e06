// Requests that serve the upkeep of other hosts: an echo, files, firmware downloads, registration, addresses.
#pragma once

#include "RmHost.h"
#include "RmServices.h"

RM_API RM_STATUS RRM_Test(HBA_NAME host, HBA_NAME port, RM_TestRecord* record);
RM_API RM_STATUS RRM_QueryHBA(HBA_NAME host, HBA_NAME port);
RM_API RM_STATUS RRM_SendSoftwareResource(HBA_NAME host, HBA_NAME port, const char* remoteName, const char* localName,
                                          void* unused);
RM_API RM_STATUS RRM_DownloadFirmware(HBA_NAME host, HBA_NAME port, const char* resource, uint32_t ccw);
RM_API RM_STATUS RRM_DiagDownloadFirmware(HBA_NAME host, HBA_NAME port, const char* resource, uint32_t ccw,
                                          uint32_t* handle);
RM_API RM_STATUS RRM_RegisterWithManagementHost(const char* thisHost, uint8_t unregister, void* unused,
                                                RM_IP_INFO host);
RM_API RM_STATUS RRM_GetHostIpAddrs(uint32_t* count, RM_IP_INFO* addresses, RM_IP_INFO host);
