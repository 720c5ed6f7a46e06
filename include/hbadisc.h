/**
 * @file
 * Discovery: finds the adapter ports of this host and of remote hosts, and reports when they change.
 *
 * Two libraries have these functions. Load only one of them into a process:
 * - libportscan discovers the ports within the calling process.
 * - libdaruzirurazed receives the ports from the discovery daemon. A call that needs the daemon starts it if none is
 *   running, which can take some minutes. For this, the management library must be running (see RM_InitLib() in
 *   RmLibrary.h).
 *
 * How to use discovery:
 * 1. Register a callback with HBADisc_RegisterCallBack(), and start discovery with HBADisc_Startup().
 * 2. After each callback, read the ports with HBADisc_GetFirstHbaV3() and HBADisc_GetNextHbaV3().
 * 3. End discovery with HBADisc_Terminate().
 *
 * Discovery works in cycles. A cycle finds ports in two ways:
 * - In band: the ports of this host, and the adapter ports that they see in the fabric.
 * - Out of band: the ports of the remote hosts in the host list. Their management agents report them over the network.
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
    DISC_REASON_EVERY = 0x1,    /* in a mask: report every event, in libportscan also cycles without a change */
    DISC_REASON_FORCED = 0x2,   /* a requested cycle has ended (see HBADisc_StartDiscoveryCycle()) */
    DISC_REASON_CHANGED = 0x4,  /* the list of ports has changed */
    DISC_REASON_DIRECTED = 0x8, /* a port has been read again (see HBADisc_DirectedDiscoveryUpdate()) */
    /* A requested cycle is still running, but has already found changes. Only libportscan reports this event, and it
     * does so for any mask except 0. */
    DISC_REASON_INTERMEDIATE = 0x10
};

/**
 * Reports an event of discovery.
 *
 * The library calls the function on one of its own threads, and reports the next event only after it has returned. The
 * function must not start, pause or stop cycles.
 *
 * @param reason HbaDiscReason flags.
 * @param userArgument The pointer that was passed to HBADisc_RegisterCallBack().
 */
typedef void (*HbaDiscCallBack)(uint32_t reason, void* userArgument);

/**
 * Registers a callback. The call is possible before and after the start of discovery.
 *
 * In libportscan, the new callback replaces the former one. In libdaruzirurazed, each call adds a registration: after
 * the second call, the new callback is called twice for each event. To replace a callback there, end discovery with
 * HBADisc_Terminate(), then register and start again.
 *
 * @param mask HbaDiscReason flags of the events that the callback wants to receive.
 * @param userArgument Passed to each call of `callback`.
 */
RM_API void HBADisc_RegisterCallBack(HbaDiscCallBack callback, uint32_t mask, void* userArgument);

/* ---- Start and end ---- */

#define DISC_NO_OUT_OF_BAND 0xFFFFFFFFu /* as interval: no out-of-band discovery */

/**
 * Starts discovery. In libportscan, the first cycle begins at once. In libdaruzirurazed, the call reads the ports that
 * the daemon has already found.
 *
 * @param interval Seconds between two in-band cycles, at least 5. 0 means that they run only on request. Out-of-band
 *        cycles run every 90 seconds. libdaruzirurazed ignores this value, because the daemon has its own intervals.
 * @return 1 if discovery has started;
 *         0 from libportscan if discovery is already running, or if the system has no thread for it;
 *         0 from libdaruzirurazed if the daemon cannot be started or does not reply.
 */
RM_API int HBADisc_Startup(uint32_t interval);

/**
 * Like HBADisc_Startup(), with options for out-of-band discovery. libdaruzirurazed ignores all parameters.
 *
 * @param oobInterval Seconds between two out-of-band cycles, at least 5. 0 means that they run only on request.
 *        DISC_NO_OUT_OF_BAND switches out-of-band discovery off.
 * @param localOnly Any value except 0 also switches out-of-band discovery off.
 */
RM_API int HBADisc_StartupEx(uint32_t interval, uint32_t oobInterval, uint32_t localOnly);

/**
 * Ends discovery in this process, and clears its list of ports. The daemon continues to run.
 *
 * After the call, the callback is not called any more. The call can take up to 20 seconds if adapters or remote hosts
 * do not reply.
 */
RM_API void HBADisc_Terminate(void);

/* ---- Cycles ---- */

