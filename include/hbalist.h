/**
 * @file
 * Reports the discovered adapter ports to a callback, and then each change. The library is libruruvoriva.
 *
 * The library gets the ports from the discovery daemon, and keeps a list of them. Unlike the functions of hbadisc.h, it
 * reports which port has changed, and the kind of the change (see HbaListEvent). It does not report the former values,
 * so keep a copy of those that you want to compare.
 *
 * hbadisc.h explains discovery, its two kinds of cycles (in band and out of band), the host list, who may use the
 * daemon, and when to end it. A link failure that ends before the next cycle is not reported, but increases the counter
 * LinkTransitions (see RM_GetPortStatistics()).
 *
 * How to use the library:
 * 1. Start the management library with RM_InitLib() (see RmLibrary.h).
 * 2. Call HBAList_EnumHbasV5(). The callback receives all ports, and then each change.
 * 3. End the reports with HBAList_TerminateEnum().
 *
 * A program that calls HBAList_EnumHbasV5() must neither read ports nor register a callback through hbadisc.h. The
 * library does so itself, and would otherwise report existing ports as lost.
 *
 * A call that needs the daemon starts it if none is running, which can take some minutes. If the daemon ends, the
 * callback receives nothing until a program makes such a call. So a program that only waits for changes must call
 * HBAList_DoDiscoveryNow() regularly, for example every 5 minutes. It then also receives the missed changes. If the
 * daemon hangs, a call can wait until you end the daemon (see hbadisc.h).
 */
#ifndef HBALIST_H
#define HBALIST_H

#include "hbadisc.h"

/* ---- Events ---- */

/* The events that the callback of HBAList_EnumHbas() receives. Unless noted otherwise, it receives the port as it is
 * after the change. If several things have changed, it receives an event for each of them. The record of the first
 * event, for example HBALIST_INFO_CHANGED, can then still contain the former targets. */
enum HbaListEvent {
    HBALIST_ADDED = 1,        /* a port has been found; after HBAList_EnumHbas(), each known port is reported once */
    HBALIST_REMOVED = 2,      /* the port is removed from the list of known ports */
    HBALIST_INFO_CHANGED = 3, /* a field of the port's record has changed, for example the state of its link */
    /* Discovery does not find the port any more, perhaps because another program has removed its host from the host
     * list (see HBAList_GetOOBHostList()). After a restart of the discovery daemon, this event can also come for a host
     * that only replies slowly. If discovery does not find the port again, HBALIST_REMOVED follows (see
     * HBAList_SetUndiscoveredHbaExpirationTime()). */
    HBALIST_UNDISCOVERED = 4,
    HBALIST_REDISCOVERED = 5, /* discovery finds the port again */
    HBALIST_TARGETS_CHANGED = 6,
    HBALIST_VPORTS_CHANGED = 7, /* the number of virtual ports has changed */
    /* The targets of a virtual port have changed, or a virtual port has been replaced by another virtual port. */
    HBALIST_VPORT_TARGETS_CHANGED = 8,
    HBALIST_ISCSI_NAMES_CHANGED = 9,
    HBALIST_VFS_CHANGED = 10, /* the number of virtual functions has changed */
    /* A port has been read again after HBAList_DirectedDiscoveryUpdate(), perhaps for another program. The record is
     * null. */
    HBALIST_DIRECTED_DONE = 98,
    HBALIST_ON_DEMAND_CYCLE_DONE = 99 /* the cycle of HBAList_DoDiscoveryNow() has ended; the record is null */
};

/* A port with its details. The arrays belong to the library, and are valid only until the callback returns. An array
 * without entries is null. */
typedef struct hbalist_entry_info {
    hba_discovery_info discInfo;
    /* An array with discInfo.targetCount entries. For an iSCSI function, each entry contains an _RM_ISCSI_TARGET at its
     * beginning: index the array as usual, and cast the pointer to each entry (see RmIscsi.h). */
    RM_NodeInfoEntry* targets;
} hbalist_entry_info;

/* Like hbalist_entry_info, with the virtual ports of the port. */
typedef struct hbalist_entry_info_v2 {
    hba_discovery_info_V2 discInfo;
    RM_NodeInfoEntry* targets;
    discovery_vport_info* vports;    /* discInfo.vportCount entries */
    RM_NodeInfoEntry** vportTargets; /* for each virtual port an array with vports[i].targetCount entries */
} hbalist_entry_info_v2;

