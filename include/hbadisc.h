/**
 * @file
 * Discovery: finds the adapter ports of this host and of remote hosts, and reports when they change.
 *
 * Two libraries have these functions. Load only one of them into a process:
 * - libportscan discovers the ports within the calling process.
 * - libdaruzirurazed receives the ports from the discovery daemon, which discovers them once for all its clients. A
 *   call that needs the daemon starts it if none is running, which can take some minutes. If the daemon ends, the
 *   callback receives nothing until a program makes such a call. So a program that only waits for changes must call
 *   HBADisc_StartDiscoveryCycle() regularly, for example every 5 minutes. The daemon replies only to root and, if
 *   secure management is enabled, to members of the management groups (see AddGroupPrivileges()). After a change of
 *   adapters, end the daemon with `kill $(cat /run/varezuderozuv.pid)`, because it does not find new local ports. If
 *   the daemon hangs, a call can wait until you end the daemon, if necessary with `kill -9`.
 *
 * How to use discovery:
 * 1. Start libdudivarid, the management library, with RM_InitLib(). Do not load libadmlocal, too (see LrmApi.h).
 * 2. Register a callback with HBADisc_RegisterCallBack(), and start discovery with HBADisc_Startup().
 * 3. Read the ports with HBADisc_GetFirstHbaV3() and HBADisc_GetNextHbaV3(). Read them again after each callback.
 * 4. End discovery with HBADisc_Terminate().
 *
 * Discovery reads the ports again and again, in two kinds of cycles:
 * - An in-band cycle reads the ports of this host.
 * - An out-of-band cycle reads the ports of the remote hosts in the host list, from their management agents. Discovery
 *   does not search for hosts: add each remote host to this list with HBADisc_AddOOBHostA().
 *
 * For each port, discovery also reads its targets (the ports of storage devices that it has found) and its virtual
 * ports. Scheduled cycles can miss new and deleted virtual ports of this host. To find them, call
 * HBADisc_StartDiscoveryCycle() or HBADisc_DirectedDiscoveryUpdate(). If a port of this host cannot be read any more,
 * discovery keeps its last data, and reports nothing. To notice this, call RM_GetPortAttributes() for the port.
 *
 * To manage a port that discovery has found, pass the fields `proxyHost` and `info.wwpn` of its record as `host` and
 * `port` to the management library. For ports of this host, `proxyHost` consists of zeros. Programs without root must
 * then pass as `host` the address that RM_RemoteOOBHostAddr() makes of "127.0.0.1".
 *
 * A process that calls daemon() or fork() should start discovery afterwards. A forked child can still read the ports
 * that its parent had found, but its callback is not called until it registers one itself. With libportscan it must
 * also start discovery again.
 */
#ifndef HBADISC_H
#define HBADISC_H

#include "RmAdapterInfo.h"
#include "RmBindings.h"
#include "RmCim.h"
#include "RmHost.h"
#include "RmStorage.h"

/* ---- Callbacks ---- */

/* Flags for the events that a callback reports. Several flags can be set at the same time, so test each one alone. */
enum HbaDiscReason {
    /* In the mask of a registration: report every event, in libportscan also cycles without a change. This flag is then
     * set in the reported reasons, too. */
    DISC_REASON_EVERY = 0x1,
    /* A requested cycle (see HBADisc_StartDiscoveryCycle()) or the first cycle has ended. libdaruzirurazed can also set
     * this flag for the first event after the start, and for the event that follows a call of
     * HBADisc_DirectedDiscoveryUpdate(). */
    DISC_REASON_FORCED = 0x2,
    DISC_REASON_CHANGED = 0x4,  /* the list of ports has changed */
    DISC_REASON_DIRECTED = 0x8, /* a port has been read again (see HBADisc_DirectedDiscoveryUpdate()) */
    /* A requested cycle is still running, but has already found changes. Only libportscan reports this event, and it
     * does so for any mask except 0. */
    DISC_REASON_INTERMEDIATE = 0x10
};

/**
 * A function of the program that discovery calls for each event. HBADisc_RegisterCallBack() registers it.
 *
 * The library calls the function on one of its own threads, and reports the next event only after it has returned. The
 * function must not call HBADisc_StartDiscoveryCycle(), HBADisc_PauseDiscovery() or HBADisc_KillDiscoveryCycle(),
 * because such a call could wait forever.
 *
 * @param reason HbaDiscReason flags.
 * @param userArgument The pointer that was passed to HBADisc_RegisterCallBack().
 */
typedef void (*HbaDiscCallBack)(uint32_t reason, void* userArgument);

