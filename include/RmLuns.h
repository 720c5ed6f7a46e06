/**
 * @file
 * Masks and priorities of the LUNs behind a port.
 *
 * A mask hides a LUN from the operating system of the port's host. Only some remote hosts support masks. Their ports
 * have the bit 0x2 in the attribute DriverFeatureList (see RmAttributes.h). Ignore FEATURE_LUNMASKING.
 *
 * LUNs with priority are served by the driver before all others. This is also called OAS (optimised access storage).
 * For ports that support it, RM_GetHBAFeature() reads 1 for FEATURE_OAS_SUPPORTED. If it also reads 1 for
 * FEATURE_QUORVAL_SUPPORTED, each of these LUNs has a frame priority, which is the priority of the Fibre Channel frames
 * for the LUN. RM_GetPriorityLevelList() reads which priorities the fabric offers.
 *
 * Parameters that the functions share:
 * - `host` is the address of a host (see RmHost.h). All zeros mean this host. Hosts with a CIM server do not support
 *   these functions: the result is RM_STATUS_ERROR_NOT_SUPPORTED.
 * - `port` is the WWPN of a port. A port of this host is found by its WWPN alone, whatever `host` is.
 * - `target` is the WWPN of the storage device's port.
 * - A list begins with its number of entries. Before the call, the caller sets this number to the capacity of the list.
 *   After the call, it is the number of entries in the list.
 */
#ifndef RM_LUNS_H
#define RM_LUNS_H

#include "RmTypes.h"

/* ---- Masks. Only remote hosts support them. ---- */

/* A LUN in a list of masks. A mask hides a LUN from the operating system. */
typedef struct RM_LunEntry {
    uint8_t fcpLun[8];  /* the 8 bytes that the target returns for this LUN (see RM_ScsiReportLUNs()) */
    uint16_t maskState; /* a number of the remote host; its meaning is not documented, so use `flags` */
    uint8_t reserved;
    uint8_t flags; /* 0 if the LUN is masked, otherwise another number */
} RM_LunEntry;

/* The LUNs of a target, with their masks. */
typedef struct RM_LUN_LIST {
    uint32_t count;    /* before a call the capacity of `entries`, after it the number of LUNs */
    uint32_t reserved; /* bit 0 is 1 if LUN 0 can be masked */
    RM_LunEntry entries[];
} RM_LUN_LIST;

static_assert(sizeof(RM_LunEntry) == 12 && offsetof(RM_LUN_LIST, entries) == 8, "travels between hosts");

/* The operations of RM_SetLunMask(). They mask or unmask LUNs, which means to hide them from the operating system or to
 * show them again. */
#define RM_MASKFLAG_UNMASK_LUN 0x00000001u /* some LUNs of a target */
#define RM_MASKFLAG_MASK_LUN 0x80000001u
#define RM_MASKFLAG_UNMASK_TARGET 0x00000002u /* all LUNs of a target */
#define RM_MASKFLAG_MASK_TARGET 0x80000002u
#define RM_MASKFLAG_UNMASK_HBA 0x00000004u /* all LUNs behind the port */
#define RM_MASKFLAG_MASK_HBA 0x80000004u

