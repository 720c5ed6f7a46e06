/**
 * @file
 * Descriptions of the ports of this host, and of ports that they have found in the fabric.
 *
 * The layout of the records must not change, because other formats contain them.
 */
#ifndef RM_ADAPTER_INFO_H
#define RM_ADAPTER_INFO_H

#include "RmTypes.h"

/* The field adapterType contains the type code in bits 0 to 23, and these flags. */
#define ADAPTER_TYPE_CODE 0x00FFFFFFu
#define ADAPTER_TYPE_TARGET_MODE 0x20000000u
#define ADAPTER_TYPE_LOCAL 0x80000000u /* a port of this host */

/* Flags of the field functionFlags. */
enum RM_FunctionFlag {
    FUNCTION_FCOE_CHIP = 0x1, /* the adapter has a separate chip for Fibre Channel over Ethernet */
    FUNCTION_CNA = 0x2,       /* the port belongs to a converged adapter */
    FUNCTION_ISCSI = 0x4,
    FUNCTION_NIC = 0x8,
    FUNCTION_FCOE = 0x10,
    FUNCTION_OEM_VARIANT = 0x20,         /* a special model for one server manufacturer */
    FUNCTION_EXTENDED_ATTRIBUTES = 0x40, /* the port reports more counters than usual */
    FUNCTION_FC_SLI4 = 0x80,
    FUNCTION_IN_VIRTUAL_MACHINE = 0x100, /* the host is a virtual machine */
    FUNCTION_HAS_ADAPTER_ID = 0x200,     /* the field adapterId is set */
    FUNCTION_ROCE = 0x400,
    FUNCTION_NVME = 0x800, /* the driver uses the port for NVMe, too */
    FUNCTION_FC_SLI4_G7 = 0x1000
};

#define HBA_INFO_FIELDS    \
    HBA_NAME wwpn;         \
    HBA_NAME wwnn;         \
    HBA_NAME fabricName;   \
    uint32_t adapterType;  \
    char hostName[32];     \
    char manufacturer[32]; \
    char modelDescription[80];

#define HBA_INFO_V2_FIELDS                                  \
    HBA_INFO_FIELDS                                         \
    char serialNumber[60]; /* can lack a terminating NUL */ \
    char vpdPortNumber[8];

#define HBA_INFO_V3_FIELDS                      \
    HBA_INFO_V2_FIELDS                          \
    uint16_t physicalPort;                      \
    uint16_t pciFunction; /* 0xFFFF: unknown */ \
    uint32_t functionFlags;

typedef struct HBA_info {
    HBA_INFO_FIELDS
} HBA_info;

typedef struct HBA_info_v2 {
    HBA_INFO_V2_FIELDS
} HBA_info_v2;

typedef struct HBA_info_v3 {
    HBA_INFO_V3_FIELDS
} HBA_info_v3;

typedef struct HBA_info_v4 {
    HBA_INFO_V3_FIELDS
    uint16_t pciBus; /* 0xFFFF: unknown */
    char adapterId[32];
    uint16_t reserved;
} HBA_info_v4;

static_assert(sizeof(HBA_info) == 172 && sizeof(HBA_info_v2) == 240, "embedded in other formats");
static_assert(sizeof(HBA_info_v3) == 248 && sizeof(HBA_info_v4) == 284, "embedded in other formats");

/* Selects a port of this host, and receives its state. */
typedef struct RM_LocalPort {
    uint32_t word0;
    uint32_t adapterIndex; /* set by the caller: an index or a board number, depending on the function */
    uint32_t word2;        /* set by the caller: 1 */
    uint32_t word3;
    uint32_t discoveredPorts; /* received: the number of ports that this port has found in the fabric */
    uint8_t portState; /* received: HBA_PORTSTATE_* (see HbaApiHelpers.h) or RM_PortStateValue (see RmAttributes.h) */
    uint8_t physicalState; /* received, for ports of converged adapters only */
    uint8_t reserved;      /* received: 0 */
    uint8_t overheated;    /* received: PORT_OVERHEATED or 0 */
    uint8_t reserved2[8];
} RM_LocalPort;

#define PORT_OVERHEATED 0xEE /* the adapter has stopped because it is too hot */