/**
 * Registers a callback for the events of discovery, before or after the start of discovery.
 *
 * Each call replaces the former callback. If the library uses the discovery daemon (libdaruzirurazed), first end
 * discovery with HBADisc_Terminate(). Otherwise the new callback receives each event twice. This library also needs a
 * registration to update its list of ports.
 *
 * @param callback The function to call. If you need no reports, pass null, but the usual mask.
 * @param mask The events that the callback wants to receive: flags of HbaDiscReason, usually DISC_REASON_FORCED |
 *        DISC_REASON_CHANGED. Without DISC_REASON_FORCED, libportscan does not report the changes that the first cycle
 *        and requested cycles find. The callback can also receive other events, so it must check their reason.
 * @param userArgument Passed to each call of `callback`.
 */
RM_API void HBADisc_RegisterCallBack(HbaDiscCallBack callback, uint32_t mask, void* userArgument);

/* ---- Start and end ---- */

#define DISC_NO_OUT_OF_BAND 0xFFFFFFFFu /* as oobInterval of HBADisc_StartupEx(): no out-of-band discovery */

/**
 * Starts discovery, which searches for the adapter ports of this host and of remote hosts. The list of ports is empty
 * until the first search has ended. With libdaruzirurazed, this is the first search of the daemon.
 *
 * @param interval Seconds between two cycles that read the ports of this host, at least 5. 0 means that these cycles
 *        run only on request, except for the first one. 1 to 4 are too short, and mean the default, which is 90. The
 *        cycles for remote hosts run every 90 seconds. libdaruzirurazed ignores this value, because the daemon has its
 *        own intervals.
 * @return 1 if discovery has started;
 *         0 from libportscan if discovery is already running, or if the system has no thread for it;
 *         0 from libdaruzirurazed if the daemon cannot be started or reached, or refuses this user.
 */
RM_API int HBADisc_Startup(uint32_t interval);

/**
 * Starts discovery like HBADisc_Startup(), with options for remote hosts (out-of-band discovery).
 *
 * Two libraries have this function:
 * - libportscan searches for the ports itself, as the parameters say.
 * - libdaruzirurazed gets the ports from the discovery daemon. It ignores all parameters.
 *
 * @param interval Seconds between two cycles that read the ports of this host, at least 5. 0 means that these cycles
 *        run only on request, except for the first one. 1 to 4 are too short, and mean the default, which is 90.
 * @param oobInterval Seconds between two cycles that read the ports of remote hosts. The values 0 to 4 have the same
 *        meaning as for `interval`. DISC_NO_OUT_OF_BAND means that discovery does not read remote hosts.
 * @param localOnly 0 to read remote hosts as `oobInterval` says. With any other value, discovery does not read remote
 *        hosts.
 * @return 1 if discovery has started;
 *         0 from libportscan if discovery is already running, or if the system has no thread for it;
 *         0 from libdaruzirurazed if the daemon cannot be started or reached, or refuses this user.
 */
RM_API int HBADisc_StartupEx(uint32_t interval, uint32_t oobInterval, uint32_t localOnly);

/**
 * Ends discovery in this process, and clears its list of ports. If the library uses the discovery daemon, the daemon
 * continues to run.
 *
 * The call waits until a callback that is running has returned. libdaruzirurazed, the library that uses the daemon,
 * waits at most 5 seconds for this. After the call, the callback is not called any more. Before you start discovery
 * again, register the callback again, because libdaruzirurazed forgets it. The call can take up to 20 seconds if
 * adapters or remote hosts do not reply.
 */
RM_API void HBADisc_Terminate(void);

/* ---- Cycles ---- */

/**
 * Starts two discovery cycles: one reads the ports of this host, the other reads the ports of all remote hosts. The
 * call does not wait for their end. When both cycles have ended, the callback of HBADisc_RegisterCallBack() receives
 * DISC_REASON_FORCED.
 *
 * If a scheduled cycle is running, the call stops it first, and waits until it has stopped. The call also ends a pause
 * (see HBADisc_PauseDiscovery()). If a remote host does not reply, the requested cycles can take a minute or more, and
 * changes of other ports can be reported late.
 *
 * Start discovery before this call. Otherwise the callback receives nothing, even if the call returns 1.
 *
 * @return 1 if the cycles have been started;
 *         0 if no cycles have been started. If requested cycles, or the first cycles after the start of discovery, are
 *         already running, the callback receives DISC_REASON_FORCED at their end. If the discovery daemon does not
 *         reply within 30 seconds, it may still start them. So wait for DISC_REASON_FORCED only with a time limit.
 */
