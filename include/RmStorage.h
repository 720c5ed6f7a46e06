/* Targets, bindings, LUNs and NVMe subsystems as the management calls report them. Lists begin with a count that is
 * the caller's room on the way in and the number of entries on the way out (with status 7: the number needed).
 * Numbers are in host order; the offsets are those of the wire, of sockets and of files. */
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

typedef RM_NodeInfo RM_BindingList;

static_assert(offsetof(RM_NodeInfo, entries) == 8, "travels between hosts");

/* Bits of binding support and binding capability. */
enum RM_BindingSupport {
    BIND_TO_D_ID = 0x1,
    BIND_TO_WWPN = 0x2,
    BIND_TO_WWNN = 0x4,
    BIND_AUTOMAP = 0x1000,
    BIND_CONFIGURED = 0x2000,
    BIND_TO_AL_PA = 0x4000,
};

typedef struct RM_BindingRange {
    uint32_t minBus;
    uint32_t maxBus;
    uint32_t minTarget;
    uint32_t maxTarget;
    uint32_t minLun;
    uint32_t maxLun;
    uint32_t extra;
} RM_BindingRange;

static_assert(sizeof(RM_BindingRange) == 28, "travels between hosts");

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

/* What READ CAPACITY returned, big-endian as the target sent it. */
typedef struct LunCapacity {
    uint32_t lastBlock; /* 0xFFFFFFFF: see lastBlock64 */
    uint32_t blockLength;
    uint64_t lastBlock64;
} LunCapacity;

static_assert(sizeof(LunCapacity) == 16, "travels between hosts");

typedef struct RM_LunEntry {
    uint8_t fcpLun[8];
    uint16_t maskState;
    uint8_t reserved;
    uint8_t flags;
} RM_LunEntry;

typedef struct RM_LUN_LIST {
    uint32_t count;
    uint32_t reserved;
    RM_LunEntry entries[];
} RM_LUN_LIST;

static_assert(sizeof(RM_LunEntry) == 12 && offsetof(RM_LUN_LIST, entries) == 8, "travels between hosts");

/* LUNs with priority (OAS). The entries of version 1 are not aligned. */
#pragma pack(push, 1)
typedef struct RM_OAS_LUN_ENTRY {
    uint8_t fcpLun[8];
    uint64_t lun;
    uint8_t driverByte;
    uint8_t state; /* 0: off */
    uint8_t reserved[18];
} RM_OAS_LUN_ENTRY;

typedef struct RM_OAS_LUN_LIST {
    uint32_t count;
    RM_OAS_LUN_ENTRY entries[];
} RM_OAS_LUN_LIST;
#pragma pack(pop)

typedef struct RM_OAS_LUN_ENTRY_V2 {
    uint8_t fcpLun[8];
    uint64_t lun;
    uint8_t driverByte;
    uint8_t state;
    uint8_t priority;
    uint8_t reserved[5];
} RM_OAS_LUN_ENTRY_V2;

typedef struct RM_OAS_LUN_LIST_V2 {
    uint8_t version; /* 1 */
    uint8_t reserved[3];
    uint32_t count;
    RM_OAS_LUN_ENTRY_V2 entries[];
} RM_OAS_LUN_LIST_V2;

typedef struct RM_OAS_LUN_INFO {
    uint8_t version; /* 1 */
    uint8_t priority;
    uint8_t reserved[2];
    uint32_t lun; /* OAS_ALL_LUNS: every LUN of the target */
    uint32_t state;
} RM_OAS_LUN_INFO;

#define OAS_ALL_LUNS 0xFFFFFFFFu

static_assert(sizeof(RM_OAS_LUN_ENTRY) == 36 && offsetof(RM_OAS_LUN_LIST, entries) == 4, "a caller's format");
static_assert(sizeof(RM_OAS_LUN_ENTRY_V2) == 24 && offsetof(RM_OAS_LUN_LIST_V2, entries) == 8, "a caller's format");
static_assert(sizeof(RM_OAS_LUN_INFO) == 12, "a caller's format");

/* NVMe over Fibre Channel. */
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

/* ---- Targets ---- */

RM_API RM_STATUS RM_GetAllNodeAddr(HBA_NAME host, RM_NodeAddrList* list);
/* The SCSI targets of a port. Clear the list first: some fields are left as they are. Too little room is 7 on this host
 * and 191 on others. */
RM_API RM_STATUS RM_GetAllNodeInfo(HBA_NAME host, HBA_NAME port, RM_NodeInfo* list);
/* The same for a kind of targets: 1 SCSI, 2 NVMe (122 for another host), 3 both. */
RM_API RM_STATUS RM_GetAllNodeInfoV2(HBA_NAME host, HBA_NAME port, int targetKind, RM_NodeInfo* list);
/* Bits of RM_BindingSupport. source 0: as configured, 1: as the driver works now. -1 for a CIM host. */
RM_API RM_STATUS RM_GetBindingSupport(HBA_NAME host, HBA_NAME port, int source, int32_t* support);

/* The same for the ports of this host. */
RM_API RM_STATUS LRM_GetAllNodeAddr(HBA_NAME host, RM_NodeAddrList* list);
RM_API RM_STATUS LRM_GetAllNodeInfo(HBA_NAME port, RM_NodeInfo* list);
RM_API RM_STATUS LRM_GetAllNodeInfoV2(HBA_NAME port, int targetKind, RM_NodeInfo* list);
RM_API RM_STATUS LRM_GetBindingSupport(HBA_NAME port, int source, int32_t* support);
RM_API RM_STATUS LRM_GetAllFCTargetPorts(HBA_NAME port, void* list);

#endif
