/* The start and the end of libadmlocal, which manages only this host.
 *
 * It has every LRM_* call, and the RM_* calls that never leave this host. RM_VerifyFirmwareA asks the local port
 * whatever host is named. The two LRM_* downloads take the path of a file, and write the repository's file of that name
 * (see RM_ImportHBAFileA). Programs written for the whole library also find RM_RemoteOOBHostAddr,
 * RM_RemoteOOBHostAddrV2 and RM_GenerateSANReport, which answer 2, and RM_SetOOBTimeout and RM_SendHBAFileA and W,
 * which do nothing and answer 0. */
#ifndef RM_LOCAL_ONLY_H
#define RM_LOCAL_ONLY_H

#include "RmTypes.h"

/* Each user of the library in a process calls both; the library is up from the first start to the last end.
 * 0; 1: up, but not every adapter can be used, or down for want of a directory; 65: down, only root may use it. */
RM_API RM_STATUS LRM_InitLib(void);
/* Always 0. The last one cancels diagnostic tests, waits for changes of names, downloads and dumps that are under way,
 * and ends all registrations. */
RM_API RM_STATUS LRM_ExitLib(void);

#endif