/**
 * Lists the LUNs of a target, and which of them are masked, for a port of a remote host. A mask hides a LUN from the
 * operating system of that host.
 *
 * A remote host keeps two lists of masks, which can differ. The remote host defines what each list is for. So read both
 * lists, and show both to the user.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port WWPN of the port.
 * @param target WWPN of the target, as RM_GetAllNodeInfo() lists it.
 * @param selector 0 for the first list of masks, 1 for the second list.
 * @param list Receives the LUNs. `entries` has no fixed size, so allocate memory for the entries behind the record.
 *        `count` is the capacity before the call, at least 1, and the number of LUNs after it. The field `flags` of an
 *        entry is 0 if the LUN is masked, and another number if it is not.
 * @return RM_STATUS_OK if the list is complete;
 *         RM_STATUS_ERROR_MORE_DATA if the list is too small. `count` is then the capacity that is needed;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         RM_STATUS_ERROR_NULL_BUFFER if `list` is null;
 *         another status code if the remote host refuses the request;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetLunList(HBA_NAME host, HBA_NAME port, HBA_NAME target, uint32_t selector, RM_LUN_LIST* list);

/** Not supported for ports of this host: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_GetLunList(HBA_NAME port, HBA_NAME target, uint32_t selector, RM_LUN_LIST* list);

/**
 * Masks or unmasks LUNs for a port of a remote host. A mask hides a LUN from the operating system of that host. Do not
 * mask a LUN that is in use, because its disk disappears.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port WWPN of the port.
 * @param target WWPN of the target that has the LUNs, as RM_GetAllNodeInfo() lists it. For all LUNs behind the port,
 *        pass any of its targets.
 * @param scope Selects one of the two lists of masks that the remote host keeps. Change both, unless you know what each
 *        list is for. Try 2 for the first list, and 1 for the second. The host defines these numbers, so check with
 *        RM_GetLunList() which list has changed.
 * @param firstLun Number of the first LUN. Pass 0 if `operation` concerns all LUNs.
 * @param count Number of LUNs from `firstLun` on. The last one can be LUN 254. If `operation` concerns all LUNs, pass 0
 *        to mask them, or 1 to unmask them.
 * @param operation What to do, and with which LUNs:
 *        - RM_MASKFLAG_MASK_LUN, RM_MASKFLAG_UNMASK_LUN: `count` LUNs of the target, from `firstLun` on.
 *        - RM_MASKFLAG_MASK_TARGET, RM_MASKFLAG_UNMASK_TARGET: all LUNs of the target.
 *        - RM_MASKFLAG_MASK_HBA, RM_MASKFLAG_UNMASK_HBA: all LUNs behind the port.
 *
 *        Masking or unmasking all LUNs can erase the masks of single LUNs and targets. Set those again afterwards.
 * @return RM_STATUS_OK if the masks have been changed;
 *         RM_STATUS_ERROR_PARAM_VALUE if `operation` is unknown, or `firstLun` or `count` is out of range;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         another status code if the remote host refuses the request;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_SetLunMask(HBA_NAME host, HBA_NAME port, HBA_NAME target, uint32_t scope, uint32_t firstLun,
                               uint32_t count, uint32_t operation);

/** Not supported for ports of this host: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_SetLunMask(HBA_NAME port, HBA_NAME target, uint32_t scope, uint32_t firstLun, uint32_t count,
                                uint32_t operation);

/**
 * Reads the mask that hides all LUNs behind a port of a remote host from the operating system of that host.
 * RM_SetLunMask() changes this mask with RM_MASKFLAG_MASK_HBA and RM_MASKFLAG_UNMASK_HBA.
 *
 * A remote host has two such masks, which can differ. So read both masks, also to see the effect of a change.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port WWPN of the port.
 * @param selector 0 for the first mask, 1 for the second mask.
 * @param unmasked Receives 0 if the mask is set, so that the LUNs are hidden, and another number if it is not set.
 * @return RM_STATUS_OK if the mask has been read;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         another status code if the remote host refuses the request;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetLunUnMaskByHba(HBA_NAME host, HBA_NAME port, uint32_t selector, int32_t* unmasked);

/** Not supported for ports of this host: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_GetLunUnMaskByHba(HBA_NAME port, uint32_t selector, int32_t* unmasked);

/**
 * Reads the mask that hides all LUNs of a target from the operating system of a remote host. RM_SetLunMask() changes
 * this mask with RM_MASKFLAG_MASK_TARGET and RM_MASKFLAG_UNMASK_TARGET.
 *
 * A remote host has two such masks, which can differ. So read both masks, also to see the effect of a change.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port WWPN of the port.
 * @param target WWPN of the target, as RM_GetAllNodeInfo() lists it.
 * @param selector 0 for the first mask, 1 for the second mask.
 * @param unmasked Receives 0 if the mask is set, so that the LUNs are hidden, and another number if it is not set.
 * @return RM_STATUS_OK if the mask has been read;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         another status code if the remote host refuses the request;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetLunUnMaskByTarget(HBA_NAME host, HBA_NAME port, HBA_NAME target, uint32_t selector,
                                         int32_t* unmasked);

/** Not supported for ports of this host: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_GetLunUnMaskByTarget(HBA_NAME port, HBA_NAME target, uint32_t selector, int32_t* unmasked);

/**
 * Makes a remote host search for the LUNs of a target again, through one of its ports.
 *
 * Most drivers continue the search after the call has returned. So wait about three seconds before you list the LUNs.
 *
 * This call never needs a login with RM_AuthenticateUser(), unlike most changes on remote hosts.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port WWPN of the remote host's port that is connected to the target.
 * @param target WWPN of the target, as RM_GetAllNodeInfo() lists it.
 * @return RM_STATUS_OK if the search has begun;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         another status code if the remote host refuses the request;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_RescanLuns(HBA_NAME host, HBA_NAME port, HBA_NAME target);

/** Not supported for ports of this host: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_RescanLuns(HBA_NAME port, HBA_NAME target);

/* ---- Priorities (OAS) ---- */

