/* The cached list of adapter ports (ruruvoriva): it follows what the discovery daemon finds, and tells its one caller
 * each change by its kind. Call RM_InitLib first, then one of HBAList_EnumHbas*, and HBAList_TerminateEnum last.
 *
 * The list reads through hbadisc.h, where a process has one iteration and one callback. So a program that has the
 * list reads no ports there and registers no callback: else ports that exist would be told as removed. */
#ifndef HBALIST_H
#define HBALIST_H

#include "hbadisc.h"

/* What a callback tells. The record is the port as it is after the change. */
enum HbaListEvent {
    HBALIST_ADDED = 1,
    HBALIST_REMOVED = 2, /* just before it leaves the list */
    HBALIST_INFO_CHANGED = 3,
    HBALIST_UNDISCOVERED = 4, /* it stays in the list until it expires */
    HBALIST_REDISCOVERED = 5,
    HBALIST_TARGETS_CHANGED = 6,
    HBALIST_VPORTS_CHANGED = 7,        /* their number */
    HBALIST_VPORT_TARGETS_CHANGED = 8, /* or one virtual port took the place of another */
    HBALIST_ISCSI_NAMES_CHANGED = 9,
    HBALIST_VFS_CHANGED = 10,         /* the number of virtual functions */
    HBALIST_DIRECTED_DONE = 98,       /* without a record */
    HBALIST_ON_DEMAND_CYCLE_DONE = 99 /* without a record */
};

/* A port. The arrays are the list's own, and valid until the callback returns. Their lengths are the counts in discInfo
 * and in each virtual port; what is empty or missing is null. */
typedef struct hbalist_entry_info {
    hba_discovery_info discInfo;
    RM_NodeInfoEntry* targets;
} hbalist_entry_info;

typedef struct hbalist_entry_info_v2 {
    hba_discovery_info_V2 discInfo;
    RM_NodeInfoEntry* targets;
    discovery_vport_info* vports;
    RM_NodeInfoEntry** vportTargets; /* one array for each virtual port */
} hbalist_entry_info_v2;

/* From this version on iSCSI and NIC functions are listed. */
typedef struct hbalist_entry_info_v3 {
    hba_discovery_info_V2 discInfo;
    RM_NodeInfoEntry* targets;
    discovery_vport_info* vports;
    RM_NodeInfoEntry** vportTargets;
    discovery_iscsi_names* iscsiNames;
} hbalist_entry_info_v3;

/* From this version on the ports of hosts that are reached over IPv6 are listed. */
typedef struct hbalist_entry_info_v4 {
    hba_discovery_info_V3 discInfo;
    RM_NodeInfoEntry* targets;
    discovery_vport_info* vports;
    RM_NodeInfoEntry** vportTargets;
    discovery_iscsi_names* iscsiNames;
} hbalist_entry_info_v4;

typedef struct hbalist_entry_info_v5 {
    hba_discovery_info_V3 discInfo;
    RM_NodeInfoEntry* targets;
    discovery_vport_info* vports;
    RM_NodeInfoEntry** vportTargets;
    discovery_iscsi_names* iscsiNames;
    discovery_vf_addrs* vfAddrs;
} hbalist_entry_info_v5;

/* type: an HbaListEvent. They run on threads of the libraries, with a record while the list is locked: a callback must
 * not start or end the list, nor remove hosts. */
typedef void (*HbaListCallBack)(uint32_t type, hbalist_entry_info* entry, void* userData);
typedef void (*HbaListCallBackV2)(uint32_t type, hbalist_entry_info_v2* entry, void* userData);
typedef void (*HbaListCallBackV3)(uint32_t type, hbalist_entry_info_v3* entry, void* userData);
typedef void (*HbaListCallBackV4)(uint32_t type, hbalist_entry_info_v4* entry, void* userData);
typedef void (*HbaListCallBackV5)(uint32_t type, hbalist_entry_info_v5* entry, void* userData);

/* Each takes the place of the callback before, and has every port told anew as added. All but the first take 2 s. Start
 * after daemon(): a forked child is told nothing until it calls one of them itself. */
RM_API void HBAList_EnumHbas(HbaListCallBack callback, void* userData);
RM_API void HBAList_EnumHbasV2(HbaListCallBackV2 callback, void* userData);
RM_API void HBAList_EnumHbasV3(HbaListCallBackV3 callback, void* userData);
RM_API void HBAList_EnumHbasV4(HbaListCallBackV4 callback, void* userData);
RM_API void HBAList_EnumHbasV5(HbaListCallBackV5 callback, void* userData);
RM_API void HBAList_TerminateEnum(void); /* no callback comes afterwards */

/* ---- Cycles of discovery */

RM_API void HBAList_PauseDiscovery(void);
RM_API void HBAList_DoDiscoveryNow(void);     /* ends with HBALIST_ON_DEMAND_CYCLE_DONE */
RM_API void HBAList_KillDiscoveryCycle(void); /* of that cycle no end is told */
/* items: HbaDiscUpdate bits. 1: accepted; it ends with HBALIST_DIRECTED_DONE. */
RM_API int HBAList_DirectedDiscoveryUpdate(HBA_NAME port, uint32_t items);

/* ---- Times, in seconds. They are kept in the settings of discovery. */

#define HBALIST_EXPIRE_NEVER (-1)
#define HBALIST_EXPIRE_AT_ONCE 0

/* How long an undiscovered port stays listed; other times than these two are at least 10. */
RM_API void HBAList_SetUndiscoveredHbaExpirationTime(int32_t seconds);
RM_API int32_t HBAList_GetUndiscoveredHbaExpirationTime(void);

typedef struct hbalist_disco_interval_info {
    uint32_t interval;
    uint32_t defaultInterval;
    uint32_t minInterval;
    uint32_t oobInterval;
    uint32_t defaultOobInterval;
    uint32_t minOobInterval;
} hbalist_disco_interval_info;

/* 0: discovery on request only. Other intervals below the least are not taken, and read as the default. */
RM_API void HBAList_ChangeDiscoveryInterval(uint32_t seconds);
RM_API uint32_t HBAList_GetDiscoveryInterval(void);
RM_API void HBAList_ChangeOOBDiscoveryInterval(uint32_t seconds);
RM_API uint32_t HBAList_GetOOBDiscoveryInterval(void);
/* The intervals as they were last read or set; here 0 reads as the default too. */
RM_API void HBAList_GetDiscoveryIntervalInfo(hbalist_disco_interval_info* info);

/* ---- Hosts */

/* An OobHostResult. With startCycle a host that was added is discovered at once. */
RM_API int HBAList_AddOOBHostA(char* host, uint32_t startCycle);
RM_API int HBAList_AddCimHost(CIMCredentials* credentials, uint32_t startCycle);
RM_API int HBAList_StartAddMultipleOOBHosts(void); /* tells discovery that several additions follow */
/* 0 when at least one host was removed, else 1. They take 2 s or more; the hosts' ports are then told as removed. */
RM_API int HBAList_RemoveOOBHostsA(char** hosts, uint32_t count);
RM_API int HBAList_RemoveCimHosts(CIMCredentials** hosts, uint32_t count);
/* count: the room, then the number of all hosts. 1 when the room was too small. */
RM_API int HBAList_GetOOBHostList(hbadiscovery_oob_host_list* list);
/* Wide characters are not supported: 0, and nothing happens. */
RM_API int HBAList_AddOOBHostW(wchar_t* host, uint32_t startCycle);
RM_API int HBAList_RemoveOOBHostsW(wchar_t** hosts, uint32_t count);

#endif
