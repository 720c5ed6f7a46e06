/* The start and the end of the library, its versions, and what it offers beside adapters.
 *
 * Calls that fail, such as RM_InitLib, may also tell the reason on standard output. */
#ifndef RM_LIBRARY_H
#define RM_LIBRARY_H

#include "RmTypes.h"

/* Each user of the library in a process calls both; the library is up from the first start to the last end.
 * 0; 200: up, but the setting of secure management cannot be read and counts as off; 1: up, but not every adapter can
 * be used, or down for want of a directory; 65: down, only root may use it while secure management is off; 193: down.
 * A process keeps the ports that its first start has found, also when it unloads the library and loads it again. */
RM_API RM_STATUS RM_InitLib(void);
/* 0, or why connections to other hosts did not end well. The last one cancels the diagnostic tests of this host's ports
 * and waits for changes of names, downloads and dumps that other threads have under way there. */
RM_API RM_STATUS RM_ExitLib(void);
/* Callers may put these around their work and that of a new thread. They do nothing here. */
RM_API RM_STATUS RM_VSInit(void);
RM_API RM_STATUS RM_VDSInit(void);
RM_API RM_STATUS RM_VSExit(void);
RM_API void RM_NewThread(void);
RM_API void RM_ThreadExit(void);

/* Cut to the size, with its end. 4 and an empty text for a code without one. */
RM_API RM_STATUS RM_StatusString(RM_STATUS status, char* text, uint32_t size);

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
/* Versions of this host's software. 255: the text and its end do not fit; size is its length in any case. 2 for a
 * component that tells none, 11 for an unknown one. */
RM_API RM_STATUS RM_GetVersion(uint32_t type, char* text, uint32_t* size);
RM_API RM_STATUS RM_Revision(uint32_t* major, uint32_t* minor, char* letter, uint32_t* build);
RM_API RM_STATUS RM_GetKdlLibVer(char* text); /* of the driver library; at least 64 bytes */
RM_API RM_STATUS RM_DizaVersion(char* text, uint32_t size);
/* Seven texts of 64 bytes, for the types from VERSION_SUITE on: "Not Available" for those that tell none. */
RM_API RM_STATUS RM_GetAllVersions(HBA_NAME host, char texts[448]);
/* The short name (at least 16 bytes) of adapters with this type code. 4 and an empty text for a code without one. */
RM_API RM_STATUS RM_GetAdapterType(uint32_t adapterType, char* model);
RM_API RM_STATUS RM_GetAppInstallDirA(char* path, uint32_t size);
RM_API RM_STATUS RM_GetAppInstallDirW(wchar_t* path, uint32_t size); /* 30: not offered here */

/* Named locks between processes, not between threads that share a handle: 0 or 1. */
RM_API RM_STATUS RM_OpenGlobalLock(const char* name, int32_t* handle);
RM_API RM_STATUS RM_GetGlobalLock(int32_t handle); /* waits 5 s for another process */
RM_API RM_STATUS RM_ReleaseGlobalLock(int32_t handle);
RM_API RM_STATUS RM_CloseGlobalLock(int32_t handle);
RM_API RM_STATUS RM_GetSecureMgmtConfig(uint32_t* on); /* 1 or 0 */
RM_API RM_STATUS RM_StartDiscoveryDaemon(HBA_NAME host, uint64_t passed);

/* The same for the ports of this host. */
RM_API RM_STATUS LRM_GetAllVersions(char texts[448]);

#endif