/* Like hbalist_entry_info_v2, with the names of an iSCSI function. */
typedef struct hbalist_entry_info_v3 {
    hba_discovery_info_V2 discInfo;
    RM_NodeInfoEntry* targets;
    discovery_vport_info* vports;
    RM_NodeInfoEntry** vportTargets;
    discovery_iscsi_names* iscsiNames; /* null if the port is not an iSCSI function */
} hbalist_entry_info_v3;

/* Like hbalist_entry_info_v3, with a longer discInfo, which also contains the IP address of the management agent. */
typedef struct hbalist_entry_info_v4 {
    hba_discovery_info_V3 discInfo;
    RM_NodeInfoEntry* targets;
    discovery_vport_info* vports;
    RM_NodeInfoEntry** vportTargets;
    discovery_iscsi_names* iscsiNames;
} hbalist_entry_info_v4;

/* Like hbalist_entry_info_v4, with the addresses of the virtual functions. */
typedef struct hbalist_entry_info_v5 {
    hba_discovery_info_V3 discInfo;
    RM_NodeInfoEntry* targets;
    discovery_vport_info* vports;
    RM_NodeInfoEntry** vportTargets;
    discovery_iscsi_names* iscsiNames;
    discovery_vf_addrs* vfAddrs; /* null if the port has no virtual functions */
} hbalist_entry_info_v5;

/**
 * A function of the program that receives the discovered ports and their changes. HBAList_EnumHbas() registers it.
 *
 * The library calls the function on its own threads. Two calls can run at the same time if one of them reports an event
 * without a port. The function must not call HBAList_EnumHbas(), HBAList_TerminateEnum(), HBAList_RemoveOOBHostsA() or
 * HBAList_RemoveCimHosts(), because such a call can wait forever.
 *
 * @param type What has happened, for example HBALIST_ADDED (see HbaListEvent).
 * @param entry The port. Null for events that concern no single port.
 * @param userData The pointer that was passed to HBAList_EnumHbas().
 */
typedef void (*HbaListCallBack)(uint32_t type, hbalist_entry_info* entry, void* userData);
/** Receives the discovered ports and their changes, like HbaListCallBack. HBAList_EnumHbasV2() registers it. */
typedef void (*HbaListCallBackV2)(uint32_t type, hbalist_entry_info_v2* entry, void* userData);
/** Receives the discovered ports and their changes, like HbaListCallBack. HBAList_EnumHbasV3() registers it. */
typedef void (*HbaListCallBackV3)(uint32_t type, hbalist_entry_info_v3* entry, void* userData);
/** Receives the discovered ports and their changes, like HbaListCallBack. HBAList_EnumHbasV4() registers it. */
typedef void (*HbaListCallBackV4)(uint32_t type, hbalist_entry_info_v4* entry, void* userData);
/** Receives the discovered ports and their changes, like HbaListCallBack. HBAList_EnumHbasV5() registers it. */
typedef void (*HbaListCallBackV5)(uint32_t type, hbalist_entry_info_v5* entry, void* userData);

/* ---- Start and end ---- */

/**
 * Starts to report the discovered adapter ports to a callback. The callback receives each known port as HBALIST_ADDED,
 * and from then on each change of a port.
 *
 * The call may return before the callback has received all ports. To find out when this is done, call
 * HBAList_DoDiscoveryNow(), and wait until the callback receives HBALIST_ON_DEMAND_CYCLE_DONE. Do this twice, because
 * the first event can come too early.
 *
 * If the discovery daemon cannot be started, the callback receives neither ports nor this event. In this case, call the
 * function again later. A further call replaces the callback by a new one, which also receives all ports.
 *
 * A process that calls daemon() or fork() should call this function afterwards. In a forked child, the callback of the
 * parent is not called.
 *
 * The function does not report iSCSI ports, NIC ports, and the ports of hosts that are only reached over IPv6.
 * HBAList_EnumHbasV5() also reports these ports.
 *
 * @param callback Receives the ports and the changes, on threads of the library (see HbaListCallBack). Each record,
 *        with its arrays, belongs to the library, and is valid only until the callback returns.
 * @param userData Passed unchanged to each call of `callback`. It can be null.
 */
RM_API void HBAList_EnumHbas(HbaListCallBack callback, void* userData);
/**
 * Starts to report the discovered adapter ports to a callback, like HBAList_EnumHbas(), but the record of each port
 * also contains its virtual ports.
 *
 * @param callback Receives the ports and the changes, on threads of the library (see HbaListCallBack). Each record,
 *        with its arrays, belongs to the library, and is valid only until the callback returns.
 * @param userData Passed unchanged to each call of `callback`. It can be null.
 */