/* The driver has two lists of LUNs with priority: the list that it uses now, and the configured list. It uses the
 * configured list when it is loaded the next time. */
enum OasList { OAS_CURRENT = 0, OAS_CONFIGURED = 1 };

/* Which of the driver's two lists of LUNs with priority a function changes. */
enum OasOption {
    OAS_DRIVER_ONLY = 0,        /* the current list: the change ends when the driver is unloaded */
    OAS_CONFIGURATION_ONLY = 1, /* the configured list: the change begins when the driver is loaded the next time */
    OAS_BOTH = 2                /* both lists: the change begins now, and is kept */
};

/* A LUN whose priority has been set or taken away. The records of RM_GetOASLunList() are packed: the 64-bit numbers in
 * them are not aligned. */
#pragma pack(push, 1)
typedef struct RM_OAS_LUN_ENTRY {
    uint8_t fcpLun[8];  /* the 8 bytes that the target returns for this LUN (see RM_ScsiReportLUNs()) */
    uint64_t lun;       /* number of the LUN in the operating system */
    uint8_t driverByte; /* a number of the driver; its meaning is not documented, so ignore it */
    uint8_t state;      /* 0 if the LUN has no priority, otherwise another number */
    uint8_t reserved[18];
} RM_OAS_LUN_ENTRY;

/* The result of RM_GetOASLunList(). */
typedef struct RM_OAS_LUN_LIST {
    uint32_t count; /* before the call the capacity of `entries`, after it the number of LUNs */
    RM_OAS_LUN_ENTRY entries[];
} RM_OAS_LUN_LIST;
#pragma pack(pop)

/* A LUN whose priority has been set or taken away, with its frame priority. */
typedef struct RM_OAS_LUN_ENTRY_V2 {
    uint8_t fcpLun[8];  /* the 8 bytes that the target returns for this LUN (see RM_ScsiReportLUNs()) */
    uint64_t lun;       /* number of the LUN in the operating system */
    uint8_t driverByte; /* a number of the driver; its meaning is not documented, so ignore it */
    uint8_t state;      /* 0 if the LUN has no priority, otherwise another number */
    uint8_t priority;   /* frame priority: the priority of the Fibre Channel frames for the LUN */
    uint8_t reserved[5];
} RM_OAS_LUN_ENTRY_V2;

/* The result of RM_GetOASLunListV2(). */
typedef struct RM_OAS_LUN_LIST_V2 {
    uint8_t version; /* set it to 1 before the call */
    uint8_t reserved[3];
    uint32_t count; /* before the call the capacity of `entries`, after it the number of LUNs */
    RM_OAS_LUN_ENTRY_V2 entries[];
} RM_OAS_LUN_LIST_V2;

/* The new priority of a LUN, for RM_SetOASLunInfo(). */
typedef struct RM_OAS_LUN_INFO {
    uint8_t version;  /* set it to 1 */
    uint8_t priority; /* new frame priority: the priority of the Fibre Channel frames for the LUN */
    uint8_t reserved[2];
    uint32_t lun;   /* number of the LUN, or OAS_ALL_LUNS */
    uint32_t state; /* 1 gives the LUN priority, 0 takes the priority away */
} RM_OAS_LUN_INFO;

#define OAS_ALL_LUNS 0xFFFFFFFFu /* all LUNs of the target */

static_assert(sizeof(RM_OAS_LUN_ENTRY) == 36 && offsetof(RM_OAS_LUN_LIST, entries) == 4, "a caller's format");
static_assert(sizeof(RM_OAS_LUN_ENTRY_V2) == 24 && offsetof(RM_OAS_LUN_LIST_V2, entries) == 8, "a caller's format");
static_assert(sizeof(RM_OAS_LUN_INFO) == 12, "a caller's format");

