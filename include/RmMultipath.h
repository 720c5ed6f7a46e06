/**
 * @file
 * The multipath driver of a remote host: the routes to its storage devices, and the paths that belong to them.
 *
 * A storage device can often be reached on several paths: through different ports of the host, or through different
 * ports of the device. A multipath driver groups such paths into a route. Each path is in one of three states:
 * - in a route, which decides how the path is used;
 * - free: known to the multipath driver, but not in a route;
 * - exported: left to the operating system, which uses the path directly.
 *
 * This host has no multipath driver. So most functions only work for ports of remote hosts.
 *
 * Parameters that the functions share:
 * - `host` is the address of a host (see RmHost.h). All zeros mean this host.
 * - `port` is the WWPN of any port of that host. It only selects the host, unless the function says otherwise.
 * - A list begins with its number of entries. Before the call, the caller sets this number to the capacity of the list.
 *   After the call, it is the number of entries in the list.
 *
 * For a remote host, each function returns RM_STATUS_ERROR_INVALID_ARG if a pointer is null, and
 * RM_STATUS_ERROR_BAD_DATA if the reply is incomplete.
 */
#ifndef RM_MULTIPATH_H
#define RM_MULTIPATH_H

#include "RmTypes.h"

/* ---- Identifiers of routes, paths and devices ---- */

/* What the value of an identifier contains. Types 2 and 4 have the same content as 1 and 3. */
enum RM_MplIdType {
    MPL_ID_NONE = 0,
    MPL_ID_NAME = 1, /* a text or binary data, depending on idFormat */
    MPL_ID_NAME_2 = 2,
    MPL_ID_WWN = 3,
    MPL_ID_WWN_2 = 4,
    MPL_ID_NUMBER = 5,       /* a number of 32 bits */
    MPL_ID_SCSI_ADDRESS = 6, /* four numbers of 16 bits: driver instance, unused, target number, LUN */
    MPL_ID_TEXT = 7,
    MPL_ID_FC_PATH = 8 /* WWPN of the host's port, WWPN of the target, LUN in one byte */
};

#define MPL_ID_BINARY 1 /* idFormat of a name that is binary data; with any other idFormat, the name is a text */

typedef struct _RM_MPL_DEVICE_ID {
    uint16_t idType; /* RM_MplIdType */
    uint16_t idFormat;
    uint16_t idLength; /* of binary data: number of bytes */
    uint16_t reserved;
    uint8_t value[64];
} _RM_MPL_DEVICE_ID, mplIdentifier;

static_assert(sizeof(_RM_MPL_DEVICE_ID) == 72, "travels between hosts");

/* ---- Routes ---- */

#define MPL_ROUTE_VALID 0x1 /* a bit of routeFlags; ignore routes that do not have it */

typedef struct mplRouteEntry {
    mplIdentifier routeId;
    mplIdentifier validationId; /* identifies the storage device */
    uint32_t routeFlags;
} mplRouteEntry;

typedef struct _RM_MPL_ROUTE_LIST {
    uint32_t routeCount;
    uint32_t reserved;
    mplRouteEntry entries[];
} _RM_MPL_ROUTE_LIST, mplRouteList;

static_assert(sizeof(mplRouteEntry) == 148 && offsetof(_RM_MPL_ROUTE_LIST, entries) == 8, "travels between hosts");

