/**
 * @file
 * The names, the model and the state of ports of this host, and of ports that they have found in the fabric.
 *
 * Most functions here select a port of this host by a number. There are two kinds of numbers:
 * - The board number is the number that the driver has given the port. RM_GetAllLocalHBAInstances() lists them.
 * - The index is the position of the port in the SNIA HBA API, from 0 to RM_GetNumberOfLocalAdapters() - 1. That API
 *   treats each port as an adapter of its own.
 *
 * The functions only support adapters of the manufacturer of this software, although the HBA API can also contain
 * others.
 *
 * The layout of the records must not change, because programs allocate and read them, and because the discovery daemon
 * sends an HBA_info in its messages (see hbadisc.h).
 */
#ifndef RM_ADAPTER_INFO_H
#define RM_ADAPTER_INFO_H

#include "RmTypes.h"

/* The field adapterType of the HBA_info records contains the code of the adapter's family (the attribute FamilyCode) in
 * bits 0 to 23, and these flags. */
#define ADAPTER_TYPE_CODE 0x00FFFFFFu
#define ADAPTER_TYPE_TARGET_MODE 0x20000000u /* the port runs in target mode: it serves disks to other hosts */
#define ADAPTER_TYPE_LOCAL 0x80000000u       /* a port of this host */

/* Flags of the field functionFlags in HBA_info_v3 and HBA_info_v4: what kind of port it is. For a port in the fabric,
 * only the flags for converged adapters are set. A converged adapter carries network traffic and storage traffic over
 * Ethernet. */
enum RM_FunctionFlag {
    FUNCTION_FCOE_CHIP = 0x1,            /* the adapter has a separate chip for Fibre Channel over Ethernet */
    FUNCTION_CNA = 0x2,                  /* the port belongs to a converged adapter */
    FUNCTION_ISCSI = 0x4,                /* a port that reaches disks by iSCSI, over an IP network */
    FUNCTION_NIC = 0x8,                  /* a network card, for the normal network traffic of the host */
    FUNCTION_FCOE = 0x10,                /* a port for Fibre Channel over Ethernet */
    FUNCTION_OEM_VARIANT = 0x20,         /* a special model for one server manufacturer */
    FUNCTION_EXTENDED_ATTRIBUTES = 0x40, /* RM_GetPortAttributes() also reads counters of the 10GBASE-T interface */
    FUNCTION_FC_SLI4 = 0x80,             /* a newer Fibre Channel adapter (see RmHost.h) before generation 7 */
    FUNCTION_IN_VIRTUAL_MACHINE = 0x100, /* the host is a virtual machine; only the records of hbadisc.h have this */
    FUNCTION_HAS_ADAPTER_ID = 0x200,     /* the field adapterId is set */
    FUNCTION_ROCE = 0x400,               /* a network port with RDMA over Converged Ethernet */
    FUNCTION_NVME = 0x800,               /* the driver uses the port for NVMe, too; never set for remote ports */
    FUNCTION_FC_SLI4_G7 = 0x1000         /* a newer Fibre Channel adapter, from generation 7 on */
};

/* The fields of the records below. Texts that are longer than their field are cut. A NIC or iSCSI port has no WWNs: for
 * such a port, `wwpn` is the address that RM_GetAllNodeAddr() lists, and `wwnn` contains the MAC address. */
#define HBA_INFO_FIELDS    \
    HBA_NAME wwpn;         \
    HBA_NAME wwnn;         \
    HBA_NAME fabricName;   \
    uint32_t adapterType;  \
    char hostName[32];     \
    char manufacturer[32]; \
    char modelDescription[80]; /* the name of the model */

#define HBA_INFO_V2_FIELDS                                  \
    HBA_INFO_FIELDS                                         \
    char serialNumber[60]; /* can lack a terminating NUL */ \
    char vpdPortNumber[8]; /* the number of the port on its adapter, as text */

