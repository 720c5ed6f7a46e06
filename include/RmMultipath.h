/**
 * @file
 * The multipath driver of a remote host: the routes to its storage devices, and the paths that belong to them.
 *
 * A path is one way to a storage device: from a port of the host, through a port of the device. There are often several
 * paths to the same device. A multipath driver combines them into a route, so that the operating system sees the device
 * only once, and reaches it as long as one of the paths works. Each path is in one of three states:
 * - in a route: the multipath driver uses the path;
 * - exported: the multipath driver has given the path to the operating system, which uses it directly;
 * - free: neither the multipath driver nor the operating system uses the path.
 *
 * A host cannot reach a device while all paths to it are free. So finish each move of paths that you begin:
 * - To create a route, import the exported paths of the device with RM_mplImportPaths(), then call RM_mplCreateRoute().
 * - To delete a route, call RM_mplDeleteRoute(), then export its paths with RM_mplExportPaths().
 *
 * If the second step fails, the paths are free. Then call RM_mplExportPaths(), so that the operating system can use
 * them.
 *
 * If a device has more than MPL_MAX_PATHS paths, import them all, and create the route from MPL_MAX_PATHS of them.
 * Choose paths through different ports of the host and of the device. Export the others only after you have deleted the
 * route. Otherwise the operating system would see the device twice.
 *
 * The multipath driver identifies routes by their `routeId`, paths by their `pathId`, and devices by their
 * `validationId`. A `pathId` of the type MPL_ID_FC_PATH has only one byte for the LUN, so it cannot identify a LUN
 * above 255. RM_GetFcpTargetMapping() lists all LUNs.
 *
 * This host has no multipath driver, so most functions only work for remote hosts. No function of this header needs a
 * login with RM_AuthenticateUser(), unlike most changes on remote hosts.
 *
 * Parameters that the functions share:
 * - `host` is the address of the remote host (see RmHost.h).
 * - `port` is the WWPN of any port of that host.
 * - A list contains the number of its entries, for example `routeCount`. Before a call that reads a list, set this
 *   number to the capacity of the list. After the call, it is the number of entries in the list. The caller allocates
 *   memory for the entries behind the record.
 *
 * Common failures of all functions:
 * - RM_STATUS_ERROR: the remote host cannot be reached, does not reply, or refuses the request. After a change, read
 *   the lists of routes and paths before you repeat it: the remote host may have carried it out.
 * - RM_STATUS_ERROR_NOT_SUPPORTED: the port belongs to this host. Functions that read a list also return this code if
 *   the list is too small. This is not the reason if RM_mplGetRouteListCount() returns the same code.
 * - RM_STATUS_ERROR_NOT_DOVOVE_PORT: `port` belongs to an adapter of another manufacturer, which this library does not
 *   support.
 * - RM_STATUS_ERROR_BAD_DATA: the reply is incomplete or contradicts itself.
 * - RM_STATUS_ERROR_INVALID_ARG: a pointer is null.
 * - Any other code is the reason for which the multipath driver refuses the request.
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

/* Identifies a route, a path or a storage device of a remote host. The functions that read lists return these records,
 * and other functions take them unchanged. */
typedef struct _RM_MPL_DEVICE_ID {
    uint16_t idType;   /* RM_MplIdType */
    uint16_t idFormat; /* only for MPL_ID_NAME and MPL_ID_NAME_2: MPL_ID_BINARY, or another number for a text */
    uint16_t idLength; /* only for binary data: number of bytes in `value`; treat more than 64 as 64 */
    uint16_t reserved;
    uint8_t value[64];
} _RM_MPL_DEVICE_ID, mplIdentifier;

static_assert(sizeof(_RM_MPL_DEVICE_ID) == 72, "travels between hosts");

/* ---- Routes ---- */

#define MPL_ROUTE_VALID 0x1 /* a bit of routeFlags; ignore routes that do not have it */

/* A route: the multipath driver combines all paths in it, which lead to the same storage device. */
typedef struct mplRouteEntry {
    mplIdentifier routeId;
    mplIdentifier validationId; /* identifies the storage device */
    uint32_t routeFlags;        /* MPL_ROUTE_VALID, and bits whose meaning is not documented */
} mplRouteEntry;

/* The routes of a remote host, for example as RM_mplGetRouteList() reads them. */
typedef struct _RM_MPL_ROUTE_LIST {
    uint32_t routeCount; /* before a call the capacity of `entries`, after it the number of routes */
    uint32_t reserved;
    mplRouteEntry entries[];
} _RM_MPL_ROUTE_LIST, mplRouteList;

static_assert(sizeof(mplRouteEntry) == 148 && offsetof(_RM_MPL_ROUTE_LIST, entries) == 8, "travels between hosts");

