/**
 * @file
 * Persistent bindings: each one ties a target to a SCSI target number, so that the operating system finds the disks of
 * the target at the same SCSI address after every start.
 *
 * A port has two sets of bindings. The stored bindings take effect when the driver is loaded the next time, usually
 * with the next start of the host. The current bindings are those that the running driver uses. Nothing in this header
 * changes the SCSI address of a disk before the driver is loaded again.
 *
 * Targets without a binding get a free SCSI target number if automatic mapping is enabled (see BIND_AUTOMAP). If it is
 * disabled, they get none, so their disks are missing.
 *
 * Parameters that the functions share:
 * - `host` is the address of a host (see RmHost.h). All zeros mean this host. Hosts with a CIM server do not support
 *   these functions: the result is RM_STATUS_ERROR_NOT_SUPPORTED, unless the comment of a function says otherwise.
 * - `port` is the WWPN of a port. A port of this host is found by its WWPN alone, whatever `host` is.
 */
#ifndef RM_BINDINGS_H
#define RM_BINDINGS_H

#include "RmStorage.h"

/* ---- What a port can bind, and how ---- */

/* The methods by which a driver can recognise a target, and further capabilities. */
enum RM_BindingSupport {
    BIND_TO_D_ID = 0x1, /* by the Fibre Channel address of the target */
    BIND_TO_WWPN = 0x2,
    BIND_TO_WWNN = 0x4,
    BIND_AUTOMAP = 0x1000,    /* automatic mapping: targets without a binding also get a SCSI target number */
    BIND_CONFIGURED = 0x2000, /* only received, never passed; see HBA_CAN_BIND_CONFIGURED in the HBA API */
    BIND_TO_AL_PA = 0x4000,   /* by the address of the target in an arbitrated loop */
};

/* The SCSI addresses that a binding can use. */
typedef struct RM_BindingRange {
    uint32_t minBus;
    uint32_t maxBus;
    uint32_t minTarget;
    uint32_t maxTarget;
    uint32_t minLun;
    uint32_t maxLun;
    uint32_t extra; /* 0 for a port of this host; a remote host defines its meaning */
} RM_BindingRange;

static_assert(sizeof(RM_BindingRange) == 28, "travels between hosts");

/* Which settings or bindings a function reads: those that are stored for the next time that the driver is loaded, or
 * those that the running driver uses. */
enum RM_BindingSource { BINDINGS_CONFIGURED = 0, BINDINGS_CURRENT = 1 };

/**
 * Reads by which methods a port can bind targets to SCSI target numbers.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param capability Receives bits of RM_BindingSupport. It can also have other bits, which the HBA API defines
 *        (HBA_CAN_BIND_*).
 * @return RM_STATUS_OK if the methods have been read;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port does not support bindings;
 *         RM_STATUS_ERROR_INVALID_ARG if `capability` is null;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetBindingCapability(HBA_NAME host, HBA_NAME port, uint32_t* capability);

/**
 * Reads by which methods a port of this host can bind targets to SCSI target numbers, like RM_GetBindingCapability().
 */
RM_API RM_STATUS LRM_GetBindingCapability(HBA_NAME port, uint32_t* capability);

/**
 * Reads by which method a port binds targets to SCSI target numbers.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param source Pass BINDINGS_CURRENT. Ports of this host do not support BINDINGS_CONFIGURED, but some remote hosts do.
 * @param support Receives the method, which is BIND_TO_WWPN, BIND_TO_WWNN, BIND_TO_D_ID or BIND_TO_AL_PA (see
 *        RM_BindingSupport), and also the bit BIND_AUTOMAP if automatic mapping is enabled: targets without a binding
 *        then get a free SCSI target number. For a CIM host (see RmCim.h), receives -1.
 * @return RM_STATUS_OK if the method has been read, and always for a CIM host;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if `source` is BINDINGS_CONFIGURED, but the host of the port does not support
 *         it;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port does not support bindings;
 *         RM_STATUS_ERROR_INVALID_ARG if `support` is null;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetBindingSupport(HBA_NAME host, HBA_NAME port, int source, int32_t* support);

/** Reads by which method a port of this host binds targets to SCSI target numbers, like RM_GetBindingSupport(). */
RM_API RM_STATUS LRM_GetBindingSupport(HBA_NAME port, int source, int32_t* support);