#define HBA_INFO_V3_FIELDS                                 \
    HBA_INFO_V2_FIELDS                                     \
    uint16_t physicalPort; /* 0 for Fibre Channel ports */ \
    uint16_t pciFunction;  /* 0xFFFF: unknown */           \
    uint32_t functionFlags;

/* The names and the model of a port. Each later version of the record begins with the fields of the earlier one. */
typedef struct HBA_info {
    HBA_INFO_FIELDS
} HBA_info;

typedef struct HBA_info_v2 {
    HBA_INFO_V2_FIELDS
} HBA_info_v2;

typedef struct HBA_info_v3 {
    HBA_INFO_V3_FIELDS
} HBA_info_v3;

/* A card can have several controllers with the same serial number. Then `adapterId` distinguishes them: it consists of
 * the names of the controller's ports. For example, the controller with the ports 0 and 1 has the id "01". Otherwise,
 * `adapterId` is empty. */
typedef struct HBA_info_v4 {
    HBA_INFO_V3_FIELDS
    uint16_t pciBus; /* 0xFFFF: unknown */
    char adapterId[32];
    uint16_t reserved;
} HBA_info_v4;

static_assert(sizeof(HBA_info) == 172 && sizeof(HBA_info_v2) == 240, "embedded in other formats");
static_assert(sizeof(HBA_info_v3) == 248 && sizeof(HBA_info_v4) == 284, "embedded in other formats");

/* Selects a port of this host, and receives its state. Set `adapterIndex` and `word2` before the call.
 *
 * RM_GetLocalHBAInfoV3() and RM_GetLocalHBAInfoV4() find the port by its board number, which
 * RM_GetAllLocalHBAInstances() lists. The other functions find it by its index in the HBA API, from 0 to
 * RM_GetNumberOfLocalAdapters() - 1. */
typedef struct RM_LocalPort {
    uint32_t word0;           /* not used */
    uint32_t adapterIndex;    /* the index or the board number of the port: see above */
    uint32_t word2;           /* set this field to 1: RM_GetLocalAdapterInfo() fails if it is 0 */
    uint32_t word3;           /* not used */
    uint32_t discoveredPorts; /* received: the number of ports that this port has found in the fabric */
    uint8_t portState;     /* received: the attribute PortState. RM_PortStateValue explains it (see RmAttributes.h) */
    uint8_t physicalState; /* received: the attribute PhysicalPortState, for ports of converged adapters only */
    uint8_t reserved;      /* received: 0 */
    uint8_t overheated;    /* received: PORT_OVERHEATED or 0 */
    uint8_t reserved2[8];
} RM_LocalPort;

#define PORT_OVERHEATED 0xEE /* the adapter has stopped because it is too hot */

static_assert(sizeof(RM_LocalPort) == 32 && offsetof(RM_LocalPort, portState) == 20, "a caller's format");

/* Selects a port that a port of this host has found in the fabric. Set all fields but `word0` before the call.
 *
 * RM_GetDiscoveredAdapterInfoV3() and RM_GetDiscoveredAdapterInfoV4() find the port of this host by its board number,
 * which RM_GetAllLocalHBAInstances() lists. The other functions find it by its index in the HBA API, from 0 to
 * RM_GetNumberOfLocalAdapters() - 1. */
typedef struct RM_DiscoveredPort {
    uint32_t word0;        /* not used */
    uint32_t adapterIndex; /* the index or the board number of the port of this host: see above */
    uint32_t word2;        /* set this field to 1: the functions fail if it is 0 */
    uint32_t portIndex;    /* the port in the fabric: 0 to `discoveredPorts` - 1. RM_LocalPort has `discoveredPorts` */
} RM_DiscoveredPort;

/* ---- Ports of this host ---- */

/**
 * Checks whether a port belongs to this host.
 *
 * @param port WWPN of the port.
 * @param local Receives 1 if the port belongs to this host, or else 0.
 * @return RM_STATUS_OK;
 *         RM_STATUS_ERROR_INVALID_ARG if `local` is null.
 */
RM_API RM_STATUS RM_IsLocalHBA(HBA_NAME port, uint32_t* local);

