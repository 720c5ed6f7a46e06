/**
 * @file
 * The WWPN and WWNN of a port: how to read them, change them and restore them.
 *
 * A port has up to three pairs of names. The factory names never change. The non-volatile names are stored in flash.
 * Volatile names replace the non-volatile ones until the adapter loses power.
 *
 * A change takes effect when the host restarts. Until then, `port` is still the old WWPN in all calls.
 */
#ifndef RM_NAMES_H
#define RM_NAMES_H

#include "RmTypes.h"

/* What a port supports, as flags. */
enum RM_WwnCapability {
    WWN_CAN_CHANGE = 0x4,
    WWN_CAN_BE_VOLATILE = 0x8,
    WWN_NEEDS_REBOOT = 0x1000,        /* a change takes effect after a restart of the host */
    WWN_NEEDS_DRIVER_RESTART = 0x2000 /* a change takes effect after a restart of the driver */
};

/* Which names RM_ReadWWN() reads. */
enum RM_WwnReadKind {
    WWN_READ_VOLATILE = 0,
    WWN_READ_NON_VOLATILE = 1,
    WWN_READ_FACTORY = 2,
    WWN_READ_CURRENT = 3, /* the names that the port is using */
    WWN_READ_PENDING = 4  /* the names that the port will use after the next restart */
};

/* Which names RM_ChangeWWN() changes. */
enum RM_WwnChangeKind { WWN_CHANGE_VOLATILE = 0, WWN_CHANGE_NON_VOLATILE = 1 };
/* Which names RM_RestoreWWN() gives the port again. */
enum RM_WwnRestoreKind { WWN_RESTORE_FACTORY = 0, WWN_RESTORE_NON_VOLATILE = 1 };
/* A flag for both: the library does not check the format of the names, nor whether another port uses them. */
#define WWN_UNCHECKED 0x80000000u

/* Details about the names of a port, which functions report in addition to their status code. */
typedef uint32_t RM_WWN_STATUS;
enum {
    RM_WWN_STATUS_NONE = 0,
    RM_WWN_STATUS_IN_USE = 1,     /* the port is using the names that were read */
    RM_WWN_STATUS_NOT_IN_USE = 2, /* the port is using volatile names instead of the names that were read */
    RM_WWN_STATUS_CURRENT_VOLATILE = 3,
    RM_WWN_STATUS_CURRENT_NON_VOLATILE = 4,
    RM_WWN_STATUS_VOLATILE_AFTER_REBOOT = 5, /* volatile names take effect when the host restarts */
    RM_WWN_STATUS_NON_VOLATILE_AFTER_REBOOT = 6,
    RM_WWN_STATUS_VOLATILE_AFTER_RESTART = 7, /* volatile names take effect when the driver restarts */
    RM_WWN_STATUS_NON_VOLATILE_AFTER_RESTART = 8,
    RM_WWN_STATUS_NO_SUCH_NAMES = 9, /* the port has no names of this kind, or the fabric assigns its WWPN */
    RM_WWN_STATUS_DUPLICATE = 10,    /* another port has the WWPN */
    RM_WWN_STATUS_SAME_AS_NON_VOLATILE = 12,
    RM_WWN_STATUS_SAME_AS_FACTORY = 13,
    RM_WWN_STATUS_CURRENT_FROM_FABRIC = 14 /* the fabric has assigned the WWPN that the port is using */
};

/**
 * Reads whether the names of a port can be changed, and what a change needs.
 *
 * @param capability Receives flags of RM_WwnCapability.
 * @return RM_STATUS_OK if the names can be changed;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED or RM_STATUS_ERROR_WWN_MGMT_NOT_AVAIL if they cannot be changed;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetWWNCapability(HBA_NAME host, HBA_NAME port, uint32_t* capability);

/** Like RM_GetWWNCapability(), for a port of this host. */
RM_API RM_STATUS LRM_GetWWNCapability(HBA_NAME port, uint32_t* capability);

