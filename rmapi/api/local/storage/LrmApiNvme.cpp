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

RM_STATUS LRM_GetNvmeSubsystemNsMapping(HBA_NAME port, uint64_t, HBA_NAME target, RM_NvmeSubsystemNsMap* map)
{
    trace(TRACE_ENTRY, "LRM_GetNvmeSubsystemNsMapping:");
    return RIZ_GetNvmeNamespaceListLinux(port, target, map);
}

// ---- Commands to NVMe controllers

RM_STATUS LRM_SetNvmeSubystemTable(HBA_NAME port, uint8_t operation, void* entry)
{
    trace(TRACE_ENTRY, "LRM_SetNvmeSubystemTable:");
    return RIZ_SetNVMeSubsystemTable(port, operation, reinterpret_cast<uintptr_t>(entry));
}

RM_STATUS LRM_GetNvmeSubsystemList(HBA_NAME port, uint64_t passed, HBA_NAME target, RM_NvmeSubsystemList* list,
                                   uint8_t option, uint8_t flag)
{
    trace(TRACE_ENTRY, "LRM_GetNvmeSubsystemList:");
    if (lacksFeature(port, FEATURE_NVME_SUPPORTED))
        return RM_STATUS_ERROR_NOT_SUPPORTED;
    return RIZ_GetNVMeSubsystemList(port, passed, target, list, option, flag);
}

RM_STATUS LRM_GetNvmeControllerList(HBA_NAME port, uint64_t first, uint64_t second, uint64_t third,
                                    uint32_t namespaceId, uint64_t list)
{
    trace(TRACE_ENTRY, "LRM_GetNvmeControllerList:");
    return RIZ_GetNvmeControllerList(port, first, second, third, namespaceId, list);
}

RM_STATUS LRM_GetNvmeFeatures(HBA_NAME port, uint64_t first, uint64_t second, uint64_t third, uint16_t controller,
                              uint32_t feature, uint64_t values, uint8_t flag)
{
    trace(TRACE_ENTRY, "LRM_GetNvmeFeatures:");
    return RIZ_GetNvmeFeatures(port, first, second, third, controller, feature, values, flag);
}

RM_STATUS LRM_GetNvmeControllerAttributes(HBA_NAME port, uint64_t first, uint64_t second, uint64_t third,
                                          uint16_t controller, uint64_t attributes, uint32_t size, uint8_t flag)
{
    trace(TRACE_ENTRY, "LRM_GetNvmeControllerAttributes:");
    return RIZ_GetNvmeControllerAttributes(port, first, second, third, controller, attributes, size, flag);
}

RM_STATUS LRM_GetNvmeNamespaceAttributes(HBA_NAME port, uint64_t first, uint64_t second, uint64_t third,
                                         uint16_t controller, uint32_t namespaceId, uint32_t kind, uint64_t attributes,
                                         uint32_t size, uint8_t flag)
{
    trace(TRACE_ENTRY, "LRM_GetNvmeNamespaceAttributes:");
    return RIZ_GetNvmeNamespaceAttributes(port, first, second, third, controller, namespaceId, kind, attributes, size,
                                          flag);
}

RM_STATUS LRM_GetNvmeNamespaceList(HBA_NAME port, uint64_t first, uint64_t second, uint64_t third, uint16_t controller,
                                   uint32_t kind, uint64_t list, uint8_t flag)
{
    trace(TRACE_ENTRY, "LRM_GetNvmeNamespaceList:");
    return RIZ_GetNvmeNamespaceList(port, first, second, third, controller, kind, list, flag);
}

RM_STATUS LRM_DeleteNamespace(HBA_NAME port, uint64_t first, uint64_t second, uint64_t third, uint16_t controller,
                              uint32_t namespaceId, uint8_t flag)
{
    trace(TRACE_ENTRY, "LRM_DeleteNamespace:");
    return RIZ_DeleteNamespace(port, first, second, third, controller, namespaceId, flag);
}

RM_STATUS LRM_CreateNamespace(HBA_NAME port, uint64_t first, uint64_t second, uint64_t third, uint16_t controller,
                              uint64_t settings, uint64_t namespaceId, uint8_t flag)
{
    trace(TRACE_ENTRY, "LRM_CreateNamespace:");
    return RIZ_CreateNamespace(port, first, second, third, controller, settings, namespaceId, flag);
}

RM_STATUS LRM_AttachNamespace(HBA_NAME port, uint64_t first, uint64_t second, uint64_t third, uint64_t controllers,
                              uint32_t namespaceId)
{
    trace(TRACE_ENTRY, "LRM_AttachNamespace:");
    return RIZ_AttachNamespace(port, first, second, third, controllers, namespaceId);
}

RM_STATUS LRM_DetachNamespace(HBA_NAME port, uint64_t first, uint64_t second, uint64_t third, uint64_t controllers,
                              uint32_t namespaceId)
{
    trace(TRACE_ENTRY, "LRM_DetachNamespace:");
    return RIZ_DetachNamespace(port, first, second, third, controllers, namespaceId);
}

RM_STATUS LRM_GetNvmeLogPage(HBA_NAME port, uint64_t first, uint64_t second, uint64_t third, uint8_t page,
                             uint16_t controller, uint64_t buffer, uint64_t size, uint8_t flag)
{
    trace(TRACE_ENTRY, "LRM_GetNvmeLogPage:");
    return RIZ_GetNvmeLogPage(port, first, second, third, page, controller, buffer, size, flag);
}