RM_API int HBADisc_StartDiscoveryCycle(void);

/**
 * Pauses discovery until the next call of HBADisc_StartDiscoveryCycle().
 *
 * The effect depends on the library:
 * - libportscan, which searches for ports itself, stops the running cycles, waits for their end, and begins no other
 *   cycles.
 * - libdaruzirurazed, which uses the discovery daemon, only stops reporting changes to the callback. The daemon
 *   continues its work. The callback does not receive the missed changes later, so read the ports again after the
 *   pause. HBADisc_DirectedDiscoveryUpdate() also ends this pause.
 */
RM_API void HBADisc_PauseDiscovery(void);

/**
 * Stops the cycles that are reading the ports of this host and of remote hosts, and waits until they have stopped. The
 * callback is not called for stopped cycles. The next cycles run as scheduled. In libdaruzirurazed, the library that
 * uses the discovery daemon, the call does nothing.
 */
RM_API void HBADisc_KillDiscoveryCycle(void);

/**
 * Checks whether discovery is reading the ports of this host at the moment (an in-band cycle).
 *
 * Two libraries have this function, but only libportscan, which searches for the ports itself, can check this.
 * libdaruzirurazed gets the ports from the discovery daemon, and always returns 0.
 *
 * @return 1 if an in-band cycle is running, otherwise 0.
 */
RM_API int HBADisc_InDiscoveryCycle(void);

/**
 * Changes the time between two cycles that read the ports of this host (in-band cycles). After a change, the next cycle
 * begins at once, unless the new time is 0.
 *
 * In libdaruzirurazed, the library that uses the discovery daemon, the change concerns all programs that use the
 * daemon, and is kept when the daemon restarts. The call does not report a failure. To check the new time, call
 * HBAList_GetDiscoveryInterval() (see hbalist.h).
 *
 * @param seconds The new time, at least 5. The default is 90, or 45 in the discovery daemon. 0 means that these cycles
 *        run only on request (see HBADisc_StartDiscoveryCycle()). Do not pass 1 to 4, which are too short.
 */
RM_API void HBADisc_ChangeDiscoveryInterval(uint32_t seconds);

/**
 * Changes the time between two cycles that read the ports of remote hosts (out-of-band cycles). After a change, the
 * next cycle begins at once, unless the new time is 0, or an earlier call has set the time to 0.
 *
 * In libdaruzirurazed, the library that uses the discovery daemon, the change concerns all programs that use the
 * daemon, and is kept when the daemon restarts. The call does not report a failure. To check the new time, call
 * HBAList_GetOOBDiscoveryInterval() (see hbalist.h).
 *
 * @param seconds The new time, at least 5. The default is 90. 0 means that these cycles run only on request. To let
 *        them run regularly again after 0, set another time, and then call HBADisc_StartDiscoveryCycle(). Do not pass 1
 *        to 4, which are too short.
 */
RM_API void HBADisc_ChangeOOBDiscoveryInterval(uint32_t seconds);

/* What HBADisc_DirectedDiscoveryUpdate() reads: the attributes of the port, its targets, or its virtual ports. */
enum HbaDiscUpdate { DISC_UPDATE_ATTRIBUTES = 0x1, DISC_UPDATE_TARGETS = 0x2, DISC_UPDATE_VPORTS = 0x4 };

/**
 * Requests that discovery reads one port again, without waiting for the next cycle. The call returns at once. When the
 * port has been read, the callback of HBADisc_RegisterCallBack() receives DISC_REASON_DIRECTED.
 *
 * @param port WWPN of a port that discovery has already found.
 * @param items What is read: a combination of DISC_UPDATE_ATTRIBUTES, DISC_UPDATE_TARGETS and DISC_UPDATE_VPORTS. 0
 *        reads everything.
 * @return 1 if the request has been accepted;
 *         0 from libportscan if discovery has not been started, or has not found the port;
 *         0 from libdaruzirurazed, the library that uses the discovery daemon, if the daemon cannot be reached.
 *         This library accepts all other requests, also for an unknown port, or before the start of discovery.
 */
RM_API int HBADisc_DirectedDiscoveryUpdate(HBA_NAME port, uint32_t items);

/* ---- The discovered ports ---- */

#define DISC_MAX_FOUND_ON 4                /* size of the array foundOn, which is not used */
#define DISC_MAX_SYSTEM_HBAS 256           /* the largest number of ports in a system_discovery_info */
#define LINK_STATUS_OVERHEATED 0xEE000000u /* as linkStatus: the adapter has stopped because it is too hot */

