// The public functions for NVMe over Fibre Channel. They only work for local ports.
#include "RmNvme.h"
#include "rmapi/api/dispatch/Dispatch.h"

// Calls `local` if this host has the port. Otherwise returns RM_STATUS_ERROR_LOCAL_ONLY.
template <typename Local, typename... Arguments>
static RM_STATUS runForLocalPort(const HBA_NAME& host, const HBA_NAME& port, Local local, Arguments... arguments)
{
    return dispatchByPort(
        host, port, [&] { return local(port, arguments...); }, RM_STATUS_ERROR_LOCAL_ONLY, RM_STATUS_ERROR_LOCAL_ONLY);
}

RM_STATUS RM_GetNvmeSubsystemListLinux(HBA_NAME host, HBA_NAME port, HBA_NAME target, RM_NvmeSubsystemList* list)
{
    return runForLocalPort(host, port, LRM_GetNvmeSubsystemListLinux, target, list);
}

RM_STATUS RM_GetNvmeSubsystemNsMapping(HBA_NAME host, HBA_NAME port, uint64_t unused, HBA_NAME target,
                                       RM_NvmeSubsystemNsMap* map)
{
    return runForLocalPort(host, port, LRM_GetNvmeSubsystemNsMapping, unused, target, map);
}

// ---- Commands to NVMe controllers
//
// Linux does not support these commands. So for a local port, the LRM_ functions ignore their arguments, and return
// RM_STATUS_ERROR_NOT_SUPPORTED.

// Not supported on Linux: LRM_SetNvmeSubystemTable() ignores its arguments, and always fails.
RM_STATUS RM_SetNvmeSubystemTable(HBA_NAME host, HBA_NAME port, uint8_t operation, void* entry)
{
    return runForLocalPort(host, port, LRM_SetNvmeSubystemTable, operation, entry);
}

// Not supported on Linux: LRM_GetNvmeSubsystemList() ignores its arguments, and always fails.
RM_STATUS RM_GetNvmeSubsystemList(HBA_NAME host, HBA_NAME port, uint64_t unused, HBA_NAME target,
                                  RM_NvmeSubsystemList* list, uint8_t option, uint8_t flag)
{
    return runForLocalPort(host, port, LRM_GetNvmeSubsystemList, unused, target, list, option, flag);
}

// Not supported on Linux: LRM_GetNvmeControllerList() ignores its arguments, and always fails.
RM_STATUS RM_GetNvmeControllerList(HBA_NAME host, HBA_NAME port, uint64_t unused1, uint64_t unused2, uint64_t unused3,
                                   uint32_t namespaceId, uint64_t list)
{
    return runForLocalPort(host, port, LRM_GetNvmeControllerList, unused1, unused2, unused3, namespaceId, list);
}

// Not supported on Linux: LRM_GetNvmeFeatures() ignores its arguments, and always fails.
RM_STATUS RM_GetNvmeFeatures(HBA_NAME host, HBA_NAME port, uint64_t unused1, uint64_t unused2, uint64_t unused3,
                             uint16_t controller, uint32_t feature, uint64_t values, uint8_t flag)
{
    return runForLocalPort(host, port, LRM_GetNvmeFeatures, unused1, unused2, unused3, controller, feature, values,
                           flag);
}

// Not supported on Linux: LRM_GetNvmeControllerAttributes() ignores its arguments, and always fails.
RM_STATUS RM_GetNvmeControllerAttributes(HBA_NAME host, HBA_NAME port, uint64_t unused1, uint64_t unused2,
                                         uint64_t unused3, uint16_t controller, uint64_t attributes, uint32_t size,
                                         uint8_t flag)
{
    return runForLocalPort(host, port, LRM_GetNvmeControllerAttributes, unused1, unused2, unused3, controller,
                           attributes, size, flag);
}

// Not supported on Linux: LRM_GetNvmeNamespaceAttributes() ignores its arguments, and always fails.
RM_STATUS RM_GetNvmeNamespaceAttributes(HBA_NAME host, HBA_NAME port, uint64_t unused1, uint64_t unused2,
                                        uint64_t unused3, uint16_t controller, uint32_t namespaceId, uint32_t kind,
                                        uint64_t attributes, uint32_t size, uint8_t flag)
{
    return runForLocalPort(host, port, LRM_GetNvmeNamespaceAttributes, unused1, unused2, unused3, controller,
                           namespaceId, kind, attributes, size, flag);
}

// Not supported on Linux: LRM_GetNvmeNamespaceList() ignores its arguments, and always fails.
RM_STATUS RM_GetNvmeNamespaceList(HBA_NAME host, HBA_NAME port, uint64_t unused1, uint64_t unused2, uint64_t unused3,
                                  uint16_t controller, uint32_t kind, uint64_t list, uint8_t flag)
{
    return runForLocalPort(host, port, LRM_GetNvmeNamespaceList, unused1, unused2, unused3, controller, kind, list,
                           flag);
}

// Not supported on Linux: LRM_DeleteNamespace() ignores its arguments, and always fails.
RM_STATUS RM_DeleteNamespace(HBA_NAME host, HBA_NAME port, uint64_t unused1, uint64_t unused2, uint64_t unused3,
                             uint16_t controller, uint32_t namespaceId, uint8_t flag)
{
    return runForLocalPort(host, port, LRM_DeleteNamespace, unused1, unused2, unused3, controller, namespaceId, flag);
}

// Not supported on Linux: LRM_CreateNamespace() ignores its arguments, and always fails.
RM_STATUS RM_CreateNamespace(HBA_NAME host, HBA_NAME port, uint64_t unused1, uint64_t unused2, uint64_t unused3,
                             uint16_t controller, uint64_t settings, uint64_t namespaceId, uint8_t flag)
{
    return runForLocalPort(host, port, LRM_CreateNamespace, unused1, unused2, unused3, controller, settings,
                           namespaceId, flag);
}

// Not supported on Linux: LRM_AttachNamespace() ignores its arguments, and always fails.
RM_STATUS RM_AttachNamespace(HBA_NAME host, HBA_NAME port, uint64_t unused1, uint64_t unused2, uint64_t unused3,
                             uint64_t controllers, uint32_t namespaceId)
{
    return runForLocalPort(host, port, LRM_AttachNamespace, unused1, unused2, unused3, controllers, namespaceId);
}

// Not supported on Linux: LRM_DetachNamespace() ignores its arguments, and always fails.
RM_STATUS RM_DetachNamespace(HBA_NAME host, HBA_NAME port, uint64_t unused1, uint64_t unused2, uint64_t unused3,
                             uint64_t controllers, uint32_t namespaceId)
{
    return runForLocalPort(host, port, LRM_DetachNamespace, unused1, unused2, unused3, controllers, namespaceId);
}

// Not supported on Linux: LRM_GetNvmeLogPage() ignores its arguments, and always fails.
RM_STATUS RM_GetNvmeLogPage(HBA_NAME host, HBA_NAME port, uint64_t unused1, uint64_t unused2, uint64_t unused3,
                            uint8_t page, uint16_t controller, uint64_t buffer, uint64_t size, uint8_t flag)
{
    return runForLocalPort(host, port, LRM_GetNvmeLogPage, unused1, unused2, unused3, page, controller, buffer, size,
                           flag);
}
