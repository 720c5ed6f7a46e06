/**
 * @file
 * The functions of converged adapters of remote hosts: which protocols they have, and how this is configured.
 *
 * # Terms
 *
 * - A function is a PCI function of the adapter. The operating system sees each function as an adapter of its own. The
 *   protocol of a function says what it can do: NIC (network card), iSCSI, FCoE or RoCE.
 * - A profile is a preset that says how many functions of each protocol the adapter has.
 * - A link configuration says how the adapter divides its connection into ports, for example "2 x 10 Gb".
 * - A personality is a named choice of protocols, for example "NIC+iSCSI".
 *
 * It depends on the adapter which of these settings it has. If it has profiles and personalities, change only its
 * profile, because it is not documented which of the two applies. The settings belong to the whole adapter, so any of
 * its ports will do as `port`. All changes take effect after the next restart of the host. The setting in use is called
 * "active" or "current", the one after the next restart "configured".
 *
 * The restart removes functions whose protocols the new setting does not contain. The host then loses the disks behind
 * them, even the disk from which it boots. No call checks this.
 *
 * These functions do not support ports of this host, because the management service for converged adapters does not
 * exist on this platform.
 *
 * # Parameters
 *
 * - `host` is the address of a remote host (see RmHost.h).
 * - `port` is the WWPN of an FCoE port, or the MAC address of a NIC or iSCSI port, as RM_GetAllNodeAddr() lists it.
 *
 * # Common failures
 *
 * - RM_STATUS_ERROR_MAL: the adapter does not have the setting, or has refused the request.
 * - RM_STATUS_ERROR_INVALID_ARG: a pointer is null.
 * - The failures that RmHost.h explains.
 */
#ifndef RM_PROFILES_H
#define RM_PROFILES_H

#include "RmChannels.h"

/* ---- Ports and functions ---- */

/* The protocol of a PCI function of a converged adapter: it says what the function can do. */
enum RM_FunctionProtocol {
    PROTOCOL_NONE = 0,
    PROTOCOL_NIC = 1,
    PROTOCOL_ISCSI = 2,
    PROTOCOL_FCOE = 3,
    PROTOCOL_ROCE = 4 /* a network card with RoCE, which copies data between the memories of two hosts */
};

/* Flags of a PCI function. The first five say to which protocols the function can be changed. */
enum RM_CnaFunctionFlag {
    FUNCTION_NIC_AVAILABLE = 0x01,
    FUNCTION_ROCE_AVAILABLE = 0x02,
    FUNCTION_ISCSI_AVAILABLE = 0x04,
    FUNCTION_FCOE_AVAILABLE = 0x08,
    FUNCTION_MAY_BE_OFF = 0x10, /* PROTOCOL_NONE is possible */
    SRIOV_Enabled = 0x20,       /* virtual machines can use parts of the function (SR-IOV) */
};

/* A PCI function of an adapter. The operating system sees it as an adapter of its own. */
typedef struct RM_FUNCTION_CONFIG {
    int32_t protocol; /* a value of RM_FunctionProtocol; -1 in a change keeps the settings of the function */
    uint8_t flags;    /* flags of RM_CnaFunctionFlag; a change uses only SRIOV_Enabled */
    uint8_t reserved[3];
    uint32_t functionNumber;
    uint8_t mac[6];
    uint8_t reserved2[2];
} RM_FUNCTION_CONFIG;

#define ADAPTER_CONFIG_MAX_PORTS 16     /* capacity for the ports of an adapter */
#define ADAPTER_CONFIG_MAX_FUNCTIONS 16 /* capacity for the functions of each port */

/* A port of an adapter, with its PCI functions. */
typedef struct RM_PORT_CONFIG {
    int32_t mcType; /* a value of RM_ChannelMode (RmChannels.h); -1 in a change keeps the present mode */
    uint32_t functionCount;
    struct {
        RM_FUNCTION_CONFIG Function[ADAPTER_CONFIG_MAX_FUNCTIONS];
    } funcConfig;
    uint8_t portNumber;
    uint8_t reserved[3];
} RM_PORT_CONFIG;

/* The bits of RM_PROFILE_CONFIG.flags. Some are flags, and others contain numbers.
 *
 * The two SR-IOV flags concern the ports whose first function is a NIC (network card). SR-IOV lets virtual machines use
 * parts of a function. */