static_assert(sizeof(RM_LocalPort) == 32 && offsetof(RM_LocalPort, portState) == 20, "a caller's format");

/* Selects a port that a port of this host has found in the fabric. */
typedef struct RM_DiscoveredPort {
    uint32_t word0;
    uint32_t adapterIndex; /* the port of this host: an index or a board number, depending on the function */
    uint32_t word2;        /* 1 */
    uint32_t portIndex;    /* the port that it has found, counted from 0 */
} RM_DiscoveredPort;

/* ---- Ports of this host ----
 *
 * Functions select a port by its WWPN or by a number. There are two kinds of numbers:
 * - The board number is the number that the driver has given the port. RM_GetAllLocalHBAInstances() lists them.
 * - The index is the position of the adapter in the HBA API, from 0 to RM_GetNumberOfLocalAdapters() - 1. */

/**
 * Checks whether this host has a port.
 *
 * @param port WWPN of the port.
 * @param local Receives 1 if this host has the port, or else 0.
 * @return RM_STATUS_OK;
 *         RM_STATUS_ERROR_INVALID_ARG if `local` is null.
 */
RM_API RM_STATUS RM_IsLocalHBA(HBA_NAME port, uint32_t* local);

/**
 * Checks whether a WWPN belongs to a port of the manufacturer. The call only compares the company id in the WWPN.
 *
 * @return RM_STATUS_OK if it does;
 *         RM_STATUS_ERROR if it does not;
 *         RM_STATUS_ERROR_INVALID_ARG if `port` is null.
 */
RM_API RM_STATUS RM_IsDovovePort(const uint8_t port[8]);

/**
 * Checks whether a node belongs to an adapter of the manufacturer.
 *
 * The call compares the company id in the WWNN. If it is another one, the call looks for the manufacturer's name in the
 * symbolic name that the node has registered with the fabric.
 *
 * @param host Has no effect.
 * @param node WWNN of the node.
 * @return RM_STATUS_OK if it does;
 *         RM_STATUS_ERROR_NOT_DOVOVE_PORT if it does not, or if the fabric does not reply.
 */
RM_API RM_STATUS RM_IsDovoveNodeName(HBA_NAME host, HBA_NAME node);

/**
 * Finds the board number of a port of this host.
 *
 * @param board Receives the board number.
 * @return RM_STATUS_OK if this host has the port;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if it does not, whatever `host` is;
 *         RM_STATUS_ERROR_INVALID_ARG if `board` is null.
 */
RM_API RM_STATUS RM_GetBoardNumber(HBA_NAME host, HBA_NAME port, uint32_t* board);

/** Like RM_GetBoardNumber(), without a host. For an unknown port, it returns RM_STATUS_ERROR_INVALID_HANDLE. */
RM_API RM_STATUS LRM_GetBoardNumber(HBA_NAME port, uint32_t* board);

/** Returns the number of adapters in the HBA API of this host. They can include adapters of other manufacturers. */
RM_API uint32_t RM_GetNumberOfLocalAdapters(void);

/**
 * Lists the board numbers of the ports of this host.
 *
 * @param count Before the call, the capacity of `boards`. After the call, the number of ports.
 * @param boards Receives the board numbers. If the name of a converged port cannot be read, its board number is
 *        missing, and the last entry is unchanged. So fill `boards` with an invalid number before the call.
 * @return RM_STATUS_OK;
 *         RM_STATUS_ERROR_MORE_DATA if `boards` is too small. `count` is then the capacity that is needed;
 *         RM_STATUS_ERROR if a parameter is null.
 */
RM_API RM_STATUS RM_GetAllLocalHBAInstances(uint32_t* count, uint32_t* boards);

/**
 * Describes a port of this host.
 *
 * @param port Selects the port by its index in the HBA API, and receives its state. If the adapter has stopped because
 *        it is too hot, the call succeeds and sets `overheated`.
 * @param info Receives the description.
 * @return RM_STATUS_OK if the port has been described;
 *         RM_STATUS_ERROR_NO_LOCAL_HBA if this host has no port with this number;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetLocalHBAInfo(RM_LocalPort* port, HBA_info* info);

/** Like RM_GetLocalHBAInfo(), with the serial number and the port number from the product data. */
RM_API RM_STATUS RM_GetLocalHBAInfoV2(RM_LocalPort* port, HBA_info_v2* info);

