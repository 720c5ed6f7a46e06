/* The names of a port and its node. */
#ifndef RM_NAMES_H
#define RM_NAMES_H

#include "RmTypes.h"

typedef uint32_t RM_WWN_STATUS; /* what is known of the port's names, such as a change that waits for a reset */
RM_API RM_STATUS RM_GetWWNCapability(HBA_NAME host, HBA_NAME port, uint32_t* capability);
RM_API RM_STATUS RM_ReadWWN(HBA_NAME host, HBA_NAME port, uint32_t kind, HBA_NAME* wwpn, HBA_NAME* wwnn,
                            RM_WWN_STATUS* status);
RM_API RM_STATUS RM_ChangeWWN(HBA_NAME host, HBA_NAME port, HBA_NAME wwpn, HBA_NAME wwnn, uint32_t kind,
                              RM_WWN_STATUS* status);
RM_API RM_STATUS RM_RestoreWWN(HBA_NAME host, HBA_NAME port, uint32_t kind, RM_WWN_STATUS* status);
/* What the node registered with the fabric of this host; the host is not looked at. 1: nothing. */
RM_API RM_STATUS RM_GetSymbolicNodeName(HBA_NAME host, HBA_NAME node, char name[256]);

/* The same for the ports of this host. */
RM_API RM_STATUS LRM_GetWWNCapability(HBA_NAME port, uint32_t* capability);
RM_API RM_STATUS LRM_ReadWWN(HBA_NAME port, uint32_t kind, HBA_NAME* wwpn, HBA_NAME* wwnn, RM_WWN_STATUS* status);
RM_API RM_STATUS LRM_ChangeWWN(HBA_NAME port, HBA_NAME wwpn, HBA_NAME wwnn, uint32_t kind, RM_WWN_STATUS* status);
RM_API RM_STATUS LRM_RestoreWWN(HBA_NAME port, uint32_t kind, RM_WWN_STATUS* status);

#endif