enum RM_ProfileConfigFlag {
    PROFILE_SRIOV_ENABLED = 0x0001,  /* SR-IOV is enabled on all ports whose first function is a NIC */
    PROFILE_FRONT_END_FLAG = 0x0002, /* only other software uses it: keep the value that you have read */
    /* Bits 2 to 7 contain the number of functions of the whole adapter, which RM_SetAriFuncs() changes. They are 0 if
     * it cannot be changed. */
    PROFILE_MAX_FUNCTIONS = 0x00FC,
    /* Bits 8 to 13 contain the largest number of functions that the whole adapter can have. */
    PROFILE_IPL_MAX_FUNCTIONS = 0x3F00,
    PROFILE_SRIOV_MIXED = 0x4000, /* SR-IOV is enabled on some ports whose first function is a NIC, but not on all */
};

/* The configuration of all ports of an adapter, and the profile (a preset) from which it comes. */
typedef struct RM_PROFILE_CONFIG {
    int32_t profileId; /* -1 in a change keeps the present profile */
    uint32_t flags;    /* flags of RM_ProfileConfigFlag */
    struct {
        uint32_t count;
        RM_PORT_CONFIG Port[ADAPTER_CONFIG_MAX_PORTS];
    } PortList;
} RM_PROFILE_CONFIG;

/* Flags of an adapter. The first one says whether its configuration has changed, and the others what it supports. */
enum RM_AdapterConfigCapability {
    CONFIG_REBOOT_REQUIRED = 0x01,       /* the configuration has changed since the last restart of the host */
    CONFIG_STORAGE = 0x02,               /* a port can have iSCSI or FCoE functions */
    CONFIG_CONCURRENT_STORAGE = 0x04,    /* a port can have iSCSI and FCoE functions at the same time */
    CONFIG_TWO_STORAGE_FUNCTIONS = 0x08, /* a port can have two functions of the same storage protocol */
    CONFIG_FRONT_END_FLAG_1 = 0x10,      /* only other software uses this flag and the next: ignore them */
    CONFIG_FRONT_END_FLAG_2 = 0x20,
    CONFIG_ROCE = 0x40, /* a port can have RoCE functions */
};

#define PROTOCOL_LIMIT_COUNT 32

/* The ports and functions of an adapter, now and after the next restart of its host. */
typedef struct RM_ADAPTER_CONFIG_INFO {
    uint32_t version;         /* 5; older agents report smaller versions */
    uint32_t portNodes;       /* the number of ports */
    uint32_t portCount;       /* the same number */
    uint32_t MaxFCoEPFCount;  /* the largest number of FCoE functions of a port */
    uint32_t MaxiSCSIPFCount; /* the largest number of iSCSI functions of a port */
    uint32_t capabilities;    /* flags of RM_AdapterConfigCapability */
    struct {
        uint32_t key;                       /* a value of RM_FunctionProtocol, or 0 if the entry is not used */
        uint32_t value;                     /* the largest number of functions with this protocol */
    } protocolLimits[PROTOCOL_LIMIT_COUNT]; /* not used: the library does not fill them in */
    uint32_t rebootRequired;                /* 1 if Configured differs from Active */
    RM_PROFILE_CONFIG Active;
    RM_PROFILE_CONFIG Configured; /* the configuration after the next restart of the host */
} RM_ADAPTER_CONFIG_INFO;

static_assert(sizeof(RM_FUNCTION_CONFIG) == 20 && sizeof(RM_PORT_CONFIG) == 332, "travels between hosts");
static_assert(sizeof(RM_ADAPTER_CONFIG_INFO) == 10932 && offsetof(RM_ADAPTER_CONFIG_INFO, Active) == 284 &&
                  offsetof(RM_ADAPTER_CONFIG_INFO, Configured) == 5608,
              "travels between hosts");

/* ---- Link configurations ---- */

/* A link configuration: it says how an adapter divides its connection into ports. */
typedef struct RM_LINK_CONFIG_ENTRY {
    uint32_t id;
    char description[32]; /* for example "2 x 10 Gb" */
} RM_LINK_CONFIG_ENTRY;

#define LINK_CONFIGS_OF_AN_ADAPTER 32

/* The link configurations that an adapter offers. */
typedef struct RM_LINK_RECONFIG_INFO {
    uint32_t activeId;     /* the link configuration in use */
    uint32_t configuredId; /* the link configuration after the next restart of the host */
    uint32_t count;
    RM_LINK_CONFIG_ENTRY entries[LINK_CONFIGS_OF_AN_ADAPTER];
} RM_LINK_RECONFIG_INFO;

static_assert(sizeof(RM_LINK_RECONFIG_INFO) == 1164, "travels between hosts");

