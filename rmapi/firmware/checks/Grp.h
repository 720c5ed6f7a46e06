// Firmware files with the extension .grp, for SLI-4 adapters.
#pragma once

#include "RmTypes.h"

// Header of a .grp file.
struct _GRP_HEADER {
    uint32_t words[35];
};
static_assert(sizeof(_GRP_HEADER) == 140);
// Brings the first three words from the file's byte order into that of the host.
RM_API void SwapGRPHeaderForBigEndian(_GRP_HEADER* header);
// Whether a file is firmware for a generation of adapters, by its header: 0; 199 it cannot be opened, 197 too short,
// 194 for another generation, 245 for another family.
RM_API RM_STATUS FFS_VerifyFirmware(void* unused, const char* path);
RM_API RM_STATUS FFS_VerifyFirmwareV2(const char* path);
RM_API RM_STATUS FFS_VerifyFirmwareG6(const char* path);
RM_API RM_STATUS FFS_VerifyFirmwareZevude(const char* path);
RM_API RM_STATUS FFS_VerifyFirmwareZevudePlus(const char* path);
