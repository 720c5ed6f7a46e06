/**
 * @file
 * NVMe over Fibre Channel: the subsystems and namespaces that a port of this host is connected to.
 *
 * An NVMe subsystem is a storage system, and its namespaces are its disks. A host reaches a subsystem through
 * controllers: one for each connection between a port of the host and a target, which is a port of the subsystem. Each
 * subsystem has a name, the NQN.
 *
 * The functions read what the operating system has connected. They neither connect anything, nor disturb the disk
 * traffic.
 *
 * Parameters that the functions share:
 * - `host` is the address of a host (see RmHost.h). The functions only work for ports of this host.
 * - `port` is the WWPN of a port. A port of this host is found by its WWPN alone, whatever `host` is.
 */
#ifndef RM_NVME_H
#define RM_NVME_H

#include "RmTypes.h"

/* A controller of an NVMe subsystem: a connection between a port of this host and a port of the subsystem. */
typedef struct RM_NvmeSubsystemEntry {
    char nqn[256];         /* the NQN of the subsystem */
    HBA_NAME targetPort;   /* the WWPN of the target */
    HBA_NAME targetNode;   /* the WWNN of the target */
    uint16_t controllerId; /* not used: no function reports this id or needs it */
    uint8_t reserved[10];
} RM_NvmeSubsystemEntry;

/* The NVMe subsystems that a port is connected to, with one entry for each controller. */
typedef struct RM_NvmeSubsystemList {
    uint32_t version; /* not used */
    uint32_t count;   /* before the call the capacity of `entries`, after it the number of entries */
    uint32_t reserved;
    RM_NvmeSubsystemEntry entries[];
} RM_NvmeSubsystemList;

/* A namespace, which is a disk of an NVMe subsystem. */
typedef struct RM_NvmeNamespaceEntry {
    uint32_t reserved;
    uint32_t namespaceId;
    uint64_t blockCount;
    uint64_t blockSize; /* in bytes */
    uint64_t reserved2;
    char osDeviceName[256]; /* such as "nvme0n1" */
} RM_NvmeNamespaceEntry;

/* The namespaces of a subsystem. */
typedef struct RM_NvmeSubsystemNsMap {
    char nqn[256]; /* set by the caller: the NQN of the subsystem */
    uint8_t reserved[16];
    uint32_t count; /* before the call the capacity of `entries`; see RM_GetNvmeSubsystemNsMapping() */
    uint32_t padding;
    RM_NvmeNamespaceEntry entries[];
} RM_NvmeSubsystemNsMap;

static_assert(sizeof(RM_NvmeSubsystemEntry) == 284 && offsetof(RM_NvmeSubsystemList, entries) == 12,
              "a caller's format");
static_assert(sizeof(RM_NvmeNamespaceEntry) == 288 && offsetof(RM_NvmeSubsystemNsMap, count) == 272 &&
                  offsetof(RM_NvmeSubsystemNsMap, entries) == 280,
              "a caller's format");

/**
 * Lists the NVMe subsystems (storage systems) that a port of this host is connected to. The list has one entry for each
 * controller, which is a connection between the port and a port of the subsystem.
 *
 * @param host Pass all zeros, because only ports of this host are supported.
 * @param port WWPN of the port.
 * @param target The WWPN of a target, to list only its subsystems, or eight bytes of 0xFF for all targets.
 * @param list Receives one entry for each connection. `count` is the capacity before the call, and the number of
 *        entries after it.
 * @return RM_STATUS_OK if the list is complete. It is also empty if no port of this host has an NVMe connection, for
 *         example because the links are down: check the attribute PortState (see RmAttributes.h);
 *         RM_STATUS_ERROR_MORE_DATA if the list is too small. `count` is then the capacity that is needed;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port does not support NVMe;
 *         RM_STATUS_ERROR_LOCAL_ONLY if the port does not belong to this host;
 *         RM_STATUS_ERROR_LINK_DOWN if the port has no link, but this host still has NVMe connections;
 *         RM_STATUS_ERROR_NVME_NO_TARGET if the port is not connected to the target that you have passed;
 *         RM_STATUS_ERROR if `list` is null, or if the call cannot read the NVMe connections from the directory /sys of
 *         the operating system;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetNvmeSubsystemListLinux(HBA_NAME host, HBA_NAME port, HBA_NAME target,
                                              RM_NvmeSubsystemList* list);

/**
 * Lists the NVMe subsystems that a port of this host is connected to, like RM_GetNvmeSubsystemListLinux(). For an
 * unknown port, it returns RM_STATUS_ERROR_NOT_FOUND.
 */
RM_API RM_STATUS LRM_GetNvmeSubsystemListLinux(HBA_NAME port, HBA_NAME target, RM_NvmeSubsystemList* list);