/**
 * Lists the LUNs of a target that have priority: the driver serves them before all others. The list also contains LUNs
 * that have lost their priority. Their field `state` is 0. LUNs that are not in the list have no priority.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param initiator The WWPN of the port itself, or of one of its virtual ports.
 * @param target WWPN of the target, as RM_GetAllNodeInfo() lists it.
 * @param selector OAS_CURRENT for the priorities that the driver uses now, OAS_CONFIGURED for those that it uses after
 *        it has been loaded again.
 * @param list `entries` has no fixed size, so allocate memory for the entries behind the record. `count` is the
 *        capacity before the call, and the number of LUNs after it.
 * @return RM_STATUS_OK if the list is complete;
 *         RM_STATUS_ERROR_MORE_DATA if the list is too small. `count` is then the capacity that is needed;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the driver does not support priorities;
 *         RM_STATUS_ERROR_FEATURE_DISABLED if priorities are disabled in the driver;
 *         RM_STATUS_ERROR_INITIATOR_NOT_FOUND or RM_STATUS_ERROR_TARGET_NOT_FOUND if the driver has not found the
 *         initiator or the target;
 *         RM_STATUS_ERROR_NULL_BUFFER if `list` is null;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetOASLunList(HBA_NAME host, HBA_NAME port, HBA_NAME initiator, HBA_NAME target, uint32_t selector,
                                  RM_OAS_LUN_LIST* list);

/**
 * Lists the LUNs of a target that have priority, like RM_GetOASLunList(), for a port of this host.
 *
 * @param initiator The WWPN of the port itself, or of one of its virtual ports.
 * @param selector OAS_CURRENT for the priorities that the driver uses now, OAS_CONFIGURED for those that it uses after
 *        it has been loaded again.
 * @param list `count` is the capacity before the call, and the number of LUNs after it.
 */
RM_API RM_STATUS LRM_GetOASLunList(HBA_NAME port, HBA_NAME initiator, HBA_NAME target, uint32_t selector,
                                   RM_OAS_LUN_LIST* list);

/**
 * Lists the LUNs of a target that have priority, with their frame priorities. The driver serves these LUNs before all
 * others. The list also contains LUNs that have lost their priority. Their field `state` is 0. LUNs that are not in the
 * list have no priority.
 *
 * The frame priority is the priority of the Fibre Channel frames for a LUN. RM_SetOASLunInfo() changes it.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param initiator The WWPN of the port itself, or of one of its virtual ports.
 * @param target WWPN of the target, as RM_GetAllNodeInfo() lists it.
 * @param selector OAS_CURRENT for the priorities that the driver uses now, OAS_CONFIGURED for those that it uses after
 *        it has been loaded again.
 * @param list Set `version` to 1. `entries` has no fixed size, so allocate memory for the entries behind the record.
 *        `count` is the capacity before the call, and the number of LUNs after it.
 * @return RM_STATUS_OK if the list is complete;
 *         RM_STATUS_ERROR_MORE_DATA if the list is too small. `count` is then the capacity that is needed;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the driver does not support priorities;
 *         RM_STATUS_ERROR_FEATURE_DISABLED if priorities are disabled in the driver;
 *         RM_STATUS_ERROR_INITIATOR_NOT_FOUND or RM_STATUS_ERROR_TARGET_NOT_FOUND if the driver has not found the
 *         initiator or the target;
 *         RM_STATUS_ERROR_NULL_BUFFER if `list` is null;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetOASLunListV2(HBA_NAME host, HBA_NAME port, HBA_NAME initiator, HBA_NAME target,
                                    uint32_t selector, RM_OAS_LUN_LIST_V2* list);

/**
 * Lists the LUNs of a target that have priority, with their frame priorities, like RM_GetOASLunListV2(), for a port of
 * this host.
 *
 * @param initiator The WWPN of the port itself, or of one of its virtual ports.
 * @param selector OAS_CURRENT for the priorities that the driver uses now, OAS_CONFIGURED for those that it uses after
 *        it has been loaded again.
 * @param list Set `version` to 1. `count` is the capacity before the call, and the number of LUNs after it.
 */
RM_API RM_STATUS LRM_GetOASLunListV2(HBA_NAME port, HBA_NAME initiator, HBA_NAME target, uint32_t selector,
                                     RM_OAS_LUN_LIST_V2* list);

