// Boot settings between host order and that of the wire, in either direction. Neither side needs to be aligned.
#pragma once

#include "RmBoot.h"

enum BootType : uint32_t { BOOT_TYPE_X86 = 1, BOOT_TYPE_EFI = 2, BOOT_TYPE_OPEN_BOOT = 3 };

// Of the record of a type; 0 for one that is none. In the second version EFI means RM_BOOT_PARAMS_EFI_V2.
size_t bootRecordSize(uint32_t type, bool secondVersion);

// swap 0 only copies. 4 for any other but 1, and for an unknown type; nothing is written then.
RM_API RM_STATUS BFS_XfrBootParams(void* to, const void* from, uint32_t type, uint32_t swap);
RM_API RM_STATUS BFS_XfrBootParams_V2(void* to, const void* from, uint32_t type, uint32_t swap);

RM_API void BFS_XfrBootParamsX86(void* to, const void* from);
RM_API void BFS_XfrBootParamsOB(void* to, const void* from);
RM_API void BFS_XfrBootParamsEFI(void* to, const void* from);
RM_API void BFS_XfrBootParamsEFI_V2(void* to, const void* from);
RM_API void BFS_SwapHbaParam(RM_BOOT_PARAM* to, const RM_BOOT_PARAM* from);