/**
 * Requests a discovery cycle. At its end, the callback receives DISC_REASON_FORCED.
 *
 * A scheduled cycle that is running is stopped. The call also ends a pause (see HBADisc_PauseDiscovery()).
 *
 * @return 1 if a new cycle has been started;
 *         0 if a requested cycle is already running. The callback then receives the end of that cycle. The first cycle
 *         after the start also counts as requested;
 *         0 if discovery has not been started, or if the daemon does not reply.
 */
RM_API int HBADisc_StartDiscoveryCycle(void);

/**
 * Pauses discovery until the next call of HBADisc_StartDiscoveryCycle().
 *
 * libportscan stops a running cycle, waits for its end, and begins no other one. libdaruzirurazed does not pause the
 * daemon: it only stops reporting changes to the callback.
 */
RM_API void HBADisc_PauseDiscovery(void);

/**
 * Stops the running cycle, and waits for its end. The callback does not receive this end. The next cycle runs as
 * scheduled. In libdaruzirurazed, the call does nothing.
 */
RM_API void HBADisc_KillDiscoveryCycle(void);

/**
 * Checks whether an in-band cycle is running.
 *
 * @return 1 if a cycle is running, otherwise 0. libdaruzirurazed always returns 0.
 */
RM_API int HBADisc_InDiscoveryCycle(void);

/**
 * Changes the time between two in-band cycles. In libdaruzirurazed, the change concerns the daemon with all its
 * clients, and is kept when the daemon restarts.
 *
 * @param seconds At least 5. 0 means that in-band cycles run only on request.
 */
RM_API void HBADisc_ChangeDiscoveryInterval(uint32_t seconds);

/**
 * Like HBADisc_ChangeDiscoveryInterval(), for out-of-band cycles. After a change to 0, scheduled cycles begin again
 * only after a call of HBADisc_StartDiscoveryCycle().
 */
RM_API void HBADisc_ChangeOOBDiscoveryInterval(uint32_t seconds);

/* What HBADisc_DirectedDiscoveryUpdate() reads. */
enum HbaDiscUpdate { DISC_UPDATE_ATTRIBUTES = 0x1, DISC_UPDATE_TARGETS = 0x2, DISC_UPDATE_VPORTS = 0x4 };

/**
 * Requests that one port is read again, without waiting for the next cycle. When the port has been read, the callback
 * receives DISC_REASON_DIRECTED.
 *
 * @param port WWPN of a port that discovery has already found.
 * @param items HbaDiscUpdate flags. 0 reads everything.
 * @return 1 if the request has been accepted;
 *         0 if discovery has not been started, if the daemon does not reply, or if libportscan does not know the port.
 */
RM_API int HBADisc_DirectedDiscoveryUpdate(HBA_NAME port, uint32_t items);

/* ---- The discovered ports ---- */

#define DISC_MAX_FOUND_ON 4
#define DISC_MAX_SYSTEM_HBAS 256           /* the largest number of ports in a system_discovery_info */
#define LINK_STATUS_OVERHEATED 0xEE000000u /* as linkStatus: the adapter has stopped because it is too hot */

#define HBA_DISCOVERY_FIELDS                                                                                     \
    uint32_t localPort; /* 1 for a port of this host, otherwise 0 */                                             \
    HBA_info info;                                                                                               \
    uint32_t foundOnCount; /* not used: always 0, and foundOn is empty */                                        \
    HBA_NAME foundOn[DISC_MAX_FOUND_ON];                                                                         \
    uint32_t targetCount;    /* see HBADisc_GetTargetMappings() */                                               \
    uint32_t targetBindType; /* RM_BindingSupport flags (see RmBindings.h) */                                    \
    HBA_NAME proxyHost;      /* host address for management calls; all zeros if only found in band */            \
    uint32_t proxyOnly;      /* 1 if the port can only be managed through proxyHost, otherwise 0 */              \
    uint32_t linkStatus;     /* lowest byte: the attribute PortState; next byte: the state of the physical port, \
                              * only for converged adapters. Or LINK_STATUS_OVERHEATED */

typedef struct hba_discovery_info {
    HBA_DISCOVERY_FIELDS
} hba_discovery_info;

/* Identifies a port within its host. numbers is valid if specialFeatures contains FUNCTION_ISCSI, FUNCTION_NIC,
 * FUNCTION_FCOE or FUNCTION_HAS_ADAPTER_ID. Otherwise text is valid. */
typedef union discovery_port_id {
    struct {
        uint16_t portNumber;
        uint16_t pciFunction;
        uint16_t pciBus;
        uint16_t subAdapterId;
    } numbers;
    char text[8]; /* a text of 8 characters has no terminating NUL */
} discovery_port_id;

