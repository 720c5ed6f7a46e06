/**
 * @file
 * The addresses of hosts, and the failures that most functions of this API share.
 *
 * Most functions take these two parameters:
 * - `host` is the address of a host. All zeros mean this host. RM_RemoteOOBHostAddr() makes the address of a remote
 *   host.
 * - `port` is the WWPN of a port, as RM_GetAllNodeAddr() lists it. If this host has a port with this WWPN, the function
 *   uses that port, even if `host` is a remote host.
 *
 * Some functions concern a whole host, for example RM_GetServerAttributes(). They ignore `port`, which can be all
 * zeros.
 *
 * A remote host must run the management agent. Requests to it are called "out of band" (OOB), and go through a normal
 * TCP connection. They can take 30 seconds, and some take longer: their own comments say so.
 *
 * # Login
 *
 * Secure management is a setting that protects a host from programs on other hosts. A remote host with this setting
 * accepts most changes only from administrators. So call RM_AuthenticateUser() before such a change, with the name and
 * the password of an administrator. He needs the same name and password on both hosts. This host needs the setting,
 * too: without it, the library does not send the login. docs/installing.md describes how to enable secure management.
 *
 * Some changes never need a login: the comments of these functions say so. Every program that can connect to the
 * management agent of a host can make these changes. So let only trusted hosts connect to the TCP port of the agent.
 *
 * # Older and newer adapters
 *
 * "Newer" Fibre Channel adapters are those that use SLI-4, the fourth version of the interface between driver and
 * firmware. For their ports, RM_GetHBAFeature() reads 1 for FEATURE_IS_SLI4_FC_ADAPTER. All other Fibre Channel
 * adapters are "older". Converged adapters are neither.
 *
 * # Common failures
 *
 * Many functions can return the codes below. Their own comments do not repeat these codes.
 *
 * For a port of this host, only these groups can occur: "The host does not have the port", "The library is not
 * started", "The port cannot carry out the operation", "An argument is not valid", and "The process has not enough
 * memory". But if a program reaches the port through the management agent, all groups can occur (see RM_InitLib()).
 *
 * The host does not have the port:
 * - RM_STATUS_ERROR_NOT_SUPPORTED or RM_STATUS_ERROR: `host` is this host, but `port` is not one of its ports. Compare
 *   `port` with the list of RM_GetAllNodeAddr(). A process reads the list of local ports only once, when it first
 *   starts the library. After a change of adapters, restart the process.
 * - RM_STATUS_ERROR_NOT_DOVOVE_PORT, RM_STATUS_ERROR_NOT_FOUND, RM_STATUS_ERROR_WWN_FORMAT,
 *   RM_STATUS_ERROR_INVALID_HANDLE or RM_STATUS_ERROR: an LRM function has not found `port` on this host.
 * - If a remote host does not have the port, its agent chooses the code.
 *
 * The remote host is unknown or cannot be reached:
 * - RM_STATUS_ERROR_HOST_UNREACHABLE: the network has no route to the host, or the address of the host is no longer in
 *   the table of IP addresses. Check the network, or call RM_AddOOBAddressToLookupTable() again.
 * - RM_STATUS_ERROR_HOST_NOT_RESPONDING: the host has not accepted a connection within 400 ms (IPv6: 800 ms). Check
 *   whether the host is running, and whether a firewall blocks the TCP port of its agent.
 * - RM_STATUS_ERROR_SERVICE_NOT_RESPONDING: the host refuses the connection. Start the management agent on that host,
 *   or correct the TCP port in `host`.
 * - RM_STATUS_ERROR_NOT_SUPPORTED: `host` is a CIM host, or the agent of the remote host does not support the request.
 *
 * The agent of the remote host does not reply. It may have carried out the request, so read the present state before
 * you repeat a change:
 * - RM_STATUS_ERROR_OOB_TIMEOUT: the agent has not replied in time, which is 30 seconds for most requests.
 * - RM_STATUS_ERROR: the connection was lost. Some functions return this code for every failure to reach the remote
 *   host or to get its reply. RM_QueryHBA() then returns the reason.
 * - One of the codes for a host that cannot be reached: the host or its agent has stopped during the request.
 * - 1011, a code without a name: another thread has called RM_ExitLib() during the request.
 * - RM_STATUS_ERROR_BAD_DATA: the agent has replied, but its reply is incomplete or contradicts itself.
 *
 * The library is not started (see RM_InitLib()):
 * - 1011: the request to a remote host was not sent.
 * - Before the first start, this host has no ports, and functions return the codes for an unknown port. After the end
 *   of the library, some functions still work for ports of this host. Others return RM_STATUS_ERROR_HBA_BUSY or
 *   RM_STATUS_ERROR.
 *
 * The remote host does not accept requests from this host:
 * - RM_STATUS_ERROR_MANAGEMENT_HOST_ONLY: the remote host accepts requests only from its management host.
 * - RM_STATUS_ERROR_REMOTE_NOT_ALLOWED: the remote host is a management host, and cannot be managed from other hosts.
 * - RM_STATUS_ERROR_ON_VIRTUAL_MACHINE: the remote host refuses the request because it is a virtual machine.
 *
 * The request needs a login (see "Login" above). Some functions return RM_STATUS_ERROR in place of these codes:
 * - RM_STATUS_ERROR_CREDENTIALS: this process has not logged in. Call RM_AuthenticateUser(). If it has logged in, it
 *   cannot read the keys for requests with a login, or the remote host has other keys. docs/installing.md describes the
 *   key file.
 * - RM_STATUS_ERROR_INSUFFICIENT_CREDENTIALS: the user is not an administrator of the remote host. Or secure
 *   management was not enabled on this host at the last call of RM_InitLib(), so that the library sent no login.
 * - RM_STATUS_ERROR_AUTHENTICATION, RM_STATUS_ERROR_UNKNOWN_USER or RM_STATUS_ERROR_NOT_IN_GROUP: the remote host does
 *   not accept the name or the password, or the user is in none of its management groups (see RM_AuthenticateUser()).
 * - RM_STATUS_ERROR_ENCRYPTION: this host does not have the keys for requests with a login.
 * - RM_STATUS_ERROR_REPLAY_DIGEST: the remote host does not accept the signature of the request. Check that both hosts
 *   have the same keys.
 * - RM_STATUS_ERROR_SECURE_MODE_OFF: secure management is enabled on this host, but not on the remote host. Enable it
 *   there, too.
 * - RM_STATUS_ERROR_NO_REQUEST_KEY or RM_STATUS_ERROR_HOST_NOT_RESPONDING: the remote host has not issued the key that
 *   a request with a login needs. The request was not sent.
 * - RM_STATUS_ERROR_HBA_BUSY: for 30 seconds, other threads of this process were sending requests with a login to the
 *   host. The request was not sent. Try again later.
 *
 * The port cannot carry out the operation:
 * - RM_STATUS_ERROR_HBA_BUSY: another operation is using the port, perhaps in another process, or a diagnostic test is
 *   running on it. The call has waited for 3 seconds. Try again later.
 * - RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED: the adapter or its firmware does not support the operation.
 * - RM_STATUS_ERROR_TARGET_MODE: the port runs in target mode, which does not allow the operation.
 * - RM_STATUS_ERROR_HBA_OVERHEAT: the adapter has stopped because it is too hot. Some functions return another code for
 *   this, such as RM_STATUS_ERROR_INVALID_HANDLE or RM_STATUS_ERROR_LIBKDL. To be sure, call RM_GetHBAAttributes().
 * - RM_STATUS_ERROR_MAILBOX_BUSY: the adapter or its driver is busy. Try again later.
 * - RM_STATUS_ERROR_RESPONSE_TIMEOUT or RM_STATUS_ERROR_MAILBOX_TIMEOUT: the adapter has not finished a command in
 *   time.
 * - RM_STATUS_ERROR_MAILBOX_FAILED: the adapter or its driver could not carry out a command.
 * - RM_STATUS_ERROR_NOT_FOUND, RM_STATUS_ERROR_WWN_FORMAT or RM_STATUS_ERROR_INVALID_HANDLE: the port could not be
 *   opened, although RM_GetAllNodeAddr() lists it. Try again later. The WWPN is valid, whatever the code's text says.
 *
 * An argument is not valid:
 * - RM_STATUS_ERROR_INVALID_ARG or RM_STATUS_ERROR_NULL_BUFFER: a pointer that the function needs is null.
 *
 * The process has not enough memory:
 * - RM_STATUS_ERROR_BUFFER_ALLOC, RM_STATUS_ERROR_MEMORY or RM_STATUS_ERROR_NO_RESOURCE.
 */
