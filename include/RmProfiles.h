/* Which functions the ports of a converged adapter have: profiles, link configurations and personalities. What is
 * "configured" comes into force with the next reboot. */
#ifndef RM_PROFILES_H
#define RM_PROFILES_H

#include "RmChannels.h"

/* ---- Ports and functions ---- */

enum RM_FunctionProtocol {
    PROTOCOL_NONE = 0,
    PROTOCOL_NIC = 1,
    PROTOCOL_ISCSI = 2,
    PROTOCOL_FCOE = 3,
    PROTOCOL_ROCE = 4
};

enum RM_CnaFunctionFlag {
    FUNCTION_NIC_AVAILABLE = 0x01,
    FUNCTION_ROCE_AVAILABLE = 0x02,
    FUNCTION_ISCSI_AVAILABLE = 0x04,
    FUNCTION_FCOE_AVAILABLE = 0x08,
    FUNCTION_MAY_BE_OFF = 0x10,
    SRIOV_Enabled = 0x20,
};

typedef struct RM_FUNCTION_CONFIG {
    int32_t protocol; /* RM_FunctionProtocol; -1 to leave the function alone */
    uint8_t flags;    /* RM_CnaFunctionFlag */
    uint8_t reserved[3];
    uint32_t functionNumber;
    uint8_t mac[6];
    uint8_t reserved2[2];
} RM_FUNCTION_CONFIG;

#define ADAPTER_CONFIG_MAX_PORTS 16
#define ADAPTER_CONFIG_MAX_FUNCTIONS 16

typedef struct RM_PORT_CONFIG {
    int32_t mcType; /* RM_ChannelMode; -1 to leave it alone */
    uint32_t functionCount;
    struct {
        RM_FUNCTION_CONFIG Function[ADAPTER_CONFIG_MAX_FUNCTIONS];
    } funcConfig;
    uint8_t portNumber;
    uint8_t reserved[3];
} RM_PORT_CONFIG;

enum RM_ProfileConfigFlag {
    PROFILE_SRIOV_ENABLED = 0x0001,  /* on the first NIC function of every port that has one */
    PROFILE_FRONT_END_FLAG = 0x0002, /* only the front end knows its meaning */
    PROFILE_MAX_FUNCTIONS = 0x00FC,  /* a number, as the next; 0 when it cannot be set */
    PROFILE_IPL_MAX_FUNCTIONS = 0x3F00,
    PROFILE_SRIOV_MIXED = 0x4000, /* on some of them */
};

typedef struct RM_PROFILE_CONFIG {
    int32_t profileId; /* -1 to leave it alone */
    uint32_t flags;    /* RM_ProfileConfigFlag */
    struct {
        uint32_t count;
        RM_PORT_CONFIG Port[ADAPTER_CONFIG_MAX_PORTS];
    } PortList;
} RM_PROFILE_CONFIG;

enum RM_AdapterConfigCapability {
    CONFIG_REBOOT_REQUIRED = 0x01,
    CONFIG_STORAGE = 0x02,               /* a port can have storage functions */
    CONFIG_CONCURRENT_STORAGE = 0x04,    /* those of both protocols at once */
    CONFIG_TWO_STORAGE_FUNCTIONS = 0x08, /* two of either protocol */
    CONFIG_FRONT_END_FLAG_1 = 0x10,      /* only the front end knows the meaning of these two */
    CONFIG_FRONT_END_FLAG_2 = 0x20,
    CONFIG_ROCE = 0x40,
};

#define PROTOCOL_LIMIT_COUNT 32

typedef struct RM_ADAPTER_CONFIG_INFO {
    uint32_t version; /* 5 */
    uint32_t portNodes;
    uint32_t portCount; /* the same number; remote requests go by this one */
    uint32_t MaxFCoEPFCount;
    uint32_t MaxiSCSIPFCount;
    uint32_t capabilities; /* RM_AdapterConfigCapability */
    struct {
        uint32_t key;                       /* RM_FunctionProtocol; 0: the pair is not used */
        uint32_t value;                     /* the most functions with it */
    } protocolLimits[PROTOCOL_LIMIT_COUNT]; /* no call fills them */
    uint32_t rebootRequired;
    RM_PROFILE_CONFIG Active;
    RM_PROFILE_CONFIG Configured; /* in force after the next reboot */
} RM_ADAPTER_CONFIG_INFO;

static_assert(sizeof(RM_FUNCTION_CONFIG) == 20 && sizeof(RM_PORT_CONFIG) == 332, "travels between hosts");
static_assert(sizeof(RM_ADAPTER_CONFIG_INFO) == 10932 && offsetof(RM_ADAPTER_CONFIG_INFO, Active) == 284 &&
                  offsetof(RM_ADAPTER_CONFIG_INFO, Configured) == 5608,
              "travels between hosts");

/* ---- Link configurations ---- */

typedef struct RM_LINK_CONFIG_ENTRY {
    uint32_t id;
    char description[32];
} RM_LINK_CONFIG_ENTRY;

#define LINK_CONFIGS_OF_AN_ADAPTER 32

typedef struct RM_LINK_RECONFIG_INFO {
    uint32_t activeId;
    uint32_t configuredId;
    uint32_t count;
    RM_LINK_CONFIG_ENTRY entries[LINK_CONFIGS_OF_AN_ADAPTER];
} RM_LINK_RECONFIG_INFO;

