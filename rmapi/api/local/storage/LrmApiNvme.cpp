// Functions for the NVMe subsystems to which local ports are connected.
#include "RmAttributes.h"
#include "RmNvme.h"
#include "common/Log.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/storage/Nvme.h"

RM_STATUS LRM_GetNvmeSubsystemListLinux(HBA_NAME port, HBA_NAME target, RM_NvmeSubsystemList* list)
{
    trace(TRACE_ENTRY, "LRM_GetNvmeSubsystemList:");
    if (lacksFeature(port, FEATURE_NVME_SUPPORTED))
        return RM_STATUS_ERROR_NOT_SUPPORTED;
    return RIZ_GetNVMeSubsystemListLinux(port, target, list);
}

// Lists the namespaces (disks) of an NVMe subsystem.
RM_STATUS LRM_GetNvmeSubsystemNsMapping(HBA_NAME port, uint64_t, HBA_NAME target, RM_NvmeSubsystemNsMap* map)
{
    trace(TRACE_ENTRY, "LRM_GetNvmeSubsystemNsMapping:");
    return RIZ_GetNvmeNamespaceListLinux(port, target, map);
}

// ---- Commands to NVMe controllers, which are not supported on Linux

// Not supported: RIZ_SetNVMeSubsystemTable() ignores its arguments, and always returns RM_STATUS_ERROR_NOT_SUPPORTED.
RM_STATUS LRM_SetNvmeSubystemTable(HBA_NAME port, uint8_t operation, void* entry)
{
    trace(TRACE_ENTRY, "LRM_SetNvmeSubystemTable:");
    // RIZ_SetNVMeSubsystemTable() expects the address of the entry as a number.
    return RIZ_SetNVMeSubsystemTable(port, operation, reinterpret_cast<uintptr_t>(entry));
}

// Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED. The parameters have no effect.
RM_STATUS LRM_GetNvmeSubsystemList(HBA_NAME port, uint64_t unused, HBA_NAME target, RM_NvmeSubsystemList* list,
                                   uint8_t option, uint8_t flag)
{
    trace(TRACE_ENTRY, "LRM_GetNvmeSubsystemList:");
    if (lacksFeature(port, FEATURE_NVME_SUPPORTED))
        return RM_STATUS_ERROR_NOT_SUPPORTED;
    // This call is not supported either, and returns the same status.
    return RIZ_GetNVMeSubsystemList(port, unused, target, list, option, flag);
}

// Not supported: RIZ_GetNvmeControllerList() ignores its arguments, and always returns RM_STATUS_ERROR_NOT_SUPPORTED.
RM_STATUS LRM_GetNvmeControllerList(HBA_NAME port, uint64_t unused1, uint64_t unused2, uint64_t unused3,
                                    uint32_t namespaceId, uint64_t list)
{
    trace(TRACE_ENTRY, "LRM_GetNvmeControllerList:");
    return RIZ_GetNvmeControllerList(port, unused1, unused2, unused3, namespaceId, list);
}

// Not supported: RIZ_GetNvmeFeatures() ignores its arguments, and always returns RM_STATUS_ERROR_NOT_SUPPORTED.
RM_STATUS LRM_GetNvmeFeatures(HBA_NAME port, uint64_t unused1, uint64_t unused2, uint64_t unused3, uint16_t controller,
                              uint32_t feature, uint64_t values, uint8_t flag)
{
    trace(TRACE_ENTRY, "LRM_GetNvmeFeatures:");
    return RIZ_GetNvmeFeatures(port, unused1, unused2, unused3, controller, feature, values, flag);
}

// Not supported: RIZ_GetNvmeControllerAttributes() ignores its arguments, and always returns
// RM_STATUS_ERROR_NOT_SUPPORTED.
RM_STATUS LRM_GetNvmeControllerAttributes(HBA_NAME port, uint64_t unused1, uint64_t unused2, uint64_t unused3,
                                          uint16_t controller, uint64_t attributes, uint32_t size, uint8_t flag)
{
    trace(TRACE_ENTRY, "LRM_GetNvmeControllerAttributes:");
    return RIZ_GetNvmeControllerAttributes(port, unused1, unused2, unused3, controller, attributes, size, flag);
}