#ifndef RM_HOST_H
#define RM_HOST_H

#include "RmTypes.h"

/* An IP address with a TCP port. */
typedef struct _RM_IP_INFO {
    uint8_t address[16]; /* in network byte order; an IPv4 address fills the first 4 bytes */
    uint16_t port;       /* in host byte order; in the address of a host, 0 means the default port */
    uint8_t flags;       /* RM_IP_V6 and RM_IP_CIM */
    uint8_t spare;
} RM_IP_INFO;

#define RM_IP_V6 0x1  /* `address` is an IPv6 address */
#define RM_IP_CIM 0x2 /* `port` is the TCP port of a CIM server, not that of a management agent */

static_assert(sizeof(RM_IP_INFO) == 20, "travels by value and between hosts");

/* The address of a host is an HBA_NAME with these bytes:
 *   0    HOST_LOCAL, HOST_OUT_OF_BAND or HOST_CIM
 *   1    0, or HOST_IN_TABLE if the IP address stands in the table of this process
 *   2-3  TCP port in host byte order; 0 means the default port
 *   4-7  IPv4 address in network byte order; with HOST_IN_TABLE the id of the table entry, in host byte order */
#define HOST_LOCAL 0x00       /* this host */
#define HOST_OUT_OF_BAND 0xFF /* a remote host that runs a management agent */
#define HOST_CIM 0xFE         /* a host with a CIM server; most functions do not support it */
#define HOST_IN_TABLE 0xAE    /* byte 1: bytes 4-7 contain the id of a table entry instead of an IPv4 address */