#define HBA_DISCOVERY_V2_FIELDS                                                       \
    HBA_DISCOVERY_FIELDS                                                              \
    char serialNumber[60]; /* a text of 60 characters has no terminating NUL */       \
    discovery_port_id portId;                                                         \
    uint32_t vportCount;      /* number of virtual ports (see HBADisc_GetVPorts()) */ \
    uint32_t specialFeatures; /* flags of RM_FunctionFlag (see RmAdapterInfo.h) */

typedef struct hba_discovery_info_V2 {
    HBA_DISCOVERY_V2_FIELDS
} hba_discovery_info_V2;

typedef struct hba_discovery_info_V3 {
    HBA_DISCOVERY_V2_FIELDS
    uint32_t hasProxyIp; /* 1 if proxyIp is valid, otherwise 0 */
    RM_IP_INFO proxyIp;  /* IP address of the management agent that reported the port */
    uint32_t virtualFunctionCount;
} hba_discovery_info_V3;

static_assert(sizeof(hba_discovery_info) == 236 && offsetof(hba_discovery_info, foundOnCount) == 176, "on a socket");
static_assert(sizeof(hba_discovery_info_V2) == 312 && offsetof(hba_discovery_info_V2, portId) == 296, "on a socket");
static_assert(sizeof(hba_discovery_info_V3) == 340 && offsetof(hba_discovery_info_V3, proxyIp) == 316, "on a socket");

/**
 * Begins an iteration over the discovered ports, and reads the first port.
 *
 * Continue with HBADisc_GetNextHba() until it returns 0. In libportscan, other threads that begin an iteration wait
 * until then. In libdaruzirurazed, all threads share one iteration: a thread that begins a new one ends that of another
 * thread.
 *
 * @param info Receives the port. Can be null, if only the number of ports is needed.
 * @return The number of ports, or 0 if there are none.
 */
RM_API int HBADisc_GetFirstHba(hba_discovery_info* info);
/** Like HBADisc_GetFirstHba(), with a longer record. Continue with HBADisc_GetNextHbaV2(). Only in libportscan. */
RM_API int HBADisc_GetFirstHbaV2(hba_discovery_info_V2* info);
/** Like HBADisc_GetFirstHba(), with the longest record. Continue with HBADisc_GetNextHbaV3(). */
RM_API int HBADisc_GetFirstHbaV3(hba_discovery_info_V3* info);

/**
 * Reads the next port of the iteration that HBADisc_GetFirstHba() has begun.
 *
 * @param info Receives the port.
 * @return 1 if there was another port;
 *         0 at the end of the iteration. `info` is then unchanged.
 */
RM_API int HBADisc_GetNextHba(hba_discovery_info* info);
/** Like HBADisc_GetNextHba(), after HBADisc_GetFirstHbaV2(). Only in libportscan. */
RM_API int HBADisc_GetNextHbaV2(hba_discovery_info_V2* info);
/** Like HBADisc_GetNextHba(), after HBADisc_GetFirstHbaV3(). */
RM_API int HBADisc_GetNextHbaV3(hba_discovery_info_V3* info);

/* A host with its ports. The caller allocates enough memory for DISC_MAX_SYSTEM_HBAS ports. */
typedef struct system_discovery_info {
    uint32_t localHost; /* 1 for this host, otherwise 0 */
    char hostName[32];
    uint32_t hbaCount; /* number of entries in hbas */
    hba_discovery_info hbas[];
} system_discovery_info;

static_assert(offsetof(system_discovery_info, hbas) == 40, "a caller's format");

/**
 * Begins an iteration over the hosts of the discovered ports, and reads the first host. Only libportscan supports this:
 * libdaruzirurazed always returns 0.
 *
 * @param info Receives the host with its ports. Must have space for DISC_MAX_SYSTEM_HBAS ports.
 * @return The number of hosts, or 0 if there are none.
 */
RM_API int HBADisc_GetFirstSystem(system_discovery_info* info);

/**
 * Reads the next host of the iteration that HBADisc_GetFirstSystem() has begun.
 *
 * @param info Receives the host with its ports. Must have space for DISC_MAX_SYSTEM_HBAS ports.
 * @return 1 if there was another host;
 *         0 at the end of the iteration, and always from libdaruzirurazed.
 */
RM_API int HBADisc_GetNextSystem(system_discovery_info* info);