/**
 * Counts the routes of a remote host. A route combines the paths that lead to the same storage device.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port WWPN of any port of the remote host.
 * @param count Receives the number of routes, which is the capacity that RM_mplGetRouteList() needs.
 * @return RM_STATUS_OK if the routes have been counted;
 *         RM_STATUS_ERROR if the remote host does not reply or refuses the request;
 *         or another common failure (see the top of RmMultipath.h).
 */
RM_API RM_STATUS RM_mplGetRouteListCount(HBA_NAME host, HBA_NAME port, int32_t* count);

/**
 * Lists the routes of a remote host. A route combines the paths that lead to the same storage device.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port WWPN of any port of the remote host.
 * @param list Receives the routes. Before the call, set `routeCount` to the capacity of the list.
 *        RM_mplGetRouteListCount() reads how many routes there are. After the call, `routeCount` is the number of
 *        routes.
 * @return RM_STATUS_OK if the list is complete;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the list is too small, for example because there are new routes. Count the
 *         routes again;
 *         RM_STATUS_ERROR if the remote host does not reply or refuses the request;
 *         or another common failure (see the top of RmMultipath.h).
 */
RM_API RM_STATUS RM_mplGetRouteList(HBA_NAME host, HBA_NAME port, _RM_MPL_ROUTE_LIST* list);

/**
 * Lists the routes of a remote host that its multipath driver calls "free". It is not documented what this means. So
 * use RM_mplGetRouteList() instead, which lists all routes.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port WWPN of any port of the remote host.
 * @param list Receives the routes. Before the call, set `routeCount` to the capacity of the list, at most 61, because
 *        more routes do not fit into a reply. After the call, `routeCount` is the number of free routes on the remote
 *        host.
 * @return RM_STATUS_OK if the list is complete;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the list is too small. It then contains only the first routes;
 *         RM_STATUS_ERROR if the remote host does not reply or refuses the request;
 *         or another common failure (see the top of RmMultipath.h).
 */
RM_API RM_STATUS RM_mplGetFreeRouteList(HBA_NAME host, HBA_NAME port, _RM_MPL_ROUTE_LIST* list);

/**
 * Deletes a route of a remote host. A route combines the paths that lead to the same storage device.
 *
 * After the call, neither the multipath driver nor the operating system uses these paths, and so the host cannot reach
 * the device. To give the paths to the operating system, read them with RM_mplGetPathList() before the call, and pass
 * them to RM_mplExportPaths() afterwards.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port WWPN of any port of the remote host.
 * @param route The `routeId` of the route, from an entry of RM_mplGetRouteList().
 * @return RM_STATUS_OK if the route has been deleted;
 *         RM_STATUS_ERROR if the remote host does not reply or refuses the request;
 *         or another common failure (see the top of RmMultipath.h).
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

/* The primary path of a route. */
typedef struct mplPrimaryPath {
    mplIdentifier pathId;
    mplIdentifier validationId; /* identifies the storage device */
} mplPrimaryPath;

/* An element of mplPathSet. */
typedef struct mplPathSlot {
    uint32_t slotInUse; /* 1 if the slot contains a path */
    uint32_t reserved;
    mplIdentifier pathId;
    mplIdentifier validationId; /* identifies the storage device */
} mplPathSlot;

/* The paths that a route uses. */
typedef struct mplPathSet {
    uint32_t pathCount; /* number of slots that contain a path */
    uint32_t reserved;
    mplPathSlot slots[MPL_MAX_PATHS];
} mplPathSet;

/* Says how a route uses its paths.
 *
 * The functions read or write only the beginning of this record. Its length depends on controlType: 160 bytes for
 * MPL_CONTROL_ONE_PATH, 1240 bytes (the whole record) for MPL_CONTROL_PATH_SET, and 16 bytes for any other type. */
typedef struct _RM_MPL_ROUTE_CONTROL {
    uint32_t controlType; /* RM_MplControlType */
    uint8_t optionBits;   /* options of the multipath driver: keep what you have read; 3 switches on the first two */
    uint8_t padding[3];
    /* Set these two numbers only for RM_mplCreateRoute(), which needs them in spite of their name: reserved[0] is the
     * number of bytes that the record uses (160, 1240 or 16: see above), and reserved[1] the number of paths. */
    uint32_t reserved[2];
    union {
        mplPrimaryPath primary; /* for MPL_CONTROL_ONE_PATH */
        mplPathSet set;         /* for MPL_CONTROL_PATH_SET */
    };
} _RM_MPL_ROUTE_CONTROL, mplRouteControl;

#define MPL_MAX_CONTROL_TYPES 32 /* the largest number of entries in _RM_MPL_CONTROL_TYPES */

/* The control types that a multipath driver supports. The driver defines the content of `header` and `entries`. */
typedef struct _RM_MPL_CONTROL_TYPES {
    uint32_t count; /* before the call the capacity of `entries`, after it the number of types */
    uint32_t header[51];
    uint32_t entries[][10];
} _RM_MPL_CONTROL_TYPES;

