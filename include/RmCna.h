/**
 * @file
 * Converged adapters: their event log, the speed of their ports, and virtual functions. Also the state of a local port,
 * the statistics of target ports, and records for RmChip.h.
 *
 * This header includes the headers for the larger subjects: RmChannels.h, RmDcb.h, RmFcoe.h and RmProfiles.h.
 *
 * Most of these functions support only ports of remote hosts, because the management service for converged adapters
 * does not exist on this platform.
 *
 * # Parameters
 *
 * - `host` is the address of a host (see RmHost.h). All zeros mean this host.
 * - `port` is the WWPN of a Fibre Channel or FCoE port, or the MAC address of a NIC or iSCSI port, as
 *   RM_GetAllNodeAddr() lists it.
 * - The caller allocates all records.
 * - Fields whose names begin with "value" have no known meaning.
 */
#ifndef RM_CNA_H
#define RM_CNA_H

#include "RmAttributes.h"
#include "RmChannels.h"
#include "RmDcb.h"
#include "RmFcoe.h"
#include "RmProfiles.h"

/* ---- Event log of an adapter ---- */

/* An event of an adapter. */
typedef struct RM_CNA_EVENT_ENTRY {
    uint32_t SequenceNumber;
    uint32_t TimeStamp; /* as the adapter reports it; its unit is not known */
    char Severity[256]; /* for example "Warning" */
    char Description[256];
    uint32_t ErrorCode; /* the adapter defines the codes */
} RM_CNA_EVENT_ENTRY;

/* The event log of an adapter. */
typedef struct _RM_CNA_EVENT_LOG {
    uint32_t count; /* see RM_CNA_GetEventLog() */
    RM_CNA_EVENT_ENTRY entries[];
} _RM_CNA_EVENT_LOG;

static_assert(sizeof(RM_CNA_EVENT_ENTRY) == 524, "travels between hosts");

/**
 * Reads the event log of a converged adapter of a remote host.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port Any port of the adapter, as RM_GetAllNodeAddr() lists it.
 * @param log `count` is the capacity before the call, and the number of events after it.
 * @return RM_STATUS_OK if the log has been read completely;
 *         RM_STATUS_ERROR_MORE_DATA if `log` is too small. `count` is then the capacity that is needed;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_CNA_GetEventLog(HBA_NAME host, HBA_NAME port, _RM_CNA_EVENT_LOG* log);

/** Not supported: returns RM_STATUS_ERROR_NOT_SUPPORTED for every port of this host. */
RM_API RM_STATUS LRM_CNA_GetEventLog(HBA_NAME port, _RM_CNA_EVENT_LOG* log);

/**
 * Deletes all events from the event log of a converged adapter of a remote host.
 *
 * This call never needs a login with RM_AuthenticateUser(), unlike most changes on remote hosts.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port Any port of the adapter, as RM_GetAllNodeAddr() lists it.
 * @return RM_STATUS_OK if the log is empty;
 *         RM_STATUS_ERROR if the remote host has refused the request, has not replied or cannot be reached;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_CNA_ClearEventLog(HBA_NAME host, HBA_NAME port);

/** Not supported: returns RM_STATUS_ERROR_NOT_SUPPORTED for every port of this host. */
RM_API RM_STATUS LRM_CNA_ClearEventLog(HBA_NAME port);

/* ---- Ports ---- */

/* How a port chooses its speed. */
typedef int32_t RM_PHY_SPEED_MODE;
enum { PHY_SPEED_DEFAULT = 1, PHY_SPEED_AUTO = 2, PHY_SPEED_FORCE = 3 };