/* ---- Details of a port ----
 *
 * Read the details of a port during an iteration, while the port is the current one:
 * - In libportscan, the details of other ports cannot be read while any thread iterates.
 * - In libdaruzirurazed, the details belong to the latest iteration. Before the first one, no port has any. */

typedef struct discovery_vport_info {
    HBA_NAME wwpn;
    HBA_NAME wwnn;
    uint32_t targetCount; /* see HBADisc_GetVPortTargets() */
} discovery_vport_info;

typedef struct discovery_iscsi_names {
    char initiatorName[256];
    char defaultName[256];
    char alias[256];
} discovery_iscsi_names;

typedef struct discovery_vf_addrs {
    uint32_t count;       /* before a call: the capacity of addresses; after it: see the function */
    HBA_NAME addresses[]; /* each entry contains a MAC address (6 bytes) and two zeros */
} discovery_vf_addrs;

static_assert(sizeof(discovery_vport_info) == 20 && sizeof(discovery_iscsi_names) == 768, "on a socket");
static_assert(offsetof(discovery_vf_addrs, addresses) == 4, "on a socket");

/**
 * Reads the targets of a discovered port.
 *
 * @param port WWPN of the port. It should be the current port of an iteration.
 * @param targets Receives the targets. For an iSCSI function, each entry contains an _RM_ISCSI_TARGET instead (see
 *        RmIscsi.h). Null only counts the targets.
 * @param count Before the call: the capacity of `targets`. After the call: the number of stored entries. If libportscan
 *        does not find the port, the value is unchanged.
 * @return The number of targets that did not fit, or 0 if the port was not found.
 */
RM_API int HBADisc_GetTargetMappings(HBA_NAME port, RM_NodeInfoEntry* targets, uint32_t* count);

/** Like HBADisc_GetTargetMappings(). Only in libportscan. */
RM_API int HBADisc_GetiSCSITargets(HBA_NAME port, RM_NodeInfoEntry* targets, uint32_t* count);

/**
 * Reads the virtual ports of a discovered port.
 *
 * @param port WWPN of the physical port. It should be the current port of an iteration.
 * @param vports Receives the virtual ports. Null only counts them.
 * @param count Before the call: the capacity of `vports`. After the call: the number of stored entries. If libportscan
 *        does not find the port, the value is unchanged.
 * @return The number of virtual ports that did not fit, or 0 if the port was not found.
 */
RM_API int HBADisc_GetVPorts(HBA_NAME port, discovery_vport_info* vports, uint32_t* count);

/**
 * Like HBADisc_GetTargetMappings(), for the targets of a virtual port.
 *
 * @param port WWPN of the physical port.
 * @param vport WWPN of the virtual port.
 */
RM_API int HBADisc_GetVPortTargets(HBA_NAME port, HBA_NAME vport, RM_NodeInfoEntry* targets, uint32_t* count);

/**
 * Reads the addresses of the virtual functions of a discovered port.
 *
 * @param port WWPN of the port. It should be the current port of an iteration.
 * @param addresses Receives the addresses. Before the call, set `count` to the capacity. If the capacity is too small,
 *        libportscan stores no address and sets `count` to the required capacity. libdaruzirurazed stores the addresses
 *        that fit, and sets `count` to their number.
 * @return 0 if all addresses have been stored;
 *         another value if the capacity is too small, if `addresses` is null, or if libportscan does not find the port.
 */
RM_API int HBADisc_GetVirtualFunctionAddrs(HBA_NAME port, discovery_vf_addrs* addresses);

/**
 * Reads the names of a discovered iSCSI function.
 *
 * @param names Receives the names. A name that is not known is empty.
 * @return 1 if the names have been read;
 *         0 if the port was not found or is not an iSCSI function.
 */
RM_API int HBADisc_GetiSCSINames(HBA_NAME port, discovery_iscsi_names* names);

/* ---- Remote hosts with a management agent ----
 *
 * The host list is the file hbahosts.lst in the installation directory. Each out-of-band cycle reads it. */

/* The result of adding a host. */
enum OobHostResult {
    OOB_HOST_ADDED = 0,        /* the host is in the host list now; the next cycle finds its ports */
    OOB_HOST_NO_ANSWER = 2,    /* the host does not reply, or reports no port or no name; or there is no daemon */
    OOB_HOST_INVALID = -1,     /* the text does not name a host */
    OOB_HOST_NOT_WRITTEN = -2, /* the host list could not be written */
    OOB_HOST_LISTED = -3,      /* the host was already in the host list */
    OOB_HOST_LOCAL = -4        /* the address belongs to this host */
};

