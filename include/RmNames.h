/**
 * @file
 * The names of a port, which are its WWPN and its WWNN: how to read them, change them and restore them.
 *
 * A port has up to three pairs of names:
 * - The factory names never change.
 * - The non-volatile names are stored in the flash memory of the adapter. At first, they are the factory names.
 * - Volatile names replace the non-volatile ones until the adapter loses power. Not every adapter supports them.
 *
 * The fabric can assign the WWPN instead (see the parameter FA-PWWN of RM_SetFwParam()).
 *
 * A change takes effect when the host restarts. Until then, `port` is still the old WWPN in all calls. Zones of the
 * fabric, settings of storage systems and DH-CHAP entries (see RmDhchap.h) keep the old WWPN. So change them, too.
 * Check the stored bindings after the restart (see RmBindings.h): the driver decides whether the port still has them.
 * The driver can also keep the priorities of LUNs for the old WWPN. So take the priorities away before the change, and
 * set them again after the restart (see RM_SetOASLunState()).
 *
 * # How to move names to another port
 *
 * If two ports of a fabric have the same WWPN, both can lose their disks. So take these steps in this order:
 *
 * 1. Give the old port other names with RM_ChangeWWN(). If this fails because the port is defective, remove its adapter
 *    before the host restarts.
 * 2. Give the former names to the new port, with the flag WWN_UNCHECKED: the old port has them until the restart.
 * 3. Restart the host. If the ports belong to two hosts, restart that of the old port first.
 *
 * To undo an exchange of names between two ports of a host, restore the first port with WWN_UNCHECKED, and the second
 * port without this flag. Use WWN_RESTORE_NON_VOLATILE before the restart, and WWN_RESTORE_FACTORY after it.
 *
 * # Common failures
 *
 * - RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED or RM_STATUS_ERROR_WWN_MGMT_NOT_AVAIL: the names of the port cannot be managed.
 * - The failures that RmHost.h explains.
 */
#ifndef RM_NAMES_H
#define RM_NAMES_H

#include "RmTypes.h"

/* What RM_GetWWNCapability() reports about the names of a port, as flags. */
enum RM_WwnCapability {
    WWN_CAN_CHANGE = 0x4,             /* the names can be changed */
    WWN_CAN_BE_VOLATILE = 0x8,        /* the port supports volatile names, which last until the adapter loses power */
    WWN_NEEDS_REBOOT = 0x1000,        /* a change takes effect after a restart of the host */
    WWN_NEEDS_DRIVER_RESTART = 0x2000 /* a change takes effect after a restart of the driver */
};

/* Which names RM_ReadWWN() reads. */
enum RM_WwnReadKind {
    WWN_READ_VOLATILE = 0,     /* the names that replace the non-volatile ones until the adapter loses power */
    WWN_READ_NON_VOLATILE = 1, /* the names in the flash memory of the adapter */
    WWN_READ_FACTORY = 2,      /* the names that the port had at first; they never change */
    WWN_READ_CURRENT = 3,      /* the names that the port is using */
    WWN_READ_PENDING = 4       /* the new names after a change, which the port will use when the host has restarted */
};

/* Which names RM_ChangeWWN() changes. Volatile names last until the adapter loses power. Non-volatile ones are kept. */
enum RM_WwnChangeKind { WWN_CHANGE_VOLATILE = 0, WWN_CHANGE_NON_VOLATILE = 1 };
/* Which names a port has after RM_RestoreWWN(): its factory names, or the names in the flash memory of the adapter. */
enum RM_WwnRestoreKind { WWN_RESTORE_FACTORY = 0, WWN_RESTORE_NON_VOLATILE = 1 };
/* A flag for RM_ChangeWWN() and RM_RestoreWWN(): the library does not check the format of the names, nor whether
 * another port has them. */
#define WWN_UNCHECKED 0x80000000u

/* Details about the names of a port, which functions report in addition to their status code. */
typedef uint32_t RM_WWN_STATUS;
enum {
    RM_WWN_STATUS_NONE = 0,
    RM_WWN_STATUS_IN_USE = 1,                /* the port is using the names that were read */
    RM_WWN_STATUS_NOT_IN_USE = 2,            /* the port is using volatile names instead of the names that were read */
    RM_WWN_STATUS_CURRENT_VOLATILE = 3,      /* the port is using volatile names */
    RM_WWN_STATUS_CURRENT_NON_VOLATILE = 4,  /* the port is using its non-volatile names */
    RM_WWN_STATUS_VOLATILE_AFTER_REBOOT = 5, /* volatile names take effect when the host restarts */
    RM_WWN_STATUS_NON_VOLATILE_AFTER_REBOOT = 6,  /* new non-volatile names take effect when the host restarts */
    RM_WWN_STATUS_VOLATILE_AFTER_RESTART = 7,     /* volatile names take effect when the driver restarts */
    RM_WWN_STATUS_NON_VOLATILE_AFTER_RESTART = 8, /* new non-volatile names take effect when the driver restarts */
    RM_WWN_STATUS_NO_SUCH_NAMES = 9,         /* the port has no names of this kind, or the fabric assigns its WWPN */
    RM_WWN_STATUS_DUPLICATE = 10,            /* another port has the WWPN */
    RM_WWN_STATUS_SAME_AS_NON_VOLATILE = 12, /* not allowed as volatile names: the port has them as non-volatile ones */
    RM_WWN_STATUS_SAME_AS_FACTORY = 13,      /* not allowed as volatile names: they are the factory names */
    RM_WWN_STATUS_CURRENT_FROM_FABRIC = 14   /* the fabric has assigned the WWPN that the port is using */
};