/* ---- Profiles ---- */

/* Flags of RM_PROFILE_ENTRY: the profile contains RoCE functions, or only NIC functions. */
enum RM_ProfileFlag { PROFILE_OFFERS_ROCE = 0x1, PROFILE_NIC_ONLY = 0x2 };

/* A profile: a preset that says how many functions of each protocol an adapter has. */
typedef struct RM_PROFILE_ENTRY {
    uint32_t id;
    char description[64];
    uint32_t flags; /* flags of RM_ProfileFlag */
} RM_PROFILE_ENTRY;

/* The profiles that an adapter offers. */
typedef struct RM_PROFILE_LIST {
    uint32_t activeProfile;     /* the ID of the profile in use */
    uint32_t configuredProfile; /* the ID of the profile after the next restart of the host */
    uint32_t count;             /* before the call the capacity of `entries`, after it the number of profiles */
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

/* The personalities that an adapter offers. A personality is a named choice of protocols, for example "NIC+iSCSI". */
typedef struct RM_PersonalityInfo {
    uint32_t NumberOfEntries;       /* before the call the capacity of `names`, after it the number of names */
    uint32_t CurrentPersonalityInd; /* the index in `names` of the personality in use */
    uint32_t ConfigPersonalityInd;  /* the index in `names` of the personality after the next restart of the host */
    uint32_t spare;
    char names[][64];
} RM_PersonalityInfo;

static_assert(offsetof(RM_PersonalityInfo, names) == 16, "a caller's format");

/* ---- Functions for profiles ---- */

/**
 * Reads the ports of an adapter of a remote host, and their PCI functions: as they are now, and as they will be after
 * the next restart of the host.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port Any port of the adapter, as RM_GetAllNodeAddr() lists it.
 * @param config Receives the configuration. `Active` is the present one, and `Configured` the one after the next
 *        restart.
 * @return RM_STATUS_OK if the configuration has been read;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the adapter belongs to this host;
 *         or a common failure (see RmProfiles.h).
 */
RM_API RM_STATUS RM_GetAdapterPortConfig(HBA_NAME host, HBA_NAME port, RM_ADAPTER_CONFIG_INFO* config);

/** Not supported: returns RM_STATUS_ERROR_NOT_SUPPORTED for every port of this host. */
RM_API RM_STATUS LRM_GetAdapterPortConfig(HBA_NAME port, RM_ADAPTER_CONFIG_INFO* config);

/**
 * Changes the configuration of an adapter of a remote host: its profile, its channel mode and the protocols of its PCI
 * functions. The change takes effect after the next restart of the host.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port Any port of the adapter, as RM_GetAllNodeAddr() lists it.
 * @param config Read the configuration with RM_GetAdapterPortConfig() first, and change only the part `Configured`. The
 *        call itself does not change the record. You can change several settings in one call:
 *        - `profileId`, the profile: RM_ListProfiles() lists those of the adapter.
 *        - `mcType`, the channel mode: set the same mode for all ports. RM_GetChannelMgmtCNAInfo() reads which modes
 *          the adapter has. -1 keeps the present mode, also one that no function can set.
 *        - `protocol` of each function: its `flags` say which protocols it can have (see RM_CnaFunctionFlag).
 *
 *        The protocols in `config` replace those of a new profile. To use a profile with its own protocols, select it
 *        with RM_SetPortProtocols() instead, and pass null as `mix`.
 * @return RM_STATUS_OK if the adapter has stored the new configuration;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the adapter does not support the channel mode;
 *         RM_STATUS_ERROR_PORT_TOO_SLOW if the new channel mode splits the ports, but a port is set to a speed below 10
 *         Gbit/s;
 *         RM_STATUS_ERROR_MAL if the adapter refuses a value. It may have stored a part of the new configuration
 *         nevertheless;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the adapter belongs to this host;
 *         or a common failure (see RmProfiles.h).
 */
RM_API RM_STATUS RM_SetAdapterPortConfig(HBA_NAME host, HBA_NAME port, RM_ADAPTER_CONFIG_INFO* config);

/** Not supported: returns RM_STATUS_ERROR_NOT_SUPPORTED for every port of this host. */
RM_API RM_STATUS LRM_SetAdapterPortConfig(HBA_NAME port, RM_ADAPTER_CONFIG_INFO* config);

/**
 * Restores the factory settings of an adapter of a remote host: the number of its PCI functions, their protocols, the
 * profile and the channel mode. The change takes effect after the next restart of the host.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port Any port of the adapter, as RM_GetAllNodeAddr() lists it.
 * @return RM_STATUS_OK if the settings have been restored;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the adapter belongs to this host;
 *         or a common failure (see RmProfiles.h).
 */
RM_API RM_STATUS RM_SetAdapterPortConfigDefaults(HBA_NAME host, HBA_NAME port);

/** Not supported: returns RM_STATUS_ERROR_NOT_SUPPORTED for every port of this host. */
RM_API RM_STATUS LRM_SetAdapterPortConfigDefaults(HBA_NAME port);

/**
 * Changes how many PCI functions an adapter of a remote host has. Functions that exceed the new number are disabled.
 * The change takes effect after the next restart of the host.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port Any port of the adapter, as RM_GetAllNodeAddr() lists it.
 * @param count The new number of functions: 8, or the largest number that the adapter supports. -1 selects the default.
 *        RM_GetAdapterPortConfig() reads the largest number (see PROFILE_IPL_MAX_FUNCTIONS).
 * @return RM_STATUS_OK if the adapter has stored the number;
 *         RM_STATUS_ERROR_INVALID_ARG if the adapter does not allow this number;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the number cannot be changed on this adapter, or if the adapter belongs to
 *         this host;
 *         RM_STATUS_ERROR_INTERNAL_CALL if the agent of the remote host does not support the request;
 *         or a common failure (see RmProfiles.h).
 */
RM_API RM_STATUS RM_SetAriFuncs(HBA_NAME host, HBA_NAME port, int32_t count);

/** Not supported: returns RM_STATUS_ERROR_NOT_SUPPORTED for every port of this host. */
RM_API RM_STATUS LRM_SetAriFuncs(HBA_NAME port, int32_t count);

/**
 * Lists the profiles that an adapter of a remote host offers, which say how many functions of each protocol it has.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port Any port of the adapter, as RM_GetAllNodeAddr() lists it.
 * @param list `entries` has no fixed size, so allocate memory for the entries behind the record. `count` is the
 *        capacity before the call, and the number of profiles after it. The active or the configured profile can be
 *        missing from the entries.
 * @return RM_STATUS_OK if the list is complete;
 *         RM_STATUS_ERROR_MORE_DATA if the list is too small. `count` is then the capacity that is needed;
 *         RM_STATUS_ERROR_MAL if the adapter belongs to this host;
 *         or a common failure (see RmProfiles.h).
 */
RM_API RM_STATUS RM_ListProfiles(HBA_NAME host, HBA_NAME port, RM_PROFILE_LIST* list);

/** Not supported: returns RM_STATUS_ERROR_MAL for every port of this host. */
RM_API RM_STATUS LRM_ListProfiles(HBA_NAME port, RM_PROFILE_LIST* list);

/**
 * Selects a profile for an adapter of a remote host, by its ID or by the protocols that are needed. The change takes
 * effect after the next restart of the host.
 *
 * The functions can lose the protocols that were configured, even if you select the old profile again. So read the
 * configuration with RM_GetAdapterPortConfig() before the change. RM_SetAdapterPortConfig() restores it.
 *
 * This call never needs a login with RM_AuthenticateUser(), unlike most changes on remote hosts.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port Any port of the adapter, as RM_GetAllNodeAddr() lists it.
 * @param mix The protocols that you need. Set `portCount`, and for each port `functionCount` and the protocol of each
 *        PCI function (see RM_FunctionProtocol), which is PROTOCOL_NONE for a function that you do not need. The
 *        adapter uses the first profile that has the same number of iSCSI functions, the same number of FCoE functions,
 *        and enough NIC functions. These numbers are totals for the whole adapter. RoCE functions are not counted.
 *        RM_GetAdapterPortConfig() reads which protocols each function can have. Null selects the profile `profileId`.
 * @param profileId The ID of a profile from RM_ListProfiles(). It is ignored if `mix` is not null.
 * @return RM_STATUS_OK if the profile has been selected;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if no profile fits `mix`;
 *         RM_STATUS_ERROR if the adapter does not have the profile `profileId`;
 *         RM_STATUS_ERROR_INVALID_ARG if `mix` contains too many ports or functions;
 *         RM_STATUS_ERROR_MAL if the adapter refuses the protocol of a function. It may have selected another profile
 *         nevertheless. The code also means that the adapter belongs to this host;
 *         or a common failure (see RmProfiles.h).
 */
RM_API RM_STATUS RM_SetPortProtocols(HBA_NAME host, HBA_NAME port, const RM_PORT_PROTOCOLS* mix, uint32_t profileId);

/** Not supported: returns RM_STATUS_ERROR_MAL for every port of this host. */
RM_API RM_STATUS LRM_SetPortProtocols(HBA_NAME port, const RM_PORT_PROTOCOLS* mix, uint32_t profileId);

/* ---- Functions for link configurations ---- */

/**
 * Lists how an adapter of a remote host can divide its connection into ports, for example "2 x 10 Gb".
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port Any port of the adapter, as RM_GetAllNodeAddr() lists it.
 * @param info Receives the link configurations. The record has space for all of them.
 * @return RM_STATUS_OK if the list has been read;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the adapter does not have link configurations;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the adapter belongs to this host;
 *         or a common failure (see RmProfiles.h).
 */
RM_API RM_STATUS RM_GetPortLinkReConfigInfo(HBA_NAME host, HBA_NAME port, RM_LINK_RECONFIG_INFO* info);

/** Not supported: returns RM_STATUS_ERROR_NOT_SUPPORTED for every port of this host. */
RM_API RM_STATUS LRM_GetPortLinkReConfigInfo(HBA_NAME port, RM_LINK_RECONFIG_INFO* info);

/**
 * Selects a link configuration for an adapter of a remote host. A link configuration says how the adapter divides its
 * connection into ports, for example "2 x 10 Gb". The change takes effect after the next restart of the host.
 *
 * This call never needs a login with RM_AuthenticateUser(), unlike most changes on remote hosts.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port Any port of the adapter, as RM_GetAllNodeAddr() lists it.
 * @param id The ID of a link configuration from RM_GetPortLinkReConfigInfo().
 * @param factoryDefaults 0 selects the link configuration `id`. 1 restores the link configuration of the factory
 *        settings, and ignores `id`.
 * @return RM_STATUS_OK if the link configuration has been selected;
 *         RM_STATUS_ERROR_INVALID_ARG if the adapter does not have this link configuration;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the adapter does not have link configurations;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the adapter belongs to this host;
 *         or a common failure (see RmProfiles.h).
 */
RM_API RM_STATUS RM_SetPortLinkReConfigInfo(HBA_NAME host, HBA_NAME port, uint32_t id, uint8_t factoryDefaults);

/** Not supported: returns RM_STATUS_ERROR_NOT_SUPPORTED for every port of this host. */
RM_API RM_STATUS LRM_SetPortLinkReConfigInfo(HBA_NAME port, uint32_t id, uint8_t factoryDefaults);

/* ---- Functions for personalities ---- */

/**
 * Lists the personalities that an adapter of a remote host offers. A personality is a named choice of protocols, for
 * example "NIC+iSCSI".
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port Any port of the adapter, as RM_GetAllNodeAddr() lists it.
 * @param info `names` has no fixed size, so allocate memory for the names behind the record. `NumberOfEntries` is the
 *        capacity before the call, and the number of names after it.
 * @return RM_STATUS_OK if the list is complete;
 *         RM_STATUS_ERROR_MORE_DATA if the list is too small. `NumberOfEntries` is then the capacity that is needed;
 *         RM_STATUS_ERROR if the adapter belongs to this host;
 *         or a common failure (see RmProfiles.h).
 */
RM_API RM_STATUS RM_GetAdapterPersonalityInfo(HBA_NAME host, HBA_NAME port, RM_PersonalityInfo* info);

/** Not supported: returns RM_STATUS_ERROR for every port of this host. */
RM_API RM_STATUS LRM_GetAdapterPersonalityInfo(HBA_NAME port, RM_PersonalityInfo* info);

/**
 * Selects a personality for an adapter of a remote host: the protocols of its functions, for example "NIC+iSCSI". After
 * the next restart, the host has no disks behind functions with other protocols, and cannot boot from them.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port Any port of the adapter, as RM_GetAllNodeAddr() lists it.
 * @param name A name from RM_GetAdapterPersonalityInfo().
 * @return RM_STATUS_OK if the personality has been selected;
 *         RM_STATUS_ERROR_PERSONALITY if the adapter does not have this personality;
 *         RM_STATUS_ERROR if the adapter belongs to this host;
 *         or a common failure (see RmProfiles.h).
 */
RM_API RM_STATUS RM_ChangeAdapterPersonality(HBA_NAME host, HBA_NAME port, const char* name);

/** Not supported: returns RM_STATUS_ERROR for every port of this host. */
RM_API RM_STATUS LRM_ChangeAdapterPersonality(HBA_NAME port, const char* name);

#endif