static_assert(sizeof(_RM_MPL_ROUTE_CONTROL) == 1240 && offsetof(_RM_MPL_ROUTE_CONTROL, primary) == 16 &&
                  sizeof(mplPrimaryPath) == 144 && offsetof(_RM_MPL_CONTROL_TYPES, entries) == 208,
              "travels between hosts");

/**
 * Lists the control types that the multipath driver of a remote host supports. A control type says how a route uses its
 * paths. A route combines the paths that lead to the same storage device.
 *
 * Programs do not need this list: they use the two types that RM_mplSetRouteControl() describes, MPL_CONTROL_ONE_PATH
 * and MPL_CONTROL_PATH_SET.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port WWPN of any port of the remote host.
 * @param types Receives the types. Before the call, set `count` to the capacity: MPL_MAX_CONTROL_TYPES is always
 *        enough. After the call, it is the number of types. The multipath driver defines the content of `header` and
 *        `entries`.
 * @return RM_STATUS_OK if the list is complete;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the list is too small. `count` is then the capacity that is needed;
 *         RM_STATUS_ERROR_BAD_DATA if the remote host does not reply;
 *         or another common failure (see the top of RmMultipath.h).
 */
RM_API RM_STATUS RM_mplGetRouteControlTypes(HBA_NAME host, HBA_NAME port, _RM_MPL_CONTROL_TYPES* types);

/**
 * Reads how a route of a remote host uses its paths. A route combines the paths that lead to the same storage device.
 * The route uses either one path, which is called the primary path, or a set of paths.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port WWPN of any port of the remote host.
 * @param route The `routeId` of the route, from an entry of RM_mplGetRouteList().
 * @param control Receives the settings. If `controlType` is MPL_CONTROL_ONE_PATH, `primary` contains the primary path
 *        of the route. If `controlType` is MPL_CONTROL_PATH_SET, `set` contains the paths that the route uses.
 * @param size Size of `control` in bytes. Pass sizeof(_RM_MPL_ROUTE_CONTROL), which is enough for every type.
 * @return RM_STATUS_OK if `control` has been read;
 *         RM_STATUS_ERROR_BAD_DATA if `size` is too small for the settings of the route, or more than
 *         sizeof(_RM_MPL_ROUTE_CONTROL);
 *         RM_STATUS_ERROR if the remote host does not reply or refuses the request;
 *         or another common failure (see the top of RmMultipath.h).
 */
RM_API RM_STATUS RM_mplGetRouteControl(HBA_NAME host, HBA_NAME port, const _RM_MPL_DEVICE_ID* route,
                                       _RM_MPL_ROUTE_CONTROL* control, uint32_t size);

/**
 * Changes how a route of a remote host uses its paths. A route combines the paths that lead to the same storage device.
 * The route uses either one path, which is called the primary path, or a set of paths. The multipath driver decides
 * when the route uses its other paths, for example after a failure.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port WWPN of any port of the remote host.
 * @param route The `routeId` of the route, from an entry of RM_mplGetRouteList().
 * @param control The new settings. Read the present settings with RM_mplGetRouteControl(), and change them:
 *        - To use one path, set `controlType` to MPL_CONTROL_ONE_PATH. Copy the `pathId` and the `validationId` of the
 *          path to `primary`.
 *        - To use a set of paths, set `controlType` to MPL_CONTROL_PATH_SET, and `set.pathCount` to the number of
 *          paths. For each path, fill in an element of `set.slots`: copy its `pathId` and its `validationId`, and set
 *          `slotInUse` to 1. Fill the rest of `set` with zeros.
 *
 *        Use only paths of this route, which RM_mplGetPathList() lists. The library does not check this.
 * @return RM_STATUS_OK if the route has the new settings;
 *         RM_STATUS_ERROR if the remote host does not reply or refuses the request;
 *         or another common failure (see the top of RmMultipath.h).
 */
RM_API RM_STATUS RM_mplSetRouteControl(HBA_NAME host, HBA_NAME port, const _RM_MPL_DEVICE_ID* route,
                                       const _RM_MPL_ROUTE_CONTROL* control);

/* ---- Paths ---- */

/* Bits of pathFlags. */
#define MPL_PATH_PRIMARY 0x1 /* the path is the primary path of its route */
#define MPL_PATH_VALID 0x8   /* ignore paths that do not have this bit */

/* A path: one way from a port of the host to a storage device. */
typedef struct mplPathEntry {
    mplIdentifier pathId;
    mplIdentifier validationId; /* identifies the storage device */
    uint32_t pathWord;          /* a number of the multipath driver; keep it if you pass the entry on */
    uint32_t pathFlags;         /* MPL_PATH_PRIMARY, MPL_PATH_VALID, and bits whose meaning is not documented */
} mplPathEntry;

