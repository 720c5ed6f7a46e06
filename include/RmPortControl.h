/* Restarting a port, and taking it out of service. */
#ifndef RM_PORT_CONTROL_H
#define RM_PORT_CONTROL_H

#include "RmTypes.h"

/* Takes the port's disks away for a while, and waits until the adapter answers again, up to 90 s. 12 also for an older
 * adapter whose firmware update has broken off: it runs on, but would not start again before the whole firmware has
 * been downloaded to it. 254, 302: its host did not answer in time and then stayed silent for 90 s, or the port was not
 * back 90 s after it answered again. */
RM_API RM_STATUS RM_ResetHBA(HBA_NAME host, HBA_NAME port);
/* Takes a port out of service (0), which lasts over restarts, or back into it. activation tells what brings the change
 * about: 0 nothing has changed, else an RM_ParamActivation. 2: it cannot be disabled, 221: its host boots from it; 254,
 * 302: its host did not answer in time, and the port is not as asked. */
RM_API RM_STATUS RM_SetPortEnabled(HBA_NAME host, HBA_NAME port, int enable, uint8_t* activation);
/* 0 when it answers. */
RM_API RM_STATUS RM_QueryHBA(HBA_NAME host, HBA_NAME port);
/* Only of other hosts: -1 and 1 for a port of this one. */
RM_API RM_STATUS RM_GetStatus(HBA_NAME host, HBA_NAME port, uint32_t value);
RM_API RM_STATUS RM_getKdlLibraryVersion(HBA_NAME host, HBA_NAME port, int32_t* first, int32_t* second);
/* Of switches, which this library does not manage: 2. */
RM_API RM_STATUS RM_GetSwitchConfigParams(void);
RM_API RM_STATUS RM_SetSwitchConfigParam(void);
RM_API RM_STATUS RM_SetMultSwitchConfigParams(void);
RM_API RM_STATUS RM_IsSesProcess(void);
RM_API RM_STATUS RM_IsDefaultSesPassword(void);

/* The same for the ports of this host. */
RM_API RM_STATUS LRM_ResetHBA(HBA_NAME port, int type); /* the type changes nothing */
RM_API RM_STATUS LRM_SetPortEnabled(HBA_NAME port, int enable, uint8_t* activation);
RM_API RM_STATUS LRM_QueryHBA(HBA_NAME port);
RM_API RM_STATUS LRM_getKdlLibraryVersion(HBA_NAME port, int32_t* first, int32_t* second);

#endif