/**
 * Checks whether a WWPN belongs to an adapter of the manufacturer of this software. The call only looks at the part of
 * the WWPN that identifies the manufacturer. So the port need not exist.
 *
 * @param port The 8 bytes of the WWPN.
 * @return RM_STATUS_OK if the WWPN belongs to the manufacturer of this software;
 *         RM_STATUS_ERROR if it belongs to another manufacturer;
 *         RM_STATUS_ERROR_INVALID_ARG if `port` is null.
 */
RM_API RM_STATUS RM_IsDovovePort(const uint8_t port[8]);

/**
 * Checks whether a node in the fabric is an adapter of the manufacturer of this software.
 *
 * The call first looks at the part of the WWNN that identifies the manufacturer. If this is another manufacturer, the
 * call reads the symbolic name of the node from the fabric (see RM_GetSymbolicNodeName()), and searches it for the name
 * of the manufacturer of this software.
 *
 * @param host Has no effect.
 * @param node WWNN of the node.
 * @return RM_STATUS_OK if the node is an adapter of the manufacturer of this software;
 *         RM_STATUS_ERROR_NOT_DOVOVE_PORT if it is not, or if the fabric does not return its symbolic name.
 */
RM_API RM_STATUS RM_IsDovoveNodeName(HBA_NAME host, HBA_NAME node);

/**
 * Finds the board number of a port of this host. This is the number that the driver has given the port.
 *
 * @param host Pass all zeros, because only ports of this host are supported.
 * @param port WWPN of the port.
 * @param board Receives the board number.
 * @return RM_STATUS_OK if this host has the port;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if it does not. A board number exists only for ports of this host;
 *         RM_STATUS_ERROR_INVALID_ARG if `board` is null.
 */
RM_API RM_STATUS RM_GetBoardNumber(HBA_NAME host, HBA_NAME port, uint32_t* board);

/**
 * Finds the board number of a port of this host, like RM_GetBoardNumber(). For an unknown port, it returns
 * RM_STATUS_ERROR_INVALID_HANDLE.
 */
RM_API RM_STATUS LRM_GetBoardNumber(HBA_NAME port, uint32_t* board);

/**
 * Counts the Fibre Channel ports that the SNIA HBA API lists, also those of other manufacturers. An adapter with two
 * ports counts twice. A port can count several times if the HBA API could not read its name at first.
 *
 * @return The number of ports. It is also 0 if the HBA API cannot be used, for example before RM_InitLib().
 */
RM_API uint32_t RM_GetNumberOfLocalAdapters(void);

/**
 * Lists the board numbers of the ports of this host. These are the numbers that the driver has given the ports.
 *
 * @param count Before the call, the capacity of `boards`. After the call, the number of ports.
 * @param boards Receives the board numbers. It cannot be null, even if the capacity is 0. `count` also includes ports
 *        of converged adapters that do not report their names, but the board numbers of these ports are missing. For
 *        each of them, an entry at the end of `boards` is unchanged. So fill `boards` with 0xFFFFFFFF before the call,
 *        and ignore entries that still have this value afterwards.
 * @return RM_STATUS_OK;
 *         RM_STATUS_ERROR_MORE_DATA if `boards` is too small. `count` is then the capacity that is needed;
 *         RM_STATUS_ERROR if a parameter is null.
 */
RM_API RM_STATUS RM_GetAllLocalHBAInstances(uint32_t* count, uint32_t* boards);