/**
 * Sets the speed of a port of a remote host. The change can interrupt the link of the port.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port WWPN or MAC address of the port, as RM_GetAllNodeAddr() lists it.
 * @param speed Speed with its unit, for example "10Gb". Two attributes list the possible speeds (see
 *        RM_GetPortAttributes()): CnaPortText847 for PHY_SPEED_AUTO, and CnaPortText848 for PHY_SPEED_FORCE. For
 *        PHY_SPEED_DEFAULT, pass null.
 * @param mode How the port chooses its speed:
 *        - PHY_SPEED_DEFAULT: the port uses its default speed.
 *        - PHY_SPEED_AUTO: the port negotiates its speed. `speed` can name several speeds, for example "10Gb/1Gb".
 *        - PHY_SPEED_FORCE: the port uses `speed` without negotiation.
 * @param cableLength Pass -1. Only if the call then returns RM_STATUS_ERROR_CABLE_LENGTH_REQUIRED, pass the length of
 *        the copper cable, in the unit that the documentation of the adapter defines. RM_GetPortAttributes() reads the
 *        present length (CnaPortAttr851). Read it before you pass -1, which can delete it.
 * @return RM_STATUS_OK if the port has the new setting;
 *         RM_STATUS_ERROR_REBOOT_REQUIRED if the port will have the new setting after the next restart of its host;
 *         RM_STATUS_ERROR_PORT_SPEED_NOT_SUPPORTED if the port does not support this speed;
 *         RM_STATUS_ERROR_SPEED_REQUIRED if `speed` is missing;
 *         RM_STATUS_ERROR_PHY_VALUES or RM_STATUS_ERROR_INVALID_ARG if a value is not valid;
 *         RM_STATUS_ERROR_SET_PORT_SPEED if the adapter has not stored the setting;
 *         RM_STATUS_ERROR_HW_NOT_SUPPORTED if the speed of this port cannot be changed;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_SetPhyPortSpeedSettings(HBA_NAME host, HBA_NAME port, const char* speed, RM_PHY_SPEED_MODE mode,
                                            int32_t cableLength);

/**
 * Not supported for ports of this host: returns RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED, or RM_STATUS_ERROR_INVALID_ARG if
 * `mode` is 0.
 */
RM_API RM_STATUS LRM_SetPhyPortSpeedSettings(HBA_NAME port, const char* speed, RM_PHY_SPEED_MODE mode,
                                             int32_t cableLength);

/**
 * Reads the state of a Fibre Channel port of this host. For a remote port, use RM_GetPortAttributes().
 *
 * @param host All zeros, for this host.
 * @param port WWPN of the port.
 * @param block Receives the attribute PortState. RM_GetAttributeValue() reads its value, and RmAttributes.h explains
 *        the states.
 * @param size Size of `block` in bytes. 12 bytes are enough.
 * @return RM_STATUS_OK if the state has been read;
 *         RM_STATUS_ERROR if the port is an FCoE port, whose state cannot be read;
 *         RM_STATUS_ERROR_BUFFER_TOO_SMALL if `size` is too small;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if `host` is not this host;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetPortState(HBA_NAME host, HBA_NAME port, RM_AttributeBlock* block, int32_t size);

/** Reads the state of a Fibre Channel port of this host, like RM_GetPortState(). */
RM_API RM_STATUS LRM_GetPortState(HBA_NAME port, RM_AttributeBlock* block, int32_t size);

/* Values for RM_EraseAdapterConfig(), which is not supported. */
enum RM_EraseKind { ERASE_ADAPTER_CONFIG = 101, ERASE_PORT_CONFIG = 102, ERASE_FUNCTION_CONFIG = 103 };

/**
 * Not supported: does nothing.
 *
 * @return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port belongs to this host;
 *         RM_STATUS_ERROR_LOCAL_ONLY if the port belongs to a remote host;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if `host` is a CIM host (see RmCim.h).
 */
RM_API RM_STATUS RM_EraseAdapterConfig(HBA_NAME host, HBA_NAME port, int32_t kind, uint32_t unused);

/** Not supported: always returns RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_EraseAdapterConfig(HBA_NAME port, int32_t kind, uint32_t unused);

/* ---- NIC ports and their virtual functions (SR-IOV) ---- */

