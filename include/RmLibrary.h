/**
 * @file
 * Start and end of the library, versions of the installed software, and services that concern no port.
 *
 * The library prints messages on standard output, for example the reason of a failure. They can appear at any time, and
 * in the middle of a line. So write logs and data of your program to another file.
 *
 * Only root can use the library, unless secure management is enabled (see docs/installing.md). If it is enabled, other
 * users reach the ports of this host through its management agent, at the address 127.0.0.1. Keep the rights of
 * root until RM_ExitLib(): without them, calls can read incomplete data, and return RM_STATUS_OK nevertheless.
 */
#ifndef RM_LIBRARY_H
#define RM_LIBRARY_H

#include "RmTypes.h"

/* ---- Start and end ---- */

/**
 * Starts the library, and searches for the ports of this host, which can take some seconds. Call it before all other
 * functions. If several parts of a program start the library, each of them calls RM_ExitLib() when it no longer needs
 * the library.
 *
 * The process keeps the ports that it has found until it ends, even if the library is stopped and started again. So
 * restart the process if a port is missing, or if you change an adapter. Also restart the discovery daemon (see
 * hbadisc.h).
 *
 * The library installs handlers for the signals SIGPIPE and SIGALRM, so that they do not end the process. If you need
 * these signals, for example for alarm(), install your own handlers after this call.
 *
 * After RM_STATUS_ERROR, the library may be running nevertheless. To find out, call RM_InitLib() again:
 * - If this call returns RM_STATUS_OK, the library is running, but cannot use some or all ports of this host. Both
 *   calls count: when you no longer need the library, call RM_ExitLib() twice.
 * - If this call also returns RM_STATUS_ERROR, the library is not running. Do not call RM_ExitLib().
 *
 * @return RM_STATUS_OK if the library is running, even if it has found no port;
 *         RM_STATUS_ERROR if the start has failed, completely or in part. For example, the library cannot read its
 *         settings, or the HBA API is not installed completely;
 *         RM_STATUS_ERROR_NOT_PRIVILEGED if the library is not running, because the user is not root. Other users can
 *         start it only if secure management, a setting of this host, is enabled, and if they are in a management group
 *         (see docs/installing.md);
 *         RM_STATUS_ERROR_OPENING_RESOURCE if the library is running, but could not read whether secure management is
 *         enabled. In this case, the library uses the setting that this process has last read. If the process has never
 *         read it, the library treats secure management as disabled, and does not send logins to remote hosts (see
 *         RM_AuthenticateUser());
 *         RM_STATUS_ERROR_BUFFER_ALLOC if the library is not running, because there is not enough memory.
 */
RM_API RM_STATUS RM_InitLib(void);

/**
 * Stops the library, if no other part of the program needs it.
 *
 * Call RM_ExitLib() as often as RM_InitLib(). But do not count calls of RM_InitLib() that failed and did not start the
 * library. The last call of RM_ExitLib() stops the library.
 *
 * Before the library stops, it cancels the diagnostic tests that this process has started on ports of this host. Then
 * it waits until other threads have finished their changes of port names, firmware downloads and dumps on this host,
 * which can take minutes. Tests on remote hosts continue. Registrations for port events continue too: end them first
 * (see RM_UnRegisterForAdapterPortEvents()).
 *
 * @return RM_STATUS_OK if the library has stopped, if it was not running, or if it continues for another part of the
 *         program;
 *         another code if the library has stopped, but could not close its connections to remote hosts properly.
 */
RM_API RM_STATUS RM_ExitLib(void);

/** Does nothing: always returns RM_STATUS_OK. RM_InitLib() starts everything that a program needs. */
RM_API RM_STATUS RM_VSInit(void);
/** Does nothing: always returns RM_STATUS_OK. RM_InitLib() starts everything that a program needs. */
RM_API RM_STATUS RM_VDSInit(void);
/** Does nothing: always returns RM_STATUS_OK. RM_ExitLib() ends everything that RM_InitLib() has started. */
RM_API RM_STATUS RM_VSExit(void);
/** Does nothing. A new thread can use the library without this call. */
RM_API void RM_NewThread(void);
/** Does nothing. A thread can end without this call. */
RM_API void RM_ThreadExit(void);

/**
 * Copies the text of a status code, for display to a user.
 *
 * @param text Receives the text, always with a terminating NUL. A text that is too long is cut.
 * @param size Size of `text` in bytes. 256 bytes are enough for every text.
 * @return RM_STATUS_OK if the code has a text;
 *         RM_STATUS_ERROR_INVALID_ARG if the code has no text, so that `text` is empty, or if `text` is null or `size`
 *         is 0.
 */
