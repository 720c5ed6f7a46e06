/* Parameters of drivers and firmware, and what a port reports of its trunk and its transceivers. */
#ifndef RM_PARAMS_H
#define RM_PARAMS_H

#include "RmTypes.h"

/* A firmware parameter. */
typedef struct RM_FwParam {
    char name[24];
    int32_t minimum;
    int32_t maximum;
    int32_t defaultValue;
    int32_t value;
    uint32_t activation;
    int32_t status; /* of reading this parameter */
    char text[80];
} RM_FwParam;

static_assert(sizeof(RM_FwParam) == 128, "travels between hosts");

/* What RM_GetDriverType tells. Other hosts have further ones. */
enum RM_DriverType {
    SOLARIS_FRFC = 3,
    LINUX_UP_TO_7 = 4,
    LINUX_FROM_8 = 5,
    SOLARIS_INITIATOR = 6,
    VMWARE_7 = 7,
    VMWARE_8 = 8,
    SOLARIS_TARGET = 9,
    VMWARE_13 = 13,
};

/* A driver parameter. */
typedef struct RM_DriverParam {
    char name[32];
    uint32_t low;
    uint32_t high;
    uint32_t defaultValue;
    uint32_t current;
    uint16_t flags;
    uint16_t activation; /* what makes a change take effect; see RM_ParamActivation */
    char help[80];
} RM_DriverParam;

static_assert(sizeof(RM_DriverParam) == 132, "travels between hosts");

enum RM_ParamFlag {
    PARAM_OFFERED = 0x1,
    PARAM_EXCLUDED = 0x2,
    PARAM_PER_PORT = 0x4,
    PARAM_GLOBAL = 0x8,
};

/* When a change takes effect. */
enum RM_ParamActivation {
    PARAM_ACTIVATION_UNKNOWN = 0,
    PARAM_AT_ONCE = 1,
    PARAM_AFTER_REBOOT = 3,
    PARAM_AFTER_RELOAD = 4, /* of the driver */
    PARAM_AFTER_RESET = 5,  /* of the port */
};

enum RM_SetParamFlag {
    SET_PARAM_PERMANENT = 0x1, /* into the driver's configuration file too */
    SET_PARAM_GLOBAL = 0x2,    /* for all adapters */
};

#define MAX_DRIVER_PARAMS 160

/* The trunk of an adapter's ports. */
enum RM_TrunkMode { TRUNK_NONE = 0, TRUNK_TWO_LINKS = 1, TRUNK_FOUR_LINKS = 2 };
#define TRUNK_INFO_WITH_LINK_MAP 2 /* as a version */
#define TRUNK_MAX_LINKS 4

typedef struct RM_TrunkEntry {
    uint8_t links; /* bits 0-3: the links of the trunk; bits 4-7: those of them that are up */
    uint8_t reserved;
    uint16_t speed; /* see mapTrunkSpeed */
} RM_TrunkEntry;

typedef struct RM_TRUNK_INFO {
    uint32_t version; /* in: 2 asks for the link map */
    uint32_t portCount;
    uint32_t linkCount;
    uint32_t trunkMode;
    uint32_t configuredTrunkMode;
    uint32_t inSync;
    uint32_t trunkCount;
    RM_TrunkEntry trunks[4];
    uint8_t linkMap[4][4];
    uint8_t reserved[16];
} RM_TRUNK_INFO;

static_assert(sizeof(RM_TRUNK_INFO) == 76, "travels between hosts");

/* What the pages of a transceiver mean. A field is written only when the flag for it is set. */
typedef struct RM_SFF_SUMMARY {
    uint8_t SerialIdValid;    /* Identifier to Wavelength */
    uint8_t DiagnosticsValid; /* Temperature to RxPower */
    uint8_t VendorValid;      /* VendorOui to DateCode */
    uint8_t Qsfp;
    uint8_t Identifier;
    uint8_t ExtIdentifier;
    uint8_t Connector;
    uint8_t FcSpeeds;    /* not of a QSFP */
    uint16_t Wavelength; /* nm */
    uint8_t reserved[2];
    float Temperature;   /* degrees Celsius */
    float Vcc;           /* V */
    float TxBiasCurrent; /* mA */
    float TxPower;       /* mW; not of a QSFP */
    float RxPower;       /* mW */
    uint8_t VendorOui[3];
    uint8_t reserved2;
    char VendorName[18];
    char VendorPN[18];
    char VendorRev[6];
    char VendorSN[18];
    char DateCode[9];
    uint8_t reserved3[259];
} RM_SFF_SUMMARY;

#define SFF_PAGE_SIZE 256
#define SFF_DATA_VERSION 2

/* The pages as SFF-8472 and SFF-8636 lay them out, with wavelength, thresholds and readings in host order. */
typedef struct RM_SFF_DATA {
    uint32_t version;
    uint32_t reserved;
    uint8_t pageA0[SFF_PAGE_SIZE];
    uint8_t reserved2[32];
    uint8_t pageA2[SFF_PAGE_SIZE];
    uint8_t reserved3[32];
    RM_SFF_SUMMARY summary;
} RM_SFF_DATA;

static_assert(sizeof(RM_SFF_DATA) == 948 && offsetof(RM_SFF_DATA, summary) == 584 &&
                  offsetof(RM_SFF_SUMMARY, DateCode) == 96,
              "travels between hosts");

