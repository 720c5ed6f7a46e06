// NVMe subsystems and namespaces that a local port reaches, as sysfs shows them.
#pragma once

#include "RmNvme.h"

// The subsystems that a port is connected to, one entry for each controller. A target of eight 0xFF bytes means every
// target. 7 when the list is too short: its count then tells how many there are. 72 for a port that is not local, 351
// without link, 824 when it is not connected to the target.
RM_STATUS RIZ_GetNVMeSubsystemListLinux(HBA_NAME port, HBA_NAME target, RM_NvmeSubsystemList* list);
// The namespaces of the subsystem that the map names, as seen through this target. The map's count is its room and
// stays, but for 7: then it tells how many there are. 72 and 351 as above, 821 when the port is not connected to it
// there.
RM_STATUS RIZ_GetNvmeNamespaceListLinux(HBA_NAME port, HBA_NAME target, RM_NvmeSubsystemNsMap* map);

// Commands passed through to the controller are not supported: 2, nothing is read or written. A 64-bit argument is a
// name or a pointer.
RM_API RM_STATUS RIZ_GetCtrlID(HBA_NAME port, uint64_t passed, HBA_NAME target, const char* nqn,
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