RM_API RM_STATUS RM_StatusString(RM_STATUS status, char* text, uint32_t size);

/* ---- Versions ---- */

/* The software components that have a version. */
enum RM_VersionType {
    VERSION_SUITE = 101,             /* the whole product */
    VERSION_API = 102,               /* this library */
    VERSION_DISCOVERY = 103,         /* the libraries and the daemon that search for ports (see hbadisc.h) */
    VERSION_DRIVER_LIBRARY = 104,    /* libkdl, which comes with the driver */
    VERSION_CNA_SERVICE = 105,       /* the service for converged adapters: always empty on this platform */
    VERSION_CNA_LIBRARY = 106,       /* does not report a version */
    VERSION_AGENT = 107,             /* does not report a version */
    VERSION_AUTO_CONFIGURATION = 108 /* the part that configures adapters automatically */
};

/**
 * Reads the version of one software component on this host.
 *
 * @param type The component, a value of RM_VersionType.
 * @param text Receives the version, with a terminating NUL.
 * @param size Before the call, the size of `text` in bytes. After the call, the length of the version without its NUL.
 * @return RM_STATUS_OK if the version has been copied;
 *         RM_STATUS_ERROR_BUFFER_OVERFLOW if `text` is too small. It needs `*size` + 1 bytes;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the component does not report a version;
 *         RM_STATUS_ERROR_VERSION_TYPE if `type` is unknown;
 *         RM_STATUS_ERROR_INVALID_ARG if `text` or `size` is null.
 */
RM_API RM_STATUS RM_GetVersion(uint32_t type, char* text, uint32_t* size);

/**
 * Reads the version of this library as numbers.
 *
 * @param major Receives the first number of the version.
 * @param minor Receives the second number.
 * @param letter Receives the letter 'F' for every version.
 * @param build Receives the fourth number. The third number is not reported.
 * @return RM_STATUS_OK;
 *         RM_STATUS_ERROR_INVALID_ARG if a parameter is null.
 */
RM_API RM_STATUS RM_Revision(uint32_t* major, uint32_t* minor, char* letter, uint32_t* build);

/**
 * Reads the version of the driver library (libkdl) on this host.
 *
 * @param text Receives the version, or an empty text if the driver library does not report its version. The buffer
 *        needs 64 bytes.
 * @return Always RM_STATUS_OK.
 */
RM_API RM_STATUS RM_GetKdlLibVer(char* text);

/**
 * Reads the version of the management service for converged adapters, which this platform does not have.
 *
 * @param text Receives an empty string.
 * @param size Size of `text` in bytes, at least 1.
 * @return RM_STATUS_OK;
 *         RM_STATUS_ERROR_BUFFER_OVERFLOW if `size` is 0;
 *         RM_STATUS_ERROR_INVALID_ARG if `text` is null.
 */
RM_API RM_STATUS RM_DizaVersion(char* text, uint32_t size);

/**
 * Reads the versions of the software components on this host.
 *
 * @param host Has no effect: the call always reads the versions of this host. Only a CIM host (see RmCim.h) causes a
 *        failure.
 * @param texts Receives seven strings of 64 bytes each, with the versions of (1) the whole product, (2) this library,
 *        (3) discovery, (4) the driver library, (5) the service for converged adapters, (6) the library for converged
 *        adapters, and (7) the management agent. A component that does not report a version has the string "Not
 *        Available".
 * @return RM_STATUS_OK;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if `host` is a CIM host;
 *         RM_STATUS_ERROR_INVALID_ARG if `texts` is null.
 */
RM_API RM_STATUS RM_GetAllVersions(HBA_NAME host, char texts[448]);

/**
 * Reads the versions of the software components on this host, like RM_GetAllVersions(). The seven strings of 64 bytes
 * have the order of RM_VersionType, from VERSION_SUITE to VERSION_AGENT.
 */
RM_API RM_STATUS LRM_GetAllVersions(char texts[448]);

/* ---- Names and directories ---- */

/**
 * Finds the short model name for an adapter type.
 *
 * @param adapterType The type code, as the field `adapterType` of HBA_info contains it (see RmAdapterInfo.h).
 * @param model Receives the name. It must have at least 16 bytes.
 * @return RM_STATUS_OK if the type has a name;
 *         RM_STATUS_ERROR_INVALID_ARG if the type has no name, so that `model` is empty, or if `model` is null.
 */