/* The transceivers of a trunk. */
typedef struct RM_TRUNKED_SFF_DATA {
    uint32_t laneCount;
    RM_SFF_DATA lanes[TRUNK_MAX_LINKS]; /* the caller needs room for the lanes of the trunk only */
} RM_TRUNKED_SFF_DATA;

/* Priority levels that the fabric offers. */
typedef struct _RM_PRIORITY_LEVEL_LIST {
    uint32_t driverValue; /* of the driver parameter; 0 without it */
    uint32_t levelCount;
    uint8_t reserved[8];
    uint16_t levels[3];
    uint8_t reserved2[2];
} _RM_PRIORITY_LEVEL_LIST;

static_assert(offsetof(_RM_PRIORITY_LEVEL_LIST, levels) == 16, "travels between hosts");

/* ---- Parameters of the firmware and of the driver ---- */

/* All of a port, at most nine. A value counts only when the status of its record is 0; another host does not send that
 * status, so clear the records first. */
RM_API RM_STATUS RM_GetFwParams(HBA_NAME host, HBA_NAME port, RM_FwParam* params, uint32_t* count);
/* By name and value; tells in the record what activates the change. */
RM_API RM_STATUS RM_SetFwParam(HBA_NAME host, HBA_NAME port, RM_FwParam* param);
/* mode 0 reads the 48 bytes. 2 for another host. */
RM_API RM_STATUS RM_GetCongestStats(HBA_NAME host, HBA_NAME port, void* buffer, uint32_t* size, uint8_t mode);
/* Those of one port, and those of all adapters. */
RM_API RM_STATUS RM_GetDriverParams(HBA_NAME host, HBA_NAME port, RM_DriverParam* params, uint32_t* count);
RM_API RM_STATUS RM_GetDriverParamsGlobal(HBA_NAME host, HBA_NAME port, RM_DriverParam* params, uint32_t* count);
/* request: "name=value"; flags: SET_PARAM_* */
RM_API RM_STATUS RM_SetDriverParam(HBA_NAME host, HBA_NAME port, const char* request, int flags);

/* The same for the ports of this host. */
RM_API RM_STATUS LRM_GetFwParams(HBA_NAME port, RM_FwParam* params, uint32_t* count);
RM_API RM_STATUS LRM_SetFwParam(HBA_NAME port, RM_FwParam* param);
RM_API RM_STATUS LRM_GetCongestStats(HBA_NAME port, void* buffer, uint32_t* size, uint8_t mode);
RM_API RM_STATUS LRM_GetDriverParams(HBA_NAME port, RM_DriverParam* params, uint32_t* count);
RM_API RM_STATUS LRM_GetDriverParamsGlobal(HBA_NAME port, RM_DriverParam* params, uint32_t* count);
RM_API RM_STATUS LRM_SetDriverParam(HBA_NAME port, const char* request, int flags);

/* ---- Trunks and transceivers ---- */

/* Of the port's adapter. 251: it is of a family without trunks, 14: its firmware knows none. An RM_TrunkMode comes into
 * force with the next reset; 870: it is set already, 64: the port is busy. */
RM_API RM_STATUS RM_SetTrunkMode(HBA_NAME host, HBA_NAME port, int mode);
RM_API RM_STATUS RM_GetTrunkInfo(HBA_NAME host, HBA_NAME port, RM_TRUNK_INFO* info);
RM_API uint32_t mapTrunkSpeed(uint32_t code); /* Gbit/s; 0 for an unknown code */

/* Clear the record first; size is its room. 0 also when one page is missing: see the flags of the summary. 251: the
 * port tells nothing of its transceiver, 118: it is trunked, 29 (1 for another host): too little room, 1: there is
 * none. */
RM_API RM_STATUS RM_GetSffData(HBA_NAME host, HBA_NAME port, RM_SFF_DATA* data, uint32_t* size);
/* One record for each lane of the port's trunk, which RM_GetTrunkInfo has described. The caller sets laneCount, and
 * size to the room in bytes; another host tells the count itself. The record of a lane that cannot be read is zeros;
 * the call fails only when all are, or when the adapter does not tell which lanes are the port's (1). 4: no lane, or
 * more than a trunk has. */
RM_API RM_STATUS RM_GetTrunkedSffData(HBA_NAME host, HBA_NAME port, const RM_TRUNK_INFO* trunk,
                                      RM_TRUNKED_SFF_DATA* data, uint32_t* size);

/* The id of the adapter's flash chip. 2 for another host, 64: the port is busy. */
RM_API RM_STATUS RM_GetFlashPart(HBA_NAME host, HBA_NAME port, int32_t* id);

/* The same for the ports of this host. */
RM_API RM_STATUS LRM_SetTrunkMode(HBA_NAME port, int mode);
RM_API RM_STATUS LRM_GetTrunkInfo(HBA_NAME port, RM_TRUNK_INFO* info);
RM_API RM_STATUS LRM_GetSffData(HBA_NAME port, RM_SFF_DATA* data, uint32_t* size);
RM_API RM_STATUS LRM_GetTrunkedSffData(HBA_NAME port, const RM_TRUNK_INFO* trunk, RM_TRUNKED_SFF_DATA* data,
                                       uint32_t* size);
RM_API RM_STATUS LRM_GetFlashPart(HBA_NAME port, int32_t* id);

#endif
