// Converts boot settings between host byte order and network byte order, in both directions. The records need not be
// aligned in memory.
#pragma once

#include "RmBoot.h"

enum BootType : uint32_t { BOOT_TYPE_X86 = 1, BOOT_TYPE_EFI = 2, BOOT_TYPE_OPEN_BOOT = 3 };

// Returns the size of the settings record of a boot type, or 0 for an unknown type. There are two versions of the
// record for EFI: RM_BOOT_PARAMS_EFI, and RM_BOOT_PARAMS_EFI_V2 if secondVersion is true.
size_t getBootRecordSize(uint32_t type, bool secondVersion);

// Copies the settings record of a boot type. Converts the byte order if swap is 1. Returns RM_STATUS_ERROR_INVALID_ARG
// if the type is unknown, or if swap is neither 0 nor 1.
RM_API RM_STATUS BFS_XfrBootParams(void* to, const void* from, uint32_t type, uint32_t swap);
// Like BFS_XfrBootParams(), but the record for EFI is RM_BOOT_PARAMS_EFI_V2.
RM_API RM_STATUS BFS_XfrBootParams_V2(void* to, const void* from, uint32_t type, uint32_t swap);

// Each of these functions copies a record, and converts its byte order.
RM_API void BFS_XfrBootParamsX86(void* to, const void* from);
RM_API void BFS_XfrBootParamsOB(void* to, const void* from);
RM_API void BFS_XfrBootParamsEFI(void* to, const void* from);
RM_API void BFS_XfrBootParamsEFI_V2(void* to, const void* from);
RM_API void BFS_SwapHbaParam(RM_BOOT_PARAM* to, const RM_BOOT_PARAM* from);