// Not supported: RIZ_GetNvmeNamespaceAttributes() ignores its arguments, and always returns
// RM_STATUS_ERROR_NOT_SUPPORTED.
RM_STATUS LRM_GetNvmeNamespaceAttributes(HBA_NAME port, uint64_t unused1, uint64_t unused2, uint64_t unused3,
                                         uint16_t controller, uint32_t namespaceId, uint32_t kind, uint64_t attributes,
                                         uint32_t size, uint8_t flag)
{
    trace(TRACE_ENTRY, "LRM_GetNvmeNamespaceAttributes:");
    return RIZ_GetNvmeNamespaceAttributes(port, unused1, unused2, unused3, controller, namespaceId, kind, attributes,
                                          size, flag);
}

// Not supported: RIZ_GetNvmeNamespaceList() ignores its arguments, and always returns RM_STATUS_ERROR_NOT_SUPPORTED.
RM_STATUS LRM_GetNvmeNamespaceList(HBA_NAME port, uint64_t unused1, uint64_t unused2, uint64_t unused3,
                                   uint16_t controller, uint32_t kind, uint64_t list, uint8_t flag)
{
    trace(TRACE_ENTRY, "LRM_GetNvmeNamespaceList:");
    return RIZ_GetNvmeNamespaceList(port, unused1, unused2, unused3, controller, kind, list, flag);
}

// Not supported: deletes nothing. RIZ_DeleteNamespace() ignores its arguments, and always returns
// RM_STATUS_ERROR_NOT_SUPPORTED.
RM_STATUS LRM_DeleteNamespace(HBA_NAME port, uint64_t unused1, uint64_t unused2, uint64_t unused3, uint16_t controller,
                              uint32_t namespaceId, uint8_t flag)
{
    trace(TRACE_ENTRY, "LRM_DeleteNamespace:");
    return RIZ_DeleteNamespace(port, unused1, unused2, unused3, controller, namespaceId, flag);
}

// Not supported: RIZ_CreateNamespace() ignores its arguments, and always returns RM_STATUS_ERROR_NOT_SUPPORTED.
RM_STATUS LRM_CreateNamespace(HBA_NAME port, uint64_t unused1, uint64_t unused2, uint64_t unused3, uint16_t controller,
                              uint64_t settings, uint64_t namespaceId, uint8_t flag)
{
    trace(TRACE_ENTRY, "LRM_CreateNamespace:");
    return RIZ_CreateNamespace(port, unused1, unused2, unused3, controller, settings, namespaceId, flag);
}

// Not supported: RIZ_AttachNamespace() ignores its arguments, and always returns RM_STATUS_ERROR_NOT_SUPPORTED.
RM_STATUS LRM_AttachNamespace(HBA_NAME port, uint64_t unused1, uint64_t unused2, uint64_t unused3, uint64_t controllers,
                              uint32_t namespaceId)
{
    trace(TRACE_ENTRY, "LRM_AttachNamespace:");
    return RIZ_AttachNamespace(port, unused1, unused2, unused3, controllers, namespaceId);
}

// Not supported: RIZ_DetachNamespace() ignores its arguments, and always returns RM_STATUS_ERROR_NOT_SUPPORTED.
RM_STATUS LRM_DetachNamespace(HBA_NAME port, uint64_t unused1, uint64_t unused2, uint64_t unused3, uint64_t controllers,
                              uint32_t namespaceId)
{
    trace(TRACE_ENTRY, "LRM_DetachNamespace:");
    return RIZ_DetachNamespace(port, unused1, unused2, unused3, controllers, namespaceId);
}

// Not supported: RIZ_GetNvmeLogPage() ignores its arguments, and always returns RM_STATUS_ERROR_NOT_SUPPORTED.
RM_STATUS LRM_GetNvmeLogPage(HBA_NAME port, uint64_t unused1, uint64_t unused2, uint64_t unused3, uint8_t page,
                             uint16_t controller, uint64_t buffer, uint64_t size, uint8_t flag)
{
    trace(TRACE_ENTRY, "LRM_GetNvmeLogPage:");
    return RIZ_GetNvmeLogPage(port, unused1, unused2, unused3, page, controller, buffer, size, flag);
}