/**
 * Lists the namespaces (disks) of an NVMe subsystem that a port of this host reaches through a target. A target is a
 * port of the subsystem.
 *
 * @param host Pass all zeros, because only ports of this host are supported.
 * @param port WWPN of the port.
 * @param unused Has no effect.
 * @param target The WWPN of the target, as RM_GetNvmeSubsystemListLinux() lists it.
 * @param map Receives the namespaces. Before the call, set `nqn` to the NQN of the subsystem, and `count` to the
 *        capacity of the list. Call the function twice: first with a `count` of 0, to get the number of namespaces in
 *        `count`, and then with this number. A successful call does not change `count`, so it must already be the right
 *        number.
 * @return RM_STATUS_OK if the list is complete;
 *         RM_STATUS_ERROR_MORE_DATA if the list is too small. `count` is then the number of namespaces;
 *         RM_STATUS_ERROR_LOCAL_ONLY if the port does not belong to this host;
 *         RM_STATUS_ERROR_LINK_DOWN if the port has no link;
 *         RM_STATUS_ERROR_NVME_NO_SUBSYSTEM if the port is not connected to the subsystem through this target;
 *         RM_STATUS_ERROR if `map` is null, or if no port of this host has an NVMe connection;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetNvmeSubsystemNsMapping(HBA_NAME host, HBA_NAME port, uint64_t unused, HBA_NAME target,
                                              RM_NvmeSubsystemNsMap* map);

/**
 * Lists the namespaces of an NVMe subsystem, like RM_GetNvmeSubsystemNsMapping(). For an unknown port, it returns
 * RM_STATUS_ERROR_NOT_FOUND.
 */
RM_API RM_STATUS LRM_GetNvmeSubsystemNsMapping(HBA_NAME port, uint64_t unused, HBA_NAME target,
                                               RM_NvmeSubsystemNsMap* map);

/* ---- Commands to NVMe controllers, which are not supported. The functions do not use their arguments. ---- */

/** Not supported: returns RM_STATUS_ERROR_NOT_SUPPORTED, or RM_STATUS_ERROR_LOCAL_ONLY for a port of a remote host. */
RM_API RM_STATUS RM_SetNvmeSubystemTable(HBA_NAME host, HBA_NAME port, uint8_t operation, void* entry);
/** Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_SetNvmeSubystemTable(HBA_NAME port, uint8_t operation, void* entry);

/** Not supported: returns RM_STATUS_ERROR_NOT_SUPPORTED, or RM_STATUS_ERROR_LOCAL_ONLY for a port of a remote host. */
RM_API RM_STATUS RM_GetNvmeSubsystemList(HBA_NAME host, HBA_NAME port, uint64_t passed, HBA_NAME target,
                                         RM_NvmeSubsystemList* list, uint8_t option, uint8_t flag);
/** Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_GetNvmeSubsystemList(HBA_NAME port, uint64_t passed, HBA_NAME target, RM_NvmeSubsystemList* list,
                                          uint8_t option, uint8_t flag);

/** Not supported: returns RM_STATUS_ERROR_NOT_SUPPORTED, or RM_STATUS_ERROR_LOCAL_ONLY for a port of a remote host. */
RM_API RM_STATUS RM_GetNvmeControllerList(HBA_NAME host, HBA_NAME port, uint64_t first, uint64_t second, uint64_t third,
                                          uint32_t namespaceId, uint64_t list);
/** Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_GetNvmeControllerList(HBA_NAME port, uint64_t first, uint64_t second, uint64_t third,
                                           uint32_t namespaceId, uint64_t list);

/** Not supported: returns RM_STATUS_ERROR_NOT_SUPPORTED, or RM_STATUS_ERROR_LOCAL_ONLY for a port of a remote host. */
RM_API RM_STATUS RM_GetNvmeFeatures(HBA_NAME host, HBA_NAME port, uint64_t first, uint64_t second, uint64_t third,
                                    uint16_t controller, uint32_t feature, uint64_t values, uint8_t flag);
/** Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_GetNvmeFeatures(HBA_NAME port, uint64_t first, uint64_t second, uint64_t third,
                                     uint16_t controller, uint32_t feature, uint64_t values, uint8_t flag);

/** Not supported: returns RM_STATUS_ERROR_NOT_SUPPORTED, or RM_STATUS_ERROR_LOCAL_ONLY for a port of a remote host. */
RM_API RM_STATUS RM_GetNvmeControllerAttributes(HBA_NAME host, HBA_NAME port, uint64_t first, uint64_t second,
                                                uint64_t third, uint16_t controller, uint64_t attributes, uint32_t size,
                                                uint8_t flag);
/** Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_GetNvmeControllerAttributes(HBA_NAME port, uint64_t first, uint64_t second, uint64_t third,
                                                 uint16_t controller, uint64_t attributes, uint32_t size, uint8_t flag);

/** Not supported: returns RM_STATUS_ERROR_NOT_SUPPORTED, or RM_STATUS_ERROR_LOCAL_ONLY for a port of a remote host. */
RM_API RM_STATUS RM_GetNvmeNamespaceAttributes(HBA_NAME host, HBA_NAME port, uint64_t first, uint64_t second,
                                               uint64_t third, uint16_t controller, uint32_t namespaceId, uint32_t kind,
                                               uint64_t attributes, uint32_t size, uint8_t flag);
/** Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_GetNvmeNamespaceAttributes(HBA_NAME port, uint64_t first, uint64_t second, uint64_t third,
                                                uint16_t controller, uint32_t namespaceId, uint32_t kind,
                                                uint64_t attributes, uint32_t size, uint8_t flag);

/** Not supported: returns RM_STATUS_ERROR_NOT_SUPPORTED, or RM_STATUS_ERROR_LOCAL_ONLY for a port of a remote host. */
RM_API RM_STATUS RM_GetNvmeNamespaceList(HBA_NAME host, HBA_NAME port, uint64_t first, uint64_t second, uint64_t third,
                                         uint16_t controller, uint32_t kind, uint64_t list, uint8_t flag);
/** Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_GetNvmeNamespaceList(HBA_NAME port, uint64_t first, uint64_t second, uint64_t third,
                                          uint16_t controller, uint32_t kind, uint64_t list, uint8_t flag);

/** Not supported: returns RM_STATUS_ERROR_NOT_SUPPORTED, or RM_STATUS_ERROR_LOCAL_ONLY for a port of a remote host. */
RM_API RM_STATUS RM_DeleteNamespace(HBA_NAME host, HBA_NAME port, uint64_t first, uint64_t second, uint64_t third,
                                    uint16_t controller, uint32_t namespaceId, uint8_t flag);
/** Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_DeleteNamespace(HBA_NAME port, uint64_t first, uint64_t second, uint64_t third,
                                     uint16_t controller, uint32_t namespaceId, uint8_t flag);

/** Not supported: returns RM_STATUS_ERROR_NOT_SUPPORTED, or RM_STATUS_ERROR_LOCAL_ONLY for a port of a remote host. */
RM_API RM_STATUS RM_CreateNamespace(HBA_NAME host, HBA_NAME port, uint64_t first, uint64_t second, uint64_t third,
                                    uint16_t controller, uint64_t settings, uint64_t namespaceId, uint8_t flag);
/** Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_CreateNamespace(HBA_NAME port, uint64_t first, uint64_t second, uint64_t third,
                                     uint16_t controller, uint64_t settings, uint64_t namespaceId, uint8_t flag);

/** Not supported: returns RM_STATUS_ERROR_NOT_SUPPORTED, or RM_STATUS_ERROR_LOCAL_ONLY for a port of a remote host. */
RM_API RM_STATUS RM_AttachNamespace(HBA_NAME host, HBA_NAME port, uint64_t first, uint64_t second, uint64_t third,
                                    uint64_t controllers, uint32_t namespaceId);
/** Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_AttachNamespace(HBA_NAME port, uint64_t first, uint64_t second, uint64_t third,
                                     uint64_t controllers, uint32_t namespaceId);

/** Not supported: returns RM_STATUS_ERROR_NOT_SUPPORTED, or RM_STATUS_ERROR_LOCAL_ONLY for a port of a remote host. */
RM_API RM_STATUS RM_DetachNamespace(HBA_NAME host, HBA_NAME port, uint64_t first, uint64_t second, uint64_t third,
                                    uint64_t controllers, uint32_t namespaceId);
/** Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_DetachNamespace(HBA_NAME port, uint64_t first, uint64_t second, uint64_t third,
                                     uint64_t controllers, uint32_t namespaceId);

/** Not supported: returns RM_STATUS_ERROR_NOT_SUPPORTED, or RM_STATUS_ERROR_LOCAL_ONLY for a port of a remote host. */
RM_API RM_STATUS RM_GetNvmeLogPage(HBA_NAME host, HBA_NAME port, uint64_t first, uint64_t second, uint64_t third,
                                   uint8_t page, uint16_t controller, uint64_t buffer, uint64_t size, uint8_t flag);
/** Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_GetNvmeLogPage(HBA_NAME port, uint64_t first, uint64_t second, uint64_t third, uint8_t page,
                                    uint16_t controller, uint64_t buffer, uint64_t size, uint8_t flag);

#endif