/**
 * Reads whether the names of a port (WWPN and WWNN) can be changed, and what a change needs.
 *
 * For a remote host, this call can need a login with RM_AuthenticateUser(), although it changes nothing.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param capability Receives flags of RM_WwnCapability.
 * @return RM_STATUS_OK if the names can be changed;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED or RM_STATUS_ERROR_WWN_MGMT_NOT_AVAIL if they cannot be changed;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetWWNCapability(HBA_NAME host, HBA_NAME port, uint32_t* capability);

/**
 * Reads whether the names of a port of this host can be changed, like RM_GetWWNCapability().
 *
 * @param capability Receives flags of RM_WwnCapability, for example WWN_CAN_BE_VOLATILE.
 */
RM_API RM_STATUS LRM_GetWWNCapability(HBA_NAME port, uint32_t* capability);

/**
 * Reads one pair of names of a port, a WWPN and a WWNN. A port can have several pairs (see `kind`).
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param kind Which names are read, a value of RM_WwnReadKind. After a change, only WWN_READ_PENDING reads the new
 *        names until the host restarts. While the parameter FA-PWWN is 1, no kind reads them.
 * @param status Receives details, a value of RM_WWN_STATUS. If it is RM_WWN_STATUS_NO_SUCH_NAMES, do not use `wwpn` and
 *        `wwnn`: the port has no names of this kind, or the fabric assigns its WWPN.
 * @return RM_STATUS_OK if the names have been read, or if there are none of this kind (see `status`);
 *         RM_STATUS_ERROR_WWN_NOT_SUPPORTED if the port does not support volatile names;
 *         or a common failure (see RmNames.h).
 */
RM_API RM_STATUS RM_ReadWWN(HBA_NAME host, HBA_NAME port, uint32_t kind, HBA_NAME* wwpn, HBA_NAME* wwnn,
                            RM_WWN_STATUS* status);

/** Reads one pair of names (WWPN and WWNN) of a port of this host, like RM_ReadWWN(). */
RM_API RM_STATUS LRM_ReadWWN(HBA_NAME port, uint32_t kind, HBA_NAME* wwpn, HBA_NAME* wwnn, RM_WWN_STATUS* status);

/**
 * Changes the names of a port, its WWPN and its WWNN. The port uses the new names after the next restart of its host.
 *
 * The change runs in the background. So repeat the call with the same arguments, once per second, until it returns
 * another code than RM_STATUS_ERROR_WWN_MGMT_IN_PROGRESS. If the change sets or removes volatile names on an older
 * adapter (before SLI-4), it interrupts the disk traffic of the port for some seconds.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param wwpn The new WWPN. RM_ValidateWwn() checks its format. If `host` is a remote host, make sure that no port of
 *        this host keeps the same WWPN: calls for the remote port would then reach that port, and could change its
 *        names (see RmHost.h). If this has happened, correct the remote port with a program on its own host.
 * @param wwnn The new WWNN. It must differ from `wwpn`.
 * @param kind WWN_CHANGE_NON_VOLATILE stores the names in the flash memory of the adapter, and removes its volatile
 *        names. WWN_CHANGE_VOLATILE sets volatile names, which replace those in the flash memory until the adapter
 *        loses power. Add the flag WWN_UNCHECKED to omit the checks of the names.
 * @param status Receives details, a value of RM_WWN_STATUS. After a failure, RM_WWN_STATUS_NON_VOLATILE_AFTER_REBOOT
 *        means that the flash memory has the new names, but the volatile names remain. Repeat the same call.
 * @return RM_STATUS_OK if the port will use the new names after the restart;
 *         RM_STATUS_ERROR_WWN_FORMAT or RM_STATUS_ERROR_WWN_NOT_VALID if a name has an invalid format, or both are the
 *         same;
 *         RM_STATUS_ERROR_WWN_DUPLICATE if another port of the host has the WWPN, will have it after the restart, or
 *         had it at first (see WWN_READ_FACTORY), or if the host has found a port with this WWPN in the fabric;
 *         RM_STATUS_ERROR_WWN_NOT_SUPPORTED if the port cannot have these volatile names (see `status`), or if other
 *         volatile names are still waiting for the restart;
 *         RM_STATUS_ERROR_LIBKDL if the change sets or removes volatile names, but a firmware update of the adapter is
 *         incomplete. Download the whole firmware first;
 *         or a common failure (see RmNames.h).
 */