RM_API RM_STATUS RM_GetAdapterType(uint32_t adapterType, char* model);

/**
 * Copies the path of the directory in which this software is installed. The path ends with a slash. It is empty before
 * the first RM_InitLib().
 *
 * @param path Receives the path, always with a terminating NUL. 256 bytes are always enough. In a smaller buffer, the
 *        path can be cut.
 * @param size Size of `path` in bytes.
 * @return RM_STATUS_OK, also if the path has been cut;
 *         RM_STATUS_ERROR_INVALID_ARG if `path` is null and `size` is not 0.
 */
RM_API RM_STATUS RM_GetAppInstallDirA(char* path, uint32_t size);

/** Not supported: always returns RM_STATUS_ERROR_NO_INSTALL_DIR. Use RM_GetAppInstallDirA(). */
RM_API RM_STATUS RM_GetAppInstallDirW(wchar_t* path, uint32_t size);

/* ---- Locks between processes ---- */

/**
 * Opens a named lock between processes, and creates it if it does not exist. The call does not acquire the lock: see
 * RM_GetGlobalLock().
 *
 * The lock works between processes, and between threads that have opened their own handles. Start the library with
 * RM_InitLib() before the call.
 *
 * @param name The name of a file, without a directory. Processes that use the same name share the lock.
 * @param handle Receives the handle for RM_GetGlobalLock(), RM_ReleaseGlobalLock() and RM_CloseGlobalLock().
 * @return RM_STATUS_OK if the lock is open;
 *         RM_STATUS_ERROR if it cannot be created, or if a parameter is null.
 */
RM_API RM_STATUS RM_OpenGlobalLock(const char* name, int32_t* handle);

/**
 * Acquires a lock. RM_ReleaseGlobalLock() releases it again.
 *
 * If the lock is held through another handle, in this process or in another one, the call waits for up to 5 seconds.
 * Threads that use the same handle do not wait for each other. So each thread must open its own handle.
 *
 * @param handle The handle from RM_OpenGlobalLock().
 * @return RM_STATUS_OK if the caller now holds the lock;
 *         RM_STATUS_ERROR if the lock is still held through another handle, or if the handle is invalid.
 */
RM_API RM_STATUS RM_GetGlobalLock(int32_t handle);

/**
 * Releases a lock that RM_GetGlobalLock() has acquired. The handle stays open.
 *
 * @param handle The handle from RM_OpenGlobalLock().
 * @return RM_STATUS_OK, or RM_STATUS_ERROR if the handle is invalid.
 */
RM_API RM_STATUS RM_ReleaseGlobalLock(int32_t handle);

/**
 * Closes the handle of a lock, which RM_OpenGlobalLock() has opened. If you hold the lock, release it first with
 * RM_ReleaseGlobalLock().
 *
 * @return Always RM_STATUS_OK.
 */
RM_API RM_STATUS RM_CloseGlobalLock(int32_t handle);

/* ---- Services ---- */

/**
 * Reports whether secure management is enabled on this host. If it is enabled, other hosts need a login to change this
 * host (see RM_AuthenticateUser()). For a remote host, read FEATURE_SECURE_MGMT of a Fibre Channel port with
 * RM_GetHBAFeature().
 *
 * @param on Receives 1 if secure management was enabled when RM_InitLib() last read this setting, or else 0. Also
 *        receives 0 if RM_InitLib() could never read this setting.
 * @return RM_STATUS_OK;
 *         RM_STATUS_ERROR_INVALID_ARG if `on` is null.
 */
RM_API RM_STATUS RM_GetSecureMgmtConfig(uint32_t* on);

/**
 * Asks a management agent to start the discovery daemon of its host. The daemon finds the ports of that host, and
 * of the remote hosts in its host list (see hbadisc.h).
 *
 * This call never needs a login with RM_AuthenticateUser(), unlike most changes on remote hosts.
 *
 * @param host Address of the agent's host (see RmHost.h). For this host, pass the address that RM_RemoteOOBHostAddr()
 *        makes of "127.0.0.1", not all zeros.
 * @param passed Pass 0. The value is sent with the request, and its meaning is not known.
 * @return RM_STATUS_OK if the agent accepts the request;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if `host` is all zeros or a CIM host (see RmCim.h);
 *         RM_STATUS_ERROR if the agent refuses or does not support the request;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_StartDiscoveryDaemon(HBA_NAME host, uint64_t passed);

#endif