/* The highest bandwidth of a NIC port. No function of this API uses this record. */
typedef struct RM_NicQoS {
    uint16_t version; /* 1 */
    uint16_t kind;
    uint16_t MaxBitsPerSecond; /* in units of 100 Mbit/s */
} RM_NicQoS;

/* The virtual functions of a NIC port. A virtual function is a part of the port that a virtual machine uses as its own
 * network card. Each entry is the MAC address of a virtual function, followed by two zero bytes. */
typedef struct RM_VF_LIST {
    uint32_t count;
    HBA_NAME entries[];
} RM_VF_LIST;

/* The state of a virtual function. */
typedef struct RM_VF_PROPERTIES {
    uint8_t version; /* must be 1 before the call */
    uint8_t reserved[3];
    uint32_t flags; /* meaning not known */
    int32_t vlanId;
    int32_t linkStatus;    /* 1 for up, 0 for down, -1 for any other state */
    char transmitRate[32]; /* with its unit, for example "10 Gbit/sec" */
} RM_VF_PROPERTIES;

static_assert(sizeof(RM_NicQoS) == 6 && offsetof(RM_VF_LIST, entries) == 4, "a caller's format");
static_assert(sizeof(RM_VF_PROPERTIES) == 48, "a caller's format");

/**
 * Lists the virtual functions (SR-IOV) of a NIC port of a remote host. A virtual function is a part of the port that a
 * virtual machine can use as its own network card.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port MAC address of the NIC port, as RM_GetAllNodeAddr() lists it.
 * @param list `count` is the capacity before the call, at least 1, and the number of virtual functions after it. Each
 *        entry is the MAC address of a virtual function, followed by two zero bytes.
 * @return RM_STATUS_OK if the list is complete;
 *         RM_STATUS_ERROR_BUFFER_TOO_SMALL or RM_STATUS_ERROR_MORE_DATA if the list is too small. `count` is then the
 *         capacity that is needed;
 *         RM_STATUS_ERROR_INVALID_ARG if `list` is null or its capacity is 0;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetVirtualFunctionList(HBA_NAME host, HBA_NAME port, RM_VF_LIST* list);

/**
 * Not supported for ports of this host: returns RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED, or RM_STATUS_ERROR_INVALID_ARG if
 * `list` is null or its capacity is 0.
 */
RM_API RM_STATUS LRM_GetVirtualFunctionList(HBA_NAME port, RM_VF_LIST* list);

/**
 * Reads the VLAN, the link state and the speed of a virtual function (SR-IOV) of a NIC port of a remote host. A virtual
 * function is a part of the port that a virtual machine can use as its own network card.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port MAC address of the NIC port, as RM_GetAllNodeAddr() lists it.
 * @param address An entry of the list from RM_GetVirtualFunctionList().
 * @param properties Set `version` to 1 before the call.
 * @return RM_STATUS_OK if the record has been filled;
 *         RM_STATUS_ERROR_NO_VIRTUAL_FUNCTION if the port does not have this virtual function;
 *         RM_STATUS_ERROR_VERSION if `version` is not 1;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetVirtualFunctionProperties(HBA_NAME host, HBA_NAME port, HBA_NAME address,
                                                 RM_VF_PROPERTIES* properties);

/**
 * Not supported for ports of this host: returns RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED, or RM_STATUS_ERROR_INVALID_ARG if
 * `properties` is null.
 */
RM_API RM_STATUS LRM_GetVirtualFunctionProperties(HBA_NAME port, HBA_NAME address, RM_VF_PROPERTIES* properties);

/* A NIC port whose adapter has failed. */
typedef struct RM_DEAD_NIC_PORT {
    uint8_t mac[6];
    char serialNumber[64]; /* of the adapter */
    char modelNumber[32];  /* of the adapter */
} RM_DEAD_NIC_PORT;

static_assert(sizeof(RM_DEAD_NIC_PORT) == 102, "a caller's format");