/* The fields with which each record of a discovered port begins. */
#define HBA_DISCOVERY_FIELDS                                                                                       \
    uint32_t localPort; /* 1 for a port of this host, otherwise 0 */                                               \
    HBA_info info;                                                                                                 \
    uint32_t foundOnCount; /* not used: always 0, and foundOn is empty */                                          \
    HBA_NAME foundOn[DISC_MAX_FOUND_ON];                                                                           \
    uint32_t targetCount;    /* number of targets (see HBADisc_GetTargetMappings()) */                             \
    uint32_t targetBindType; /* RM_BindingSupport flags (see RmBindings.h) */                                      \
    HBA_NAME proxyHost;      /* the address of the port's host; all zeros for this host */                         \
    uint32_t proxyOnly;      /* 1 if the port is managed through a management agent, otherwise 0 */                \
    uint32_t linkStatus;     /* lowest byte: the attribute PortState (see RM_PortStateValue), 2 if the link is up; \
                              * next byte: the state of the physical port, only for converged adapters.            \
                              * Or LINK_STATUS_OVERHEATED */

/* A discovered port, with the fewest fields. hba_discovery_info_V3 has the most. */
typedef struct hba_discovery_info {
    HBA_DISCOVERY_FIELDS
} hba_discovery_info;

/* Identifies a port within its host: the field `portId` of hba_discovery_info_V2 and hba_discovery_info_V3. Read
 * `numbers` if the field `specialFeatures` of the same record contains FUNCTION_ISCSI, FUNCTION_NIC, FUNCTION_FCOE or
 * FUNCTION_HAS_ADAPTER_ID. Otherwise, read `text`. */
typedef union discovery_port_id {
    struct {
        uint16_t portNumber;
        uint16_t pciFunction;
        uint16_t pciBus;
        uint16_t subAdapterId;
    } numbers;
    char text[8]; /* a text of 8 characters has no terminating NUL */
} discovery_port_id;

/* The fields with which hba_discovery_info_V2 and hba_discovery_info_V3 begin. */
#define HBA_DISCOVERY_V2_FIELDS                                                                 \
    HBA_DISCOVERY_FIELDS                                                                        \
    /* Empty if the host does not report it. A text of 60 characters has no terminating NUL. */ \
    char serialNumber[60];                                                                      \
    discovery_port_id portId;                                                                   \
    uint32_t vportCount;      /* number of virtual ports (see HBADisc_GetVPorts()) */           \
    uint32_t specialFeatures; /* flags of RM_FunctionFlag (see RmAdapterInfo.h) */

/* A discovered port, with its serial number and its number of virtual ports. */
typedef struct hba_discovery_info_V2 {
    HBA_DISCOVERY_V2_FIELDS
} hba_discovery_info_V2;

/* A discovered port, with all fields. */
typedef struct hba_discovery_info_V3 {
    HBA_DISCOVERY_V2_FIELDS
    uint32_t hasProxyIp; /* 1 if proxyIp is valid, otherwise 0 */
    /* The IP address of the management agent through which the port is reached. If secure management is enabled, this
     * is 127.0.0.1 for ports of this host. */
    RM_IP_INFO proxyIp;
    uint32_t virtualFunctionCount; /* see HBADisc_GetVirtualFunctionAddrs() */
} hba_discovery_info_V3;

static_assert(sizeof(hba_discovery_info) == 236 && offsetof(hba_discovery_info, foundOnCount) == 176, "on a socket");
static_assert(sizeof(hba_discovery_info_V2) == 312 && offsetof(hba_discovery_info_V2, portId) == 296, "on a socket");
static_assert(sizeof(hba_discovery_info_V3) == 340 && offsetof(hba_discovery_info_V3, proxyIp) == 316, "on a socket");

/**
 * Begins an iteration over the discovered ports, and reads the first port.
 *
 * Continue with HBADisc_GetNextHba() until it returns 0, even if you only need the number of ports: until then, the
 * calls of other threads can be blocked. Only one thread at a time should iterate.
 *
 * @param info Receives the port. Pass a null pointer if you only need the number of ports.
 * @return The number of ports, or 0 if there are none.
 */
RM_API int HBADisc_GetFirstHba(hba_discovery_info* info);
/**
 * Begins an iteration over the discovered ports, like HBADisc_GetFirstHba(). But `info` also contains the serial number
 * of the adapter, and the number of virtual ports. Continue with HBADisc_GetNextHbaV2() until it returns 0. Only
 * libportscan, the library that works without the discovery daemon, has this function.
 */
