/**
 * @file
 * Start and end of the library, versions of the installed software, and services that concern no port.
 *
 * If a function fails, it may also print the reason on standard output.
 */
#ifndef RM_LIBRARY_H
#define RM_LIBRARY_H

#include "RmTypes.h"

/* ---- Start and end ---- */

/**
 * Starts the library.
 *
 * Each user of the library in a process calls RM_InitLib() at its start and RM_ExitLib() at its end. The library runs
 * from the first start to the last end. The first start finds the ports of this host. The process keeps this list of
 * ports for its whole life, even if it unloads the library and loads it again.
 *
 * @return RM_STATUS_OK if the library is running;
 *         RM_STATUS_ERROR_OPENING_RESOURCE if the library is running, but could not read the setting of secure
 *         management. Secure management then counts as disabled;
 *         RM_STATUS_ERROR if the library is running, but some adapters cannot be used. The same code means that the
 *         library has not started because it could not find one of its directories;
 *         RM_STATUS_ERROR_NOT_PRIVILEGED if the library has not started, because only root may use it while secure
 *         management is disabled;
 *         RM_STATUS_ERROR_BUFFER_ALLOC if the library has not started for lack of memory.
 */
RM_API RM_STATUS RM_InitLib(void);

/**
 * Ends the use of the library that began with RM_InitLib().
 *
 * The last user's call stops the library. It cancels the diagnostic tests on the ports of this host. Then it waits
 * until other threads have finished their changes of port names, firmware downloads and dumps on this host.
 *
 * @return RM_STATUS_OK if the library has ended or still has other users;
 *         another code if the library has ended, but a connection to a remote host could not be closed properly.
 */
RM_API RM_STATUS RM_ExitLib(void);

/** Does nothing: always returns RM_STATUS_OK. Callers may call it before their work. */
RM_API RM_STATUS RM_VSInit(void);
/** Does nothing: always returns RM_STATUS_OK. Callers may call it before their work. */
RM_API RM_STATUS RM_VDSInit(void);
/** Does nothing: always returns RM_STATUS_OK. Callers may call it after their work. */
RM_API RM_STATUS RM_VSExit(void);
/** Does nothing. Callers may call it at the start of a new thread. */
RM_API void RM_NewThread(void);
/** Does nothing. Callers may call it at the end of a thread. */
RM_API void RM_ThreadExit(void);

/**
 * Copies the text of a status code, for display to a user.
 *
 * @param text Receives the text, always with a terminating NUL. A text that is too long is cut.
 * @param size Size of `text` in bytes.
 * @return RM_STATUS_OK if the code has a text;
 *         RM_STATUS_ERROR_INVALID_ARG if it has none (`text` is then empty), or if `text` is null or `size` is 0.
 */
RM_API RM_STATUS RM_StatusString(RM_STATUS status, char* text, uint32_t size);

/* ---- Versions ---- */

enum RM_VersionType {
    VERSION_SUITE = 101,
    VERSION_API = 102,
    VERSION_DISCOVERY = 103,
    VERSION_DRIVER_LIBRARY = 104,
    VERSION_CNA_SERVICE = 105,
    VERSION_CNA_LIBRARY = 106,
    VERSION_AGENT = 107,
    VERSION_AUTO_CONFIGURATION = 108
};

/**
 * Reads the version of one software component on this host.
 *
 * @param type The component, a value of RM_VersionType.
 * @param text Receives the version, with a terminating NUL. It is empty for VERSION_CNA_SERVICE.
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
 * @param letter Receives the letter 'F'.
 * @return RM_STATUS_OK;
 *         RM_STATUS_ERROR_INVALID_ARG if a parameter is null.
 */
RM_API RM_STATUS RM_Revision(uint32_t* major, uint32_t* minor, char* letter, uint32_t* build);

/**
 * Reads the version of the driver library on this host.
 *
 * @param text Receives the version. It must have at least 64 bytes.
 * @return Always RM_STATUS_OK.
 */
RM_API RM_STATUS RM_GetKdlLibVer(char* text);

/**
 * Reads the version of the service for converged adapters. On this platform, the version is always empty.
 *
 * @param size Size of `text` in bytes.
 * @return RM_STATUS_OK;
 *         RM_STATUS_ERROR_BUFFER_OVERFLOW if `size` is 0;
 *         RM_STATUS_ERROR_INVALID_ARG if `text` is null.
 */
