// Requests that update the firmware of remote adapters. The firmware file must already be in the repository of the
// remote host. RrmApiFiles.h declares the function that sends it there.
#pragma once

#include "RmTypes.h"

// `flags` is a combination of the DOWNLOAD_ flags in RmFirmware.h.
RM_API RM_STATUS RRM_DownloadFirmware(HBA_NAME host, HBA_NAME port, const char* resource, uint32_t flags);
// Sends a newer form of the request, which starts the download as a diagnostic test. RRM_DiagGetResults() reads its
// result with the returned handle. Pass 0 as `flags`, because this form supports no flags.
RM_API RM_STATUS RRM_DiagDownloadFirmware(HBA_NAME host, HBA_NAME port, const char* resource, uint32_t flags,
                                          uint32_t* handle);
// Like RRM_DownloadFirmware(), but sends an older form of the request. valueForAgent consists of 8 bytes whose meaning
// only the agent knows. Returns:
// - RM_STATUS_ERROR_MAILBOX_BUSY, RM_STATUS_ERROR_MAILBOX_TIMEOUT or RM_STATUS_ERROR_MAILBOX_FAILED if a mailbox
//   command has failed
// - RM_STATUS_ERROR_NOT_SUPPORTED if the agent does not support the request
// - RM_STATUS_ERROR for all other refusals
RM_API RM_STATUS RRM_UpgradeFirmware(HBA_NAME host, HBA_NAME valueForAgent, HBA_NAME port, const char* name,
                                     uint32_t flag);
RM_API RM_STATUS RRM_ZozoviDownload(HBA_NAME host, HBA_NAME port, const char* name, uint32_t flags);

// The next two functions do nothing, and return RM_STATUS_OK. They remain because the library exports them, so other
// programs may call them.
RM_API RM_STATUS RRM_CreateSoftwareResource(HBA_NAME host, uint64_t first, uint64_t second);
RM_API RM_STATUS RRM_VerifyFirmware(void);
