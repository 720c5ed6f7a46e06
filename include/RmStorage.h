/**
 * @file
 * The ports of a host, and the targets that these ports have found.
 *
 * A target is the port of a storage device. A port of a host finds targets in the fabric, and the LUNs (disks and other
 * devices) behind them. The operating system gives each LUN a SCSI address, which consists of the numbers of the SCSI
 * bus, the SCSI target and the LUN.
 *
 * All numbers are in host byte order, except FcpLun. The layout of the records must not change, because hosts exchange
 * them.
 *
 * Parameters that the functions share:
 * - `host` is the address of a host (see RmHost.h). All zeros mean this host.
 * - `port` is the WWPN of a port. A port of this host is found by its WWPN alone, whatever `host` is.
 */
#ifndef RM_STORAGE_H
#define RM_STORAGE_H

#include "RmTypes.h"

/* How a target is bound to its SCSI address. These are the numbers in lists of bindings (see RmBindings.h). Lists of
 * targets have other numbers for three of these kinds: 0 for D_ID, 1 for WWNN and 2 for WWPN. */
enum RM_NodeType {
    NODE_UNBOUND = 0,
    NODE_BY_D_ID = 1, /* by the Fibre Channel address of the target */
    NODE_BY_WWPN = 2,
    NODE_BY_WWNN = 4,
    NODE_UNMAPPED = 8,       /* the driver has found the target, but has given it no SCSI address */
    NODE_BY_D_ID_AL_PA = 32, /* by the address of the target in an arbitrated loop */
};

/* Flags of a target. The driver can set further flags, whose meaning is not known. */
enum RM_NodeState {
    NODE_STATE_READY = 0x02,     /* the target has a SCSI address, but the port may not reach it */
    NODE_STATE_PORT_NAME = 0x08, /* OSDeviceName is the device name of the local port, not of the target */
    NODE_STATE_FCP = 0x20,       /* a SCSI target */
    NODE_STATE_NVME = 0x40,      /* an NVMe target */
};

/* A target or a binding. */
typedef struct RM_NodeInfoEntry {
    uint32_t Type; /* see RM_NodeType */
    char OSDeviceName[256];
    uint32_t pathID;   /* SCSI bus number */
    uint32_t targetID; /* SCSI target number */
    uint32_t lun;      /* 0 for a target */
    uint32_t d_id;     /* Fibre Channel address of the target */
    HBA_NAME wwnn;     /* of the target */
    HBA_NAME wwpn;     /* of the target */
    uint32_t padding;
    uint64_t FcpLun;    /* not set for a target */
    char LUID[256];     /* not set by this host */
    uint32_t nodeState; /* of a target: RM_NodeState flags; of a binding: the status code of this entry */
    uint32_t isNvme;    /* 1 for an NVMe target; only set for local ports that support NVMe */
} RM_NodeInfoEntry;

static_assert(sizeof(RM_NodeInfoEntry) == 568, "travels between hosts");
static_assert(offsetof(RM_NodeInfoEntry, wwnn) == 276 && offsetof(RM_NodeInfoEntry, FcpLun) == 296 &&
                  offsetof(RM_NodeInfoEntry, nodeState) == 560,
              "travels between hosts");

/* A list of targets or bindings. */
typedef struct RM_NodeInfo {
    uint32_t NumberOfEntries; /* before a call the capacity of `entries`, after it the number of entries */
    uint32_t reserved;
    RM_NodeInfoEntry entries[];
} RM_NodeInfo;

static_assert(offsetof(RM_NodeInfo, entries) == 8, "travels between hosts");

/* The WWPNs of a host's ports. */
typedef struct RM_NodeAddrList {
    uint32_t count; /* before the call the capacity of `ports`, after it the number of ports */
    uint32_t reserved;
    HBA_NAME ports[];
} RM_NodeAddrList;

static_assert(offsetof(RM_NodeAddrList, ports) == 8, "travels between hosts");

/* A LUN, and the SCSI address that the operating system has given it. */
typedef struct RM_FcpScsiEntry {
    char OSDeviceName[256]; /* such as "/dev/sdc"; can be empty */
    uint32_t ScsiBusNumber;
    uint32_t ScsiTargetNumber;
    uint32_t ScsiOSLun;
    uint32_t padding;
    uint32_t FcId;    /* Fibre Channel address of the target */
    HBA_NAME NodeWWN; /* of the target */
    HBA_NAME PortWWN; /* of the target */
    uint32_t padding2;
    uint64_t FcpLun; /* the 8 bytes that the target returns for this LUN, in their order (see RM_ScsiReportLUNs()) */
} RM_FcpScsiEntry;

static_assert(sizeof(RM_FcpScsiEntry) == 304 && offsetof(RM_FcpScsiEntry, FcpLun) == 296, "travels between hosts");

/* A virtual port (see RmVirtualPorts.h). */
typedef struct RM_VPORT_ENTRY {
    HBA_NAME wwpn;
    HBA_NAME wwnn;
    uint32_t fcId; /* Fibre Channel address */
    uint32_t reserved;
} RM_VPORT_ENTRY;

/* The virtual ports of a port. */
typedef struct RM_VPORT_LIST {
    uint32_t count; /* before the call the capacity of `entries`, after it the number of virtual ports */
    RM_VPORT_ENTRY entries[];
} RM_VPORT_LIST;

