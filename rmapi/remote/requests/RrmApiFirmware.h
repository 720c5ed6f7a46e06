// Requests that update the firmware of remote adapters. The firmware file must already be in the repository of the
// remote host. RrmApiFiles.h declares the function that sends it there.
#pragma once

#include "RmTypes.h"

RM_API RM_STATUS RRM_DownloadFirmware(HBA_NAME host, HBA_NAME port, const char* resource, uint32_t ccw);
RM_API RM_STATUS RRM_DiagDownloadFirmware(HBA_NAME host, HBA_NAME port, const char* resource, uint32_t ccw,
                                          uint32_t* handle);
// Like RRM_DownloadFirmware(), but sends an older form of the request. The agent defines the meaning of valueForAgent.
// Returns:
// - RM_STATUS_ERROR_MAILBOX_BUSY, RM_STATUS_ERROR_MAILBOX_TIMEOUT or RM_STATUS_ERROR_MAILBOX_FAILED if a mailbox
//   command to the adapter has failed
// - RM_STATUS_ERROR_NOT_SUPPORTED if the agent does not support the request
// - RM_STATUS_ERROR if the agent rejects the request for another reason
RM_API RM_STATUS RRM_UpgradeFirmware(HBA_NAME host, HBA_NAME valueForAgent, HBA_NAME port, const char* name,
                                     uint32_t flag);
RM_API RM_STATUS RRM_ZozoviDownload(HBA_NAME host, HBA_NAME port, const char* name, uint32_t flags);

// The next two functions do nothing, and return RM_STATUS_OK.
RM_API RM_STATUS RRM_CreateSoftwareResource(HBA_NAME host, uint64_t first, uint64_t second);
RM_API RM_STATUS RRM_VerifyFirmware(void);