RM_API void HBAList_EnumHbasV2(HbaListCallBackV2 callback, void* userData);
/**
 * Starts to report the discovered adapter ports to a callback, like HBAList_EnumHbas(), but also reports iSCSI and NIC
 * ports. The record of each port also contains its virtual ports and iSCSI names.
 *
 * @param callback Receives the ports and the changes, on threads of the library (see HbaListCallBack). Each record,
 *        with its arrays, belongs to the library, and is valid only until the callback returns.
 * @param userData Passed unchanged to each call of `callback`. It can be null.
 */
RM_API void HBAList_EnumHbasV3(HbaListCallBackV3 callback, void* userData);
/**
 * Starts to report the discovered adapter ports to a callback, like HBAList_EnumHbas(), but reports all ports: also
 * iSCSI and NIC ports, and the ports of hosts that are only reached over IPv6. The record of each port also contains
 * its virtual ports and iSCSI names.
 *
 * @param callback Receives the ports and the changes, on threads of the library (see HbaListCallBack). Each record,
 *        with its arrays, belongs to the library, and is valid only until the callback returns.
 * @param userData Passed unchanged to each call of `callback`. It can be null.
 */
RM_API void HBAList_EnumHbasV4(HbaListCallBackV4 callback, void* userData);
/**
 * Starts to report the discovered adapter ports to a callback, like HBAList_EnumHbas(), but reports all ports: also
 * iSCSI and NIC ports, and the ports of hosts that are only reached over IPv6. The record of each port also contains
 * its virtual ports, its iSCSI names and the addresses of its virtual functions.
 *
 * The callback can receive the first ports during the call, which takes at least 2 seconds, and further ports
 * afterwards. To find out when all ports have been reported, call HBAList_DoDiscoveryNow(), and wait until the callback
 * receives HBALIST_ON_DEMAND_CYCLE_DONE. Do this twice, because the first event can come too early. The callback
 * receives neither ports nor this event if the discovery daemon cannot be started.
 *
 * @param callback Receives the ports and the changes, on threads of the library (see HbaListCallBack). Each record,
 *        with its arrays, belongs to the library, and is valid only until the callback returns.
 * @param userData Passed unchanged to each call of `callback`. It can be null.
 */
RM_API void HBAList_EnumHbasV5(HbaListCallBackV5 callback, void* userData);

/**
 * Ends the reports that HBAList_EnumHbas() has started. The discovery daemon continues to run.
 *
 * If the callback is running on another thread, the call waits until it has returned, but at most 5 seconds for an
 * event without a port. After the call, the callback is not called any more. Do not call this function in the callback
 * itself, because such a call can wait forever.
 */
RM_API void HBAList_TerminateEnum(void);

/* ---- Discovery cycles ---- */

/**
 * Pauses the reports of changes to the callback of HBAList_EnumHbas(). The discovery daemon continues its work.
 *
 * The pause ends when this process requests a discovery cycle or an update of a port, for example with
 * HBAList_DoDiscoveryNow(). After the pause, the callback also receives the changes that it has missed.
 */
RM_API void HBAList_PauseDiscovery(void);

/**
 * Starts a discovery cycle: the discovery daemon reads the ports of this host and of all remote hosts now.
 *
 * The call does not wait for the end of the cycle. At its end, the callback of HBAList_EnumHbas() receives the event
 * HBALIST_ON_DEMAND_CYCLE_DONE. But the first event after HBAList_EnumHbas() can come before the end. If a cycle that
 * was requested earlier is still running, no new cycle starts, and the event reports the end of the earlier cycle. If a
 * remote host does not reply, the cycle can take a minute or more, and changes of other ports can be reported late.
 *
 * If the daemon does not reply, the call takes half a minute, and the event may not come. So wait with a time limit.
 */
RM_API void HBAList_DoDiscoveryNow(void);

/**
 * Cancels the event HBALIST_ON_DEMAND_CYCLE_DONE, which the callback of HBAList_EnumHbas() would receive at the end of
 * the cycle that HBAList_DoDiscoveryNow() has started. After another call of HBAList_DoDiscoveryNow(), the callback
 * receives the event again.
 *
 * Despite its name, the function does not stop the discovery cycle. The callback still receives the changes that the
 * cycle finds.
 */
RM_API void HBAList_KillDiscoveryCycle(void);

/**
 * Requests that the discovery daemon reads one port again now. The call does not wait for the result. When the port has
 * been read, the callback of HBAList_EnumHbas() receives HBALIST_DIRECTED_DONE.
 *
 * @param port WWPN of the port.
 * @param items What is read: a combination of DISC_UPDATE_ATTRIBUTES, DISC_UPDATE_TARGETS and DISC_UPDATE_VPORTS. 0
 *        reads everything.
 * @return 1 if the request has been sent;
 *         0 if the daemon cannot be reached.
 */