/** Like RM_GetLocalHBAInfoV2(), with the PCI function and flags. `adapterIndex` is a board number, not an index. */
RM_API RM_STATUS RM_GetLocalHBAInfoV3(RM_LocalPort* port, HBA_info_v3* info);

/** Like RM_GetLocalHBAInfoV3(), with the PCI bus and the id of the adapter. */
RM_API RM_STATUS RM_GetLocalHBAInfoV4(RM_LocalPort* port, HBA_info_v4* info);

/**
 * Like RM_GetLocalHBAInfo(), but reads only the HBA API and the product data. It does not set the state of the port.
 *
 * @return RM_STATUS_OK if the port has been described;
 *         RM_STATUS_ERROR_NO_LOCAL_HBA if `word2` of the port is 0;
 *         RM_STATUS_ERROR_INVALID_HANDLE if this host has no port with this index;
 *         RM_STATUS_ERROR_NOT_DOVOVE_PORT if the port is not one of the manufacturer;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetLocalAdapterInfo(RM_LocalPort* port, HBA_info* info);

/** Does nothing: always returns RM_STATUS_OK. */
RM_API RM_STATUS RM_CloseAdapter(void);

/* ---- Ports in the fabric ---- */

/**
 * Describes an adapter port that a port of this host has found in the fabric.
 *
 * Only ports of this host can be described completely. For a port of another host, the call returns
 * RM_STATUS_ERROR_NOT_SUPPORTED, and `info` contains only the WWPN, the WWNN and the name of the fabric.
 *
 * @param port Selects the port of this host by its index in the HBA API, and the port that it has found.
 * @param info Receives the description.
 * @return RM_STATUS_OK if the port has been described;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to another host;
 *         RM_STATUS_ERROR_NOT_DOVOVE_PORT if the port is not one of the manufacturer, or if it is a virtual port;
 *         RM_STATUS_ERROR_ILLEGAL_INDEX if `portIndex` is too large;
 *         RM_STATUS_ERROR_INVALID_HANDLE if this host has no port with this index;
 *         RM_STATUS_ERROR_NO_LOCAL_HBA if `word2` of the port is 0;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetDiscoveredAdapterInfo(const RM_DiscoveredPort* port, HBA_info* info);

/** Like RM_GetDiscoveredAdapterInfo(), with the serial number and the port number from the product data. */
RM_API RM_STATUS RM_GetDiscoveredAdapterInfoV2(const RM_DiscoveredPort* port, HBA_info_v2* info);

/**
 * Like RM_GetDiscoveredAdapterInfoV2(), with the PCI function and flags. `adapterIndex` is a board number, not an
 * index. If this host has no port with this board number, the call returns RM_STATUS_ERROR_NOT_DOVOVE_PORT.
 */
RM_API RM_STATUS RM_GetDiscoveredAdapterInfoV3(const RM_DiscoveredPort* port, HBA_info_v3* info);

/** Like RM_GetDiscoveredAdapterInfoV3(), with the PCI bus and the id of the adapter. */
RM_API RM_STATUS RM_GetDiscoveredAdapterInfoV4(const RM_DiscoveredPort* port, HBA_info_v4* info);

/**
 * Reads the attributes of any port that a port of this host has found in the fabric.
 *
 * @param port Selects the port of this host by its index in the HBA API, and the port that it has found.
 * @param attributes Receives an HBA_PORTATTRIBUTES record (see HbaApiHelpers.h).
 * @return RM_STATUS_OK if the attributes have been read;
 *         RM_STATUS_ERROR_ILLEGAL_INDEX if `portIndex` is too large;
 *         RM_STATUS_ERROR_INVALID_HANDLE if this host has no port with this index;
 *         RM_STATUS_ERROR_NO_LOCAL_HBA if `word2` of the port is 0;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetDiscoveredPortInfo(const RM_DiscoveredPort* port, void* attributes);

/** Not supported: sets `count` to 0 and returns RM_STATUS_OK. */
RM_API RM_STATUS RM_GetAllDiscoveredPortsInfo(void* unused, uint32_t* count);

#endif
