// Functions for the boot settings of local ports.
#include "RmBoot.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/config/boot/BootFromSan.h"

// Checks the settings with check(), and writes them with write(). If `params` is null, writes the default settings.
// Both functions acquire the semaphore of the port, so write() cannot call check() itself.
template <typename Record>
static RM_STATUS checkAndWriteBootParams(HBA_NAME port, const Record* params,
                                         RM_STATUS (*check)(HBA_NAME, const Record*),
                                         RM_STATUS (*write)(int, const Record*))
{
    if (params)
        if (const RM_STATUS refused = check(port, params))
            return refused;
    return write(RizGetBoardNumber(&port), params);
}

RM_STATUS LRM_GetBootParamsX86(HBA_NAME port, RM_BOOT_PARAMS_X86* params)
{
    return CRM_GetBootParamsX86(RizGetBoardNumber(&port), params);
}

RM_STATUS LRM_SetBootParamsX86(HBA_NAME port, const RM_BOOT_PARAMS_X86* params)
{
    return checkAndWriteBootParams(port, params, BFS_ValidateBootParamsX86, CRM_SetBootParamsX86);
}

RM_STATUS LRM_GetBootParamsEFI(HBA_NAME port, RM_BOOT_PARAMS_EFI* params)
{
    return CRM_GetBootParamsEFI(RizGetBoardNumber(&port), params);
}

RM_STATUS LRM_SetBootParamsEFI(HBA_NAME port, const RM_BOOT_PARAMS_EFI* params)
{
    return checkAndWriteBootParams(port, params, BFS_ValidateBootParamsEFI, CRM_SetBootParamsEFI);
}

RM_STATUS LRM_GetBootParamsEFI_V2(HBA_NAME port, RM_BOOT_PARAMS_EFI_V2* params)
{
    return CRM_GetBootParamsEFI_V2(RizGetBoardNumber(&port), params);
}

RM_STATUS LRM_SetBootParamsEFI_V2(HBA_NAME port, const RM_BOOT_PARAMS_EFI_V2* params)
{
    return checkAndWriteBootParams(port, params, BFS_ValidateBootParamsEFI_V2, CRM_SetBootParamsEFI_V2);
}

// Reads the boot settings for OpenBoot (OB).
RM_STATUS LRM_GetBootParamsOB(HBA_NAME port, RM_BOOT_PARAMS_OB* params)
{
    return CRM_GetBootParamsOB(RizGetBoardNumber(&port), params);
}

// Writes the boot settings for OpenBoot (OB).
RM_STATUS LRM_SetBootParamsOB(HBA_NAME port, const RM_BOOT_PARAMS_OB* params)
{
    return checkAndWriteBootParams(port, params, BFS_ValidateBootParamsOB, CRM_SetBootParamsOB);
}