/**
 * Reads the names, the model and the state of a port of this host. The port is selected by its index in the SNIA HBA
 * API, a standard library that lists the Fibre Channel ports of a host.
 *
 * @param port Before the call, set `adapterIndex` to the index of the port. No other field needs a value. The first
 *        port has the index 0, and the last one RM_GetNumberOfLocalAdapters() - 1. In spite of its name, that function
 *        counts ports. To read all ports, try each index, and skip those that return RM_STATUS_ERROR_NO_LOCAL_HBA.
 *        After the call, the record contains the state of the port.
 * @param info Receives the WWPN, the WWNN, the name of the fabric, the name of the host, the manufacturer and the
 *        model.
 * @return RM_STATUS_OK if the port has been read, even if its adapter has stopped because it is too hot. `overheated`
 *         of `port` is then PORT_OVERHEATED;
 *         RM_STATUS_ERROR_NO_LOCAL_HBA if this host has no port with this index, or if its adapter is from another
 *         manufacturer;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetLocalHBAInfo(RM_LocalPort* port, HBA_info* info);

/**
 * Reads the names, the model and the state of a port of this host, like RM_GetLocalHBAInfo(), and also its serial
 * number.
 *
 * @param port Before the call, set `adapterIndex` to the index of the port in the SNIA HBA API, from 0 to
 *        RM_GetNumberOfLocalAdapters() - 1. No other field needs a value. In spite of its name, that function counts
 *        ports. To read all ports, try each index, and skip those that return RM_STATUS_ERROR_NO_LOCAL_HBA. After the
 *        call, the record contains the state of the port.
 * @param info Receives the WWPN, the WWNN, the name of the fabric, the name of the host, the manufacturer, the model,
 *        the serial number of the adapter, and `vpdPortNumber`: the number that the port has on its adapter, as text.
 * @return RM_STATUS_OK if the port has been read, even if its adapter has stopped because it is too hot. `overheated`
 *         of `port` is then PORT_OVERHEATED;
 *         RM_STATUS_ERROR_NO_LOCAL_HBA if this host has no port with this index, or if its adapter is from another
 *         manufacturer;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetLocalHBAInfoV2(RM_LocalPort* port, HBA_info_v2* info);

/**
 * Reads the names, the model and the state of a port of this host. The port is selected by its board number, which is
 * the number that the driver has given the port.
 *
 * @param port Before the call, set `adapterIndex` to the board number of the port (see RM_GetAllLocalHBAInstances()).
 *        No other field needs a value. After the call, the record contains the state of the port.
 * @param info Receives the fields of HBA_info_v3, for example the WWPN, the model and the serial number. The flags in
 *        `functionFlags` say what kind of port it is (see RM_FunctionFlag).
 * @return RM_STATUS_OK if the port has been read, even if its adapter has stopped because it is too hot. `overheated`
 *         of `port` is then PORT_OVERHEATED;
 *         RM_STATUS_ERROR_NO_LOCAL_HBA if this host has no port with this board number;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetLocalHBAInfoV3(RM_LocalPort* port, HBA_info_v3* info);

/**
 * Reads the names, the model and the state of a port of this host, like RM_GetLocalHBAInfoV3(), and also its PCI bus.
 *
 * @param port Before the call, set `adapterIndex` to the board number of the port (see RM_GetAllLocalHBAInstances()).
 *        No other field needs a value. After the call, the record contains the state of the port.
 * @param info Receives the fields of HBA_info_v4, for example the WWPN, the model, the serial number and the PCI bus.
 *        `adapterId` distinguishes the controllers of a card that has several.
 * @return RM_STATUS_OK if the port has been read, even if its adapter has stopped because it is too hot. `overheated`
 *         of `port` is then PORT_OVERHEATED;
 *         RM_STATUS_ERROR_NO_LOCAL_HBA if this host has no port with this board number;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetLocalHBAInfoV4(RM_LocalPort* port, HBA_info_v4* info);

/**
 * Reads the names and the model of a port of this host, but not its state.
 *
 * @param port Receives `discoveredPorts`, the number of ports that this port has found in the fabric. The fields for
 *        the state of the port are unchanged. Before the call, set these fields:
 *        - `adapterIndex`: the index of the port in the SNIA HBA API, from 0 to RM_GetNumberOfLocalAdapters() - 1.
 *        - `word2`: set it to 1. If it is 0, the call returns RM_STATUS_ERROR_NO_LOCAL_HBA.
 * @param info Receives the WWPN, the WWNN, the name of the fabric, the name of the host, the manufacturer and the
 *        model.
 * @return RM_STATUS_OK if the port has been read;
 *         RM_STATUS_ERROR_INVALID_HANDLE if this host has no port with this index;
 *         RM_STATUS_ERROR_NOT_DOVOVE_PORT if the adapter of the port is from another manufacturer, which this library
 *         does not support;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetLocalAdapterInfo(RM_LocalPort* port, HBA_info* info);

/** Does nothing: always returns RM_STATUS_OK. */
RM_API RM_STATUS RM_CloseAdapter(void);