/**
 * Reads one pair of names of a port.
 *
 * In a forked child process, the first call reads the names from the adapter again, which needs root's rights. Without
 * them, it returns RM_STATUS_ERROR or RM_STATUS_ERROR_WWN_NOT_SUPPORTED for a port of this host.
 *
 * @param kind Which names are read, a value of RM_WwnReadKind.
 * @param wwpn Receives the name of the port. It is unchanged if the port has no names of this kind.
 * @param wwnn Receives the name of the node. It is unchanged if the port has no names of this kind.
 * @param status Receives details. RM_WWN_STATUS_NO_SUCH_NAMES means that the port has no names of this kind.
 * @return RM_STATUS_OK, also if the port has no names of this kind;
 *         RM_STATUS_ERROR_WWN_NOT_SUPPORTED if the port does not support volatile names;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED or RM_STATUS_ERROR_WWN_MGMT_NOT_AVAIL if the names of the port cannot be
 *         managed;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_ReadWWN(HBA_NAME host, HBA_NAME port, uint32_t kind, HBA_NAME* wwpn, HBA_NAME* wwnn,
                            RM_WWN_STATUS* status);

/** Like RM_ReadWWN(), for a port of this host. */
RM_API RM_STATUS LRM_ReadWWN(HBA_NAME port, uint32_t kind, HBA_NAME* wwpn, HBA_NAME* wwnn, RM_WWN_STATUS* status);

/**
 * Changes the names of a port. They take effect when the host restarts.
 *
 * The change runs in the background. Repeat the call with the same arguments, for example once per second, as long as
 * it returns RM_STATUS_ERROR_WWN_MGMT_IN_PROGRESS. The next code is the result. A change of volatile names can restart
 * an older adapter, which takes some seconds.
 *
 * @param wwpn The new name of the port. RM_ValidateWwn() checks its format.
 * @param wwnn The new name of the node. It must differ from `wwpn`.
 * @param kind A value of RM_WwnChangeKind, optionally with the flag WWN_UNCHECKED.
 * @param status Receives details. If the call fails, and this is RM_WWN_STATUS_NON_VOLATILE_AFTER_REBOOT, the new names
 *        are stored, but the port would still use its volatile names. Change the names again.
 * @return RM_STATUS_OK if the names have been changed;
 *         RM_STATUS_ERROR_WWN_MGMT_IN_PROGRESS if this change, or a change on another port of the host, has not
 *         finished;
 *         RM_STATUS_ERROR_WWN_FORMAT if a name has an invalid format;
 *         RM_STATUS_ERROR_WWN_NOT_VALID if both names are the same;
 *         RM_STATUS_ERROR_WWN_DUPLICATE if another port has the WWPN;
 *         RM_STATUS_ERROR_WWN_NOT_SUPPORTED if the port cannot have these volatile names. `status` can contain the
 *         reason;
 *         RM_STATUS_ERROR_LIBKDL if an older adapter would have to restart for the change, but cannot because its
 *         firmware update was interrupted. Download the whole firmware first;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED or RM_STATUS_ERROR_WWN_MGMT_NOT_AVAIL if the names of the port cannot be
 *         changed;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_ChangeWWN(HBA_NAME host, HBA_NAME port, HBA_NAME wwpn, HBA_NAME wwnn, uint32_t kind,
                              RM_WWN_STATUS* status);

/** Like RM_ChangeWWN(), for a port of this host. */
RM_API RM_STATUS LRM_ChangeWWN(HBA_NAME port, HBA_NAME wwpn, HBA_NAME wwnn, uint32_t kind, RM_WWN_STATUS* status);

/**
 * Restores the factory names of a port, or removes its volatile names.
 *
 * The change runs in the background. Repeat the call in the same way as RM_ChangeWWN().
 *
 * @param kind WWN_RESTORE_FACTORY to restore the factory names, WWN_RESTORE_NON_VOLATILE to remove volatile names. The
 *        flag WWN_UNCHECKED can be added.
 * @param status Receives details.
 * @return The status codes of RM_ChangeWWN(), and also:
 *         RM_STATUS_ERROR_REGION_UNREADABLE if the flash of the adapter does not contain the names.
 */
RM_API RM_STATUS RM_RestoreWWN(HBA_NAME host, HBA_NAME port, uint32_t kind, RM_WWN_STATUS* status);

/** Like RM_RestoreWWN(), for a port of this host. */
RM_API RM_STATUS LRM_RestoreWWN(HBA_NAME port, uint32_t kind, RM_WWN_STATUS* status);

/**
 * Reads the symbolic name that a node has registered with the fabric of this host.
 *
 * @param host Has no effect.
 * @param node WWNN of the node.
 * @param name Receives the name, with a terminating NUL.
 * @return RM_STATUS_OK if the name has been read;
 *         RM_STATUS_ERROR if the node has registered no name;
 *         RM_STATUS_ERROR_LINK_UNAVAILABLE if the fabric has not accepted the request on any port of this host;
 *         RM_STATUS_ERROR_NULL_BUFFER if `name` is null.
 */
RM_API RM_STATUS RM_GetSymbolicNodeName(HBA_NAME host, HBA_NAME node, char name[256]);

#endif