RM_API int HBADisc_GetFirstHbaV2(hba_discovery_info_V2* info);
/**
 * Begins an iteration over the discovered ports, like HBADisc_GetFirstHba(). But `info` also contains the serial number
 * of the adapter, the number of virtual ports, and the IP address of the management agent. Continue with
 * HBADisc_GetNextHbaV3() until it returns 0.
 */
RM_API int HBADisc_GetFirstHbaV3(hba_discovery_info_V3* info);

/**
 * Reads the next port of the iteration that HBADisc_GetFirstHba() has begun.
 *
 * @param info Receives the port. Pass a null pointer to skip it.
 * @return 1 if there was another port;
 *         0 at the end of the iteration. `info` is then unchanged.
 */
RM_API int HBADisc_GetNextHba(hba_discovery_info* info);
/**
 * Reads the next port of the iteration that HBADisc_GetFirstHbaV2() has begun, like HBADisc_GetNextHba(). Only
 * libportscan, the library that works without the discovery daemon, has this function.
 */
RM_API int HBADisc_GetNextHbaV2(hba_discovery_info_V2* info);
/** Reads the next port of the iteration that HBADisc_GetFirstHbaV3() has begun, like HBADisc_GetNextHba(). */
RM_API int HBADisc_GetNextHbaV3(hba_discovery_info_V3* info);

/* A host with its ports. The caller allocates the memory (see HBADisc_GetFirstSystem()). */
typedef struct system_discovery_info {
    uint32_t localHost; /* 1 for this host, otherwise 0 */
    char hostName[32];
    uint32_t hbaCount; /* number of entries in hbas */
    hba_discovery_info hbas[];
} system_discovery_info;

static_assert(offsetof(system_discovery_info, hbas) == 40, "a caller's format");

/**
 * Begins an iteration over the hosts of the discovered ports, and reads the first host. HBADisc_GetNextSystem() reads
 * the next one.
 *
 * Only libportscan, the library that works without the discovery daemon, supports this. libdaruzirurazed, the library
 * that uses the daemon, always returns 0. Read the ports with HBADisc_GetFirstHbaV3() instead: the field
 * `info.hostName` of each port contains the name of its host.
 *
 * @param info Receives the host with its ports. Allocate sizeof(system_discovery_info) + DISC_MAX_SYSTEM_HBAS *
 *        sizeof(hba_discovery_info) bytes. A variable of the type system_discovery_info has no space for ports.
 * @return The number of hosts, or 0 if there are none.
 */
RM_API int HBADisc_GetFirstSystem(system_discovery_info* info);

/**
 * Reads the next host of the iteration that HBADisc_GetFirstSystem() has begun. Only libportscan, the library that
 * works without the discovery daemon, supports this.
 *
 * @param info Receives the host with its ports. Its size must be sizeof(system_discovery_info) + DISC_MAX_SYSTEM_HBAS *
 *        sizeof(hba_discovery_info) bytes, as for HBADisc_GetFirstSystem().
 * @return 1 if there was another host;
 *         0 at the end of the iteration. libdaruzirurazed, the library that uses the daemon, always returns 0.
 */
RM_API int HBADisc_GetNextSystem(system_discovery_info* info);

/* ---- Details of a port ----
 *
 * Read the details of a port during an iteration, while the port is the current one:
 * - In libportscan, the details of other ports cannot be read while any thread iterates.
 * - In libdaruzirurazed, the details belong to the latest iteration. Before the first one, no port has any. */

/* A virtual port of a discovered port. */
typedef struct discovery_vport_info {
    HBA_NAME wwpn;
    HBA_NAME wwnn;
    uint32_t targetCount; /* number of targets (see HBADisc_GetVPortTargets()) */
} discovery_vport_info;

/* The names of an iSCSI port. */
typedef struct discovery_iscsi_names {
    char initiatorName[256]; /* the name under which targets know the port */
    char defaultName[256];   /* the name that the adapter gives the port by default */
    char alias[256];         /* a name for display */
} discovery_iscsi_names;

/* The addresses of a port's virtual functions. */
typedef struct discovery_vf_addrs {
    uint32_t count; /* before HBADisc_GetVirtualFunctionAddrs() the capacity of `addresses`, after it their number */
    HBA_NAME addresses[]; /* each entry contains a MAC address (6 bytes) and two zeros */
} discovery_vf_addrs;

static_assert(sizeof(discovery_vport_info) == 20 && sizeof(discovery_iscsi_names) == 768, "on a socket");
static_assert(offsetof(discovery_vf_addrs, addresses) == 4, "on a socket");

