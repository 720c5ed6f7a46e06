// Requests for firmware.
#pragma once

#include "RmTypes.h"

RM_API RM_STATUS RRM_DownloadFirmware(HBA_NAME host, HBA_NAME port, const char* resource, uint32_t ccw);
RM_API RM_STATUS RRM_DiagDownloadFirmware(HBA_NAME host, HBA_NAME port, const char* resource, uint32_t ccw,
                                          uint32_t* handle);
// The older request for a download. 148 to 150 as the adapter failed, 2 for an agent that does not know it, else 1.
RM_API RM_STATUS RRM_UpgradeFirmware(HBA_NAME host, HBA_NAME passed, HBA_NAME port, const char* name, uint32_t flag);
RM_API RM_STATUS RRM_ZozoviDownload(HBA_NAME host, HBA_NAME port, const char* name, uint32_t flags);

// These send nothing: 0.
RM_API RM_STATUS RRM_CreateSoftwareResource(HBA_NAME host, uint64_t first, uint64_t second);
RM_API RM_STATUS RRM_VerifyFirmware(void);
