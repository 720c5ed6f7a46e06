// Requests that update the firmware of remote adapters. The firmware file must already be in the repository of the
// remote host; see RrmApiFiles.h.
#pragma once

#include "RmTypes.h"

RM_API RM_STATUS RRM_DownloadFirmware(HBA_NAME host, HBA_NAME port, const char* resource, uint32_t ccw);
RM_API RM_STATUS RRM_DiagDownloadFirmware(HBA_NAME host, HBA_NAME port, const char* resource, uint32_t ccw,
                                          uint32_t* handle);
// Sends an older form of the download request. If the adapter fails, returns RM_STATUS_ERROR_MAILBOX_BUSY, _TIMEOUT or
// _FAILED; if the agent does not support the request, RM_STATUS_ERROR_NOT_SUPPORTED; for other refusals,
// RM_STATUS_ERROR.
RM_API RM_STATUS RRM_UpgradeFirmware(HBA_NAME host, HBA_NAME passed, HBA_NAME port, const char* name, uint32_t flag);
RM_API RM_STATUS RRM_ZozoviDownload(HBA_NAME host, HBA_NAME port, const char* name, uint32_t flags);

// The two functions below do nothing, and return RM_STATUS_OK.
RM_API RM_STATUS RRM_CreateSoftwareResource(HBA_NAME host, uint64_t first, uint64_t second);
RM_API RM_STATUS RRM_VerifyFirmware(void);
