// Reads from sysfs the NVMe subsystems and namespaces that a local port is connected to.
#pragma once

#include "RmNvme.h"

// Lists the subsystems that the port is connected to, with one entry for each controller. A target of eight 0xFF bytes
// selects all targets. Returns:
// - RM_STATUS_ERROR_MORE_DATA if the list is too small; its count is then the number of entries needed
// - RM_STATUS_ERROR_NOT_FOUND if the port is not local
// - RM_STATUS_ERROR_LINK_DOWN if it has no link
// - RM_STATUS_ERROR_NVME_NO_TARGET if it is not connected to the target
RM_STATUS RIZ_GetNVMeSubsystemListLinux(HBA_NAME port, HBA_NAME target, RM_NvmeSubsystemList* list);
// Lists the namespaces of the subsystem map->nqn that the port reaches through the target. map->count is the capacity
// of the list, also after a successful call. To learn the number of namespaces, first call the function with a capacity
// of 0.
//
// Returns the failures of RIZ_GetNVMeSubsystemListLinux(), but RM_STATUS_ERROR_NVME_NO_SUBSYSTEM in place of
// RM_STATUS_ERROR_NVME_NO_TARGET if the port does not reach the subsystem through this target.
RM_STATUS RIZ_GetNvmeNamespaceListLinux(HBA_NAME port, HBA_NAME target, RM_NvmeSubsystemNsMap* map);

// The functions below would send NVMe commands, which is not supported on this platform. They always return
// RM_STATUS_ERROR_NOT_SUPPORTED, and neither read nor write the caller's data.
RM_API RM_STATUS RIZ_GetCtrlID(HBA_NAME port, uint64_t ignored, HBA_NAME target, const char* nqn,
                               uint16_t* controllerId);
RM_STATUS RIZ_SetNVMeSubsystemTable(HBA_NAME, uint8_t, uint64_t);
RM_STATUS RIZ_GetNVMeSubsystemList(HBA_NAME, uint64_t, HBA_NAME, RM_NvmeSubsystemList*, uint8_t, uint8_t);
RM_STATUS RIZ_GetNvmeControllerList(HBA_NAME, uint64_t, uint64_t, uint64_t, uint32_t, uint64_t);
RM_STATUS RIZ_GetNvmeNamespaceList(HBA_NAME, uint64_t, uint64_t, uint64_t, uint16_t, uint32_t, uint64_t, uint8_t);
RM_STATUS RIZ_GetNvmeNamespaceAttributes(HBA_NAME, uint64_t, uint64_t, uint64_t, uint16_t, uint32_t, uint32_t, uint64_t,
                                         uint32_t, uint8_t);
RM_STATUS RIZ_GetNvmeFeatures(HBA_NAME, uint64_t, uint64_t, uint64_t, uint16_t, uint32_t, uint64_t, uint8_t);
RM_STATUS RIZ_GetNvmeControllerAttributes(HBA_NAME, uint64_t, uint64_t, uint64_t, uint16_t, uint64_t, uint32_t,
                                          uint8_t);
RM_STATUS RIZ_CreateNamespace(HBA_NAME, uint64_t, uint64_t, uint64_t, uint16_t, uint64_t, uint64_t, uint8_t);
RM_STATUS RIZ_DeleteNamespace(HBA_NAME, uint64_t, uint64_t, uint64_t, uint16_t, uint32_t, uint8_t);
RM_STATUS RIZ_AttachNamespace(HBA_NAME, uint64_t, uint64_t, uint64_t, uint64_t, uint32_t);
RM_STATUS RIZ_DetachNamespace(HBA_NAME, uint64_t, uint64_t, uint64_t, uint64_t, uint32_t);
RM_STATUS RIZ_GetNvmeLogPage(HBA_NAME, uint64_t, uint64_t, uint64_t, uint8_t, uint16_t, uint64_t, uint64_t, uint8_t);
RM_STATUS RIZ_GetNvmeSubsystemNsMapping(HBA_NAME, uint64_t, uint64_t, uint64_t);
RM_STATUS SendNvmeAdminCommand(HBA_NAME, uint64_t, uint64_t, uint64_t, uint16_t, uint8_t);
RM_STATUS SendNvmeIdentifyCommand(HBA_NAME, uint64_t, uint64_t, uint64_t, uint16_t, uint32_t, uint8_t);
RM_STATUS SendNvmeGetFeatureCommand(HBA_NAME, uint64_t, uint64_t, uint64_t, uint16_t, uint32_t, uint8_t, uint16_t,
                                    uint8_t);
RM_STATUS SendNvmeNSAttachmentCommand(HBA_NAME, uint64_t, uint64_t, uint64_t, uint16_t, uint32_t, uint8_t);
RM_STATUS SendNvmeGetLogPageCommand(HBA_NAME, uint64_t, uint64_t, uint64_t, uint8_t, uint16_t);
RM_STATUS SendNvmeNSManagementCommand(HBA_NAME, uint64_t, uint64_t, uint64_t, uint16_t, uint64_t, uint8_t);
