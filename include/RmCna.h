/* Settings and state of converged adapters. */
#ifndef RM_CNA_H
#define RM_CNA_H

#include "RmTypes.h"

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

/* Statistics of a COMSTAR target port. */
typedef struct RM_ComstarPortStats {
    uint8_t first;
    uint8_t reserved[7];
    uint64_t groupOne[16];
    uint64_t groupTwo[16];
    uint64_t totals[7];
    uint32_t counters[16];
} RM_ComstarPortStats;

static_assert(sizeof(RM_ComstarPortStats) == 384, "travels between hosts");

/* ---- Data centre bridging. "Spare" words are 0 and stay as they are. ---- */

/* Which of a port's values a reading call returns. */
enum RM_CeeSelector {
    CEE_OPERATIONAL = 0,  /* in force after negotiation with the link partner */
    CEE_ADMINISTERED = 1, /* configured on the port */
    CEE_THIRD = 2,        /* congestion notification alone has such values */
};

enum RM_CeeFeatureId { CEE_PFC = 0, CEE_PRIORITY_GROUPS = 1, CEE_APPLICATIONS = 2, CEE_QCN = 3 };

typedef struct RM_CEE_FEATURE {
    uint32_t nFeatureId; /* RM_CeeFeatureId */
    uint32_t bEnabled;
    uint32_t bWilling; /* to take over the link partner's configuration */
    uint32_t bAdvertise;
    uint32_t bError; /* of the negotiation; this and the next for operational values only */
    uint32_t bSync;
} RM_CEE_FEATURE;

/* What the port transmits by LLDP. */
typedef struct RM_CEE_LLDP {
    uint32_t TxState;
    uint32_t RxState;
    uint32_t PortDescriptionTLV;
    uint32_t SystemDescriptionTLV;
    uint32_t SystemNameTLV;
    uint32_t SystemCapabilitiesTLV;
    uint32_t spare[4];
} RM_CEE_LLDP;

typedef struct RM_CEE_DCBX {
    uint32_t DCBXState; /* CEE_NO_DCB: the port has none */
    uint32_t OperatingVersion;
    uint32_t MaxVersion;
    uint32_t DCBXMode;
    uint32_t spare[2];
} RM_CEE_DCBX;

#define CEE_NO_DCB 0xFFFFFFFFu

/* Flow control by priority. In bitmaps of priorities bit n stands for priority n. */
typedef struct RM_CEE_PFC {
    uint32_t PriorityBitMap;
    RM_CEE_FEATURE feature;
    uint32_t spare[8];
} RM_CEE_PFC;

#define CEE_PRIORITY_GROUP_COUNT 8

typedef struct RM_CEE_PG_SETTINGS {
    RM_CEE_FEATURE feature;
    uint32_t spare[4];
    uint32_t Bandwidth[CEE_PRIORITY_GROUP_COUNT]; /* percent */
    uint32_t PriorityMembership[CEE_PRIORITY_GROUP_COUNT];
    uint32_t NumPGSupported;
    uint32_t PG15PriorityMembership; /* of the group without a limit */
    uint32_t spare2[3];
} RM_CEE_PG_SETTINGS;

typedef struct RM_CEE_APP_ENTRY {
    uint32_t ProtocolSelector; /* 0 Ethertype, 1 TCP or UDP port */
    uint32_t ProtocolID;       /* 0 ends the list */
    uint32_t OUI;
    uint32_t PriorityBitMap;
} RM_CEE_APP_ENTRY;

typedef struct RM_CEE_APP_TLV {
    RM_CEE_FEATURE feature;
    uint32_t spare[4];
    RM_CEE_APP_ENTRY entries[15];
    uint32_t spare2[4];
} RM_CEE_APP_TLV;

typedef struct RM_CEE_PARAMS {
    RM_CEE_LLDP lldp;
    RM_CEE_DCBX dcbx;
    RM_CEE_PFC pfcAdministered;
    RM_CEE_PFC pfcThird;
    RM_CEE_PFC pfcOperational;
    RM_CEE_PG_SETTINGS pgOperational;
    RM_CEE_PG_SETTINGS pgThird;
    RM_CEE_PG_SETTINGS pgAdministered;
    RM_CEE_APP_TLV tlvOperational;
    RM_CEE_APP_TLV tlvThird;
    RM_CEE_APP_TLV tlvAdministered;
    uint32_t defaults; /* 1: asks for the port's default settings */
    uint32_t spare[3];
} RM_CEE_PARAMS;

static_assert(sizeof(RM_CEE_LLDP) == 40 && sizeof(RM_CEE_DCBX) == 24 && sizeof(RM_CEE_PFC) == 60,
              "travels between hosts");
static_assert(sizeof(RM_CEE_PG_SETTINGS) == 124 && sizeof(RM_CEE_APP_TLV) == 296, "travels between hosts");
static_assert(sizeof(RM_CEE_PARAMS) == 1520 && offsetof(RM_CEE_PARAMS, defaults) == 1504, "travels between hosts");

/* Congestion notification. */
typedef struct RM_QCN_SETTING {
    uint32_t spare;
    RM_CEE_FEATURE feature;
    uint32_t spare2[4];
    uint32_t CNPVBitMap;  /* priorities with congestion notification */
    uint32_t ReadyBitMap; /* priorities that are ready for it */
    uint32_t spare3[4];
} RM_QCN_SETTING;

