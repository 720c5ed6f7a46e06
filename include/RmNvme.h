/* NVMe over Fibre Channel: the subsystems and namespaces that a port of this host reaches. 122 for other hosts. */
#ifndef RM_NVME_H
#define RM_NVME_H

#include "RmTypes.h"

typedef struct RM_NvmeSubsystemEntry {
    char nqn[256];
    HBA_NAME targetPort;
    HBA_NAME targetNode;
    uint16_t controllerId;
    uint8_t reserved[10];
} RM_NvmeSubsystemEntry;

typedef struct RM_NvmeSubsystemList {
    uint32_t version;
    uint32_t count;
    uint32_t reserved;
    RM_NvmeSubsystemEntry entries[];
} RM_NvmeSubsystemList;

typedef struct RM_NvmeNamespaceEntry {
    uint32_t reserved;
    uint32_t namespaceId;
    uint64_t blockCount;
    uint64_t blockSize;
    uint64_t reserved2;
    char osDeviceName[256];
} RM_NvmeNamespaceEntry;

typedef struct RM_NvmeSubsystemNsMap {
    char nqn[256]; /* in */
    uint8_t reserved[16];
    uint32_t count;
    uint32_t padding;
    RM_NvmeNamespaceEntry entries[];
} RM_NvmeSubsystemNsMap;

static_assert(sizeof(RM_NvmeSubsystemEntry) == 284 && offsetof(RM_NvmeSubsystemList, entries) == 12,
              "a caller's format");
static_assert(sizeof(RM_NvmeNamespaceEntry) == 288 && offsetof(RM_NvmeSubsystemNsMap, count) == 272 &&
                  offsetof(RM_NvmeSubsystemNsMap, entries) == 280,
              "a caller's format");

/* The subsystems that a port is connected to, one entry for each controller. A target of eight 0xFF bytes means every
 * target. 7 with the count that is needed, 2 for a port without NVMe, 351 without link, 824 when the port is not
 * connected to the target, 1 without a list. */
RM_API RM_STATUS RM_GetNvmeSubsystemListLinux(HBA_NAME host, HBA_NAME port, HBA_NAME target,
                                              RM_NvmeSubsystemList* list);
/* The namespaces of the subsystem that the map names, as seen through this target. The map's count is its room and
 * stays, but for 7: then it tells how many there are. 821 when the port is not connected to the subsystem there. */
RM_API RM_STATUS RM_GetNvmeSubsystemNsMapping(HBA_NAME host, HBA_NAME port, uint64_t unused, HBA_NAME target,
                                              RM_NvmeSubsystemNsMap* map);

/* Commands for the controller, which this platform does not pass through: 2, nothing is read or written. A 64-bit
 * argument is a name or a pointer; the first three tell the way to the subsystem. */
RM_API RM_STATUS RM_SetNvmeSubystemTable(HBA_NAME host, HBA_NAME port, uint8_t operation, void* entry);
RM_API RM_STATUS RM_GetNvmeSubsystemList(HBA_NAME host, HBA_NAME port, uint64_t passed, HBA_NAME target,
                                         RM_NvmeSubsystemList* list, uint8_t option, uint8_t flag);
RM_API RM_STATUS RM_GetNvmeControllerList(HBA_NAME host, HBA_NAME port, uint64_t first, uint64_t second, uint64_t third,
                                          uint32_t namespaceId, uint64_t list);
RM_API RM_STATUS RM_GetNvmeFeatures(HBA_NAME host, HBA_NAME port, uint64_t first, uint64_t second, uint64_t third,
                                    uint16_t controller, uint32_t feature, uint64_t values, uint8_t flag);
RM_API RM_STATUS RM_GetNvmeControllerAttributes(HBA_NAME host, HBA_NAME port, uint64_t first, uint64_t second,
                                                uint64_t third, uint16_t controller, uint64_t attributes, uint32_t size,
                                                uint8_t flag);
RM_API RM_STATUS RM_GetNvmeNamespaceAttributes(HBA_NAME host, HBA_NAME port, uint64_t first, uint64_t second,
                                               uint64_t third, uint16_t controller, uint32_t namespaceId, uint32_t kind,
                                               uint64_t attributes, uint32_t size, uint8_t flag);
RM_API RM_STATUS RM_GetNvmeNamespaceList(HBA_NAME host, HBA_NAME port, uint64_t first, uint64_t second, uint64_t third,
                                         uint16_t controller, uint32_t kind, uint64_t list, uint8_t flag);
