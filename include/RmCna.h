/* Settings and state of converged adapters. Their larger subjects have the headers of their own that are named here.
 * Of the DCB calls, the reads of PFC, bandwidths and group settings carry no selector to another host (RmDcb.h). */
#ifndef RM_CNA_H
#define RM_CNA_H

#include "RmAttributes.h"
#include "RmChannels.h"
#include "RmDcb.h"
#include "RmFcoe.h"
#include "RmProfiles.h"

/* ---- NIC functions and their ports ---- */

/* Bandwidth ceiling of a NIC function, in units of 100 Mbit/s. */
typedef struct RM_NicQoS {
    uint16_t version; /* 1 */
    uint16_t kind;
    uint16_t MaxBitsPerSecond;
} RM_NicQoS;

/* Virtual functions of a NIC port: each entry is a MAC address and two zero bytes. */
typedef struct RM_VF_LIST {
    uint32_t count;
    HBA_NAME entries[];
} RM_VF_LIST;

typedef struct RM_VF_PROPERTIES {
    uint8_t version; /* 1 */
    uint8_t reserved[3];
    uint32_t flags;
    int32_t vlanId;
    int32_t linkStatus; /* 1 up, 0 down, -1 neither */
    char transmitRate[32];
} RM_VF_PROPERTIES;

static_assert(sizeof(RM_NicQoS) == 6 && offsetof(RM_VF_LIST, entries) == 4, "a caller's format");
static_assert(sizeof(RM_VF_PROPERTIES) == 48, "a caller's format");

typedef int32_t RM_PHY_SPEED_MODE;
enum { PHY_SPEED_DEFAULT = 1, PHY_SPEED_AUTO = 2, PHY_SPEED_FORCE = 3 };

/* A NIC function of a controller that has died. */
typedef struct RM_DEAD_NIC_PORT {
    uint8_t mac[6];
    char serialNumber[64];
    char modelNumber[32];
} RM_DEAD_NIC_PORT;

static_assert(sizeof(RM_DEAD_NIC_PORT) == 102, "a caller's format");

enum RM_EraseKind { ERASE_ADAPTER_CONFIG = 101, ERASE_PORT_CONFIG = 102, ERASE_FUNCTION_CONFIG = 103 };

/* ---- Event log of an adapter ---- */

typedef struct RM_CNA_EVENT_ENTRY {
    uint32_t SequenceNumber;
    uint32_t TimeStamp;
    char Severity[256];
    char Description[256];
    uint32_t ErrorCode;
} RM_CNA_EVENT_ENTRY;

typedef struct _RM_CNA_EVENT_LOG {
    uint32_t count; /* in: room; out: entries, or with status 7 what is needed */
    RM_CNA_EVENT_ENTRY entries[];
} _RM_CNA_EVENT_LOG;

static_assert(sizeof(RM_CNA_EVENT_ENTRY) == 524, "travels between hosts");

/* ---- COMSTAR target ports ---- */

/* Places in "totals" and in "counters"; the others are only carried. */
enum RM_ComstarTotal { COMSTAR_OTHER_IOS = 0, COMSTAR_BYTES_READ = 2, COMSTAR_BYTES_WRITTEN = 3 };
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

typedef struct RM_ComstarPortStats {
    uint8_t first;
    uint8_t reserved[7];
    uint64_t writeIOs[16]; /* by bucket; as the next */
    uint64_t readIOs[16];
    uint64_t totals[7];
    uint32_t counters[16];
} RM_ComstarPortStats;
typedef RM_ComstarPortStats _RM_COMSTAR_PORT_STATISTICS;

static_assert(sizeof(RM_ComstarPortStats) == 384, "travels between hosts");

/* ---- The converged FCoE chip that sits on one family of Fibre Channel adapters ---- */

typedef struct RM_CEE_ADDL_PARAMS {
    uint32_t version; /* 1 */
    uint8_t PfcFlag;
    uint8_t reserved[3];
    uint32_t DcbxMode;
} RM_CEE_ADDL_PARAMS;
typedef RM_CEE_ADDL_PARAMS AddlCeeParams;

/* Priority groups; one bit map and one share for each. */
typedef struct RM_ETS_PG {
    uint32_t groupCount; /* 3 to set them */
    uint8_t PgBitMap[8];
    uint8_t PgBandwidth[8]; /* percent; the first three give 100 */
} RM_ETS_PG;
typedef RM_ETS_PG EtsPgSetting;

typedef struct RM_ETS_PG_INFO {
    uint32_t groupCount;
    uint32_t inSync; /* with the link partner */
    RM_ETS_PG operational;
    RM_ETS_PG configured;
    uint8_t priorities[8]; /* a byte for each */
    uint8_t fixed[8];      /* 1, 2, then zeros */
    uint8_t fixed2[8];     /* 2, 3, 3, then zeros */
} RM_ETS_PG_INFO;
typedef RM_ETS_PG_INFO EtsPgInfo;

typedef struct RM_ChipFipOff {
    uint32_t FcMap; /* the low 24 bits */
    uint16_t value;
} RM_ChipFipOff;

