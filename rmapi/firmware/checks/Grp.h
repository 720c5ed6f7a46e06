// Firmware files with the extension .grp, for SLI-4 adapters.
#pragma once

#include "RmTypes.h"

struct _GRP_HEADER {
    uint32_t words[35];
};
static_assert(sizeof(_GRP_HEADER) == 140);
// Converts the first three words of the header from big-endian byte order to the byte order of the host. Does nothing
// on a big-endian host.
RM_API void SwapGRPHeaderForBigEndian(_GRP_HEADER* header);
// Each of these functions checks whether a file is for one generation of adapters. They return
// - RM_STATUS_OK if the file is for this generation,
// - RM_STATUS_ERROR_READING_RESOURCE if the file cannot be opened,
// - RM_STATUS_ERROR_SHORT_FWIMAGE if the file is shorter than its header,
// - RM_STATUS_ERROR_INCOMP_IMAGE if the file is for another generation,
// - RM_STATUS_ERROR_FW_SIGNATURE if the file is for another family of the same generation.
RM_API RM_STATUS FFS_VerifyFirmware(void* unused, const char* path);  // for generation Direzov G5
RM_API RM_STATUS FFS_VerifyFirmwareV2(const char* path);              // also for generation Direzov G5
RM_API RM_STATUS FFS_VerifyFirmwareG6(const char* path);              // for generation Direzov G6
RM_API RM_STATUS FFS_VerifyFirmwareZevude(const char* path);
RM_API RM_STATUS FFS_VerifyFirmwareZevudePlus(const char* path);
