/* The discovered adapter ports of this host and of others: one interface, two libraries. libportscan discovers in the
 * calling process; daruzirurazed gets the list from the discovery daemon, and starts one when none runs, for which it
 * needs RM_InitLib. Never load both into one process.
 *
 * Start after daemon(). A forked child at first reads the ports that its parent had found, and nothing calls back until
 * it registers. With libportscan it has to start as well; with daruzirurazed it has started if its parent had.
 *
 * One thread at a time iterates over the ports (GetFirst..., then GetNext... until it answers 0). In libportscan others
 * wait with theirs until the end; in daruzirurazed whoever begins anew ends the iteration of another thread. Counts are
 * the room on the way in and the number written on the way out. */
#ifndef HBADISC_H
#define HBADISC_H

#include "RmAdapterInfo.h"
#include "RmBindings.h"
#include "RmCim.h"
#include "RmHost.h"
#include "RmStorage.h"

/* Why a callback came. Test single bits, since others may be set: the end of a directed discovery has the bit 0x8. */
enum HbaDiscReason {
    DISC_REASON_EVERY = 0x1,        /* the mask asked for every callback */
    DISC_REASON_FORCED = 0x2,       /* a cycle on request finished */
    DISC_REASON_CHANGED = 0x4,      /* the list changed */
    DISC_REASON_DIRECTED = 0x8,     /* a directed discovery finished */
    DISC_REASON_INTERMEDIATE = 0x10 /* a cycle on request goes on */
};

/* Runs on a thread of the library and must not call back into cycle control. */
typedef void (*HbaDiscCallBack)(uint32_t reason, void* userArgument);

#define DISC_MAX_FOUND_ON 4
#define DISC_MAX_SYSTEM_HBAS 256
#define DISC_NO_OUT_OF_BAND 0xFFFFFFFFu    /* as out-of-band interval */
#define LINK_STATUS_OVERHEATED 0xEE000000u /* as linkStatus, whose lowest byte is PortState otherwise */

#define HBA_DISCOVERY_FIELDS                                        \
    uint32_t localPort;                                             \
    HBA_info info;                                                  \
    uint32_t foundOnCount;                                          \
    HBA_NAME foundOn[DISC_MAX_FOUND_ON];                            \
    uint32_t targetCount;                                           \
    uint32_t targetBindType;                                        \
    HBA_NAME proxyHost; /* all zero for ports found in band */      \
    uint32_t proxyOnly; /* can be managed through proxyHost only */ \
    uint32_t linkStatus;

typedef struct hba_discovery_info {
    HBA_DISCOVERY_FIELDS
} hba_discovery_info;

/* Four numbers, or an 8-character text; which, tells specialFeatures (the rule stands with the code that fills it). */
typedef union discovery_port_id {
    struct {
        uint16_t portNumber;
        uint16_t pciFunction;
        uint16_t pciBus;
        uint16_t subAdapterId;
    } numbers;
    char text[8];
} discovery_port_id;

#define HBA_DISCOVERY_V2_FIELDS \
    HBA_DISCOVERY_FIELDS        \
    char serialNumber[60];      \
    discovery_port_id portId;   \
    uint32_t vportCount;        \
    uint32_t specialFeatures; /* RM_FunctionFlag */

typedef struct hba_discovery_info_V2 {
    HBA_DISCOVERY_V2_FIELDS
} hba_discovery_info_V2;

typedef struct hba_discovery_info_V3 {
    HBA_DISCOVERY_V2_FIELDS
    uint32_t hasProxyIp;
    RM_IP_INFO proxyIp;
    uint32_t virtualFunctionCount;
} hba_discovery_info_V3;

static_assert(sizeof(hba_discovery_info) == 236 && offsetof(hba_discovery_info, foundOnCount) == 176, "on a socket");
static_assert(sizeof(hba_discovery_info_V2) == 312 && offsetof(hba_discovery_info_V2, portId) == 296, "on a socket");
static_assert(sizeof(hba_discovery_info_V3) == 340 && offsetof(hba_discovery_info_V3, proxyIp) == 316, "on a socket");

/* A host with its ports; callers provide room for DISC_MAX_SYSTEM_HBAS of them. */
typedef struct system_discovery_info {
    uint32_t localHost;
    char hostName[32];
    uint32_t hbaCount;
    hba_discovery_info hbas[];
} system_discovery_info;

static_assert(offsetof(system_discovery_info, hbas) == 40, "a caller's format");

typedef struct discovery_vport_info {
    HBA_NAME wwpn;
    HBA_NAME wwnn;
    uint32_t targetCount;
} discovery_vport_info;

typedef struct discovery_iscsi_names {
    char initiatorName[256];
    char defaultName[256];
    char alias[256];
} discovery_iscsi_names;

typedef struct discovery_vf_addrs {
    uint32_t count;
    HBA_NAME addresses[]; /* a MAC address and two zero bytes each */
} discovery_vf_addrs;

typedef struct hbadiscovery_oob_host {
    char address[48];
    char hostName[32];
} hbadiscovery_oob_host;

typedef struct hbadiscovery_oob_host_list {
    uint32_t count;
    uint32_t reserved;
    hbadiscovery_oob_host hosts[];
} hbadiscovery_oob_host_list;