#define DEFAULT_OOB_PORT 23333
#define DEFAULT_CIM_PORT 5988

/* Flags of RM_OOBHandleCacheControl(). */
#define OOB_CACHE_KEEP_OPEN 0x1 /* connections stay open for the next request */
#define OOB_CACHE_FLUSH 0x2     /* the call itself also closes all connections that no request is using */

/**
 * Makes the address of a remote host that runs a management agent. The call does not contact the host, but it may ask
 * the name service for the IP address.
 *
 * For a host that has only an IPv6 address, use RM_RemoteOOBHostAddrV2() and RM_AddOOBAddressToLookupTable().
 *
 * @param host Name or IPv4 address of the host.
 * @param port TCP port of the agent, or 0 for the default, DEFAULT_OOB_PORT.
 * @param address Receives the address for the parameter `host` of other functions.
 * @return RM_STATUS_OK;
 *         RM_STATUS_ERROR_INVALID_ARG if the name has no IPv4 address, if `port` is between 1 and 1023, or if `address`
 *         is null.
 */
RM_API RM_STATUS RM_RemoteOOBHostAddr(const char* host, uint16_t port, HBA_NAME* address);

/**
 * Finds the IPv4 or IPv6 address of a remote host that runs a management agent. The call does not contact the host, but
 * it may ask the name service.
 *
 * If a name has several addresses, the call finds only one, usually an IPv6 address. If the agent does not reply there,
 * try the IPv4 address, which RM_RemoteOOBHostAddr() finds.
 *
 * @param host Name, IPv4 address or IPv6 address of the host.
 * @param port TCP port of the agent, or 0 for the default, DEFAULT_OOB_PORT.
 * @param info Receives the IP address and the port. RM_AddOOBAddressToLookupTable() makes an HBA_NAME of them.
 * @return RM_STATUS_OK;
 *         RM_STATUS_ERROR_INVALID_ARG if the name cannot be resolved, if `port` is between 1 and 1023, or if `info` is
 *         null.
 */
RM_API RM_STATUS RM_RemoteOOBHostAddrV2(const char* host, uint16_t port, RM_IP_INFO* info);

/**
 * Makes the address of a CIM host, which is a remote host that is managed through a CIM server and not through a
 * management agent. Most functions do not support CIM hosts.
 *
 * @param host Name or IPv4 address of the host.
 * @param port TCP port of the CIM server, or 0 for the default, DEFAULT_CIM_PORT.
 * @param address Receives the address for the parameter `host` of other functions.
 * @return RM_STATUS_OK;
 *         RM_STATUS_ERROR_INVALID_ARG if the name has no IPv4 address, if `port` is between 1 and 1023, or if `address`
 *         is null.
 */