RM_API RM_STATUS RM_DizaVersion(char* text, uint32_t size);

/**
 * Reads the versions of the software components on this host.
 *
 * @param host Has no effect, except that CIM hosts are not supported.
 * @param texts Receives seven strings of 64 bytes each, for VERSION_SUITE to VERSION_AGENT. A component that does not
 *        report a version has the string "Not Available".
 * @return RM_STATUS_OK;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if `host` is a CIM host;
 *         RM_STATUS_ERROR_INVALID_ARG if `texts` is null.
 */
RM_API RM_STATUS RM_GetAllVersions(HBA_NAME host, char texts[448]);

/** Like RM_GetAllVersions(), without a host. */
RM_API RM_STATUS LRM_GetAllVersions(char texts[448]);

/* ---- Names and directories ---- */

/**
 * Finds the short model name for an adapter type.
 *
 * @param adapterType The type code, as in HBA_info (see RmAdapterInfo.h).
 * @param model Receives the name. It must have at least 16 bytes.
 * @return RM_STATUS_OK if the type has a name;
 *         RM_STATUS_ERROR_INVALID_ARG if it has none (`model` is then empty), or if `model` is null.
 */
RM_API RM_STATUS RM_GetAdapterType(uint32_t adapterType, char* model);

/**
 * Copies the path of the directory in which this software is installed. The path ends with a slash.
 *
 * @param path Receives the path, always with a terminating NUL. A path that is too long is cut.
 * @param size Size of `path` in bytes.
 * @return RM_STATUS_OK, also for a path that has been cut;
 *         RM_STATUS_ERROR_INVALID_ARG if `path` is null and `size` is not 0.
 */
RM_API RM_STATUS RM_GetAppInstallDirA(char* path, uint32_t size);

/** Not supported: always returns RM_STATUS_ERROR_NO_INSTALL_DIR. Use RM_GetAppInstallDirA(). */
RM_API RM_STATUS RM_GetAppInstallDirW(wchar_t* path, uint32_t size);

/* ---- Locks between processes ---- */

/**
 * Opens a named lock, and creates it if it does not exist. It does not take the lock: see RM_GetGlobalLock().
 *
 * The lock works between processes. It does not work between threads that share a handle.
 *
 * @param handle Receives the handle for the functions below.
 * @return RM_STATUS_OK if the lock is open;
 *         RM_STATUS_ERROR if it cannot be created, or if a parameter is null.
 */
RM_API RM_STATUS RM_OpenGlobalLock(const char* name, int32_t* handle);

/**
 * Takes a lock. If another process holds the lock, the call waits for up to 5 seconds.
 *
 * @return RM_STATUS_OK if the caller now holds the lock;
 *         RM_STATUS_ERROR if another process still holds it, or if the handle is invalid.
 */
RM_API RM_STATUS RM_GetGlobalLock(int32_t handle);

/**
 * Releases a lock that RM_GetGlobalLock() has taken. The handle stays open.
 *
 * @return RM_STATUS_OK, or RM_STATUS_ERROR if the handle is invalid.
 */
RM_API RM_STATUS RM_ReleaseGlobalLock(int32_t handle);

/** Closes the handle of a lock. Release the lock first. Always returns RM_STATUS_OK. */
RM_API RM_STATUS RM_CloseGlobalLock(int32_t handle);

/* ---- Services ---- */

/**
 * Reports whether secure management is enabled on this host.
 *
 * @param on Receives 1 if it is enabled, or else 0.
 * @return RM_STATUS_OK;
 *         RM_STATUS_ERROR_INVALID_ARG if `on` is null.
 */
RM_API RM_STATUS RM_GetSecureMgmtConfig(uint32_t* on);

/**
 * Asks the agent of a remote host to start the discovery of hosts and ports.
 *
 * A remote host does not ask for a login, even if secure management is enabled.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param passed Sent with the request. The agent defines its meaning.
 * @return RM_STATUS_OK if the agent accepts the request;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if `host` is this host, or if the agent does not support the request;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_StartDiscoveryDaemon(HBA_NAME host, uint64_t passed);

#endif