/**
 * Not supported: sets `count` to 0 and returns RM_STATUS_ERROR_MAL.
 *
 * @param host Has no effect, except that the call returns RM_STATUS_ERROR_NOT_SUPPORTED for a CIM host (see RmCim.h).
 */
RM_API RM_STATUS RM_ListAllDeadNicPorts(HBA_NAME host, RM_DEAD_NIC_PORT* ports, uint32_t* count);

/** Not supported: sets `count` to 0 and returns RM_STATUS_ERROR_MAL. */
RM_API RM_STATUS RM_ListDeadNicPorts(RM_DEAD_NIC_PORT* ports, uint32_t* count);

/* ---- COMSTAR target ports: Fibre Channel ports that offer storage to other hosts ---- */

/* The elements of `totals` in RM_ComstarPortStats. The meaning of the other elements is not known. */
enum RM_ComstarTotal { COMSTAR_OTHER_IOS = 0, COMSTAR_BYTES_READ = 2, COMSTAR_BYTES_WRITTEN = 3 };
/* The elements of `counters` in RM_ComstarPortStats. The meaning of the other elements is not known. */
enum RM_ComstarCounter {
    DroppedIOCount = 2,
    QueuOverFlowCount = 3,
    OutstandingIOCount = 4,
    AbortedIOCount = 8,
    BufferFullCount = 9,
    ScsiStatusErrors = 10,
    ScsiQueueFullErrors = 11,
    ScsiResidualOver = 12,
    ScsiResidualUnder = 13,
    ScsiSenseErrors = 14,
};

/* The counters of a COMSTAR target port. The driver counts read and write commands in 16 classes, whose limits are not
 * known. So add up the 16 numbers. */
typedef struct RM_ComstarPortStats {
    uint8_t first; /* meaning not known */
    uint8_t reserved[7];
    uint64_t writeIOs[16]; /* the sum is the number of write commands */
    uint64_t readIOs[16];  /* the sum is the number of read commands */
    uint64_t totals[7];    /* see RM_ComstarTotal */
    uint32_t counters[16]; /* see RM_ComstarCounter */
} RM_ComstarPortStats;
typedef RM_ComstarPortStats _RM_COMSTAR_PORT_STATISTICS;

static_assert(sizeof(RM_ComstarPortStats) == 384, "travels between hosts");

/**
 * Reads the counters of a COMSTAR target port of a remote host. This is a Fibre Channel port that offers storage to
 * other hosts.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port WWPN of the target port.
 * @param statistics Receives the counters (see RM_ComstarTotal and RM_ComstarCounter).
 * @return RM_STATUS_OK if the record has been filled;
 *         RM_STATUS_ERROR_TARGET_MODE if the port is not a COMSTAR target port, or if it belongs to this host;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetComstarPortStatistics(HBA_NAME host, HBA_NAME port, RM_ComstarPortStats* statistics);

/** Not supported: returns RM_STATUS_ERROR_TARGET_MODE for every port of this host. */
RM_API RM_STATUS LRM_GetComstarPortStatistics(HBA_NAME port, RM_ComstarPortStats* statistics);

/* ---- Records for the FCoE chip on some Fibre Channel adapters. RmChip.h has the functions. ---- */

/* Settings of the FCoE chip: whether flow control for single priorities (PFC) is enabled, and the mode of DCBX, the
 * protocol that negotiates such settings with the switch. */
typedef struct RM_CEE_ADDL_PARAMS {
    uint32_t version; /* 1 */
    uint8_t PfcFlag;  /* 1 if priority flow control is enabled */
    uint8_t reserved[3];
    uint32_t DcbxMode; /* 0x80000000 for a mode older than CEE. The meaning of the other values, 1 to 4, is not known */
} RM_CEE_ADDL_PARAMS;
typedef RM_CEE_ADDL_PARAMS AddlCeeParams;

/* The priority groups of the FCoE chip. Each group is a set of Ethernet priorities that share a part of the
 * bandwidth. */