typedef struct RM_QCN_PARAMS {
    uint32_t version; /* 1 */
    RM_QCN_SETTING administered;
    RM_QCN_SETTING third;
    RM_QCN_SETTING operational;
    uint32_t defaults; /* 1: asks for the port's default settings */
    uint32_t spare[4];
} RM_QCN_PARAMS;

static_assert(sizeof(RM_QCN_SETTING) == 68 && sizeof(RM_QCN_PARAMS) == 228, "travels between hosts");

/* ---- Forwarders between Ethernet and Fibre Channel (FCF) ---- */

enum RM_FcfConnectFlag { FCF_CONNECT_FABRIC_NAME = 0x08, FCF_CONNECT_SWITCH_NAME = 0x10 };

/* Where a port logs in; a name of eight 0xFF bytes means any. */
typedef struct RM_FCF_CONNECT_ENTRY {
    uint32_t flags; /* RM_FcfConnectFlag: the names that are given */
    uint16_t vlan_id;
    uint8_t spare[2];
    HBA_NAME fabric_name;
    HBA_NAME switch_name;
    uint8_t spare2[4];
} RM_FCF_CONNECT_ENTRY;

typedef struct RM_FCF_CONNECT_LIST {
    uint8_t version; /* 1 */
    uint8_t numberOfEntries;
    uint8_t maxNumOfEntries;
    uint8_t spare;
    RM_FCF_CONNECT_ENTRY entries[];
} RM_FCF_CONNECT_LIST;

/* A forwarder that the port has discovered. */
typedef struct RM_FCF_ENTRY {
    HBA_NAME fabric_name;
    HBA_NAME switch_name;
    uint8_t Mac[6];
    uint16_t State;
    uint8_t data[512]; /* as the driver reports it */
    uint8_t FCMap[3];
    uint8_t spare;
    uint32_t LKA_Period; /* between signs of life */
    uint8_t spare2[2];
    uint16_t Priority;
    uint8_t spare3[4];
} RM_FCF_ENTRY;

typedef struct RM_FCF_LIST {
    uint32_t count; /* in: room; out: entries */
    uint32_t ActiveFCFs;
    RM_FCF_ENTRY entries[];
} RM_FCF_LIST;

static_assert(sizeof(RM_FCF_CONNECT_ENTRY) == 28 && offsetof(RM_FCF_CONNECT_LIST, entries) == 4,
              "travels between hosts");
static_assert(sizeof(RM_FCF_ENTRY) == 552 && offsetof(RM_FCF_ENTRY, Priority) == 546, "travels between hosts");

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

/* ---- Profiles of ports and functions ---- */

enum RM_CnaFunctionFlag {
    FUNCTION_NIC_AVAILABLE = 0x01,
    FUNCTION_ROCE_AVAILABLE = 0x02,
    FUNCTION_ISCSI_AVAILABLE = 0x04,
    FUNCTION_FCOE_AVAILABLE = 0x08,
    FUNCTION_MAY_BE_OFF = 0x10,
    SRIOV_Enabled = 0x20,
};

typedef struct RM_FUNCTION_CONFIG {
    int32_t protocol; /* 0 none, 1 NIC, 2 iSCSI, 3 FCoE, 4 NIC with RoCE; -1 to leave the function alone */
    uint8_t flags;    /* RM_CnaFunctionFlag */
    uint8_t reserved[3];
    uint32_t functionNumber;
    uint8_t mac[6];
    uint8_t reserved2[2];
} RM_FUNCTION_CONFIG;

#define ADAPTER_CONFIG_MAX_PORTS 16
#define ADAPTER_CONFIG_MAX_FUNCTIONS 16

typedef struct RM_PORT_CONFIG {
    int32_t mcType; /* multichannel mode; -1 to leave it alone */
    uint32_t functionCount;
    struct {
        RM_FUNCTION_CONFIG Function[ADAPTER_CONFIG_MAX_FUNCTIONS];
    } funcConfig;
    uint8_t portNumber;
    uint8_t reserved[3];
} RM_PORT_CONFIG;

typedef struct RM_PROFILE_CONFIG {
    int32_t profileId; /* -1 to leave it alone */
    uint32_t flags;
    struct {
        uint32_t count;
        RM_PORT_CONFIG Port[ADAPTER_CONFIG_MAX_PORTS];
    } PortList;
} RM_PROFILE_CONFIG;

typedef struct RM_ADAPTER_CONFIG_INFO {
    uint32_t version; /* 5 */
    uint32_t portNodes;
    uint32_t portCount; /* the same number; remote requests go by this one */
    uint32_t MaxFCoEPFCount;
    uint32_t MaxiSCSIPFCount;
    uint32_t capabilities;
    uint32_t reserved[64];
    uint32_t rebootRequired;
    RM_PROFILE_CONFIG Active;
    RM_PROFILE_CONFIG Configured; /* in force after the next reboot */
} RM_ADAPTER_CONFIG_INFO;

static_assert(sizeof(RM_FUNCTION_CONFIG) == 20 && sizeof(RM_PORT_CONFIG) == 332, "travels between hosts");
static_assert(sizeof(RM_ADAPTER_CONFIG_INFO) == 10932 && offsetof(RM_ADAPTER_CONFIG_INFO, Active) == 284 &&
                  offsetof(RM_ADAPTER_CONFIG_INFO, Configured) == 5608,
              "travels between hosts");

#endif