/* Pass this text to HBADisc_AddOOBHostA() before you add many hosts. It is not added itself. Until the next requested
 * cycle, discovery then closes its connections to remote hosts after each request. */
#define OOB_HOST_BATCH "01010101"

/**
 * Adds a remote host to the host list. First checks that its management agent replies, which can take about a minute.
 * The addresses 0.0.0.0 and 255.255.255.255 are not added, although the result is OOB_HOST_ADDED.
 *
 * @param host Name or IP address, which a TCP port can follow: "server7", "10.1.0.2:23333" or "[fd01::2]:23333".
 * @return An OobHostResult;
 *         1 from libportscan if out-of-band discovery is not running.
 */
RM_API int HBADisc_AddOOBHostA(char* host);

/** Not supported: does nothing and returns 1. Only in libportscan. */
RM_API int HBADisc_AddOOBHostW(wchar_t* host);

/**
 * Removes a remote host from the host list. The next cycle removes its ports.
 *
 * @param host IP address, as it is written in the host list. A host name is not found.
 * @return 1 if the host has been removed;
 *         another value if it was not in the list, or if the daemon does not reply.
 */
RM_API int HBADisc_RemoveOOBHostA(char* host);

/** Not supported: does nothing and returns 1, although no host has been removed. Only in libportscan. */
RM_API int HBADisc_RemoveOOBHostW(wchar_t* host);

typedef struct hbadiscovery_oob_host {
    char address[48]; /* with the TCP port, if the host list contains one */
    char hostName[32];
} hbadiscovery_oob_host;

typedef struct hbadiscovery_oob_host_list {
    uint32_t count; /* before a call: the capacity of hosts; after it: the number of hosts in the host list */
    uint32_t reserved;
    hbadiscovery_oob_host hosts[];
} hbadiscovery_oob_host_list;

static_assert(sizeof(hbadiscovery_oob_host) == 80 && offsetof(hbadiscovery_oob_host_list, hosts) == 8,
              "a caller's format");

/**
 * Reads the host list. Discovery need not be running.
 *
 * @param list Receives the hosts. Before the call, set `count` to the capacity.
 * @return 0 if all hosts have been stored;
 *         1 if `list` is too small. It then contains the hosts that fit, and `count` is the required capacity;
 *         1 if `list` is null.
 */
RM_API int HBADisc_GetOOBHostList(hbadiscovery_oob_host_list* list);

/* ---- Hosts with a CIM server, which can only be listed and removed ---- */

/** Not supported: adds no host, and never returns 0. */
RM_API int HBADisc_AddCimHost(CIMCredentials* credentials);

/**
 * Removes a host from the file of CIM hosts.
 *
 * @param credentials Only `address` is used. It must be written as in the file.
 * @return 1 if the host has been removed;
 *         another value if it was not in the file, or if the daemon does not reply.
 */
RM_API int HBADisc_RemoveCimHost(CIMCredentials* credentials);

/**
 * Calls HBADisc_AddCimHost() or HBADisc_RemoveCimHost(). Only in libdaruzirurazed.
 *
 * @param request 11 adds the host, 12 removes it. Do not pass other values.
 */
RM_API int AddRemoveCimHost(CIMCredentials* credentials, int32_t request);

/**
 * Counts the hosts in the file of CIM hosts. Discovery need not be running.
 *
 * @param count Receives the number of hosts.
 * @return 0, or 1 if `count` is null.
 */
RM_API int HBADisc_GetCimCount(uint32_t* count);

/**
 * Reads the file of CIM hosts. Discovery need not be running.
 *
 * @param count The number of records in `credentials`, for example from HBADisc_GetCimCount().
 * @param credentials An array of pointers to the records that receive the hosts. Records without a host are unchanged.
 * @return 0 if the hosts have been read;
 *         1 if `count` is 0 or a pointer is null.
 */
RM_API int HBADisc_GetCimEntries(uint32_t count, CIMCredentials** credentials);

/**
 * Replaces the CIM hosts that the management library knows (see RmCim.h) with those in the file of CIM hosts. Does
 * nothing if the file contains no host.
 *
 * @return 0 if the hosts have been replaced, or if the file contains none;
 *         1 if a host could not be added, for example because the management library is not running.
 */
RM_API int HBADisc_UpdateCimEntries(void);

#endif