typedef struct RM_ETS_PG {
    uint32_t groupCount;    /* must be 3 in order to change the groups */
    uint8_t PgBitMap[8];    /* the priorities of each group: bit n stands for priority n */
    uint8_t PgBandwidth[8]; /* the share of each group in percent; the first three must be 100 together */
} RM_ETS_PG;
typedef RM_ETS_PG EtsPgSetting;

/* The priority groups of the chip, as they are in force and as they are configured. */
typedef struct RM_ETS_PG_INFO {
    uint32_t groupCount;
    uint32_t inSync;       /* 1 if the port and its link partner agree */
    RM_ETS_PG operational; /* the groups that are in force */
    RM_ETS_PG configured;
    uint8_t priorities[8]; /* one byte for each priority; the meaning of the values is not known */
    uint8_t fixed[8];      /* always 1, 2, then zeros */
    uint8_t fixed2[8];     /* always 2, 3, 3, then zeros */
} RM_ETS_PG_INFO;
typedef RM_ETS_PG_INFO EtsPgInfo;

/* The settings for FCoE without FIP, the protocol by which a port finds the switches that support FCoE. */
typedef struct RM_ChipFipOff {
    uint32_t FcMap; /* the FC-MAP value, in the low 24 bits */
    uint16_t value; /* the VLAN ID for FCoE */
} RM_ChipFipOff;

/* The settings for FCoE with FIP. SPMA and FPMA are two ways to choose the MAC address for FCoE: with SPMA the host
 * chooses it, with FPMA the switch. The meaning of `value` is not known. */
typedef struct RM_ChipFipOn {
    HBA_NAME SwitchName;
    HBA_NAME FabricName;
    uint8_t supportedAddressing; /* bit 0 for SPMA, bit 1 for FPMA */
    uint8_t preferredAddressing; /* bit 0 for SPMA, bit 1 for FPMA */
    uint16_t value;
    uint16_t VlanId;
} RM_ChipFipOn;

/* The FIP settings of a port whose adapter has an FCoE chip. */
typedef struct RM_CHIP_FIP_PARAMS {
    uint32_t version; /* 1 */
    uint8_t FipMode;  /* 0 if `off` is valid, 1 if `on` is valid; do not use another value */
    uint8_t reserved[3];
    union {
        RM_ChipFipOff off;
        RM_ChipFipOn on;
    };
} RM_CHIP_FIP_PARAMS;
typedef RM_CHIP_FIP_PARAMS FcoeFipParams;

/* An FCoE forwarder that a port has found. This is a switch that connects the port to the Fibre Channel network. Only
 * the meaning of `Mac` is known. */
typedef struct RM_CHIP_FCF_ENTRY {
    uint8_t Mac[6]; /* the MAC address of the forwarder */
    uint16_t value;
    HBA_NAME name;
    HBA_NAME name2;
    uint32_t value2;
    uint32_t value3;
    uint16_t value4;
    uint16_t value5;
    uint16_t value6;
    uint16_t value7;
} RM_CHIP_FCF_ENTRY;

/* The FCoE forwarders that a port has found. RM_GetFcfList() fills this list for a port whose adapter has an FCoE
 * chip. */
typedef struct RM_CHIP_FCF_LIST {
    uint32_t count; /* before the call, the capacity; after it, the number of forwarders */
    uint32_t value; /* the meaning is not known */
    RM_CHIP_FCF_ENTRY entries[];
} RM_CHIP_FCF_LIST;

static_assert(sizeof(RM_CEE_ADDL_PARAMS) == 12 && sizeof(RM_ETS_PG) == 20 && sizeof(RM_ETS_PG_INFO) == 72,
              "a caller's format");
static_assert(sizeof(RM_CHIP_FIP_PARAMS) == 32 && offsetof(RM_CHIP_FIP_PARAMS, on) == 8, "a caller's format");
static_assert(sizeof(RM_CHIP_FCF_ENTRY) == 40 && offsetof(RM_CHIP_FCF_LIST, entries) == 8, "a caller's format");

#endif