static_assert(sizeof(discovery_vport_info) == 20 && sizeof(discovery_iscsi_names) == 768, "on a socket");
static_assert(offsetof(discovery_vf_addrs, addresses) == 4, "on a socket");
static_assert(sizeof(hbadiscovery_oob_host) == 80 && offsetof(hbadiscovery_oob_host_list, hosts) == 8,
              "a caller's format");

/* Intervals in seconds; 0: discovery on request only. In daruzirurazed they are the daemon's: a startup leaves them. */
RM_API void HBADisc_RegisterCallBack(HbaDiscCallBack callback, uint32_t mask, void* userArgument);
RM_API int HBADisc_Startup(uint32_t interval);
RM_API int HBADisc_StartupEx(uint32_t interval, uint32_t oobInterval, uint32_t localOnly);
RM_API void HBADisc_Terminate(void);
RM_API void HBADisc_PauseDiscovery(void);
RM_API int HBADisc_StartDiscoveryCycle(void); /* 1: started; 0: one is running */
/* As HBADisc_GetFirstSystem only of libportscan: daruzirurazed does nothing and answers 0. */
RM_API int HBADisc_InDiscoveryCycle(void);
RM_API void HBADisc_KillDiscoveryCycle(void);
RM_API void HBADisc_ChangeDiscoveryInterval(uint32_t seconds);
RM_API void HBADisc_ChangeOOBDiscoveryInterval(uint32_t seconds);

/* The number of ports (hosts), with the first one; 0: none. Then 1 with each further one, 0 at the end. */
RM_API int HBADisc_GetFirstHba(hba_discovery_info* info);
RM_API int HBADisc_GetNextHba(hba_discovery_info* info);
/* GetFirstHbaV2 and GetNextHbaV2 only of libportscan. */
RM_API int HBADisc_GetFirstHbaV2(hba_discovery_info_V2* info);
RM_API int HBADisc_GetNextHbaV2(hba_discovery_info_V2* info);
RM_API int HBADisc_GetFirstHbaV3(hba_discovery_info_V3* info);
RM_API int HBADisc_GetNextHbaV3(hba_discovery_info_V3* info);
RM_API int HBADisc_GetFirstSystem(system_discovery_info* info);
RM_API int HBADisc_GetNextSystem(system_discovery_info* info);

/* Each answers how many entries did not fit. */
RM_API int HBADisc_GetTargetMappings(HBA_NAME port, RM_NodeInfoEntry* targets, uint32_t* count);
RM_API int HBADisc_GetiSCSITargets(HBA_NAME port, RM_NodeInfoEntry* targets, uint32_t* count); /* of libportscan */
RM_API int HBADisc_GetVPorts(HBA_NAME port, discovery_vport_info* vports, uint32_t* count);
RM_API int HBADisc_GetVPortTargets(HBA_NAME port, HBA_NAME vport, RM_NodeInfoEntry* targets, uint32_t* count);
RM_API int HBADisc_GetVirtualFunctionAddrs(HBA_NAME port, discovery_vf_addrs* addresses);
RM_API int HBADisc_GetiSCSINames(HBA_NAME port, discovery_iscsi_names* names); /* 1: copied */

enum HbaDiscUpdate { DISC_UPDATE_ATTRIBUTES = 0x1, DISC_UPDATE_TARGETS = 0x2, DISC_UPDATE_VPORTS = 0x4 };
RM_API int HBADisc_DirectedDiscoveryUpdate(HBA_NAME port, uint32_t items); /* 0: all; 1: accepted */

/* What adding a host gives. It stays in the host list, which discovery reads in every cycle. */
enum OobHostResult {
    OOB_HOST_ADDED = 0,
    OOB_HOST_NO_ANSWER = 2,    /* or it has no ports, or no name; or there is no daemon */
    OOB_HOST_INVALID = -1,     /* or out-of-band discovery does not run */
    OOB_HOST_NOT_WRITTEN = -2, /* to the host list */
    OOB_HOST_LISTED = -3,      /* already */
    OOB_HOST_LOCAL = -4        /* it is this host */
};
/* No host: it tells that many follow. Connections to hosts are then not kept until the next forced cycle. */
#define OOB_HOST_BATCH "01010101"
RM_API int HBADisc_AddOOBHostA(char* host);
RM_API int HBADisc_RemoveOOBHostA(char* host); /* 1: removed */
RM_API int HBADisc_AddOOBHostW(wchar_t* host); /* this and the next only of libportscan */
RM_API int HBADisc_RemoveOOBHostW(wchar_t* host);
RM_API int HBADisc_AddCimHost(CIMCredentials* credentials);
RM_API int HBADisc_RemoveCimHost(CIMCredentials* credentials);
RM_API int AddRemoveCimHost(CIMCredentials* credentials, int32_t request); /* of daruzirurazed; 11 adds, 12 removes */
RM_API int HBADisc_GetOOBHostList(hbadiscovery_oob_host_list* list);
RM_API int HBADisc_GetCimCount(uint32_t* count);
RM_API int HBADisc_GetCimEntries(uint32_t count, CIMCredentials** credentials);
RM_API int HBADisc_UpdateCimEntries(void);

#endif
