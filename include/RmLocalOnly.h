/**
 * @file
 * Start and end of libadmlocal, the library that manages only this host.
 *
 * libadmlocal exports all LRM_ functions, but only some RM_ functions. So call the LRM_ function if there is one. To
 * download firmware, call RM_LocalDownloadFirmware(). Like libdudivarid, the library for this host and remote hosts,
 * libadmlocal prints messages on standard output (see RmLibrary.h). But these functions behave differently:
 * - RM_VerifyFirmwareA() and RM_VerifyFirmwareW() always check a port of this host, whatever `host` is.
 * - LRM_DownloadFirmware() and LRM_ZozoviDownload() take the path of a file, but download the file of the same name
 *   from the repository of this host. So copy the file there first, with RM_ImportHBAFileA().
 * - RM_RemoteOOBHostAddr(), RM_RemoteOOBHostAddrV2() and RM_GenerateSANReport() are not supported: they return
 *   RM_STATUS_ERROR_NOT_SUPPORTED.
 * - RM_SetOOBTimeout(), RM_SendHBAFileA() and RM_SendHBAFileW() do nothing and return RM_STATUS_OK.
 */
#ifndef RM_LOCAL_ONLY_H
#define RM_LOCAL_ONLY_H

#include "RmTypes.h"

/**
 * Starts libadmlocal, and finds the ports of this host. Call it before all other functions. Only root may use the
 * library.
 *
 * Several parts of a program can start the library. Each of them must call LRM_ExitLib() when it no longer needs the
 * library. The library stops when LRM_ExitLib() has been called as often as LRM_InitLib().
 *
 * After RM_STATUS_ERROR, the library may be running nevertheless. To find out, call LRM_InitLib() again:
 * - If this call returns RM_STATUS_OK, the library is running, but cannot use some or all ports. Both calls count: when
 *   you no longer need the library, call LRM_ExitLib() twice.
 * - If this call also returns RM_STATUS_ERROR, the library is not running. Do not call LRM_ExitLib().
 *
 * @return RM_STATUS_OK if the library has started, even if it has found no port;
 *         RM_STATUS_ERROR if the start has failed, completely or in part. For example, the library cannot read its
 *         settings, or the HBA API is not installed completely;
 *         RM_STATUS_ERROR_NOT_PRIVILEGED if the library has not started because the user is not root.
 */
RM_API RM_STATUS LRM_InitLib(void);

/**
 * Stops the library libadmlocal, if no other part of the program needs it.
 *
 * Call LRM_ExitLib() once for each call of LRM_InitLib(). Only the last of these calls stops the library.
 *
 * Before the library stops, it cancels the diagnostic tests of this process, and removes all registrations for port
 * events. Then it waits until other threads have finished their changes of port names, firmware downloads and dumps,
 * which can take minutes.
 *
 * @return Always RM_STATUS_OK.
 */
RM_API RM_STATUS LRM_ExitLib(void);

#endif