/* The LUNs that a virtual port has found. */
typedef struct RM_VPORT_TARGET_LIST {
    uint32_t count; /* before the call the capacity of `entries`, after it the number of LUNs */
    uint32_t reserved;
    RM_FcpScsiEntry entries[];
} RM_VPORT_TARGET_LIST;

static_assert(sizeof(RM_VPORT_ENTRY) == 24 && offsetof(RM_VPORT_LIST, entries) == 4, "travels between hosts");
static_assert(offsetof(RM_VPORT_TARGET_LIST, entries) == 8, "a caller's format");

/* ---- Ports ---- */

/**
 * Lists the WWPNs of a host's ports. Other functions take such a WWPN to select a port. For a remote host, the list
 * also contains NIC and iSCSI ports, which have a MAC address and two more bytes in place of a WWPN. To recognise them,
 * read the attribute CNAType (see RM_GetPortAttributes()). Functions for Fibre Channel targets and LUNs fail for them.
 *
 * If the driver of a port of this host did not reply when the library started, the port can be missing from the list,
 * without an error. But /sys/class/fc_host contains it, and also virtual ports. Restart the process to search again.
 *
 * @param host Address of the host, or all zeros for this host (see RmHost.h).
 * @param list `count` is the capacity before the call, and the number of ports after it. For a remote host, the
 *        capacity must be at least 1.
 * @return RM_STATUS_OK if the list contains all ports that were found;
 *         RM_STATUS_ERROR_BUFFER_TOO_SMALL if the list is too small. `count` is then the capacity that is needed;
 *         RM_STATUS_ERROR_INVALID_ARG if `list` is null;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetAllNodeAddr(HBA_NAME host, RM_NodeAddrList* list);

/**
 * Lists the WWPNs of the ports of this host, like RM_GetAllNodeAddr().
 *
 * @param host Has no effect.
 * @param list Allocated by the caller. `count` is the capacity before the call, and the number of ports after it.
 */
RM_API RM_STATUS LRM_GetAllNodeAddr(HBA_NAME host, RM_NodeAddrList* list);

/* ---- Targets ---- */

/**
 * Lists the SCSI targets that a port has found. A target is the port of a storage device. The list can also contain
 * targets that the port does not reach, for example bound targets. RM_ScsiReportLUNs() fails for such a target.
 *
 * If the list is empty, the port may have no link: check the attribute PortState (see RmAttributes.h).
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param list `NumberOfEntries` is the capacity before the call, and the number of targets after it. Do not use
 *        `FcpLun`, `LUID` and `isNvme` of the entries, because the call does not always set them.
 * @return RM_STATUS_OK if the list is complete;
 *         RM_STATUS_ERROR_MORE_DATA (local port) or RM_STATUS_ERROR_BUFFER_TOO_SMALL (remote port) if the list is too
 *         small. `NumberOfEntries` is then the capacity that is needed;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port cannot list its targets;
 *         RM_STATUS_ERROR_NULL_BUFFER if `list` is null;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetAllNodeInfo(HBA_NAME host, HBA_NAME port, RM_NodeInfo* list);

/**
 * Lists the SCSI targets that a port of this host has found, like RM_GetAllNodeInfo().
 *
 * @param list `NumberOfEntries` is the capacity before the call, and the number of targets after it.
 */
RM_API RM_STATUS LRM_GetAllNodeInfo(HBA_NAME port, RM_NodeInfo* list);

/**
 * Lists the targets that a port has found: SCSI targets, NVMe targets or both. A target is the port of a storage
 * device. While the port has no link, the list can be empty: check the attribute PortState (see RmAttributes.h).
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param targetKind 1 for SCSI targets, 2 for NVMe targets, 3 for both. For a port of a remote host, only 1 and 3 are
 *        possible. To find the NVMe targets in the list, check the flag NODE_STATE_NVME of `nodeState`.
 * @param list `NumberOfEntries` is the capacity before the call, and the number of targets after it. Do not use
 *        `FcpLun`, `LUID` and `isNvme` of the entries, because the call does not always set them.
 * @return RM_STATUS_OK if the list is complete;
 *         RM_STATUS_ERROR_MORE_DATA (local port) or RM_STATUS_ERROR_BUFFER_TOO_SMALL (remote port) if the list is too
 *         small. `NumberOfEntries` is then the capacity that is needed;
 *         RM_STATUS_ERROR_LOCAL_ONLY if `targetKind` is 2, but the port belongs to a remote host;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port cannot list its targets, or if `targetKind` is 2, but the
 *         port does not support NVMe;
 *         RM_STATUS_ERROR_INVALID_ARG if `targetKind` has another value. Only ports with NVMe return this code: a port
 *         without NVMe lists its SCSI targets for such a value;
 *         RM_STATUS_ERROR_NULL_BUFFER if `list` is null;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetAllNodeInfoV2(HBA_NAME host, HBA_NAME port, int targetKind, RM_NodeInfo* list);

/**
 * Lists the SCSI targets or NVMe targets that a port of this host has found, like RM_GetAllNodeInfoV2().
 *
 * @param targetKind 1 for SCSI targets, 2 for NVMe targets, 3 for both.
 * @param list `NumberOfEntries` is the capacity before the call, and the number of targets after it.
 */
RM_API RM_STATUS LRM_GetAllNodeInfoV2(HBA_NAME port, int targetKind, RM_NodeInfo* list);

/** Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_GetAllFCTargetPorts(HBA_NAME port, void* list);

#endif