/* The paths of a remote host that a function returns, or that it is to change. */
typedef struct _RM_MPL_PATH_LIST {
    /* Says to what the paths belong: the `routeId` of a route, or the `validationId` of a device. The comment of each
     * function says which of them it needs. If it needs none, set this field to zeros. */
    mplIdentifier routeId;
    uint32_t pathCount; /* the capacity of `entries` before a call that reads paths; otherwise the number of paths */
    uint32_t reserved;
    mplPathEntry entries[];
} _RM_MPL_PATH_LIST, mplPathList;

static_assert(sizeof(mplPathEntry) == 152 && offsetof(_RM_MPL_PATH_LIST, entries) == 80, "travels between hosts");

/**
 * Lists the paths of a route on a remote host. A route combines the paths that lead to the same storage device.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port WWPN of any port of the remote host.
 * @param list Receives the paths. Before the call, set `routeId` to the `routeId` of the route (see
 *        RM_mplGetRouteList()), and `pathCount` to the capacity: MPL_MAX_PATHS is always enough. After the call,
 *        `pathCount` is the number of paths.
 * @return RM_STATUS_OK if the list is complete;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the list is too small. `pathCount` is then the capacity that is needed;
 *         RM_STATUS_ERROR if the remote host does not reply or refuses the request;
 *         or another common failure (see the top of RmMultipath.h).
 */
RM_API RM_STATUS RM_mplGetPathList(HBA_NAME host, HBA_NAME port, _RM_MPL_PATH_LIST* list);

/**
 * Counts the free paths of a remote host. A free path is used neither by the multipath driver nor by the operating
 * system.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port WWPN of any port of the remote host.
 * @param count Receives the number of free paths, which is the capacity that RM_mplGetFreePathList() needs.
 * @return RM_STATUS_OK if the paths have been counted;
 *         RM_STATUS_ERROR if the remote host does not reply or refuses the request;
 *         or another common failure (see the top of RmMultipath.h).
 */
RM_API RM_STATUS RM_mplGetFreePathListCount(HBA_NAME host, HBA_NAME port, int32_t* count);

/**
 * Lists the free paths of a remote host. A free path is used neither by the multipath driver nor by the operating
 * system.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port WWPN of any port of the remote host.
 * @param list Receives the paths. Allocate sizeof(_RM_MPL_PATH_LIST) + capacity * sizeof(mplPathEntry) bytes, and set
 *        `pathCount` to the capacity. RM_mplGetFreePathListCount() reads how many free paths there are. After the call,
 *        `pathCount` is the number of free paths. You need not set `routeId`, because free paths belong to no route.
 * @return RM_STATUS_OK if the list is complete;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the list is too small. `pathCount` is then the capacity that is needed;
 *         RM_STATUS_ERROR if the remote host does not reply or refuses the request;
 *         or another common failure (see the top of RmMultipath.h).
 */
RM_API RM_STATUS RM_mplGetFreePathList(HBA_NAME host, HBA_NAME port, _RM_MPL_PATH_LIST* list);

/**
 * Lists the exported paths of a remote host. The operating system uses these paths directly, without the multipath
 * driver.
 *
 * Call this function twice. First set `pathCount` to 0, to find out the capacity that is needed. Then allocate a list
 * with this capacity, and read the paths.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port WWPN of any port of the remote host.
 * @param list Receives the paths. Before the call, set `routeId` to zeros, and `pathCount` to the capacity. After the
 *        call, `pathCount` is the number of exported paths.
 * @return RM_STATUS_OK if the list is complete;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the list is too small. `pathCount` is then the capacity that is needed;
 *         RM_STATUS_ERROR if the remote host does not reply or refuses the request;
 *         or another common failure (see the top of RmMultipath.h).
 */
RM_API RM_STATUS RM_mplGetExportedPaths(HBA_NAME host, HBA_NAME port, _RM_MPL_PATH_LIST* list);

/**
 * Counts the free or the exported paths that lead to one storage device of a remote host. The operating system uses
 * exported paths directly, without the multipath driver. Free paths are not used at all. All other paths to the device
 * belong to a route: RM_mplGetPathList() lists them.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port WWPN of any port of the remote host.
 * @param device The `validationId` of the device, from an entry of RM_mplGetRouteList(), RM_mplGetFreePathList() or
 *        RM_mplGetExportedPaths().
 * @param count Receives the number of paths, which is the capacity that RM_mplGetDevicePathList() needs.
 * @param selector 0 for the exported paths, 1 for the free paths.
 * @return RM_STATUS_OK if the paths have been counted;
 *         RM_STATUS_ERROR if the remote host does not reply or refuses the request;
 *         or another common failure (see the top of RmMultipath.h).
 */
