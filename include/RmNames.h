/* The names of a port and its node. */
#ifndef RM_NAMES_H
#define RM_NAMES_H

#include "RmTypes.h"

enum RM_WwnCapability {
    WWN_CAN_CHANGE = 0x4,
    WWN_CAN_BE_VOLATILE = 0x8,
    WWN_NEEDS_REBOOT = 0x1000,
    WWN_NEEDS_DRIVER_RESTART = 0x2000
};

enum RM_WwnReadKind {
    WWN_READ_VOLATILE = 0,
    WWN_READ_NON_VOLATILE = 1,
    WWN_READ_FACTORY = 2,
    WWN_READ_CURRENT = 3,
    WWN_READ_PENDING = 4
};
/* Volatile names last until power is lost. */
enum RM_WwnChangeKind { WWN_CHANGE_VOLATILE = 0, WWN_CHANGE_NON_VOLATILE = 1 };
enum RM_WwnRestoreKind { WWN_RESTORE_FACTORY = 0, WWN_RESTORE_NON_VOLATILE = 1 };
/* Added to the kind of a change or a restore: the names are neither checked nor looked for in the SAN. */
#define WWN_UNCHECKED 0x80000000u

/* What is known of the port's names, beside the status of a call. */
typedef uint32_t RM_WWN_STATUS;
enum {
    RM_WWN_STATUS_NONE = 0,
    RM_WWN_STATUS_IN_USE = 1,     /* the names that were read */
    RM_WWN_STATUS_NOT_IN_USE = 2, /* volatile ones are */
    RM_WWN_STATUS_CURRENT_VOLATILE = 3,
    RM_WWN_STATUS_CURRENT_NON_VOLATILE = 4,
    RM_WWN_STATUS_VOLATILE_AFTER_REBOOT = 5,
    RM_WWN_STATUS_NON_VOLATILE_AFTER_REBOOT = 6,
    RM_WWN_STATUS_VOLATILE_AFTER_RESTART = 7, /* of the driver */
    RM_WWN_STATUS_NON_VOLATILE_AFTER_RESTART = 8,
    RM_WWN_STATUS_NO_SUCH_NAMES = 9, /* or the fabric assigns the port's name */
    RM_WWN_STATUS_DUPLICATE = 10,
    RM_WWN_STATUS_SAME_AS_NON_VOLATILE = 12,
    RM_WWN_STATUS_SAME_AS_FACTORY = 13,
    RM_WWN_STATUS_CURRENT_FROM_FABRIC = 14
};

/* A port is known by the name that it runs with. 9: it is a target, 251: its names cannot be changed, 186 (1 for
 * another host): an output is missing. */
RM_API RM_STATUS RM_GetWWNCapability(HBA_NAME host, HBA_NAME port, uint32_t* capability);
/* kind: an RM_WwnReadKind. 89: the port knows no volatile names. A forked child reads anew, whatever its parent had
 * read: without root's rights it gets 1 or 89 for ports of this host. */
RM_API RM_STATUS RM_ReadWWN(HBA_NAME host, HBA_NAME port, uint32_t kind, HBA_NAME* wwpn, HBA_NAME* wwnn,
                            RM_WWN_STATUS* status);
/* Both work in the background: repeat the call with the same arguments while it gives 97; the next status is the
 * result. The new names come into force with a reboot. 5: a name is malformed, 90: both are the same, 91: another port
 * has the WWPN, 89: no volatile change is possible, 64: the port is busy, 12: an older adapter would have to restart
 * for it, and its firmware update has broken off (RM_ResetHBA). A failure with RM_WWN_STATUS_NON_VOLATILE_AFTER_REBOOT:
 * the names are written, but volatile ones will hide them; change them again. */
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
