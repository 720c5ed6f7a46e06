/**
 * @file
 * The functions (NIC, iSCSI, FCoE, RoCE) of a converged adapter: its profiles, link configurations and personalities.
 *
 * The settings belong to the whole adapter of the port. A "configured" setting takes effect after the next reboot of
 * the host.
 *
 * These functions support ports of remote hosts. They fail for every port of this host, because the management service
 * for converged adapters does not exist on this platform.
 *
 * Parameters that the functions share:
 * - `host` is the address of a host (see RmHost.h). All zeros mean this host.
 * - `port` is the WWPN of a port. A port of this host is found by its WWPN alone, whatever `host` is.
 */
#ifndef RM_PROFILES_H
#define RM_PROFILES_H

#include "RmChannels.h"

/* ---- Ports and functions ---- */

/* The protocol of a function. */
enum RM_FunctionProtocol {
    PROTOCOL_NONE = 0,
    PROTOCOL_NIC = 1,
    PROTOCOL_ISCSI = 2,
    PROTOCOL_FCOE = 3,
    PROTOCOL_ROCE = 4
};

/* Flags of a function. The first five tell what the function can be changed to. */
enum RM_CnaFunctionFlag {
    FUNCTION_NIC_AVAILABLE = 0x01,
    FUNCTION_ROCE_AVAILABLE = 0x02,
    FUNCTION_ISCSI_AVAILABLE = 0x04,
    FUNCTION_FCOE_AVAILABLE = 0x08,
    FUNCTION_MAY_BE_OFF = 0x10,
    SRIOV_Enabled = 0x20,
};

typedef struct RM_FUNCTION_CONFIG {
    int32_t protocol; /* a value of RM_FunctionProtocol; a change ignores the function if this is -1 */
    uint8_t flags;    /* flags of RM_CnaFunctionFlag */
    uint8_t reserved[3];
    uint32_t functionNumber;
    uint8_t mac[6];
    uint8_t reserved2[2];
} RM_FUNCTION_CONFIG;

#define ADAPTER_CONFIG_MAX_PORTS 16
#define ADAPTER_CONFIG_MAX_FUNCTIONS 16

typedef struct RM_PORT_CONFIG {
    int32_t mcType; /* a value of RM_ChannelMode (RmChannels.h); -1 in a change keeps the present mode */
    uint32_t functionCount;
    struct {
        RM_FUNCTION_CONFIG Function[ADAPTER_CONFIG_MAX_FUNCTIONS];
    } funcConfig;
    uint8_t portNumber;
    uint8_t reserved[3];
} RM_PORT_CONFIG;

enum RM_ProfileConfigFlag {
    PROFILE_SRIOV_ENABLED = 0x0001,     /* SR-IOV is on for the first function of every port where this is a NIC */
    PROFILE_FRONT_END_FLAG = 0x0002,    /* the front end defines the meaning */
    PROFILE_MAX_FUNCTIONS = 0x00FC,     /* these bits hold a number of functions, or 0 if it cannot be changed */
    PROFILE_IPL_MAX_FUNCTIONS = 0x3F00, /* these bits hold the largest possible number of functions */
    PROFILE_SRIOV_MIXED = 0x4000,       /* SR-IOV is on for some of these functions, and off for others */
};

typedef struct RM_PROFILE_CONFIG {
    int32_t profileId; /* -1 in a change keeps the present profile */
    uint32_t flags;    /* flags of RM_ProfileConfigFlag */
    struct {
        uint32_t count;
        RM_PORT_CONFIG Port[ADAPTER_CONFIG_MAX_PORTS];
    } PortList;
} RM_PROFILE_CONFIG;

enum RM_AdapterConfigCapability {
    CONFIG_REBOOT_REQUIRED = 0x01,
    CONFIG_STORAGE = 0x02,               /* a port can have iSCSI or FCoE functions */
    CONFIG_CONCURRENT_STORAGE = 0x04,    /* a port can have iSCSI and FCoE functions at the same time */
    CONFIG_TWO_STORAGE_FUNCTIONS = 0x08, /* a port can have two functions of the same storage protocol */
    CONFIG_FRONT_END_FLAG_1 = 0x10,      /* the front end defines the meaning of this flag and the next */
    CONFIG_FRONT_END_FLAG_2 = 0x20,
    CONFIG_ROCE = 0x40,
};

#define PROTOCOL_LIMIT_COUNT 32