RM_API RM_STATUS RM_RemoteCimHostAddr(const char* host, uint16_t port, HBA_NAME* address);

/**
 * Finds the IPv4 or IPv6 address of a CIM host, like RM_RemoteOOBHostAddrV2(). Most functions do not support CIM hosts
 * (see RmCim.h).
 *
 * @param port TCP port of the CIM server, or 0 for the default, DEFAULT_CIM_PORT.
 */
RM_API RM_STATUS RM_RemoteCimHostAddrV2(const char* host, uint16_t port, RM_IP_INFO* info);

/**
 * Finds the IP address of a host.
 *
 * @param host Name, IPv4 address or IPv6 address of the host.
 * @param info Receives the IP address, with port 0.
 * @return RM_STATUS_OK;
 *         1005, a code without a name, if the name of the host cannot be resolved;
 *         RM_STATUS_ERROR_INVALID_ARG if `info` is null.
 */
RM_API RM_STATUS RM_Str2Net6(const char* host, RM_IP_INFO* info);

/**
 * Adds an IP address to a table that this process keeps, and makes the HBA_NAME that stands for it.
 *
 * An HBA_NAME is too short for an IPv6 address. So this HBA_NAME contains the number of the table entry instead, and is
 * valid only in this process.
 *
 * If the table already contains the IP address, the call returns the same HBA_NAME as before, and the entry keeps its
 * TCP port. To change this port, first remove the address with RM_RemoveOOBAddrFromLookupTable().
 *
 * @param address Receives the address for the parameter `host` of other functions.
 * @param info The IP address with its TCP port, as RM_RemoteOOBHostAddrV2() has made it.
 * @return RM_STATUS_OK;
 *         RM_STATUS_ERROR_INVALID_ARG if `address` is null.
 */
RM_API RM_STATUS RM_AddOOBAddressToLookupTable(HBA_NAME* address, RM_IP_INFO info);

/**
 * Removes an IP address from the table to which RM_AddOOBAddressToLookupTable() has added it.
 *
 * The HBA_NAME of this address is then invalid: functions return RM_STATUS_ERROR_HOST_UNREACHABLE for it.
 *
 * @param info The IP address. Its TCP port has no effect.
 * @return Always RM_STATUS_OK, also if the table does not contain the address.
 */
RM_API RM_STATUS RM_RemoveOOBAddrFromLookupTable(RM_IP_INFO info);

/**
 * Converts an IP address to text, without its TCP port.
 *
 * @param text Receives the text. It must have at least 40 bytes.
 * @return `text`, or null if a parameter is null.
 */
RM_API char* RM_IPtoStrA(const RM_IP_INFO* info, char* text);

/**
 * Not supported: stores an empty text. Use RM_IPtoStrA().
 *
 * @param info Has no effect.
 * @param text Receives the empty text. It must have at least 1 character.
 * @return `text`, or null if `text` is null.
 */
RM_API wchar_t* RM_IPtoStrW(const RM_IP_INFO* info, wchar_t* text);

/** Does nothing: always returns RM_STATUS_OK. The time limits for requests cannot be changed. */
RM_API RM_STATUS RM_SetOOBTimeout(uint32_t seconds);

/**
 * Sets whether connections to remote hosts stay open after a request. By default, they stay open.
 *
 * @param control After the call, the previous setting, which is OOB_CACHE_KEEP_OPEN or 0. Before the call, the new
 *        setting:
 *        - OOB_CACHE_KEEP_OPEN: connections stay open for the next request.
 *        - OOB_CACHE_KEEP_OPEN | OOB_CACHE_FLUSH: connections stay open for the next request, but the call first closes
 *          those that no request is using.
 *        - 0: each connection is closed after its request. The call itself closes those that no request is using.
 *        - -1: the setting does not change.
 * @return RM_STATUS_OK;
 *         RM_STATUS_ERROR_INVALID_ARG if `control` is null.
 */
RM_API RM_STATUS RM_OOBHandleCacheControl(int32_t* control);

#endif