RM_API RM_STATUS RM_mplGetDevicePathListCount(HBA_NAME host, HBA_NAME port, const _RM_MPL_DEVICE_ID* device,
                                              int32_t* count, int32_t selector);

/**
 * Lists the free or the exported paths that lead to one storage device of a remote host. The operating system uses
 * exported paths directly, without the multipath driver. Free paths are not used at all. All other paths to the device
 * belong to a route: RM_mplGetPathList() lists them.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port WWPN of any port of the remote host.
 * @param list Receives the paths. Before the call, set two fields:
 *        - `routeId` selects the device, despite its name. Copy the `validationId` of the device to it, from an entry
 *          of RM_mplGetRouteList(), RM_mplGetFreePathList() or RM_mplGetExportedPaths().
 *        - `pathCount` is the capacity of the list. RM_mplGetDevicePathListCount() reads how many paths there are.
 *          After the call, `pathCount` is this number.
 * @param selector 0 for the exported paths, 1 for the free paths.
 * @return RM_STATUS_OK if the list is complete;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the list is too small. `pathCount` is then the capacity that is needed;
 *         RM_STATUS_ERROR if the remote host does not reply or refuses the request;
 *         or another common failure (see the top of RmMultipath.h).
 */
RM_API RM_STATUS RM_mplGetDevicePathList(HBA_NAME host, HBA_NAME port, _RM_MPL_PATH_LIST* list, int32_t selector);

/**
 * Creates a route on a remote host: the multipath driver then combines several paths to the same storage device.
 *
 * The paths must be free, which means that neither the multipath driver nor the operating system uses them.
 * RM_mplImportPaths() makes them free. If RM_mplCreateRoute() fails, the paths are usually still free, and the host
 * cannot reach the device. So give the paths back to the operating system with RM_mplExportPaths().
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port WWPN of any port of the remote host.
 * @param list The paths of the new route, as RM_mplGetFreePathList() lists them. They must lead to the same device. If
 *        the device already has a route, add the paths to it with RM_mplAddPathListToRoute() instead. Set `pathCount`
 *        to the number of paths, 1 to MPL_MAX_PATHS. Set `routeId` to the `pathId` of the first path, which becomes the
 *        id of the route.
 * @param control Selects the primary path, which the route uses. RM_mplSetRouteControl() can change this later. The
 *        multipath driver decides when the route uses its other paths. Set these fields:
 *        - `controlType`: MPL_CONTROL_ONE_PATH.
 *        - `primary`: the `pathId` and the `validationId` of the primary path, which must be the first path of `list`.
 *        - `reserved[0]`: 160, the number of bytes up to the end of `primary`.
 *        - `reserved[1]`: the number of paths.
 *        - `optionBits`: 3. The multipath driver defines the meaning of this number.
 * @return RM_STATUS_OK if the route has been created;
 *         RM_STATUS_ERROR_BAD_DATA if the list has no paths, or more than MPL_MAX_PATHS;
 *         RM_STATUS_ERROR if the remote host does not reply or refuses the request;
 *         or another common failure (see the top of RmMultipath.h).
 */
RM_API RM_STATUS RM_mplCreateRoute(HBA_NAME host, HBA_NAME port, const _RM_MPL_PATH_LIST* list,
                                   const _RM_MPL_ROUTE_CONTROL* control);

/**
 * Adds paths to a route of a remote host. A route combines the paths that lead to the same storage device. The new
 * paths must be free, which means that neither the multipath driver nor the operating system uses them.
 * RM_mplImportPaths() makes them free.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port WWPN of any port of the remote host.
 * @param list The paths to add, as RM_mplGetFreePathList() lists them. Set `routeId` to the `routeId` of the route (see
 *        RM_mplGetRouteList()), and `pathCount` to the number of paths, 1 to MPL_MAX_PATHS.
 * @return RM_STATUS_OK if the paths have been added;
 *         RM_STATUS_ERROR_BAD_DATA if the list has no paths, or more than MPL_MAX_PATHS;
 *         RM_STATUS_ERROR if the remote host does not reply or refuses the request;
 *         or another common failure (see the top of RmMultipath.h).
 */
RM_API RM_STATUS RM_mplAddPathListToRoute(HBA_NAME host, HBA_NAME port, const _RM_MPL_PATH_LIST* list);

/**
 * Removes paths from a route of a remote host. Before you remove the primary path, choose another one with
 * RM_mplSetRouteControl(), because the multipath driver may not do this.
 *
 * Afterwards, neither the multipath driver nor the operating system uses the removed paths. If no path is left in the
 * route, the host cannot reach the device until you give a path to the operating system with RM_mplExportPaths().
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port WWPN of any port of the remote host.
 * @param list The paths to remove, as RM_mplGetPathList() lists them. Set `routeId` to the `routeId` of the route (see
 *        RM_mplGetRouteList()), and `pathCount` to the number of paths, 1 to MPL_MAX_PATHS.
 * @return RM_STATUS_OK if the paths have been removed;
 *         RM_STATUS_ERROR_BAD_DATA if the list has no paths, or more than MPL_MAX_PATHS;
 *         RM_STATUS_ERROR if the remote host does not reply or refuses the request;
 *         or another common failure (see the top of RmMultipath.h).
 */