/**
 * Reads the targets of a discovered port. A target is a port of a storage device.
 *
 * Call the function only for the port that HBADisc_GetFirstHbaV3() or HBADisc_GetNextHbaV3() has just read. For another
 * port, the call can report no targets, although the port has some.
 *
 * @param port The field `info.wwpn` of the port's record.
 * @param targets An array that receives the targets. Pass a null pointer to get only their number, as the return value.
 *        For an iSCSI port, each RM_NodeInfoEntry contains an _RM_ISCSI_TARGET at its beginning: allocate and index the
 *        array as usual, and cast the pointer to each entry (see RmIscsi.h). A port is an iSCSI port if the field
 *        `specialFeatures` of its record contains FUNCTION_ISCSI.
 * @param count Before the call, set it to the capacity of `targets`. The field `targetCount` of the port's record is
 *        enough. After the call, it is the number of stored entries, which is 0 if `targets` is null.
 * @return 0 if all targets have been stored, or if the port has none;
 *         otherwise the number of targets that have not been stored because `targets` is null or too small.
 */
RM_API int HBADisc_GetTargetMappings(HBA_NAME port, RM_NodeInfoEntry* targets, uint32_t* count);

/**
 * Reads the targets of a discovered port, like HBADisc_GetTargetMappings(). Despite its name, the function supports all
 * ports, and not only iSCSI ports. Only libportscan, the library that works without the discovery daemon, has this
 * function.
 */
RM_API int HBADisc_GetiSCSITargets(HBA_NAME port, RM_NodeInfoEntry* targets, uint32_t* count);

/**
 * Reads the virtual ports of a discovered port.
 *
 * Call the function only for the port that HBADisc_GetFirstHbaV3() or HBADisc_GetNextHbaV3() has just read. For another
 * port, the call can report no virtual ports, although the port has some.
 *
 * @param port WWPN of the physical port.
 * @param vports An array that receives the virtual ports. Pass a null pointer to get only their number, as the return
 *        value.
 * @param count Before the call, set it to the capacity of `vports`. The field `vportCount` of the port's record is
 *        enough. After the call, it is the number of stored entries, which is 0 if `vports` is null.
 * @return 0 if all virtual ports have been stored, or if the port has none;
 *         otherwise the number of virtual ports that have not been stored because `vports` is null or too small.
 */
RM_API int HBADisc_GetVPorts(HBA_NAME port, discovery_vport_info* vports, uint32_t* count);

/**
 * Reads the targets of a virtual port. A target is a port of a storage device.
 *
 * Call the function only for a virtual port of the port that HBADisc_GetFirstHbaV3() or HBADisc_GetNextHbaV3() has just
 * read. For another virtual port, the call can report no targets, although the virtual port has some.
 *
 * @param port WWPN of the physical port.
 * @param vport WWPN of the virtual port, as HBADisc_GetVPorts() has reported it.
 * @param targets An array that receives the targets. Pass a null pointer to get only their number, as the return value.
 * @param count Before the call, set it to the capacity of `targets`. The field `targetCount` of the virtual port's
 *        record is enough. After the call, it is the number of stored entries, which is 0 if `targets` is null.
 * @return 0 if all targets have been stored, or if the virtual port has none;
 *         otherwise the number of targets that have not been stored because `targets` is null or too small.
 */
RM_API int HBADisc_GetVPortTargets(HBA_NAME port, HBA_NAME vport, RM_NodeInfoEntry* targets, uint32_t* count);

/**
 * Reads the MAC addresses of a discovered port's virtual functions, which are the parts of the port that virtual
 * machines use.
 *
 * Call the function only for the port that HBADisc_GetFirstHbaV3() or HBADisc_GetNextHbaV3() has just read. Another
 * port may not be found.
 *
 * @param port The field `info.wwpn` of the port's record.
 * @param addresses Receives the addresses. Allocate sizeof(discovery_vf_addrs) + capacity * sizeof(HBA_NAME) bytes, and
 *        set `count` to the capacity. The field `virtualFunctionCount` of the port's record (hba_discovery_info_V3) is
 *        always enough. After a successful call, `count` is the number of addresses. It is 0 if the port has no virtual
 *        functions, or if discovery could not read all their addresses.
 * @return 0 if the call was successful. libdaruzirurazed, the library that uses the discovery daemon, also returns 0 if
 *         the port was not found, with the `count` 0;
 *         any other value if `addresses` is null or too small, or from libportscan also if the port was not found.
 */
RM_API int HBADisc_GetVirtualFunctionAddrs(HBA_NAME port, discovery_vf_addrs* addresses);