/**
 * Counts the routes of a remote host.
 *
 * @param count Receives the number of routes, which is the capacity that RM_mplGetRouteList() needs.
 * @return RM_STATUS_OK if the routes have been counted;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         RM_STATUS_ERROR if the remote host does not reply or refuses the request;
 *         another status code if the multipath driver reports why it refuses the request;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_mplGetRouteListCount(HBA_NAME host, HBA_NAME port, int32_t* count);

/**
 * Lists the routes of a remote host.
 *
 * @param list `routeCount` is the capacity before the call, and the number of routes after it.
 * @return RM_STATUS_OK if the list is complete;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the list is too small (see RM_mplGetRouteListCount()), or if the port
 *         belongs to this host;
 *         RM_STATUS_ERROR if the remote host does not reply or refuses the request;
 *         another status code if the multipath driver reports why it refuses the request;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_mplGetRouteList(HBA_NAME host, HBA_NAME port, _RM_MPL_ROUTE_LIST* list);

/**
 * Lists the free routes of a remote host. The call can list at most 61 of them.
 *
 * @param list `routeCount` is the capacity before the call, and the number of free routes after it.
 * @return RM_STATUS_OK if the list is complete;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the list is too small, or if the port belongs to this host;
 *         RM_STATUS_ERROR_BAD_DATA if the list has a capacity of more than 61, and there are more than 61 free routes;
 *         RM_STATUS_ERROR if the remote host does not reply or refuses the request;
 *         another status code if the multipath driver reports why it refuses the request;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_mplGetFreeRouteList(HBA_NAME host, HBA_NAME port, _RM_MPL_ROUTE_LIST* list);

/**
 * Deletes a route of a remote host. The remote host accepts this change without a login, even under secure management.
 *
 * @param route The `routeId` of the route.
 * @return RM_STATUS_OK if the route has been deleted;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         RM_STATUS_ERROR if the remote host does not reply or refuses the request;
 *         another status code if the multipath driver reports why it refuses the request;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_mplDeleteRoute(HBA_NAME host, HBA_NAME port, const _RM_MPL_DEVICE_ID* route);

/** Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS RM_mplCommitRouteToNonvolatileStorage(HBA_NAME host, HBA_NAME port, const _RM_MPL_DEVICE_ID* route);
/** Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS RM_mplRemoveRouteFromNonvolatileStorage(HBA_NAME host, HBA_NAME port, const _RM_MPL_DEVICE_ID* route);

/* ---- How a route uses its paths ---- */

#define MPL_MAX_PATHS 8 /* the largest number of paths in a route */

/* MPL_CONTROL_ONE_PATH: the route has a primary path. MPL_CONTROL_PATH_SET: the route uses a set of its paths. The
 * driver of a remote host can have further types (see RM_mplGetRouteControlTypes()). */
enum RM_MplControlType { MPL_CONTROL_ONE_PATH = 1, MPL_CONTROL_PATH_SET = 2 };

typedef struct mplPrimaryPath {
    mplIdentifier pathId;
    mplIdentifier validationId;
} mplPrimaryPath;

typedef struct mplPathSlot {
    uint32_t slotInUse; /* 1 if the slot contains a path */
    uint32_t reserved;
    mplIdentifier pathId;
    mplIdentifier validationId;
} mplPathSlot;

typedef struct mplPathSet {
    uint32_t pathCount;
    uint32_t reserved;
    mplPathSlot slots[MPL_MAX_PATHS];
} mplPathSet;

/* The functions only read or write the part of this record that its type needs: 160 bytes for MPL_CONTROL_ONE_PATH,
 * 1240 bytes for MPL_CONTROL_PATH_SET, and 16 bytes for any other type. */
typedef struct _RM_MPL_ROUTE_CONTROL {
    uint32_t controlType; /* RM_MplControlType */
    uint8_t optionBits;   /* the multipath driver defines their meaning */
    uint8_t padding[3];
    uint32_t reserved[2]; /* only for RM_mplCreateRoute(): the size of this record in bytes, and the number of paths */
    union {
        mplPrimaryPath primary; /* for MPL_CONTROL_ONE_PATH */
        mplPathSet set;         /* for MPL_CONTROL_PATH_SET */
    };
} _RM_MPL_ROUTE_CONTROL, mplRouteControl;

#define MPL_MAX_CONTROL_TYPES 32

/* The multipath driver defines the content of the header and of the entries. */
typedef struct _RM_MPL_CONTROL_TYPES {
    uint32_t count;
    uint32_t header[51];
    uint32_t entries[][10];
} _RM_MPL_CONTROL_TYPES;