/**
 * Configures by which method a port binds targets to SCSI target numbers. The change takes effect when the driver is
 * loaded the next time.
 *
 * For a port of this host, this works only with drivers up to version 7 (see RM_GetDriverType()). For later drivers,
 * change the parameters fcp-bind-method and automap of all ports with RM_SetDriverParam().
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param support The method: BIND_TO_WWPN, BIND_TO_WWNN, BIND_TO_D_ID or BIND_TO_AL_PA (see RM_BindingSupport), or 0 to
 *        keep the configured one. Add BIND_AUTOMAP to enable automatic mapping, so that targets without a binding get a
 *        free SCSI target number. Without BIND_AUTOMAP, the call disables automatic mapping, and the disks of these
 *        targets will be missing.
 * @return RM_STATUS_OK if the method has been configured. Drivers of this host from version 8 on ignore it;
 *         RM_STATUS_ERROR_INVALID_ARG if `support` contains several methods or an unknown one;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port does not support bindings;
 *         RM_STATUS_ERROR if the configuration file is missing, cannot be changed, or lacks these settings;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_SetBindingSupport(HBA_NAME host, HBA_NAME port, uint32_t support);

/**
 * Configures by which method a port of this host binds targets to SCSI target numbers, like RM_SetBindingSupport().
 */
RM_API RM_STATUS LRM_SetBindingSupport(HBA_NAME port, uint32_t support);

/**
 * Reads the SCSI bus numbers and SCSI target numbers that the bindings of a port can use.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param range Receives the limits. For example, `minTarget` and `maxTarget` are the lowest and the highest SCSI target
 *        number.
 * @return RM_STATUS_OK if `range` has been read;
 *         RM_STATUS_ERROR_INVALID_ARG if `range` is null;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetRangeValue(HBA_NAME host, HBA_NAME port, RM_BindingRange* range);

/** Reads the SCSI addresses that the bindings of a port of this host can use, like RM_GetRangeValue(). */
RM_API RM_STATUS LRM_GetRangeValue(HBA_NAME port, RM_BindingRange* range);

/**
 * Reads whether the driver of a remote host creates persistent bindings for a port automatically. Drivers of this host
 * never do.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param state Receives the state:
 *        - 3: the driver creates such bindings.
 *        - 4: the driver does not support this. Each port of this host has this state.
 *        - Any other number: the driver could create such bindings, but this is switched off.
 *
 *        For a CIM host (see RmCim.h), `state` stays unchanged.
 * @return RM_STATUS_OK if the state has been read, and always for a CIM host;
 *         RM_STATUS_ERROR_INVALID_ARG if `state` is null;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_AutoPBState(HBA_NAME host, HBA_NAME port, int32_t* state);

/** Not supported for ports of this host: sets `state` to 4 (not supported) and returns RM_STATUS_OK. */
RM_API RM_STATUS LRM_AutoPBState(HBA_NAME port, int32_t* state);

/**
 * Configures whether the driver of a remote host creates persistent bindings for a port automatically.
 *
 * This call never needs a login with RM_AuthenticateUser(), unlike most changes on remote hosts.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port WWPN of the port.
 * @param value 3 to create such bindings, 0 to create none.
 * @return RM_STATUS_OK if the remote host has the new setting;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         RM_STATUS_ERROR if the remote host refuses the change;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_AutoPBConfigure(HBA_NAME host, HBA_NAME port, uint32_t value);

/** Not supported for ports of this host: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_AutoPBConfigure(HBA_NAME port, uint32_t value);

/* ---- Bindings ---- */

/* The entries of this list are bindings. The meaning of their members:
 * - Type is the method of binding: NODE_BY_D_ID, NODE_BY_WWPN, NODE_BY_WWNN, or only with BIND_NOW, NODE_BY_D_ID_AL_PA.
 * - d_id, wwpn or wwnn is the target, depending on Type.
 * - pathID and targetID are the SCSI bus number and the SCSI target number (see RM_GetRangeValue()).
 * - nodeState receives the status code of the entry when bindings are added or removed. For a new binding, it can be:
 *   - RM_STATUS_ERROR_LOCAL_SCSI_ID_BOUND: it was not stored, because another target has the SCSI target number.
 *   - RM_STATUS_ERROR_SCSI_ID_BOUND: the running driver has refused it, because another target has the number.
 *   - RM_STATUS_ERROR_BOUND_ELSEWHERE: the running driver has refused it, because the target has another number.
 *   - Any other code: it has failed for another reason, for example because the target has a stored binding. */
typedef RM_NodeInfo RM_BindingList;

/* What RM_SetPersistentBinding() does with new bindings. Use one bit or both. */
#define BIND_STORED 0x1u /* store them for the next time that the driver is loaded */
#define BIND_NOW 0x2u    /* add them to the running driver, which forgets them when it is unloaded */