RM_API RM_STATUS RM_mplRemovePathListFromRoute(HBA_NAME host, HBA_NAME port, const _RM_MPL_PATH_LIST* list);

/**
 * Exports paths of a remote host: the multipath driver gives them to the operating system, which then uses them
 * directly. The paths must be free, which means that neither the multipath driver nor the operating system uses them.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port WWPN of any port of the remote host.
 * @param list The paths to export, as RM_mplGetFreePathList() lists them. Set `pathCount` to their number. One call can
 *        export at most 106 paths, because more do not fit into a request to the remote host. `routeId` can be all
 *        zeros.
 * @return RM_STATUS_OK if the paths have been exported;
 *         RM_STATUS_ERROR_BAD_DATA if the list has more than 106 paths;
 *         RM_STATUS_ERROR or a code of the multipath driver if the remote host does not reply, or refuses the request,
 *         for example because a path is not free. Without a reply, the paths may have been exported nevertheless:
 *         RM_mplGetExportedPaths() lists them;
 *         or another common failure (see the top of RmMultipath.h).
 */
RM_API RM_STATUS RM_mplExportPaths(HBA_NAME host, HBA_NAME port, const _RM_MPL_PATH_LIST* list);

/**
 * Takes exported paths of a remote host away from the operating system, and returns them to the multipath driver.
 *
 * Afterwards, the paths are free: the host does not use them until RM_mplCreateRoute() or RM_mplAddPathListToRoute()
 * puts them into a route. While all paths to a storage device are free, the host cannot reach the device.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port WWPN of any port of the remote host.
 * @param list The paths to import, as RM_mplGetExportedPaths() lists them. Set `pathCount` to their number. One call
 *        can import at most 106 paths, because more do not fit into a request to the remote host. `routeId` can be all
 *        zeros.
 * @return RM_STATUS_OK if the paths have been imported;
 *         RM_STATUS_ERROR_BAD_DATA if the list has more than 106 paths;
 *         RM_STATUS_ERROR or a code of the multipath driver if the remote host does not reply, or refuses the request,
 *         for example because a path is not exported. Without a reply, the paths may have been imported nevertheless:
 *         RM_mplGetFreePathList() lists them;
 *         or another common failure (see the top of RmMultipath.h).
 */
RM_API RM_STATUS RM_mplImportPaths(HBA_NAME host, HBA_NAME port, const _RM_MPL_PATH_LIST* list);

/* The state and the counters of a path. */
typedef struct _RM_MPL_PATH_STATUS {
    uint32_t size; /* RM_mplGetPathStatus() sets it to the size of this record in bytes; do not change it */
    /* Only for RM_mplSetPathStatus(), which changes one value in each call: 1 stands for `state`, and 2, 4, 8 or 16 for
     * the first, second, third or fourth element of `counters`. Do not add these numbers. */
    uint32_t item;
    uint32_t state;       /* 1 enabled, 5 disabled; other values are not documented */
    uint32_t counters[4]; /* the multipath driver defines what they count */
    uint32_t values[5];   /* not documented; do not change them */
} _RM_MPL_PATH_STATUS, mplPathStatus;

/* The description of a path. The multipath driver defines the meaning of the texts and the numbers. A text has no
 * terminating NUL if it fills its whole field. */