static_assert(sizeof(_RM_MPL_ROUTE_CONTROL) == 1240 && offsetof(_RM_MPL_ROUTE_CONTROL, primary) == 16 &&
                  sizeof(mplPrimaryPath) == 144 && offsetof(_RM_MPL_CONTROL_TYPES, entries) == 208,
              "travels between hosts");

/**
 * Lists the control types that the multipath driver of a remote host supports.
 *
 * @param types `count` is the capacity before the call, and the number of types after it. There are at most
 *        MPL_MAX_CONTROL_TYPES.
 * @return RM_STATUS_OK if the list is complete;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the list is too small, or if the port belongs to this host. A list that is
 *         too small contains the first types, and `count` is the capacity that is needed;
 *         RM_STATUS_ERROR_BAD_DATA if the remote host does not reply;
 *         another status code if the multipath driver reports why it refuses the request;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_mplGetRouteControlTypes(HBA_NAME host, HBA_NAME port, _RM_MPL_CONTROL_TYPES* types);

/**
 * Reads how a route of a remote host uses its paths.
 *
 * @param route The `routeId` of the route.
 * @param control Receives the control type and, depending on the type, the primary path or the set of paths.
 * @param size Size of `control` in bytes. Pass sizeof(_RM_MPL_ROUTE_CONTROL), which is enough for every type.
 * @return RM_STATUS_OK if `control` has been read;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         RM_STATUS_ERROR_BAD_DATA if `size` is less than the control type of the route needs, less than 16, or more
 *         than sizeof(_RM_MPL_ROUTE_CONTROL);
 *         RM_STATUS_ERROR if the remote host does not reply or refuses the request;
 *         another status code if the multipath driver reports why it refuses the request;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_mplGetRouteControl(HBA_NAME host, HBA_NAME port, const _RM_MPL_DEVICE_ID* route,
                                       _RM_MPL_ROUTE_CONTROL* control, uint32_t size);

/**
 * Changes how a route of a remote host uses its paths. The remote host accepts this change without a login, even under
 * secure management.
 *
 * @param route The `routeId` of the route.
 * @param control The new settings. To change a single one, read the settings with RM_mplGetRouteControl() before.
 * @return RM_STATUS_OK if the route has the new settings;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         RM_STATUS_ERROR if the remote host does not reply or refuses the request;
 *         another status code if the multipath driver reports why it refuses the request;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_mplSetRouteControl(HBA_NAME host, HBA_NAME port, const _RM_MPL_DEVICE_ID* route,
                                       const _RM_MPL_ROUTE_CONTROL* control);

/* ---- Paths ---- */

/* Bits of pathFlags. Ignore paths without MPL_PATH_VALID. */
#define MPL_PATH_PRIMARY 0x1
#define MPL_PATH_VALID 0x8

typedef struct mplPathEntry {
    mplIdentifier pathId;
    mplIdentifier validationId; /* identifies the storage device */
    uint32_t pathWord;          /* the multipath driver defines its meaning */
    uint32_t pathFlags;
} mplPathEntry;

typedef struct _RM_MPL_PATH_LIST {
    mplIdentifier routeId; /* the route or the device that the paths belong to, or all zeros */
    uint32_t pathCount;
    uint32_t reserved;
    mplPathEntry entries[];
} _RM_MPL_PATH_LIST, mplPathList;

static_assert(sizeof(mplPathEntry) == 152 && offsetof(_RM_MPL_PATH_LIST, entries) == 80, "travels between hosts");