RM_API RM_STATUS RM_ChangeWWN(HBA_NAME host, HBA_NAME port, HBA_NAME wwpn, HBA_NAME wwnn, uint32_t kind,
                              RM_WWN_STATUS* status);

/**
 * Changes the names (WWPN and WWNN) of a port of this host, like RM_ChangeWWN().
 *
 * @param kind WWN_CHANGE_NON_VOLATILE, or WWN_CHANGE_VOLATILE for names that last until the adapter loses power.
 * @param status Receives details, a value of RM_WWN_STATUS.
 */
RM_API RM_STATUS LRM_ChangeWWN(HBA_NAME port, HBA_NAME wwpn, HBA_NAME wwnn, uint32_t kind, RM_WWN_STATUS* status);

/**
 * Restores the factory names of a port (WWPN and WWNN), or removes its volatile names, which RM_ChangeWWN() can set.
 * The port uses the restored names after the next restart of its host.
 *
 * The change runs in the background. So repeat the call with the same arguments, once per second, until it returns
 * another code than RM_STATUS_ERROR_WWN_MGMT_IN_PROGRESS. If an older adapter (before SLI-4) has volatile names, the
 * change interrupts the disk traffic of the port for some seconds.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param kind WWN_RESTORE_FACTORY restores the factory names, and also removes the volatile names.
 *        WWN_RESTORE_NON_VOLATILE removes the volatile names, so that the port uses its non-volatile names again. It
 *        also undoes a change of the non-volatile names if the host has not restarted since. The flag WWN_UNCHECKED
 *        can be added, to omit the check whether another port has the WWPN.
 * @param status Receives details, a value of RM_WWN_STATUS. After a failure, RM_WWN_STATUS_NON_VOLATILE_AFTER_REBOOT
 *        means that the volatile names could not be removed. In spite of the name of this value, the port will then use
 *        them after the reboot, too. Repeat the same call.
 * @return RM_STATUS_OK if the port will use the restored names after the restart, or if nothing changes because `kind`
 *         has another value, such as WWN_READ_FACTORY;
 *         RM_STATUS_ERROR_REGION_UNREADABLE if the non-volatile names cannot be read. WWN_RESTORE_FACTORY is still
 *         possible, but can give the port another WWPN;
 *         RM_STATUS_ERROR_WWN_DUPLICATE if another port of the host would have the same WWPN after the restart, or if a
 *         virtual port has it. Rename or delete that port first. Some duplicates are not noticed, for example ports of
 *         other hosts;
 *         RM_STATUS_ERROR_LIBKDL if the port has volatile names, but a firmware update of the adapter is incomplete.
 *         Download the whole firmware first;
 *         or a common failure (see RmNames.h).
 */
RM_API RM_STATUS RM_RestoreWWN(HBA_NAME host, HBA_NAME port, uint32_t kind, RM_WWN_STATUS* status);

/**
 * Restores the factory names of a port of this host, or removes its volatile names, like RM_RestoreWWN().
 *
 * @param kind WWN_RESTORE_FACTORY for the factory names, or WWN_RESTORE_NON_VOLATILE to remove the volatile names.
 * @param status Receives details, a value of RM_WWN_STATUS.
 */
RM_API RM_STATUS LRM_RestoreWWN(HBA_NAME port, uint32_t kind, RM_WWN_STATUS* status);

/**
 * Reads the symbolic name of a node. This is a text that the node, for example another host, has registered with the
 * fabric.
 *
 * The call sends the request through each port of this host until the fabric accepts it on one of them.
 *
 * @param host Has no effect.
 * @param node WWNN of the node, for example `wwnn` of a target from RM_GetAllNodeInfo().
 * @param name Receives the symbolic name, with a terminating NUL.
 * @return RM_STATUS_OK if the name has been read;
 *         RM_STATUS_ERROR if the node has registered no name;
 *         RM_STATUS_ERROR_LINK_UNAVAILABLE if the fabric has not accepted the request on any port of this host;
 *         RM_STATUS_ERROR_NULL_BUFFER if `name` is null.
 */
RM_API RM_STATUS RM_GetSymbolicNodeName(HBA_NAME host, HBA_NAME node, char name[256]);

#endif