RM_API int HBAList_DirectedDiscoveryUpdate(HBA_NAME port, uint32_t items);

/* ---- Times, in seconds ----
 *
 * They are stored in the settings of discovery, which all programs of this host share. */

#define HBALIST_EXPIRE_NEVER (-1) /* as expiration time: a port that discovery does not find any more is kept */
#define HBALIST_EXPIRE_AT_ONCE 0  /* as expiration time: such a port is removed at once */

/**
 * Sets how long the library keeps a port that discovery does not find any more. After this time, the callback of
 * HBAList_EnumHbas() receives HBALIST_REMOVED.
 *
 * @param seconds The time, at least 10. HBALIST_EXPIRE_AT_ONCE removes the port at once. HBALIST_EXPIRE_NEVER keeps it
 *        forever. The default is 1800.
 */
RM_API void HBAList_SetUndiscoveredHbaExpirationTime(int32_t seconds);

/**
 * Reads how long the library keeps a port that discovery does not find any more.
 *
 * @return The time in seconds, HBALIST_EXPIRE_AT_ONCE or HBALIST_EXPIRE_NEVER.
 */
RM_API int32_t HBAList_GetUndiscoveredHbaExpirationTime(void);

/**
 * Changes the time between two in-band cycles of the discovery daemon. These cycles read the ports of this host. If the
 * daemon does not reply, the time does not change, and the call does not report this.
 *
 * @param seconds The new time, at least 5. The default is 45. 0 means that in-band cycles run only on request (see
 *        HBAList_DoDiscoveryNow()). Do not pass 1 to 4, which are too short.
 */
RM_API void HBAList_ChangeDiscoveryInterval(uint32_t seconds);

/**
 * Reads the time between two in-band cycles of the discovery daemon. These cycles read the ports of this host. The call
 * reads this time from the settings of discovery, and so does not need the daemon.
 *
 * @return The time in seconds. 0 means that in-band cycles run only on request.
 */
RM_API uint32_t HBAList_GetDiscoveryInterval(void);

/**
 * Changes the time between two out-of-band cycles of the discovery daemon. These cycles read the ports of remote hosts.
 * If the daemon does not reply, the time does not change, and the call does not report this.
 *
 * @param seconds The new time, at least 5. The default is 90. 0 means that out-of-band cycles run only on request (see
 *        HBAList_DoDiscoveryNow()). To let them run regularly again after 0, set another time, and then call
 *        HBAList_DoDiscoveryNow(). Do not pass 1 to 4, which are too short.
 */
RM_API void HBAList_ChangeOOBDiscoveryInterval(uint32_t seconds);

/**
 * Reads the time between two out-of-band cycles of the discovery daemon. These cycles read the ports of remote hosts.
 * The call reads this time from the settings of discovery, and so does not need the daemon.
 *
 * @return The time in seconds. 0 means that out-of-band cycles run only on request.
 */
RM_API uint32_t HBAList_GetOOBDiscoveryInterval(void);

/* The times between two discovery cycles, in seconds. The first three fields concern in-band cycles, which read the
 * ports of this host. The others have the same meaning for out-of-band cycles, which read the ports of remote hosts. */
typedef struct hbalist_disco_interval_info {
    /* The time between two cycles. If cycles run only on request, this field contains defaultInterval, and not 0. */
    uint32_t interval;
    uint32_t defaultInterval; /* the time that is used if the settings contain no valid value */
    uint32_t minInterval;     /* the shortest time that can be set, except 0 */
    uint32_t oobInterval;
    uint32_t defaultOobInterval;
    uint32_t minOobInterval;
} hbalist_disco_interval_info;

/**
 * Returns the times between two discovery cycles, with their defaults and limits.
 *
 * These are the times that this process has last read or set. Another program can have changed them since. So first
 * call HBAList_GetDiscoveryInterval() and HBAList_GetOOBDiscoveryInterval(), which read the present times.
 *
 * @param info Receives the times in seconds.
 */
RM_API void HBAList_GetDiscoveryIntervalInfo(hbalist_disco_interval_info* info);

/* ---- Remote hosts ---- */