/**
 * Lists the paths of a route on a remote host.
 *
 * @param list `routeId` names the route. `pathCount` is the capacity before the call, and the number of paths after it.
 *        A capacity of MPL_MAX_PATHS is always enough.
 * @return RM_STATUS_OK if the list is complete;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the list is too small, or if the port belongs to this host;
 *         RM_STATUS_ERROR if the remote host does not reply or refuses the request;
 *         another status code if the multipath driver reports why it refuses the request;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_mplGetPathList(HBA_NAME host, HBA_NAME port, _RM_MPL_PATH_LIST* list);

/**
 * Counts the free paths of a remote host.
 *
 * @param count Receives the number of free paths, which is the capacity that RM_mplGetFreePathList() needs.
 * @return RM_STATUS_OK if the paths have been counted;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         RM_STATUS_ERROR if the remote host does not reply or refuses the request;
 *         another status code if the multipath driver reports why it refuses the request;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_mplGetFreePathListCount(HBA_NAME host, HBA_NAME port, int32_t* count);

/**
 * Lists the free paths of a remote host.
 *
 * @param list `pathCount` is the capacity before the call, and the number of free paths after it. The call sets
 *        `routeId` to zeros before it sends the request.
 * @return RM_STATUS_OK if the list is complete;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the list is too small (see RM_mplGetFreePathListCount()), or if the port
 *         belongs to this host;
 *         RM_STATUS_ERROR if the remote host does not reply or refuses the request;
 *         another status code if the multipath driver reports why it refuses the request;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_mplGetFreePathList(HBA_NAME host, HBA_NAME port, _RM_MPL_PATH_LIST* list);

/**
 * Lists the exported paths of a remote host, which its operating system uses directly.
 *
 * @param list `pathCount` is the capacity before the call, and the number of exported paths after it. Set `routeId` to
 *        zeros before the call.
 * @return RM_STATUS_OK if the list is complete;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the list is too small, or if the port belongs to this host. If the list is
 *         too small, `pathCount` is the capacity that is needed;
 *         RM_STATUS_ERROR if the remote host does not reply or refuses the request;
 *         another status code if the multipath driver reports why it refuses the request;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_mplGetExportedPaths(HBA_NAME host, HBA_NAME port, _RM_MPL_PATH_LIST* list);

/**
 * Counts the free or the exported paths that lead to one storage device of a remote host.
 *
 * @param device The `validationId` of the device.
 * @param count Receives the number of paths, which is the capacity that RM_mplGetDevicePathList() needs.
 * @param selector 0 for the exported paths, 1 for the free paths.
 * @return RM_STATUS_OK if the paths have been counted;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         RM_STATUS_ERROR if the remote host does not reply or refuses the request;
 *         another status code if the multipath driver reports why it refuses the request;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_mplGetDevicePathListCount(HBA_NAME host, HBA_NAME port, const _RM_MPL_DEVICE_ID* device,
                                              int32_t* count, int32_t selector);

/**
 * Lists the free or the exported paths that lead to one storage device of a remote host.
 *
 * @param list `routeId` contains the `validationId` of the device. `pathCount` is the capacity before the call, and the
 *        number of paths after it.
 * @param selector 0 for the exported paths, 1 for the free paths.
 * @return RM_STATUS_OK if the list is complete;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the list is too small (see RM_mplGetDevicePathListCount()), or if the port
 *         belongs to this host;
 *         RM_STATUS_ERROR if the remote host does not reply or refuses the request;
 *         another status code if the multipath driver reports why it refuses the request;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_mplGetDevicePathList(HBA_NAME host, HBA_NAME port, _RM_MPL_PATH_LIST* list, int32_t selector);

/**
 * Creates a route from free paths on a remote host. The remote host accepts this change without a login, even under
 * secure management.
 *
 * @param list The 1 to MPL_MAX_PATHS paths of the new route. `routeId` names the new route, for example by the `pathId`
 *        of its first path.
 * @param control How the new route uses its paths. Set `reserved` in this record, too.
 * @return RM_STATUS_OK if the route has been created;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         RM_STATUS_ERROR_BAD_DATA if the list has no paths, or more than MPL_MAX_PATHS;
 *         RM_STATUS_ERROR if the remote host does not reply or refuses the request;
 *         another status code if the multipath driver reports why it refuses the request;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_mplCreateRoute(HBA_NAME host, HBA_NAME port, const _RM_MPL_PATH_LIST* list,
                                   const _RM_MPL_ROUTE_CONTROL* control);

/**
 * Adds free paths to a route of a remote host. The remote host accepts this change without a login, even under secure
 * management.
 *
 * @param list `routeId` names the route. The entries are the 1 to MPL_MAX_PATHS paths to add.
 * @return RM_STATUS_OK if the paths have been added;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         RM_STATUS_ERROR_BAD_DATA if the list has no paths, or more than MPL_MAX_PATHS;
 *         RM_STATUS_ERROR if the remote host does not reply or refuses the request;
 *         another status code if the multipath driver reports why it refuses the request;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_mplAddPathListToRoute(HBA_NAME host, HBA_NAME port, const _RM_MPL_PATH_LIST* list);

/**
 * Removes paths from a route of a remote host. The paths are free afterwards. The remote host accepts this change
 * without a login, even under secure management.
 *
 * @param list `routeId` names the route. The entries are the 1 to MPL_MAX_PATHS paths to remove.
 * @return RM_STATUS_OK if the paths have been removed;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         RM_STATUS_ERROR_BAD_DATA if the list has no paths, or more than MPL_MAX_PATHS;
 *         RM_STATUS_ERROR if the remote host does not reply or refuses the request;
 *         another status code if the multipath driver reports why it refuses the request;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_mplRemovePathListFromRoute(HBA_NAME host, HBA_NAME port, const _RM_MPL_PATH_LIST* list);

/**
 * Exports free paths of a remote host: its operating system then uses them directly. The remote host accepts this
 * change without a login, even under secure management.
 *
 * @param list The paths to export, at most 106.
 * @return RM_STATUS_OK if the paths have been exported;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         RM_STATUS_ERROR_BAD_DATA if the list has more than 106 paths;
 *         RM_STATUS_ERROR if the remote host does not reply or refuses the request;
 *         another status code if the multipath driver reports why it refuses the request;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_mplExportPaths(HBA_NAME host, HBA_NAME port, const _RM_MPL_PATH_LIST* list);

/**
 * Returns exported paths of a remote host to its multipath driver. The paths are free afterwards. The remote host
 * accepts this change without a login, even under secure management.
 *
 * @param list The paths to import, at most 106.
 * @return RM_STATUS_OK if the paths have been imported;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         RM_STATUS_ERROR_BAD_DATA if the list has more than 106 paths;
 *         RM_STATUS_ERROR if the remote host does not reply or refuses the request;
 *         another status code if the multipath driver reports why it refuses the request;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_mplImportPaths(HBA_NAME host, HBA_NAME port, const _RM_MPL_PATH_LIST* list);

typedef struct _RM_MPL_PATH_STATUS {
    uint32_t size; /* of this record in bytes; the caller sets it */
    /* Only for RM_mplSetPathStatus(): what to change. 1 stands for the state, and 2, 4, 8 and 16 for the counters. */
    uint32_t item;
    uint32_t state;       /* to change it, set 1 (enabled) or 5 (disabled) */
    uint32_t counters[4]; /* they can only be reset to 0 */
    uint32_t values[5];   /* the multipath driver defines their meaning */
} _RM_MPL_PATH_STATUS, mplPathStatus;

