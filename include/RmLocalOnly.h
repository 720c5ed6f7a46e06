/**
 * @file
 * Start and end of libadmlocal, the library that manages only this host.
 *
 * libadmlocal exports all LRM_ functions, and RM_ functions that need no remote host. A few functions differ from those
 * of libdudivarid:
 * - RM_VerifyFirmwareA() always checks a port of this host, whatever `host` is.
 * - LRM_DownloadFirmware() and LRM_ZozoviDownload() take the path of a file, but write the file with the same name in
 *   the repository of this host. RM_ImportHBAFileA() copies a file into the repository.
 * - RM_RemoteOOBHostAddr(), RM_RemoteOOBHostAddrV2() and RM_GenerateSANReport() are not supported: they return
 *   RM_STATUS_ERROR_NOT_SUPPORTED.
 * - RM_SetOOBTimeout(), RM_SendHBAFileA() and RM_SendHBAFileW() do nothing and return RM_STATUS_OK.
 */
#ifndef RM_LOCAL_ONLY_H
#define RM_LOCAL_ONLY_H

#include "RmTypes.h"

/**
 * Starts libadmlocal, and finds the ports of this host. Only root may use it.
 *
 * Each user of the library in a process calls LRM_InitLib() at its start and LRM_ExitLib() at its end. The library runs
 * from the first start to the last end.
 *
 * @return RM_STATUS_OK if the library is running;
 *         RM_STATUS_ERROR if the library is running, but some adapters cannot be used. The same code means that the
 *         library has not started because it could not find one of its directories;
 *         RM_STATUS_ERROR_NOT_PRIVILEGED if the library has not started because the user is not root.
 */
RM_API RM_STATUS LRM_InitLib(void);

/**
 * Ends the use of the library that began with LRM_InitLib().
 *
 * The last user's call stops the library. It cancels the diagnostic tests, and removes all registrations for port
 * events. Then it waits until other threads have finished their changes of port names, firmware downloads and dumps.
 * The next start finds the ports of this host again.
 *
 * @return Always RM_STATUS_OK.
 */
RM_API RM_STATUS LRM_ExitLib(void);

#endif