/**
 * Adds a remote host to the host list, so that discovery also reads its ports. The host list is a file that all
 * programs of this host share. The call first reads the ports of the host from its management agent, which can take a
 * minute or more if the agent does not reply.
 *
 * @param host Name or IP address, as for HBADisc_AddOOBHostA(): "server7", "10.1.0.2:23333" or "[fd01::2]:23333".
 * @param startCycle Any value except 0 starts a discovery cycle after the host has been added, which finds the ports of
 *        the host. With 0, discovery finds them when it next reads all remote hosts.
 * @return OOB_HOST_ADDED if the host has been added;
 *         OOB_HOST_LISTED if the host was already in the host list;
 *         OOB_HOST_NO_ANSWER if the remote host does not reply, or reports no port or no name, or if the discovery
 *         daemon on this host cannot be used. To find out whether the remote host replies, call RM_GetAllNodeAddr(),
 *         which works without the daemon;
 *         OOB_HOST_INVALID if `host` does not name a host, or contains a TCP port below 1024;
 *         OOB_HOST_LOCAL if `host` is this host, and its management agent replies;
 *         OOB_HOST_NOT_WRITTEN if the host list cannot be written.
 */
RM_API int HBAList_AddOOBHostA(char* host, uint32_t startCycle);

/** Not supported: does nothing and returns 0, although no host has been added. */
RM_API int HBAList_AddOOBHostW(wchar_t* host, uint32_t startCycle);

/** Not supported: adds no host, and never returns 0. */
RM_API int HBAList_AddCimHost(CIMCredentials* credentials, uint32_t startCycle);

/**
 * Prepares discovery for many calls of HBAList_AddOOBHostA(). This is optional: it adds no host, and only saves network
 * connections.
 *
 * After this call, discovery closes each connection to a remote host after its request. When you have added the last
 * host, call HBAList_DoDiscoveryNow(), so that discovery keeps connections open again.
 *
 * @return 0 if the call was successful;
 *         another OobHostResult if it has failed, for example OOB_HOST_NO_ANSWER if the discovery daemon cannot be
 *         used.
 */
RM_API int HBAList_StartAddMultipleOOBHosts(void);

/**
 * Removes remote hosts from the host list, so that discovery does not read their ports any more.
 *
 * The call also requests a discovery cycle. At the end of this cycle, the callback of HBAList_EnumHbas() receives
 * HBALIST_REMOVED for the ports of these hosts, and for all other ports that the cycle does not find. The call takes at
 * least 2 seconds.
 *
 * @param hosts IP addresses, as HBAList_GetOOBHostList() reports them, not host names. The field `hostName` of that
 *        list shows which host has the address. Null pointers are skipped.
 * @param count The number of pointers in `hosts`.
 * @return 0 if at least one host has been removed. HBAList_GetOOBHostList() shows which hosts are still in the list;
 *         1 if no host has been removed: none was in the list, or the discovery daemon cannot be used.
 */
RM_API int HBAList_RemoveOOBHostsA(char** hosts, uint32_t count);

/** Not supported: does nothing and returns 0, although no host has been removed. */
RM_API int HBAList_RemoveOOBHostsW(wchar_t** hosts, uint32_t count);

/**
 * Removes hosts from the list of CIM hosts (see RmCim.h). This list is the file tvxhbacimhosts.so in the installation
 * directory. Despite its name, it is a text file.
 *
 * Discovery does not report the ports of CIM hosts, so the callback of HBAList_EnumHbas() receives no event for them.
 * But the call also requests a discovery cycle. If this cycle does not find a port of another host any more, the
 * callback receives HBALIST_REMOVED for this port at once, and not after the expiration time (see
 * HBAList_SetUndiscoveredHbaExpirationTime()). The call takes at least 2 seconds.
 *
 * @param hosts The hosts. Only the `address` of each record is used. It must be written as in the file. Null pointers
 *        are skipped.
 * @param count The number of pointers in `hosts`.
 * @return 0 if at least one host has been removed. HBADisc_GetCimEntries() shows which hosts are still in the file;
 *         1 if no host has been removed: none was in the file, or the discovery daemon cannot be used.
 */
RM_API int HBAList_RemoveCimHosts(CIMCredentials** hosts, uint32_t count);

/**
 * Reads the host list from its file. The host list contains the remote hosts whose ports discovery reads. Before the
 * call, start the management library with RM_InitLib(). The call works without the discovery daemon.
 *
 * @param list Receives the hosts. Before the call, set `count` to the capacity. After the call, it is the number of
 *        hosts. It is 0 if there are none, and also if the file cannot be read.
 * @return 0 if all hosts have been stored, or if there are none;
 *         1 if `list` is null or too small. A list that is too small contains the hosts that fit, and `count` is the
 *         required capacity.
 */
RM_API int HBAList_GetOOBHostList(hbadiscovery_oob_host_list* list);

#endif