/* A text has no terminating NUL if it fills its whole field. The multipath driver defines the meaning of the fields. */
typedef struct _RM_MPL_PATH_INFO {
    uint32_t size; /* of this record in bytes; the caller sets it */
    uint32_t values[4];
    uint32_t reserved;
    char shortText[16];
    char middleText[20];
    char longText[80];
} _RM_MPL_PATH_INFO, mplPathInfo;

static_assert(sizeof(_RM_MPL_PATH_STATUS) == 48 && sizeof(_RM_MPL_PATH_INFO) == 140, "travels between hosts");

/**
 * Reads the state and the counters of a path on a remote host.
 *
 * @param first The `pathId` of the path.
 * @param second The `validationId` of the path.
 * @param status Receives the state and the counters.
 * @return RM_STATUS_OK if `status` has been read;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         RM_STATUS_ERROR if the remote host does not reply or refuses the request;
 *         another status code if the multipath driver reports why it refuses the request;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_mplGetPathStatus(HBA_NAME host, HBA_NAME port, const _RM_MPL_DEVICE_ID* first,
                                     const _RM_MPL_DEVICE_ID* second, _RM_MPL_PATH_STATUS* status);

/**
 * Enables or disables a path on a remote host, or resets one of its counters. The remote host accepts this change
 * without a login, even under secure management.
 *
 * @param first The `pathId` of the path.
 * @param second The `validationId` of the path.
 * @param status A record from RM_mplGetPathStatus(), in which the caller has changed one field and set `item` to the
 *        number of this field.
 * @return RM_STATUS_OK if the path has been changed;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         RM_STATUS_ERROR if the remote host does not reply or refuses the request;
 *         another status code if the multipath driver reports why it refuses the request;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_mplSetPathStatus(HBA_NAME host, HBA_NAME port, const _RM_MPL_DEVICE_ID* first,
                                     const _RM_MPL_DEVICE_ID* second, const _RM_MPL_PATH_STATUS* status);

/**
 * Reads a description of a path on a remote host.
 *
 * @param first The `pathId` of the path.
 * @param second The `validationId` of the path.
 * @param info Receives the description.
 * @return RM_STATUS_OK if `info` has been read;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         RM_STATUS_ERROR if the remote host does not reply or refuses the request;
 *         another status code if the multipath driver reports why it refuses the request;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_mplGetPathInfo(HBA_NAME host, HBA_NAME port, const _RM_MPL_DEVICE_ID* first,
                                   const _RM_MPL_DEVICE_ID* second, _RM_MPL_PATH_INFO* info);

/* ---- The driver and its host ---- */