/**
 * Gives priority to a LUN, or takes the priority away. The driver serves LUNs with priority before all others.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param initiator The WWPN of the port itself, or of one of its virtual ports.
 * @param target WWPN of the target, as RM_GetAllNodeInfo() lists it.
 * @param lun Number of the LUN in the operating system, or OAS_ALL_LUNS for all LUNs of the target. OAS_ALL_LUNS needs
 *        a `state` of 0. If the call then fails, some LUNs can have lost their priority already: repeat the call.
 * @param state 1 gives the LUN priority, 0 takes the priority away.
 * @param option Says when the change takes effect:
 *        - OAS_DRIVER_ONLY: now, until the driver is unloaded.
 *        - OAS_CONFIGURATION_ONLY: from the next time on that the driver is loaded.
 *        - OAS_BOTH: now and permanently. This is the usual choice.
 * @return RM_STATUS_OK if the LUN has the new state;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the driver does not support priorities;
 *         RM_STATUS_ERROR_FEATURE_DISABLED if priorities are disabled in the driver;
 *         RM_STATUS_ERROR_INITIATOR_NOT_FOUND or RM_STATUS_ERROR_TARGET_NOT_FOUND if the driver has not found the
 *         initiator or the target;
 *         RM_STATUS_ERROR_INVALID_ARG if `option` is unknown, or if `lun` is OAS_ALL_LUNS and `state` is not 0;
 *         RM_STATUS_ERROR if the driver refuses the change, for example because the target does not have the LUN;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_SetOASLunState(HBA_NAME host, HBA_NAME port, HBA_NAME initiator, HBA_NAME target, uint32_t lun,
                                   uint32_t state, uint32_t option);

/**
 * Gives priority to a LUN, or takes the priority away, like RM_SetOASLunState(), for a port of this host.
 *
 * @param initiator The WWPN of the port itself, or of one of its virtual ports.
 * @param lun Number of the LUN in the operating system, or OAS_ALL_LUNS, which needs a `state` of 0.
 * @param state 1 gives the LUN priority, 0 takes the priority away.
 * @param option OAS_BOTH, the usual choice, changes the priority now and permanently. OAS_DRIVER_ONLY changes it until
 *        the driver is unloaded, and OAS_CONFIGURATION_ONLY from the next time on that the driver is loaded.
 */
RM_API RM_STATUS LRM_SetOASLunState(HBA_NAME port, HBA_NAME initiator, HBA_NAME target, uint32_t lun, uint32_t state,
                                    uint32_t option);

/**
 * Gives priority to a LUN and sets its frame priority, or takes the priority away. The driver serves LUNs with priority
 * before all others. The frame priority is the priority of the Fibre Channel frames for the LUN.
 *
 * If RM_GetHBAFeature() reads 0 for FEATURE_QUORVAL_SUPPORTED, the port does not support frame priorities. Then use
 * RM_SetOASLunState(), because this call can return RM_STATUS_OK without setting the priority.
 *
 * This call never needs a login with RM_AuthenticateUser(), unlike most changes on remote hosts.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param initiator The WWPN of the port itself, or of one of its virtual ports.
 * @param target WWPN of the target, as RM_GetAllNodeInfo() lists it.
 * @param option Says when the change takes effect:
 *        - OAS_DRIVER_ONLY: now, until the driver is unloaded.
 *        - OAS_CONFIGURATION_ONLY: from the next time on that the driver is loaded.
 *        - OAS_BOTH: now and permanently. This is the usual choice.
 * @param info Set these fields:
 *        - `version`: 1.
 *        - `lun`: the number of the LUN in the operating system, or OAS_ALL_LUNS, which needs the `state` 0.
 *        - `state`: 1 gives the LUN priority, 0 takes the priority away.
 *        - `priority`: a frame priority that the fabric offers (see RM_GetPriorityLevelList()), or 0 if `state` is 0.
 * @return RM_STATUS_OK if the LUN has the new settings;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED or RM_STATUS_ERROR_FEATURE_DISABLED if the driver does not support
 *         priorities, or has them disabled;
 *         RM_STATUS_ERROR_INITIATOR_NOT_FOUND or RM_STATUS_ERROR_TARGET_NOT_FOUND if the driver has not found the
 *         initiator or the target;
 *         RM_STATUS_ERROR_INVALID_ARG if `option` is unknown, or if `state` is not 0 for OAS_ALL_LUNS;
 *         RM_STATUS_ERROR if the driver refuses the change, for example because the target does not have the LUN;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_SetOASLunInfo(HBA_NAME host, HBA_NAME port, HBA_NAME initiator, HBA_NAME target, uint32_t option,
                                  const RM_OAS_LUN_INFO* info);

/**
 * Gives priority to a LUN and sets its frame priority, or takes the priority away, like RM_SetOASLunInfo(), for a port
 * of this host.
 *
 * @param initiator The WWPN of the port itself, or of one of its virtual ports.
 * @param option OAS_BOTH, the usual choice, changes the priority now and permanently. OAS_DRIVER_ONLY changes it until
 *        the driver is unloaded, and OAS_CONFIGURATION_ONLY from the next time on that the driver is loaded.
 * @param info Set `version` to 1, and fill in `lun`, `state` and `priority`, as RM_SetOASLunInfo() describes.
 */
RM_API RM_STATUS LRM_SetOASLunInfo(HBA_NAME port, HBA_NAME initiator, HBA_NAME target, uint32_t option,
                                   const RM_OAS_LUN_INFO* info);

#endif