/* ---- Ports in the fabric ---- */

/**
 * Reads the names and the model of another port, which a port of this host has found in the fabric. If the other port
 * does not belong to this host, the call reads only its names.
 *
 * @param port Selects the port in the fabric, and the port of this host that has found it. Set these fields:
 *        - `adapterIndex`: the port of this host, as an index from 0 to RM_GetNumberOfLocalAdapters() - 1.
 *        - `portIndex`: the port in the fabric, from 0 to `discoveredPorts` - 1. RM_GetLocalHBAInfo() reads
 *          `discoveredPorts`.
 *        - `word2`: set it to 1. If it is 0, the call returns RM_STATUS_ERROR_NO_LOCAL_HBA.
 * @param info Receives the WWPN, the WWNN, the name of the fabric, the name of the host, the manufacturer and the
 *        model.
 * @return RM_STATUS_OK if `info` is complete;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port in the fabric belongs to another host. `info` contains only its
 *         WWPN, its WWNN and the name of the fabric;
 *         RM_STATUS_ERROR_NOT_DOVOVE_PORT if the call does not support the port in the fabric. If `info->wwpn` is all
 *         zeros, the port is a virtual port. If not, it belongs to a device of another manufacturer;
 *         RM_STATUS_ERROR_ILLEGAL_INDEX if `portIndex` is too large;
 *         RM_STATUS_ERROR_INVALID_HANDLE if this host has no port with the index `adapterIndex`;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetDiscoveredAdapterInfo(const RM_DiscoveredPort* port, HBA_info* info);

/**
 * Reads the names, the model and the serial number of another port, which a port of this host has found in the fabric.
 * If the other port does not belong to this host, the call reads only its names.
 *
 * @param port Selects the port in the fabric, and the port of this host that has found it. Set these fields:
 *        - `adapterIndex`: the port of this host, as an index from 0 to RM_GetNumberOfLocalAdapters() - 1.
 *        - `portIndex`: the port in the fabric, from 0 to `discoveredPorts` - 1. RM_GetLocalHBAInfo() reads
 *          `discoveredPorts`.
 *        - `word2`: set it to 1. If it is 0, the call returns RM_STATUS_ERROR_NO_LOCAL_HBA.
 * @param info Receives the WWPN, the WWNN, the name of the fabric, the name of the host, the manufacturer, the model,
 *        the serial number of the adapter, and `vpdPortNumber`: the number that the port has on its adapter, as text.
 * @return RM_STATUS_OK if `info` is complete;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port in the fabric belongs to another host. `info` contains only its
 *         WWPN, its WWNN and the name of the fabric;
 *         RM_STATUS_ERROR_NOT_DOVOVE_PORT if the call does not support the port in the fabric. If `info->wwpn` is all
 *         zeros, the port is a virtual port. If not, it belongs to a device of another manufacturer;
 *         RM_STATUS_ERROR_ILLEGAL_INDEX if `portIndex` is too large;
 *         RM_STATUS_ERROR_INVALID_HANDLE if this host has no port with the index `adapterIndex`;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetDiscoveredAdapterInfoV2(const RM_DiscoveredPort* port, HBA_info_v2* info);

/**
 * Reads the names and the model of another port, which a port of this host has found in the fabric. If the other port
 * does not belong to this host, the call reads only its names.
 *
 * @param port Selects the port in the fabric, and the port of this host that has found it. Set these fields:
 *        - `adapterIndex`: the port of this host, as a board number (see RM_GetAllLocalHBAInstances()).
 *        - `portIndex`: the port in the fabric, from 0 to `discoveredPorts` - 1. RM_GetLocalHBAInfoV3() reads
 *          `discoveredPorts`.
 *        - `word2`: set it to 1. If it is 0, the call returns RM_STATUS_ERROR_NO_LOCAL_HBA.
 * @param info Receives the fields of HBA_info_v3, for example the WWPN, the model and the serial number. The flags in
 *        `functionFlags` say what kind of port it is (see RM_FunctionFlag).
 * @return RM_STATUS_OK if `info` is complete;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port in the fabric belongs to another host. `info` contains only its
 *         WWPN, its WWNN and the name of the fabric;
 *         RM_STATUS_ERROR_NOT_DOVOVE_PORT if the call does not support the port in the fabric. If `info->wwpn` is all
 *         zeros, the port is a virtual port, or `adapterIndex` is wrong. If not, the port belongs to a device of
 *         another manufacturer;
 *         RM_STATUS_ERROR_ILLEGAL_INDEX if `portIndex` is too large;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetDiscoveredAdapterInfoV3(const RM_DiscoveredPort* port, HBA_info_v3* info);

/**
 * Reads the names, the model and the PCI bus of another port, which a port of this host has found in the fabric. If the
 * other port does not belong to this host, the call reads only its names.
 *
 * @param port Selects the port in the fabric, and the port of this host that has found it. Set these fields:
 *        - `adapterIndex`: the port of this host, as a board number (see RM_GetAllLocalHBAInstances()).
 *        - `portIndex`: the port in the fabric, from 0 to `discoveredPorts` - 1. RM_GetLocalHBAInfoV3() reads
 *          `discoveredPorts`.
 *        - `word2`: set it to 1. If it is 0, the call returns RM_STATUS_ERROR_NO_LOCAL_HBA.
 * @param info Receives the fields of HBA_info_v4, for example the WWPN, the model, the serial number and the PCI bus.
 *        `adapterId` distinguishes the controllers of a card that has several.
 * @return RM_STATUS_OK if `info` is complete;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port in the fabric belongs to another host. `info` contains only its
 *         WWPN, its WWNN and the name of the fabric;
 *         RM_STATUS_ERROR_NOT_DOVOVE_PORT if the call does not support the port in the fabric. If `info->wwpn` is all
 *         zeros, the port is a virtual port, or `adapterIndex` is wrong. If not, the port belongs to a device of
 *         another manufacturer;
 *         RM_STATUS_ERROR_ILLEGAL_INDEX if `portIndex` is too large;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetDiscoveredAdapterInfoV4(const RM_DiscoveredPort* port, HBA_info_v4* info);

/**
 * Reads the HBA API's attributes of any port that a port of this host has found in the fabric, for example of a disk.
 *
 * @param port Selects the port in the fabric, and the port of this host that has found it. Set these fields:
 *        - `adapterIndex`: the port of this host, as an index from 0 to RM_GetNumberOfLocalAdapters() - 1.
 *        - `portIndex`: the port in the fabric, from 0 to `discoveredPorts` - 1. RM_GetLocalHBAInfo() reads
 *          `discoveredPorts`.
 *        - `word2`: set it to 1. If it is 0, the call returns RM_STATUS_ERROR_NO_LOCAL_HBA.
 * @param attributes Receives an HBA_PORTATTRIBUTES record (see HbaApi.h).
 * @return RM_STATUS_OK if the attributes have been read;
 *         RM_STATUS_ERROR_ILLEGAL_INDEX if `portIndex` is too large;
 *         RM_STATUS_ERROR_INVALID_HANDLE if this host has no port with the index `adapterIndex`;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetDiscoveredPortInfo(const RM_DiscoveredPort* port, void* attributes);

/** Not supported: sets `count` to 0 and returns RM_STATUS_OK. */
RM_API RM_STATUS RM_GetAllDiscoveredPortsInfo(void* unused, uint32_t* count);

#endif