typedef struct RM_ADAPTER_CONFIG_INFO {
    uint32_t version; /* 5 from this host; older hosts report smaller versions */
    uint32_t portNodes;
    uint32_t portCount; /* the same number as portNodes */
    uint32_t MaxFCoEPFCount;
    uint32_t MaxiSCSIPFCount;
    uint32_t capabilities; /* flags of RM_AdapterConfigCapability */
    struct {
        uint32_t key;                       /* a value of RM_FunctionProtocol, or 0 if the entry is not used */
        uint32_t value;                     /* the largest number of functions with this protocol */
    } protocolLimits[PROTOCOL_LIMIT_COUNT]; /* no function of the library fills them in */
    uint32_t rebootRequired;
    RM_PROFILE_CONFIG Active;
    RM_PROFILE_CONFIG Configured; /* the configuration after the next reboot */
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

/* ---- Profiles ---- */

enum RM_ProfileFlag { PROFILE_OFFERS_ROCE = 0x1, PROFILE_NIC_ONLY = 0x2 };

typedef struct RM_PROFILE_ENTRY {
    uint32_t id;
    char description[64];
    uint32_t flags; /* flags of RM_ProfileFlag */
} RM_PROFILE_ENTRY;

typedef struct RM_PROFILE_LIST {
    uint32_t activeProfile;
    uint32_t configuredProfile;
    uint32_t count; /* see RM_ListProfiles() */
    RM_PROFILE_ENTRY entries[];
} RM_PROFILE_LIST;

/* The protocols that the functions of each port are to have. */
typedef struct RM_PORT_PROTOCOLS {
    uint32_t portCount;
    struct {
        uint32_t functionCount;
        uint32_t protocols[ADAPTER_CONFIG_MAX_FUNCTIONS]; /* values of RM_FunctionProtocol */
    } ports[ADAPTER_CONFIG_MAX_PORTS];
} RM_PORT_PROTOCOLS;

static_assert(sizeof(RM_PROFILE_ENTRY) == 72 && sizeof(RM_PORT_PROTOCOLS) == 1092, "travels between hosts");

/* ---- Personalities ---- */

typedef struct RM_PersonalityInfo {
    uint32_t NumberOfEntries; /* see RM_GetAdapterPersonalityInfo() */
    uint32_t CurrentPersonalityInd;
    uint32_t ConfigPersonalityInd;
    uint32_t spare;
    char names[][64];
} RM_PersonalityInfo;

static_assert(offsetof(RM_PersonalityInfo, names) == 16, "a caller's format");

/* ---- Functions for profiles ---- */

/**
 * Reads the ports and functions of an adapter: as they are now, and as they will be after the next reboot.
 *
 * @return RM_STATUS_OK if the configuration has been read;
 *         RM_STATUS_ERROR_INVALID_ARG if `config` is null;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetAdapterPortConfig(HBA_NAME host, HBA_NAME port, RM_ADAPTER_CONFIG_INFO* config);

/** Like RM_GetAdapterPortConfig(), for a port of this host. */
RM_API RM_STATUS LRM_GetAdapterPortConfig(HBA_NAME port, RM_ADAPTER_CONFIG_INFO* config);

/**
 * Changes the functions that an adapter will have after the next reboot of the host.
 *
 * @param config Read the configuration first, and change the part `Configured`. The other parts are ignored. For a port
 *        of this host, the call corrects values that the adapter cannot have.
 * @return RM_STATUS_OK if the adapter has stored the new configuration;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the adapter does not support the channel mode;
 *         RM_STATUS_ERROR_PORT_TOO_SLOW if the configuration uses channels, but a port is set to a speed below 10
 *         Gbit/s;
 *         RM_STATUS_ERROR_INVALID_ARG if `config` is null;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_SetAdapterPortConfig(HBA_NAME host, HBA_NAME port, RM_ADAPTER_CONFIG_INFO* config);

/** Like RM_SetAdapterPortConfig(), for a port of this host. */
RM_API RM_STATUS LRM_SetAdapterPortConfig(HBA_NAME port, RM_ADAPTER_CONFIG_INFO* config);

/**
 * Restores the factory settings of an adapter's functions. They take effect after the next reboot of the host.
 *
 * @return RM_STATUS_OK if the settings have been restored;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_SetAdapterPortConfigDefaults(HBA_NAME host, HBA_NAME port);

/** Like RM_SetAdapterPortConfigDefaults(), for a port of this host. */
RM_API RM_STATUS LRM_SetAdapterPortConfigDefaults(HBA_NAME port);

/**
 * Changes how many PCI functions an adapter shows to the host. Functions that it no longer shows are disabled.
 *
 * @param count 8, the largest number that the adapter supports, or -1 for the default. No other number is allowed.
 * @return RM_STATUS_OK if the adapter has stored the number;
 *         RM_STATUS_ERROR_INVALID_ARG if the number is not allowed;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the number cannot be changed on this adapter;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_SetAriFuncs(HBA_NAME host, HBA_NAME port, int32_t count);

/** Like RM_SetAriFuncs(), for a port of this host. */
RM_API RM_STATUS LRM_SetAriFuncs(HBA_NAME port, int32_t count);

/**
 * Lists the profiles that an adapter offers.
 *
 * @param list `count` is the capacity before the call, and the number of profiles after it.
 * @return RM_STATUS_OK if the list is complete;
 *         RM_STATUS_ERROR_MORE_DATA if the list is too small. `count` is then the capacity that is needed;
 *         RM_STATUS_ERROR_INVALID_ARG (remote port) or RM_STATUS_ERROR_NO_RESOURCE (local port) if `list` is null;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_ListProfiles(HBA_NAME host, HBA_NAME port, RM_PROFILE_LIST* list);

/** Like RM_ListProfiles(), for a port of this host. */
RM_API RM_STATUS LRM_ListProfiles(HBA_NAME port, RM_PROFILE_LIST* list);

/**
 * Selects the profile that an adapter will use after the next reboot of the host. The call can take up to a minute.
 *
 * A remote host accepts this change without a login, even under secure management.
 *
 * @param mix The protocols that the functions are to have. The adapter uses the first profile that has exactly as many
 *        iSCSI and FCoE functions, and at least as many NIC functions. Null selects the profile `profileId`.
 * @param profileId The ID of a profile from RM_ListProfiles(). It is ignored if `mix` is not null.
 * @return RM_STATUS_OK if the profile has been selected;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if no profile fits `mix`;
 *         RM_STATUS_ERROR if the adapter does not have the profile `profileId`;
 *         RM_STATUS_ERROR_INVALID_ARG if `mix` contains too many ports or functions;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_SetPortProtocols(HBA_NAME host, HBA_NAME port, const RM_PORT_PROTOCOLS* mix, uint32_t profileId);

/** Like RM_SetPortProtocols(), for a port of this host. */
RM_API RM_STATUS LRM_SetPortProtocols(HBA_NAME port, const RM_PORT_PROTOCOLS* mix, uint32_t profileId);

/* ---- Functions for link configurations ---- */

/**
 * Lists the link configurations that an adapter offers.
 *
 * @param info Set the record to zero before the call.
 * @return RM_STATUS_OK if the list has been read;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the adapter does not have link configurations;
 *         RM_STATUS_ERROR_INVALID_ARG if `info` is null;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetPortLinkReConfigInfo(HBA_NAME host, HBA_NAME port, RM_LINK_RECONFIG_INFO* info);

/** Like RM_GetPortLinkReConfigInfo(), for a port of this host. */
RM_API RM_STATUS LRM_GetPortLinkReConfigInfo(HBA_NAME port, RM_LINK_RECONFIG_INFO* info);

/**
 * Selects the link configuration that an adapter will use after the next reboot of the host.
 *
 * A remote host accepts this change without a login, even under secure management.
 *
 * @param id The ID of a link configuration from RM_GetPortLinkReConfigInfo().
 * @param factoryDefaults 1 restores the factory setting and ignores `id`. Otherwise 0.
 * @return RM_STATUS_OK if the link configuration has been selected;
 *         RM_STATUS_ERROR_INVALID_ARG if the adapter does not have this link configuration;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the adapter does not have link configurations;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_SetPortLinkReConfigInfo(HBA_NAME host, HBA_NAME port, uint32_t id, uint8_t factoryDefaults);

/** Like RM_SetPortLinkReConfigInfo(), for a port of this host. */
RM_API RM_STATUS LRM_SetPortLinkReConfigInfo(HBA_NAME port, uint32_t id, uint8_t factoryDefaults);

/* ---- Functions for personalities ---- */

/**
 * Lists the personalities that an adapter offers.
 *
 * @param info `NumberOfEntries` is the capacity before the call, and the number of names after it.
 * @return RM_STATUS_OK if the list is complete;
 *         RM_STATUS_ERROR_MORE_DATA if the list is too small. `NumberOfEntries` is then the capacity that is needed;
 *         RM_STATUS_ERROR_INVALID_ARG if `info` is null;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetAdapterPersonalityInfo(HBA_NAME host, HBA_NAME port, RM_PersonalityInfo* info);

/** Like RM_GetAdapterPersonalityInfo(), for a port of this host. */
RM_API RM_STATUS LRM_GetAdapterPersonalityInfo(HBA_NAME port, RM_PersonalityInfo* info);

/**
 * Selects the personality that an adapter will use after the next reboot of the host.
 *
 * @param name A name from RM_GetAdapterPersonalityInfo().
 * @return RM_STATUS_OK if the personality has been selected;
 *         RM_STATUS_ERROR_PERSONALITY if the adapter does not have this personality;
 *         RM_STATUS_ERROR_INVALID_ARG if `name` is null;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_ChangeAdapterPersonality(HBA_NAME host, HBA_NAME port, const char* name);

/** Like RM_ChangeAdapterPersonality(), for a port of this host. */
RM_API RM_STATUS LRM_ChangeAdapterPersonality(HBA_NAME port, const char* name);

#endif
