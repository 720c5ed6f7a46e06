// Functions of RmServices.h for local ports: boot settings, PCI registers, firmware commands, priorities.
#include "RmAttributes.h"
#include "RmServices.h"
#include "common/Log.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/boards/Families.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/api/local/services/PortServices.h"
#include "rmapi/config/boot/BootSwitch.h"
#include "rmapi/diag/DebugDump.h"

// ---- Booting

RM_STATUS LRM_SetBootBiosState(HBA_NAME port, uint32_t state)
{
    return IsTargetModeUsingWWN(&port) ? RM_STATUS_ERROR_TARGET_MODE : SetBootBiosState(port, state);
}

// Enables (1) or disables (0) booting from the network. `method` is the name of a boot method, for example "PXE".
RM_STATUS LRM_SetNetbootParams(HBA_NAME port, uint32_t enable, const char* method)
{
    return SetNetbootParams(port, enable, method);
}

// ---- Internal data of an adapter

RM_STATUS LRM_GetPCIConfigInfo(HBA_NAME port, void* buffer, int32_t size, int32_t offset, int32_t count)
{
    constexpr uint32_t HEADER_ONLY = 2;         // a value of FEATURE_PCIREGS
    constexpr int32_t LAST_HEADER_OFFSET = 60;  // the last register of the header, which has 64 bytes
    trace(TRACE_ENTRY, "LRM_GetPCIConfigInfo");
    if (!buffer || offset < 0 || count < 0)
        return RM_STATUS_ERROR_INVALID_ARG;
    if (size < count)
        return RM_STATUS_ERROR_SMALL_BUFFER;
    // In spite of its name, this function returns the kind of bus.
    if (IsPCIExpressUsingHbaName(port) == BUS_UNKNOWN)
        return RM_STATUS_ERROR_NOT_DOVOVE_PORT;
    if (hasFeature(port, FEATURE_COMSTAR))
        return RM_STATUS_ERROR_TARGET_MODE;
    uint32_t registerSupport = 0;
    if (const RM_STATUS failed = _IntGetHBAFeature(port, FEATURE_PCIREGS, &registerSupport))
        return failed;
    if (registerSupport == 0)
        return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
    if (registerSupport == HEADER_ONLY && offset > LAST_HEADER_OFFSET)
        return RM_STATUS_ERROR;
    return CRM_GetPCIConfigInfo(port, buffer, size, offset, count);
}

// Prints internal data of an adapter on standard output, for technical support.
RM_STATUS LRM_SecretCommand(HBA_NAME port, uint32_t command, uint32_t kind, uint32_t id, uint32_t count)
{
    return CRM_SecretCommand(RizGetBoardNumber(&port), command, kind, id, count);
}

RM_STATUS LRM_RunFwCli(HBA_NAME port, const char* command, const char* outputFile)
{
    trace(TRACE_ENTRY, "LRM_RunFwCli");
    return CRM_RunFwCli(port, command, outputFile);
}

// ---- Priorities in the fabric

RM_STATUS LRM_GetPriorityLevelList(HBA_NAME port, _RM_PRIORITY_LEVEL_LIST* list)
{
    trace(TRACE_ENTRY, "LRM_GePriorityLevelList:");  // "Ge" is wrong, but texts in the log must not change
    return CRM_GetPriorityLevelList(port, list);
}

// Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED.
RM_STATUS LRM_GetQFPAPriorityList(HBA_NAME port, void* list)
{
    trace(TRACE_ENTRY, "LRM_GetQFPAPriorityList:");
    return CRM_GetQFPAPriorityList(port, list);
}

RM_STATUS LRM_GetVMIDMapping(HBA_NAME port, void* mapping)
{
    trace(TRACE_ENTRY, "LRM_GetVMIDMapping:");
    return CRM_GetVMIDMapping(port, mapping);
}

RM_STATUS LRM_UpdateVMIDMapping(HBA_NAME port, void* mapping)
{
    trace(TRACE_ENTRY, "LRM_UpdateVMIDMapping:");
    return CRM_UpdateVMIDMapping(port, mapping);
}