/**
 * Lists the persistent bindings of a port. Each binding ties a target to a SCSI target number, so that its disks have
 * the same SCSI address after every start.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param source BINDINGS_CONFIGURED for the stored bindings, BINDINGS_CURRENT for those of the running driver.
 * @param list Before the call, fill the whole list with zeros, and set `NumberOfEntries` to its capacity. After the
 *        call, `NumberOfEntries` is the number of bindings. Use only `Type`, `pathID`, `targetID`, and `wwpn`, `wwnn`
 *        or `d_id`, depending on `Type`: the call does not always set the other fields. For a CIM host (see RmCim.h),
 *        the list is always empty.
 * @return RM_STATUS_OK if the list is complete;
 *         RM_STATUS_ERROR_MORE_DATA if the list is too small. `NumberOfEntries` is then the capacity that is needed;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port does not support bindings;
 *         RM_STATUS_ERROR_NULL_BUFFER if `list` is null;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetPersistentBinding(HBA_NAME host, HBA_NAME port, int source, RM_BindingList* list);

/** Lists the persistent bindings of a port of this host, like RM_GetPersistentBinding(). */
RM_API RM_STATUS LRM_GetPersistentBinding(HBA_NAME port, int source, RM_BindingList* list);

/**
 * Adds persistent bindings to a port. Each binding ties a target to a SCSI target number, so that its disks have the
 * same SCSI address after every start.
 *
 * First remove all stored bindings of the target, also those with another `Type`. Otherwise the driver can use an old
 * binding, although `nodeState` of the new one is RM_STATUS_OK.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param mode BIND_STORED, BIND_NOW or both. BIND_STORED stores the bindings for the next time that the driver is
 *        loaded. BIND_NOW adds them to the running driver, which forgets them when it is unloaded. No call can remove
 *        them earlier. BIND_NOW only helps targets without a SCSI target number: all others keep their numbers. With
 *        both, a binding that has failed can be stored nevertheless: check this with RM_GetPersistentBinding().
 * @param list The new bindings. `NumberOfEntries` is their number, at most 114 for a port of a remote host. Set these
 *        fields of each entry, and all others to 0:
 *        - `Type`: NODE_BY_WWPN, NODE_BY_WWNN or NODE_BY_D_ID, preferably the method that RM_GetBindingSupport() reads.
 *          `wwpn`, `wwnn` or `d_id` is then the target.
 *        - `pathID` and `targetID`: the SCSI bus number and the SCSI target number. To keep the present numbers of the
 *          target, copy them from RM_GetAllNodeInfo(). Otherwise choose numbers in the range of RM_GetRangeValue() that
 *          no other target or binding has.
 *
 *        After the call, `nodeState` is RM_STATUS_OK, or the reason why the binding has failed (see RM_BindingList).
 * @return RM_STATUS_OK if the list has been processed, even if all bindings have failed: check `nodeState` of each
 *         entry;
 *         RM_STATUS_ERROR_SET_PBIND if the list could not be stored, or with BIND_NOW alone, if it could not be added
 *         to the driver. `nodeState` then has no meaning;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port does not support bindings;
 *         RM_STATUS_ERROR_INVALID_ARG if the list for a remote host has more than 114 entries;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_SetPersistentBinding(HBA_NAME host, HBA_NAME port, uint32_t mode, RM_BindingList* list);

/** Adds persistent bindings to a port of this host, like RM_SetPersistentBinding(). */
RM_API RM_STATUS LRM_SetPersistentBinding(HBA_NAME port, uint32_t mode, RM_BindingList* list);

/**
 * Removes stored bindings of a port. Each binding ties a target to a SCSI target number. The running driver keeps its
 * bindings until it is loaded again.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param list The bindings to remove, as RM_GetPersistentBinding() lists them. The driver may compare only `Type` and
 *        the target, and then also removes a binding with another `targetID`. `NumberOfEntries` is the number of
 *        bindings, at most 114 for a port of a remote host. After the call, `nodeState` of each entry is RM_STATUS_OK,
 *        or RM_STATUS_ERROR_NO_SUCH_BINDING if the port does not have this binding.
 * @return RM_STATUS_OK if the list has been processed. Some entries can have failed: check `nodeState` of each entry;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port does not support bindings;
 *         RM_STATUS_ERROR_INVALID_ARG if the list for a remote host has more than 114 entries;
 *         RM_STATUS_ERROR_NULL_BUFFER if `list` is null;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_RemovePersistentBinding(HBA_NAME host, HBA_NAME port, RM_BindingList* list);

/** Removes stored bindings of a port of this host, like RM_RemovePersistentBinding(). */
RM_API RM_STATUS LRM_RemovePersistentBinding(HBA_NAME port, RM_BindingList* list);

/**
 * Removes all stored bindings of a port. Each binding ties a target to a SCSI target number. The running driver keeps
 * its bindings until it is loaded again.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @return RM_STATUS_OK if the port has no stored bindings any more;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port does not support bindings;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_RemoveAllPersistentBindings(HBA_NAME host, HBA_NAME port);

/** Removes all stored bindings of a port of this host, like RM_RemoveAllPersistentBindings(). */
RM_API RM_STATUS LRM_RemoveAllPersistentBindings(HBA_NAME port);

#endif