/* The multipath driver defines the content of the entries. */
typedef struct _RM_MPL_PORT_LIST {
    uint32_t count;
    uint32_t reserved;
    uint32_t entries[][20];
} _RM_MPL_PORT_LIST;

#define MPL_MAX_CFG_PARAMS 9

/* A parameter of the multipath driver, such as "hbeat-interval". */
typedef struct _RM_MPL_CFG_PARAM {
    char name[44];
    uint32_t value;
    uint8_t reserved[84];
} _RM_MPL_CFG_PARAM, mplCfgParamEntry;

static_assert(offsetof(_RM_MPL_PORT_LIST, entries) == 8 && sizeof(_RM_MPL_CFG_PARAM) == 132, "travels between hosts");

/**
 * Reads whether a remote host has a multipath driver, and the version of this driver.
 *
 * @param enabled Receives 0 if the host has no multipath driver, and otherwise a number that depends on how the driver
 *        identifies paths: 2 by SCSI addresses, 3 or 4 by WWPNs.
 * @param version Receives the version as text, at most 128 characters.
 * @return RM_STATUS_OK if both have been read;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host. `enabled` then stays unchanged;
 *         RM_STATUS_ERROR if the remote host does not reply or refuses the request;
 *         another status code if the remote host reports why it refuses the request;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_IsHostRendlowEnabled(HBA_NAME host, HBA_NAME port, int32_t* enabled, char version[256]);

/** Not supported for ports of this host: sets `enabled` to 0 and returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_IsHostRendlowEnabled(HBA_NAME port, int32_t* enabled, char version[256]);

/**
 * Lists the ports that the multipath driver of a remote host uses.
 *
 * @param list `count` is the capacity before the call, and the number of ports after it. The capacity can be at most
 *        203.
 * @return RM_STATUS_OK if the list is complete;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the list is too small, or if the port belongs to this host. A list that is
 *         too small contains the first ports, and `count` is the capacity that is needed;
 *         RM_STATUS_ERROR if the capacity is more than 203, or if the remote host does not reply;
 *         another status code if the multipath driver reports why it refuses the request;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_mplGetPortList(HBA_NAME host, HBA_NAME port, _RM_MPL_PORT_LIST* list);

/**
 * Reads the parameters of the multipath driver on a remote host.
 *
 * @param params An array that receives the parameters.
 * @param count The capacity of `params` before the call, 1 to MPL_MAX_CFG_PARAMS. Receives the number of parameters.
 * @return RM_STATUS_OK if all parameters have been read;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if `params` is too small, or if the port belongs to this host. `count` then
 *         stays unchanged. A capacity of MPL_MAX_CFG_PARAMS is always enough;
 *         RM_STATUS_ERROR if `count` is out of range, or if the remote host does not reply;
 *         another status code if the multipath driver reports why it refuses the request;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_mplGetCfgParam(HBA_NAME host, HBA_NAME port, _RM_MPL_CFG_PARAM* params, uint32_t* count);

/**
 * Changes the two heartbeat parameters of the multipath driver on a remote host. The remote host accepts this change
 * without a login, even under secure management.
 *
 * @param first The new value of the parameter "hbeat-interval", at most 255.
 * @param second The new value of the parameter "hbeat-fail", at most 255.
 * @return RM_STATUS_OK if both parameters have the new values;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         RM_STATUS_ERROR if a value is more than 255, or if the remote host does not reply;
 *         another status code if the multipath driver reports why it refuses the request;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_mplSetCfgParam(HBA_NAME host, HBA_NAME port, uint32_t first, uint32_t second);

/**
 * Reads the udev name of a SCSI device on a remote host.
 *
 * @param device The SCSI address of the device as text, such as "2:0:3:1" (SCSI host, bus, target, LUN). 2 to 31
 *        characters.
 * @param udevName Receives the name.
 * @return RM_STATUS_OK if the name has been read;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         RM_STATUS_ERROR if `device` is too short or too long, or if the remote host does not reply or has no name for
 *         the device;
 *         another status code if the remote host reports why it refuses the request;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_getUdevDeviceName(HBA_NAME host, HBA_NAME port, const char* device, char udevName[256]);

/**
 * Reads the number that the driver of a host has given to a port. Identifiers of type MPL_ID_SCSI_ADDRESS contain this
 * number.
 *
 * @param port The port whose number is read. It can also belong to this host.
 * @param instance Receives the number. For a port of this host, this is its board number in this library.
 * @return RM_STATUS_OK if the number has been read;
 *         RM_STATUS_ERROR if the remote host does not reply or refuses the request;
 *         another status code if the remote host reports why it refuses the request;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_mplGetAdapterDriverDeviceInstance(HBA_NAME host, HBA_NAME port, int32_t* instance);

/**
 * Like RM_mplGetAdapterDriverDeviceInstance(), for a port of this host.
 *
 * @return RM_STATUS_OK if the number has been read;
 *         RM_STATUS_ERROR_INVALID_HANDLE if this host does not have the port. `instance` is then 0.
 */
RM_API RM_STATUS LRM_mplGetAdapterDriverDeviceInstance(HBA_NAME port, int32_t* instance);

/**
 * Finds the port to which the driver of a host has given a number: the reverse of
 * RM_mplGetAdapterDriverDeviceInstance().
 *
 * @param port Any port of the host. It can also belong to this host.
 * @param instance The number.
 * @param name Receives the WWPN of the port with this number.
 * @return RM_STATUS_OK if the port has been found;
 *         RM_STATUS_ERROR if this host has no port with this number, or if the remote host does not reply;
 *         another status code if the remote host reports why it refuses the request;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_mplGetAdapterWwn(HBA_NAME host, HBA_NAME port, int32_t instance, HBA_NAME* name);

/**
 * Like RM_mplGetAdapterWwn(), for this host.
 *
 * @param unused Has no effect.
 */
RM_API RM_STATUS LRM_mplGetAdapterWwn(HBA_NAME unused, int32_t instance, HBA_NAME* name);

#endif