RM_API RM_STATUS RM_DeleteNamespace(HBA_NAME host, HBA_NAME port, uint64_t first, uint64_t second, uint64_t third,
                                    uint16_t controller, uint32_t namespaceId, uint8_t flag);
RM_API RM_STATUS RM_CreateNamespace(HBA_NAME host, HBA_NAME port, uint64_t first, uint64_t second, uint64_t third,
                                    uint16_t controller, uint64_t settings, uint64_t namespaceId, uint8_t flag);
RM_API RM_STATUS RM_AttachNamespace(HBA_NAME host, HBA_NAME port, uint64_t first, uint64_t second, uint64_t third,
                                    uint64_t controllers, uint32_t namespaceId);
RM_API RM_STATUS RM_DetachNamespace(HBA_NAME host, HBA_NAME port, uint64_t first, uint64_t second, uint64_t third,
                                    uint64_t controllers, uint32_t namespaceId);
RM_API RM_STATUS RM_GetNvmeLogPage(HBA_NAME host, HBA_NAME port, uint64_t first, uint64_t second, uint64_t third,
                                   uint8_t page, uint16_t controller, uint64_t buffer, uint64_t size, uint8_t flag);

/* The same for the ports of this host. */
RM_API RM_STATUS LRM_GetNvmeSubsystemListLinux(HBA_NAME port, HBA_NAME target, RM_NvmeSubsystemList* list);
RM_API RM_STATUS LRM_GetNvmeSubsystemNsMapping(HBA_NAME port, uint64_t unused, HBA_NAME target,
                                               RM_NvmeSubsystemNsMap* map);
RM_API RM_STATUS LRM_SetNvmeSubystemTable(HBA_NAME port, uint8_t operation, void* entry);
RM_API RM_STATUS LRM_GetNvmeSubsystemList(HBA_NAME port, uint64_t passed, HBA_NAME target, RM_NvmeSubsystemList* list,
                                          uint8_t option, uint8_t flag);
RM_API RM_STATUS LRM_GetNvmeControllerList(HBA_NAME port, uint64_t first, uint64_t second, uint64_t third,
                                           uint32_t namespaceId, uint64_t list);
RM_API RM_STATUS LRM_GetNvmeFeatures(HBA_NAME port, uint64_t first, uint64_t second, uint64_t third,
                                     uint16_t controller, uint32_t feature, uint64_t values, uint8_t flag);
RM_API RM_STATUS LRM_GetNvmeControllerAttributes(HBA_NAME port, uint64_t first, uint64_t second, uint64_t third,
                                                 uint16_t controller, uint64_t attributes, uint32_t size, uint8_t flag);
RM_API RM_STATUS LRM_GetNvmeNamespaceAttributes(HBA_NAME port, uint64_t first, uint64_t second, uint64_t third,
                                                uint16_t controller, uint32_t namespaceId, uint32_t kind,
                                                uint64_t attributes, uint32_t size, uint8_t flag);
RM_API RM_STATUS LRM_GetNvmeNamespaceList(HBA_NAME port, uint64_t first, uint64_t second, uint64_t third,
                                          uint16_t controller, uint32_t kind, uint64_t list, uint8_t flag);
RM_API RM_STATUS LRM_DeleteNamespace(HBA_NAME port, uint64_t first, uint64_t second, uint64_t third,
                                     uint16_t controller, uint32_t namespaceId, uint8_t flag);
RM_API RM_STATUS LRM_CreateNamespace(HBA_NAME port, uint64_t first, uint64_t second, uint64_t third,
                                     uint16_t controller, uint64_t settings, uint64_t namespaceId, uint8_t flag);
RM_API RM_STATUS LRM_AttachNamespace(HBA_NAME port, uint64_t first, uint64_t second, uint64_t third,
                                     uint64_t controllers, uint32_t namespaceId);
RM_API RM_STATUS LRM_DetachNamespace(HBA_NAME port, uint64_t first, uint64_t second, uint64_t third,
                                     uint64_t controllers, uint32_t namespaceId);
RM_API RM_STATUS LRM_GetNvmeLogPage(HBA_NAME port, uint64_t first, uint64_t second, uint64_t third, uint8_t page,
                                    uint16_t controller, uint64_t buffer, uint64_t size, uint8_t flag);

#endif