typedef struct RM_ChipFipOn {
    HBA_NAME SwitchName;
    HBA_NAME FabricName;
    uint8_t supportedAddressing; /* bit 0 SPMA, bit 1 FPMA; as the next */
    uint8_t preferredAddressing;
    uint16_t value;
    uint16_t VlanId;
} RM_ChipFipOn;

typedef struct RM_CHIP_FIP_PARAMS {
    uint32_t version; /* 1 */
    uint8_t FipMode;  /* which of the two follows; between hosts "on" goes with the value 1 alone */
    uint8_t reserved[3];
    union {
        RM_ChipFipOff off;
        RM_ChipFipOn on;
    };
} RM_CHIP_FIP_PARAMS;
typedef RM_CHIP_FIP_PARAMS FcoeFipParams;

typedef struct RM_CHIP_FCF_ENTRY {
    uint8_t Mac[6];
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

typedef struct RM_CHIP_FCF_LIST {
    uint32_t count; /* in: room; out: entries, or what is needed */
    uint32_t value;
    RM_CHIP_FCF_ENTRY entries[];
} RM_CHIP_FCF_LIST;

static_assert(sizeof(RM_CEE_ADDL_PARAMS) == 12 && sizeof(RM_ETS_PG) == 20 && sizeof(RM_ETS_PG_INFO) == 72,
              "a caller's format");
static_assert(sizeof(RM_CHIP_FIP_PARAMS) == 32 && offsetof(RM_CHIP_FIP_PARAMS, on) == 8, "a caller's format");
static_assert(sizeof(RM_CHIP_FCF_ENTRY) == 40 && offsetof(RM_CHIP_FCF_LIST, entries) == 8, "a caller's format");

/* ---- Calls. The records are the caller's. ---- */

/* 186: no log. */
RM_API RM_STATUS RM_CNA_GetEventLog(HBA_NAME host, HBA_NAME port, _RM_CNA_EVENT_LOG* log);
RM_API RM_STATUS RM_CNA_ClearEventLog(HBA_NAME host, HBA_NAME port);

/* A cable length below 0 is none. 4: no such mode; 430 to 434: the port does not take the values; 247: done, but in
 * force only after a reboot. */
RM_API RM_STATUS RM_SetPhyPortSpeedSettings(HBA_NAME host, HBA_NAME port, const char* speed, RM_PHY_SPEED_MODE mode,
                                            int32_t cableLength);
/* The attribute PortState, for a converged function also PhysicalPortState, in a block of so many bytes; 191 when they
 * do not fit. 2 for ports of other hosts. */
RM_API RM_STATUS RM_GetPortState(HBA_NAME host, HBA_NAME port, RM_AttributeBlock* block, int32_t size);
/* kind: RM_EraseKind. 247: done, but in force only after a reboot; 122 for ports of other hosts. */
RM_API RM_STATUS RM_EraseAdapterConfig(HBA_NAME host, HBA_NAME port, int32_t kind, uint32_t unused);

/* 4: no list or no room; 7 or 191: the count says what is needed; 251: no NIC function. */
RM_API RM_STATUS RM_GetVirtualFunctionList(HBA_NAME host, HBA_NAME port, RM_VF_LIST* list);
/* address: an entry of the list. 260: there is no such function; 261: the record is of another version. */
RM_API RM_STATUS RM_GetVirtualFunctionProperties(HBA_NAME host, HBA_NAME port, HBA_NAME address,
                                                 RM_VF_PROPERTIES* properties);

/* Those of this host, whatever host is named; 2 for a CIM host. count: the room, then the entries. 29: they do not fit;
 * 32: the last function had no address and is left out. */
RM_API RM_STATUS RM_ListAllDeadNicPorts(HBA_NAME host, RM_DEAD_NIC_PORT* ports, uint32_t* count);
RM_API RM_STATUS RM_ListDeadNicPorts(RM_DEAD_NIC_PORT* ports, uint32_t* count);

/* 4: no record; 9 for the ports of this host, none of which is a target. */
RM_API RM_STATUS RM_GetComstarPortStatistics(HBA_NAME host, HBA_NAME port, RM_ComstarPortStats* statistics);

/* ---- The same for ports of this host ---- */

RM_API RM_STATUS LRM_CNA_GetEventLog(HBA_NAME port, _RM_CNA_EVENT_LOG* log);
RM_API RM_STATUS LRM_CNA_ClearEventLog(HBA_NAME port);
RM_API RM_STATUS LRM_SetPhyPortSpeedSettings(HBA_NAME port, const char* speed, RM_PHY_SPEED_MODE mode,
                                             int32_t cableLength);
RM_API RM_STATUS LRM_GetPortState(HBA_NAME port, RM_AttributeBlock* block, int32_t size);
RM_API RM_STATUS LRM_EraseAdapterConfig(HBA_NAME port, int32_t kind, uint32_t unused);
RM_API RM_STATUS LRM_GetVirtualFunctionList(HBA_NAME port, RM_VF_LIST* list);
RM_API RM_STATUS LRM_GetVirtualFunctionProperties(HBA_NAME port, HBA_NAME address, RM_VF_PROPERTIES* properties);
RM_API RM_STATUS LRM_GetComstarPortStatistics(HBA_NAME port, RM_ComstarPortStats* statistics);

#endif
