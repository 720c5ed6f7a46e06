// The public functions for boot settings. Each function calls its implementation for local ports, for remote ports or
// for CIM hosts (see Dispatch.h).
#include "RmBoot.h"
#include "rmapi/api/dispatch/Dispatch.h"
#include "rmapi/config/boot/BootFromSan.h"
#include "rmapi/remote/cim/CimApi.h"
#include "rmapi/remote/requests/RrmApiBoot.h"

// Checks the boot settings, and sends them to the remote host only if they are valid.
template <typename Record>
static RM_STATUS validateAndSendBootParams(HBA_NAME host, HBA_NAME port, const Record* params, BootType type,
                                           RM_STATUS (*validate)(HBA_NAME, const Record*),
                                           decltype(RRM_SetBootParams)* send)
{
    const RM_STATUS status = params ? validate(port, params) : RM_STATUS_ERROR_INVALID_ARG;
    return status != RM_STATUS_OK ? status : send(host, port, params, type);
}

RM_STATUS RM_GetBootParamsX86(HBA_NAME host, HBA_NAME port, RM_BOOT_PARAMS_X86* params)
{
    return dispatchByPort(
        host, port, [&] { return LRM_GetBootParamsX86(port, params); },
        [&] { return RRM_GetBootParams(host, port, params, BOOT_TYPE_X86); },
        [&] { return CIM_GetBootParamsX86(host, port, params); });
}

RM_STATUS RM_SetBootParamsX86(HBA_NAME host, HBA_NAME port, const RM_BOOT_PARAMS_X86* params)
{
    return dispatchByPort(
        host, port, [&] { return LRM_SetBootParamsX86(port, params); },
        [&] {
            return validateAndSendBootParams(host, port, params, BOOT_TYPE_X86, BFS_ValidateBootParamsX86,
                                             RRM_SetBootParams);
        },
        [&] { return CIM_SetBootParamsX86(host, port, params); });
}

RM_STATUS RM_GetBootParamsEFI(HBA_NAME host, HBA_NAME port, RM_BOOT_PARAMS_EFI* params)
{
    return dispatchByPort(
        host, port, [&] { return LRM_GetBootParamsEFI(port, params); },
        [&] { return RRM_GetBootParams(host, port, params, BOOT_TYPE_EFI); },
        [&] { return CIM_GetBootParamsEFI(host, port, params); });
}

RM_STATUS RM_SetBootParamsEFI(HBA_NAME host, HBA_NAME port, const RM_BOOT_PARAMS_EFI* params)
{
    return dispatchByPort(
        host, port, [&] { return LRM_SetBootParamsEFI(port, params); },
        [&] {
            return validateAndSendBootParams(host, port, params, BOOT_TYPE_EFI, BFS_ValidateBootParamsEFI,
                                             RRM_SetBootParams);
        },
        [&] { return CIM_SetBootParamsEFI(host, port, params); });
}

RM_STATUS RM_GetBootParamsEFI_V2(HBA_NAME host, HBA_NAME port, RM_BOOT_PARAMS_EFI_V2* params)
{
    return dispatchByPort(
        host, port, [&] { return LRM_GetBootParamsEFI_V2(port, params); },
        [&] { return RRM_GetBootParams_V2(host, port, params, BOOT_TYPE_EFI); },
        [&] { return CIM_GetBootParamsEFI_V2(host, port, params); });
}

RM_STATUS RM_SetBootParamsEFI_V2(HBA_NAME host, HBA_NAME port, const RM_BOOT_PARAMS_EFI_V2* params)
{
    return dispatchByPort(
        host, port, [&] { return LRM_SetBootParamsEFI_V2(port, params); },
        [&] {
            return validateAndSendBootParams(host, port, params, BOOT_TYPE_EFI, BFS_ValidateBootParamsEFI_V2,
                                             RRM_SetBootParams_V2);
        },
        [&] { return CIM_SetBootParamsEFI_V2(host, port, params); });
}

// Reads the boot settings for OpenBoot.
RM_STATUS RM_GetBootParamsOB(HBA_NAME host, HBA_NAME port, RM_BOOT_PARAMS_OB* params)
{
    return dispatchByPort(
        host, port, [&] { return LRM_GetBootParamsOB(port, params); },
        [&] { return RRM_GetBootParams(host, port, params, BOOT_TYPE_OPEN_BOOT); },
        [&] { return CIM_GetBootParamsOB(host, port, params); });
}

// Writes the boot settings for OpenBoot.
RM_STATUS RM_SetBootParamsOB(HBA_NAME host, HBA_NAME port, const RM_BOOT_PARAMS_OB* params)
{
    return dispatchByPort(
        host, port, [&] { return LRM_SetBootParamsOB(port, params); },
        [&] {
            return validateAndSendBootParams(host, port, params, BOOT_TYPE_OPEN_BOOT, BFS_ValidateBootParamsOB,
                                             RRM_SetBootParams);
        },
        [&] { return CIM_SetBootParamsOB(host, port, params); });
}
