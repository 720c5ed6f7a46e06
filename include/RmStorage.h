/* The ports of a host and the targets that they see, as the management calls report them. Lists begin with a count that
 * is the caller's room on the way in and the number of entries on the way out (with status 7 or 191: the number
 * needed). Numbers are in host order; the offsets are those of the wire, of sockets and of files. */
#ifndef RM_STORAGE_H
#define RM_STORAGE_H

#include "RmTypes.h"

/* How a target is bound to its SCSI address. */
enum RM_NodeType {
    NODE_UNBOUND = 0,
    NODE_BY_D_ID = 1,
    NODE_BY_WWPN = 2,
    NODE_BY_WWNN = 4,
    NODE_UNMAPPED = 8,       /* the driver knows it but maps nothing to it */
    NODE_BY_D_ID_AL_PA = 32, /* by D_ID in the driver's second form */
};

enum RM_NodeState {
    NODE_STATE_READY = 0x02,     /* it has a SCSI address */
    NODE_STATE_PORT_NAME = 0x08, /* its device name is that of the local port */
    NODE_STATE_FCP = 0x20,
    NODE_STATE_NVME = 0x40,
};

/* A target or a binding; in lists of bindings nodeState holds the status of the entry. */
typedef struct RM_NodeInfoEntry {
    uint32_t Type;
    char OSDeviceName[256];
    uint32_t pathID;
    uint32_t targetID;
    uint32_t lun;
    uint32_t d_id;
    HBA_NAME wwnn;
    HBA_NAME wwpn;
    uint32_t padding;
    uint64_t FcpLun;
    char LUID[256];
    uint32_t nodeState;
    uint32_t isNvme;
} RM_NodeInfoEntry;

static_assert(sizeof(RM_NodeInfoEntry) == 568, "travels between hosts");
static_assert(offsetof(RM_NodeInfoEntry, wwnn) == 276 && offsetof(RM_NodeInfoEntry, FcpLun) == 296 &&
                  offsetof(RM_NodeInfoEntry, nodeState) == 560,
              "travels between hosts");

typedef struct RM_NodeInfo {
    uint32_t NumberOfEntries;
    uint32_t reserved;
    RM_NodeInfoEntry entries[];
} RM_NodeInfo;

static_assert(offsetof(RM_NodeInfo, entries) == 8, "travels between hosts");

/* Port names of a host. */
typedef struct RM_NodeAddrList {
    uint32_t count;
    uint32_t reserved;
    HBA_NAME ports[];
} RM_NodeAddrList;

static_assert(offsetof(RM_NodeAddrList, ports) == 8, "travels between hosts");

/* A LUN and the address that the operating system gave it. */
typedef struct RM_FcpScsiEntry {
    char OSDeviceName[256];
    uint32_t ScsiBusNumber;
    uint32_t ScsiTargetNumber;
    uint32_t ScsiOSLun;
    uint32_t padding;
    uint32_t FcId;
    HBA_NAME NodeWWN;
    HBA_NAME PortWWN;
    uint32_t padding2;
    uint64_t FcpLun;
} RM_FcpScsiEntry;

static_assert(sizeof(RM_FcpScsiEntry) == 304 && offsetof(RM_FcpScsiEntry, FcpLun) == 296, "travels between hosts");

/* Virtual ports (NPIV) of a port, and the LUNs that one of them sees. */
typedef struct RM_VPORT_ENTRY {
    HBA_NAME wwpn;
    HBA_NAME wwnn;
    uint32_t fcId;
    uint32_t reserved;
} RM_VPORT_ENTRY;

typedef struct RM_VPORT_LIST {
    uint32_t count;
    RM_VPORT_ENTRY entries[];
} RM_VPORT_LIST;

typedef struct RM_VPORT_TARGET_LIST {
    uint32_t count;
    uint32_t reserved;
    RM_FcpScsiEntry entries[];
} RM_VPORT_TARGET_LIST;

static_assert(sizeof(RM_VPORT_ENTRY) == 24 && offsetof(RM_VPORT_LIST, entries) == 4, "travels between hosts");
static_assert(offsetof(RM_VPORT_TARGET_LIST, entries) == 8, "a caller's format");

/* ---- Ports ---- */

/* The names of a host's ports, by which all other calls know them. 191: there are more than the list has room for. */
RM_API RM_STATUS RM_GetAllNodeAddr(HBA_NAME host, RM_NodeAddrList* list);
/* The same for the ports of this host, whichever is named. */
RM_API RM_STATUS LRM_GetAllNodeAddr(HBA_NAME host, RM_NodeAddrList* list);

/* ---- Targets ---- */

/* The SCSI targets of a port. Clear the list first: some fields are left as they are. Too little room is 7 on this host
 * and 191 on others. 64: the port is busy. */
RM_API RM_STATUS RM_GetAllNodeInfo(HBA_NAME host, HBA_NAME port, RM_NodeInfo* list);
/* The same for a kind of targets: 1 SCSI, 2 NVMe (122 for another host), 3 both. */
RM_API RM_STATUS RM_GetAllNodeInfoV2(HBA_NAME host, HBA_NAME port, int targetKind, RM_NodeInfo* list);

/* The same for the ports of this host. */
RM_API RM_STATUS LRM_GetAllNodeInfo(HBA_NAME port, RM_NodeInfo* list);
RM_API RM_STATUS LRM_GetAllNodeInfoV2(HBA_NAME port, int targetKind, RM_NodeInfo* list);
RM_API RM_STATUS LRM_GetAllFCTargetPorts(HBA_NAME port, void* list);

#endif