/**
 * Reads the names of a discovered iSCSI port: the name under which targets know the port, its default name and its
 * alias.
 *
 * Call the function only for the port that HBADisc_GetFirstHbaV3() or HBADisc_GetNextHbaV3() has just read. Another
 * port may not be found.
 *
 * @param port The field `info.wwpn` of the port's record.
 * @param names Receives the names. A name that discovery has not found is empty.
 * @return 1 if the names have been read;
 *         0 if the port was not found or is not an iSCSI port.
 */
RM_API int HBADisc_GetiSCSINames(HBA_NAME port, discovery_iscsi_names* names);

/* ---- Remote hosts with a management agent ----
 *
 * The host list is the file hbahosts.lst in the installation directory (see RM_GetAppInstallDirA()). All programs of
 * this host share it, and each out-of-band cycle reads it. */

/* The result of adding a host. */
enum OobHostResult {
    OOB_HOST_ADDED = 0, /* the host is in the host list now; the next out-of-band cycle finds its ports */
    /* The remote host does not reply, or reports no port or no name. Or the discovery daemon on this host cannot be
     * used. */
    OOB_HOST_NO_ANSWER = 2,
    OOB_HOST_INVALID = -1,     /* the text does not name a host, or has a TCP port below 1024 */
    OOB_HOST_NOT_WRITTEN = -2, /* the host list could not be written */
    OOB_HOST_LISTED = -3,      /* the host was already in the host list */
    OOB_HOST_LOCAL = -4        /* the host is this host, and its management agent has replied */
};

/* Pass this text to HBADisc_AddOOBHostA() before you add many hosts. This is optional: it adds no host, and only saves
 * network connections. Normally, discovery keeps up to 16 unused connections to remote hosts open for later requests.
 * From now on, it closes each connection after its request. After the last host, call HBADisc_StartDiscoveryCycle(), so
 * that discovery keeps connections open again. */
#define OOB_HOST_BATCH "01010101"

/**
 * Adds a remote host to the host list, so that discovery also reads its ports. The call first reads the ports of the
 * host from its management agent, which can take a minute or more if the agent does not reply. Discovery finds these
 * ports when it next reads the remote hosts.
 *
 * The addresses 0.0.0.0 and 255.255.255.255 are not added, although the result is OOB_HOST_ADDED.
 *
 * @param host Name or IP address, which a TCP port can follow: "server7", "10.1.0.2:23333" or "[fd01::2]:23333". If a
 *        name has several addresses, the call tries only one, usually an IPv6 address. To choose, pass the address.
 * @return OOB_HOST_ADDED if the host has been added;
 *         OOB_HOST_LISTED if the host was already in the host list;
 *         OOB_HOST_NO_ANSWER if the host does not reply, or reports no port or no name. libdaruzirurazed, the library
 *         that uses the discovery daemon, also returns this value if the daemon on this host cannot be used. To
 *         find out whether the remote host replies, call RM_GetAllNodeAddr();
 *         OOB_HOST_INVALID if `host` does not name a host, or contains a TCP port below 1024;
 *         OOB_HOST_LOCAL if `host` is this host, and its management agent replies;
 *         OOB_HOST_NOT_WRITTEN if the host list cannot be written;
 *         1, a value without a name, from libportscan, the library that works without the daemon, if discovery is not
 *         running, or runs without remote hosts (see HBADisc_StartupEx()).
 */
RM_API int HBADisc_AddOOBHostA(char* host);

/** Not supported: does nothing and returns 1. Only libportscan has this function. */
RM_API int HBADisc_AddOOBHostW(wchar_t* host);

/**
 * Removes a remote host from the host list, so that discovery does not read its ports any more. When discovery next
 * reads the remote hosts, it removes these ports from the discovered ports.
 *
 * @param host IP address, as HBADisc_GetOOBHostList() reports it, not a host name. The field `hostName` of that list
 *        shows which host has the address.
 * @return 1 if the host has been removed;
 *         another value if it was not in the list, if the list cannot be written, or if the discovery daemon on this
 *         host cannot be used. To find out whether the host is still in the list, call HBADisc_GetOOBHostList().
 */
RM_API int HBADisc_RemoveOOBHostA(char* host);

/** Not supported: does nothing and returns 1, although no host has been removed. Only libportscan has this function. */
RM_API int HBADisc_RemoveOOBHostW(wchar_t* host);

/* A remote host in the host list. */
typedef struct hbadiscovery_oob_host {
    char address[48];  /* with the TCP port, if the host list contains one */
    char hostName[32]; /* "*UNKNOWN HOST NAME*" if the host list does not contain the name */
} hbadiscovery_oob_host;