typedef struct _RM_MPL_PATH_INFO {
    uint32_t size; /* RM_mplGetPathInfo() sets it to the size of this record in bytes */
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
 * @param host Address of the remote host (see RmHost.h).
 * @param port WWPN of any port of the remote host.
 * @param first The `pathId` of the path, from an entry of RM_mplGetPathList().
 * @param second The `validationId` of the same entry.
 * @param status Receives the state (1 if the path is enabled, 5 if it is disabled) and four counters. An enabled path
 *        may not work: to check it, call RM_ScsiInquiry() with its port, target and LUN (see MPL_ID_FC_PATH).
 * @return RM_STATUS_OK if `status` has been read;
 *         RM_STATUS_ERROR if the remote host does not reply or refuses the request;
 *         or another common failure (see the top of RmMultipath.h).
 */
RM_API RM_STATUS RM_mplGetPathStatus(HBA_NAME host, HBA_NAME port, const _RM_MPL_DEVICE_ID* first,
                                     const _RM_MPL_DEVICE_ID* second, _RM_MPL_PATH_STATUS* status);

/**
 * Enables or disables a path on a remote host, or resets one of its counters.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port WWPN of any port of the remote host.
 * @param first The `pathId` of the path, from an entry of RM_mplGetPathList().
 * @param second The `validationId` of the same entry.
 * @param status Read this record with RM_mplGetPathStatus() first. Then set two of its fields:
 *        - To enable or disable the path, set `item` to 1, and `state` to 1 (enabled) or 5 (disabled).
 *        - To reset a counter, set its element of `counters` to 0, and `item` to 2, 4, 8 or 16 for the first, second,
 *          third or fourth element. The multipath driver defines what each element counts.
 * @return RM_STATUS_OK if the path has been changed;
 *         RM_STATUS_ERROR if the remote host does not reply or refuses the request;
 *         or another common failure (see the top of RmMultipath.h).
 */
RM_API RM_STATUS RM_mplSetPathStatus(HBA_NAME host, HBA_NAME port, const _RM_MPL_DEVICE_ID* first,
                                     const _RM_MPL_DEVICE_ID* second, const _RM_MPL_PATH_STATUS* status);

/**
 * Reads a description of a path on a remote host. The description consists of three texts and four numbers. The
 * multipath driver defines what they contain, so programs usually just display them.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port WWPN of any port of the remote host.
 * @param first The `pathId` of the path, from an entry of RM_mplGetPathList().
 * @param second The `validationId` of the same entry.
 * @param info Receives the description. You need not set any field before the call.
 * @return RM_STATUS_OK if `info` has been read;
 *         RM_STATUS_ERROR if the remote host does not reply or refuses the request;
 *         or another common failure (see the top of RmMultipath.h).
 */
RM_API RM_STATUS RM_mplGetPathInfo(HBA_NAME host, HBA_NAME port, const _RM_MPL_DEVICE_ID* first,
                                   const _RM_MPL_DEVICE_ID* second, _RM_MPL_PATH_INFO* info);

/* ---- The driver and its host ---- */

/* The ports that a multipath driver uses. The driver defines the content of the entries. */
typedef struct _RM_MPL_PORT_LIST {
    uint32_t count; /* before the call the capacity of `entries`, after it the number of ports */
    uint32_t reserved;
    uint32_t entries[][20];
} _RM_MPL_PORT_LIST;

#define MPL_MAX_CFG_PARAMS 9 /* the largest number of parameters that a multipath driver has */

/* A parameter of the multipath driver, such as "hbeat-interval". */
typedef struct _RM_MPL_CFG_PARAM {
    char name[44];
    uint32_t value;
    uint8_t reserved[84];
} _RM_MPL_CFG_PARAM, mplCfgParamEntry;

static_assert(offsetof(_RM_MPL_PORT_LIST, entries) == 8 && sizeof(_RM_MPL_CFG_PARAM) == 132, "travels between hosts");

/**
 * Reads whether a remote host has the multipath driver Rendlow, and the version of this driver. A multipath driver
 * combines several paths to the same storage device.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port WWPN of any port of the remote host.
 * @param enabled Receives 0 if the host does not have the driver, or else a number that says how the driver identifies
 *        paths:
 *        - 2: by SCSI addresses.
 *        - 3: by WWPNs.
 *        - 4: by WWPNs. RM_getUdevDeviceName() can also read the udev names of devices.
 * @param version Receives the version as text, at most 128 characters. Ignore it if `enabled` is 0.
 * @return RM_STATUS_OK if both have been read;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host, which has no multipath driver. `enabled` is
 *         then unchanged;
 *         RM_STATUS_ERROR if the remote host does not reply or refuses the request;
 *         or another common failure (see the top of RmMultipath.h).
 */
RM_API RM_STATUS RM_IsHostRendlowEnabled(HBA_NAME host, HBA_NAME port, int32_t* enabled, char version[256]);

/** Not supported for ports of this host: sets `enabled` to 0 and returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_IsHostRendlowEnabled(HBA_NAME port, int32_t* enabled, char version[256]);

/**
 * Lists the ports that the multipath driver of a remote host uses.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port WWPN of any port of the remote host.
 * @param list Receives the ports. Before the call, set `count` to the capacity, at most 203, because more ports do not
 *        fit into a reply. After the call, it is the number of ports. The multipath driver defines the content of
 *        `entries`, so programs usually use only `count`.
 * @return RM_STATUS_OK if the list is complete;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the list is too small. It then contains only the first ports;
 *         RM_STATUS_ERROR if the remote host does not reply or refuses the request;
 *         or another common failure (see the top of RmMultipath.h).
 */
RM_API RM_STATUS RM_mplGetPortList(HBA_NAME host, HBA_NAME port, _RM_MPL_PORT_LIST* list);

/**
 * Reads the parameters of the multipath driver on a remote host.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port WWPN of any port of the remote host.
 * @param params An array that receives the parameters.
 * @param count Before the call, the capacity of `params`, 1 to MPL_MAX_CFG_PARAMS, which is always enough. After the
 *        call, the number of parameters.
 * @return RM_STATUS_OK if all parameters have been read;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if `params` is too small;
 *         RM_STATUS_ERROR if the remote host does not reply or refuses the request;
 *         or another common failure (see the top of RmMultipath.h).
 */
RM_API RM_STATUS RM_mplGetCfgParam(HBA_NAME host, HBA_NAME port, _RM_MPL_CFG_PARAM* params, uint32_t* count);

/**
 * Changes the two heartbeat parameters of the multipath driver on a remote host. The driver defines their units. So
 * read the present values with RM_mplGetCfgParam() first, and choose the new values in proportion.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port WWPN of any port of the remote host.
 * @param first The new value of the parameter "hbeat-interval", at most 255.
 * @param second The new value of the parameter "hbeat-fail", at most 255.
 * @return RM_STATUS_OK if both parameters have the new values;
 *         RM_STATUS_ERROR if the remote host does not reply or refuses the request;
 *         or another common failure (see the top of RmMultipath.h).
 */
RM_API RM_STATUS RM_mplSetCfgParam(HBA_NAME host, HBA_NAME port, uint32_t first, uint32_t second);

/**
 * Reads the udev name of a SCSI device on a remote host.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port WWPN of any port of the remote host.
 * @param device The SCSI address of the device as text, such as "2:0:3:1" (SCSI host, bus, target, LUN). 2 to 31
 *        characters. The SCSI host is the number at the end of the attribute OSDeviceName of the port that reaches the
 *        device (see RM_GetPortAttributes()). The bus is 0. RM_GetFcpTargetMapping() lists the target and the LUN.
 * @param udevName Receives the name, at most 249 characters. For a longer name, the call fails. The remote host chooses
 *        its form, for example a path such as "/dev/disk/by-id/scsi-36001122334455667".
 * @return RM_STATUS_OK if the name has been read;
 *         RM_STATUS_ERROR if the remote host does not reply, or has no name for the device;
 *         or another common failure (see the top of RmMultipath.h).
 */
RM_API RM_STATUS RM_getUdevDeviceName(HBA_NAME host, HBA_NAME port, const char* device, char udevName[256]);

/**
 * Reads the number that the driver of an adapter has given to a port. The port can belong to this host or to a remote
 * host. The number shows which paths begin at the port: some multipath drivers identify a path by this number, a target
 * number and a LUN.
 *
 * @param host Address of the host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param instance Receives the number. RM_mplGetAdapterWwn() finds the port that belongs to a number.
 * @return RM_STATUS_OK if the number has been read;
 *         RM_STATUS_ERROR if the remote host does not reply or refuses the request;
 *         or another common failure (see the top of RmMultipath.h).
 */
RM_API RM_STATUS RM_mplGetAdapterDriverDeviceInstance(HBA_NAME host, HBA_NAME port, int32_t* instance);

/**
 * Reads the number that the driver of an adapter has given to a port of this host, like
 * RM_mplGetAdapterDriverDeviceInstance().
 *
 * @param port WWPN of the port.
 * @param instance Receives the number.
 * @return RM_STATUS_OK if the number has been read;
 *         RM_STATUS_ERROR_INVALID_HANDLE if this host does not have the port. `instance` is then 0.
 */
RM_API RM_STATUS LRM_mplGetAdapterDriverDeviceInstance(HBA_NAME port, int32_t* instance);

/**
 * Finds a port by the number that the driver of its adapter has given to it. RM_mplGetAdapterDriverDeviceInstance()
 * reads this number. The call searches the ports of one host, which can be this host or a remote host.
 *
 * @param host Address of the host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of any port of the host that is searched.
 * @param instance The number of the port that you are looking for, from 0 on.
 * @param name Receives the WWPN of the port with this number.
 * @return RM_STATUS_OK if the port has been found;
 *         any other code, usually RM_STATUS_ERROR, if no port has this number, or if a remote host does not reply.
 */
RM_API RM_STATUS RM_mplGetAdapterWwn(HBA_NAME host, HBA_NAME port, int32_t instance, HBA_NAME* name);

/**
 * Finds a port of this host by the number that the driver of its adapter has given to it, like RM_mplGetAdapterWwn().
 *
 * @param unused Has no effect.
 * @param instance The number of the port, from 0 on, as LRM_mplGetAdapterDriverDeviceInstance() reads it.
 * @param name Receives the WWPN of the port.
 * @return RM_STATUS_OK if the port has been found;
 *         another code, usually RM_STATUS_ERROR, if no port of this host has this number.
 */
RM_API RM_STATUS LRM_mplGetAdapterWwn(HBA_NAME unused, int32_t instance, HBA_NAME* name);

#endif