static_assert(sizeof(RM_LINK_RECONFIG_INFO) == 1164, "travels between hosts");

/* ---- Profiles that an adapter offers ---- */

enum RM_ProfileFlag { PROFILE_OFFERS_ROCE = 0x1, PROFILE_NIC_ONLY = 0x2 };

typedef struct RM_PROFILE_ENTRY {
    uint32_t id;
    char description[64];
    uint32_t flags; /* RM_ProfileFlag */
} RM_PROFILE_ENTRY;

typedef struct RM_PROFILE_LIST {
    uint32_t activeProfile;
    uint32_t configuredProfile;
    uint32_t count; /* in: room; out: entries, or with status 7 what is needed */
    RM_PROFILE_ENTRY entries[];
} RM_PROFILE_LIST;

/* The functions that are wanted on each port. */
typedef struct RM_PORT_PROTOCOLS {
    uint32_t portCount;
    struct {
        uint32_t functionCount;
        uint32_t protocols[ADAPTER_CONFIG_MAX_FUNCTIONS]; /* RM_FunctionProtocol */
    } ports[ADAPTER_CONFIG_MAX_PORTS];
} RM_PORT_PROTOCOLS;

static_assert(sizeof(RM_PROFILE_ENTRY) == 72 && sizeof(RM_PORT_PROTOCOLS) == 1092, "travels between hosts");

/* ---- Personalities ---- */

typedef struct RM_PersonalityInfo {
    uint32_t NumberOfEntries; /* in: room; out: names, or with status 7 what is needed */
    uint32_t CurrentPersonalityInd;
    uint32_t ConfigPersonalityInd;
    uint32_t spare;
    char names[][64];
} RM_PersonalityInfo;

static_assert(offsetof(RM_PersonalityInfo, names) == 16, "a caller's format");

/* ---- Calls, for the adapter of the port. The records are the caller's. 4: no record. ---- */

RM_API RM_STATUS RM_GetAdapterPortConfig(HBA_NAME host, HBA_NAME port, RM_ADAPTER_CONFIG_INFO* config);
/* Writes the configured profile, and corrects in the record what the adapter has to have otherwise. 251: the adapter
 * lacks the channel mode, 710: a port is too slow for channels. */
RM_API RM_STATUS RM_SetAdapterPortConfig(HBA_NAME host, HBA_NAME port, RM_ADAPTER_CONFIG_INFO* config);
RM_API RM_STATUS RM_SetAdapterPortConfigDefaults(HBA_NAME host, HBA_NAME port);
/* How many PCI functions the adapter shows: 8, all that it has, or -1 for the default; else 4. 2: it cannot be set. */
RM_API RM_STATUS RM_SetAriFuncs(HBA_NAME host, HBA_NAME port, int32_t count);

/* 251: the adapter has no link configurations. */
RM_API RM_STATUS RM_GetPortLinkReConfigInfo(HBA_NAME host, HBA_NAME port, RM_LINK_RECONFIG_INFO* info);
/* With factoryDefaults the id does not count; else 4 for one that is not listed. */
RM_API RM_STATUS RM_SetPortLinkReConfigInfo(HBA_NAME host, HBA_NAME port, uint32_t id, uint8_t factoryDefaults);

RM_API RM_STATUS RM_ListProfiles(HBA_NAME host, HBA_NAME port, RM_PROFILE_LIST* list);
/* Configures the first profile that fits the mix (251: none does); without a mix that of the id (1: there is none). */
RM_API RM_STATUS RM_SetPortProtocols(HBA_NAME host, HBA_NAME port, const RM_PORT_PROTOCOLS* mix, uint32_t profileId);

RM_API RM_STATUS RM_GetAdapterPersonalityInfo(HBA_NAME host, HBA_NAME port, RM_PersonalityInfo* info);
/* 320: the adapter has no such personality. */
RM_API RM_STATUS RM_ChangeAdapterPersonality(HBA_NAME host, HBA_NAME port, const char* name);

/* ---- The same for ports of this host ---- */

RM_API RM_STATUS LRM_GetAdapterPortConfig(HBA_NAME port, RM_ADAPTER_CONFIG_INFO* config);
RM_API RM_STATUS LRM_SetAdapterPortConfig(HBA_NAME port, RM_ADAPTER_CONFIG_INFO* config);
RM_API RM_STATUS LRM_SetAdapterPortConfigDefaults(HBA_NAME port);
RM_API RM_STATUS LRM_SetAriFuncs(HBA_NAME port, int32_t count);
RM_API RM_STATUS LRM_GetPortLinkReConfigInfo(HBA_NAME port, RM_LINK_RECONFIG_INFO* info);
RM_API RM_STATUS LRM_SetPortLinkReConfigInfo(HBA_NAME port, uint32_t id, uint8_t factoryDefaults);
RM_API RM_STATUS LRM_ListProfiles(HBA_NAME port, RM_PROFILE_LIST* list);
RM_API RM_STATUS LRM_SetPortProtocols(HBA_NAME port, const RM_PORT_PROTOCOLS* mix, uint32_t profileId);
RM_API RM_STATUS LRM_GetAdapterPersonalityInfo(HBA_NAME port, RM_PersonalityInfo* info);
RM_API RM_STATUS LRM_ChangeAdapterPersonality(HBA_NAME port, const char* name);

#endif