/* The host list: the remote hosts whose ports discovery reads. */
typedef struct hbadiscovery_oob_host_list {
    uint32_t count; /* before a call the capacity of `hosts`, after it the number of hosts in the host list */
    uint32_t reserved;
    hbadiscovery_oob_host hosts[];
} hbadiscovery_oob_host_list;

static_assert(sizeof(hbadiscovery_oob_host) == 80 && offsetof(hbadiscovery_oob_host_list, hosts) == 8,
              "a caller's format");

/**
 * Reads the host list from its file. The host list contains the remote hosts whose ports discovery reads. Before the
 * call, start the management library with RM_InitLib(). You need not start discovery.
 *
 * @param list Receives the hosts. Allocate sizeof(hbadiscovery_oob_host_list) + capacity *
 *        sizeof(hbadiscovery_oob_host) bytes, and set `count` to the capacity. A first call with the capacity 0 only
 *        counts the hosts. After the call, `count` is the number of hosts. It is 0 if there are none, and also if the
 *        file cannot be read.
 * @return 0 if all hosts have been stored, or if there are none;
 *         1 if `list` is null or too small. A list that is too small contains the hosts that fit, and `count` is the
 *         required capacity.
 */
RM_API int HBADisc_GetOOBHostList(hbadiscovery_oob_host_list* list);

/* ---- Hosts with a CIM server (see RmCim.h) ----
 *
 * Discovery does not look for the ports of these hosts. Their file is tvxhbacimhosts.so in the installation directory,
 * a text file despite its name. The functions below read the file and remove hosts from it, but cannot add hosts. */

/** Not supported: adds no host, and never returns 0. */
RM_API int HBADisc_AddCimHost(CIMCredentials* credentials);

/**
 * Removes a host from the file of CIM hosts (see RmCim.h).
 *
 * @param credentials Only `address` is used. It must be written as in the file: HBADisc_GetCimEntries() reads it in
 *        this form.
 * @return 1 if the host has been removed;
 *         another value if it was not in the file, or if the discovery daemon on this host cannot be used.
 */
RM_API int HBADisc_RemoveCimHost(CIMCredentials* credentials);

/**
 * Removes a host from the file of CIM hosts (see RmCim.h), like HBADisc_RemoveCimHost(). Despite its name, the function
 * cannot add a host. Only libdaruzirurazed, the library that uses the discovery daemon, has this function.
 *
 * @param credentials Only `address` is used. It must be written as in the file: HBADisc_GetCimEntries() reads it in
 *        this form.
 * @param request Pass 12, which stands for the removal. Other values are not supported.
 * @return 1 if the host has been removed;
 *         another value if it was not in the file, or if the discovery daemon on this host cannot be used.
 */
RM_API int AddRemoveCimHost(CIMCredentials* credentials, int32_t request);

/**
 * Counts the hosts in the file of CIM hosts (see RmCim.h). Before the call, start the management library with
 * RM_InitLib(). You need not start discovery.
 *
 * @param count Receives the number of hosts. It is 0 if there are none, and also if the file cannot be read.
 * @return 0 if the hosts have been counted;
 *         1 if `count` is null.
 */
RM_API int HBADisc_GetCimCount(uint32_t* count);

/**
 * Reads the hosts in the file of CIM hosts (see RmCim.h). Before the call, start the management library with
 * RM_InitLib(). You need not start discovery.
 *
 * @param count The number of records in `credentials`, for example from HBADisc_GetCimCount().
 * @param credentials An array of `count` pointers to the records that receive the hosts. If the file contains more
 *        hosts, the last ones are left out. If it contains fewer, the last records are unchanged.
 * @return 0 if the hosts have been read. The result is also 0 if the file contains none or cannot be read: all records
 *         are then unchanged;
 *         1 if `count` is 0 or a pointer is null.
 */
RM_API int HBADisc_GetCimEntries(uint32_t count, CIMCredentials** credentials);

/**
 * Copies the hosts in the file of CIM hosts, at most 1000, to the table of CIM hosts in this process.
 * RM_GetCimHostEntry() reads the credentials of a host from this table (see RmCim.h). The copied hosts replace the
 * former content of the table.
 *
 * The call does nothing if the file contains no host or cannot be read, for example before RM_InitLib().
 *
 * @return 0 if the table contains the hosts of the file, or if the call had nothing to do;
 *         1 if the table does not exist, for example after RM_ExitLib().
 */
RM_API int HBADisc_UpdateCimEntries(void);

#endif
