/* The multipath driver of another host. It groups the paths that lead to one storage device into a route.
 *
 * port is any adapter port of that host; for one of this host the calls give 2. The records belong to the driver and
 * are only moved, as 32-bit words. A list's count is its room on the way in; status 2 then means too little room, and
 * the count tells what is needed. Further statuses: 4 for a null pointer, 188 for a reply of the wrong size, 1 without
 * a reply, and whatever the driver answers. */
#ifndef RM_MULTIPATH_H
#define RM_MULTIPATH_H

#include "RmTypes.h"

/* ---- Identifiers of routes, paths and devices ---- */

enum RM_MplIdType {
    MPL_ID_NONE = 0,
    MPL_ID_NAME = 1, /* binary or text, as idFormat says */
    MPL_ID_NAME_2 = 2,
    MPL_ID_WWN = 3,
    MPL_ID_WWN_2 = 4,
    MPL_ID_NUMBER = 5,       /* 32 bits */
    MPL_ID_SCSI_ADDRESS = 6, /* 16 bits each: driver instance, unused, target number, LUN */
    MPL_ID_TEXT = 7,
    MPL_ID_FC_PATH = 8 /* adapter port name, target port name, LUN in one byte */
};

#define MPL_ID_BINARY 1 /* idFormat of a name whose length is idLength; any other is a text */

typedef struct _RM_MPL_DEVICE_ID {
    uint16_t idType;
    uint16_t idFormat;
    uint16_t idLength;
    uint16_t reserved;
    uint8_t value[64];
} _RM_MPL_DEVICE_ID, mplIdentifier;

static_assert(sizeof(_RM_MPL_DEVICE_ID) == 72, "travels between hosts");

/* ---- Routes ---- */

#define MPL_ROUTE_VALID 0x1 /* of routeFlags */

typedef struct mplRouteEntry {
    mplIdentifier routeId;
    mplIdentifier validationId; /* of the device that it leads to */
    uint32_t routeFlags;
} mplRouteEntry;

typedef struct _RM_MPL_ROUTE_LIST {
    uint32_t routeCount;
    uint32_t reserved;
    mplRouteEntry entries[];
} _RM_MPL_ROUTE_LIST, mplRouteList;

static_assert(sizeof(mplRouteEntry) == 148 && offsetof(_RM_MPL_ROUTE_LIST, entries) == 8, "travels between hosts");

RM_API RM_STATUS RM_mplGetRouteListCount(HBA_NAME host, HBA_NAME port, int32_t* count);
RM_API RM_STATUS RM_mplGetRouteList(HBA_NAME host, HBA_NAME port, _RM_MPL_ROUTE_LIST* list);
/* Only as many as one reply holds, 61: 188 when the list has room for more and there are more. */
RM_API RM_STATUS RM_mplGetFreeRouteList(HBA_NAME host, HBA_NAME port, _RM_MPL_ROUTE_LIST* list);
RM_API RM_STATUS RM_mplDeleteRoute(HBA_NAME host, HBA_NAME port, const _RM_MPL_DEVICE_ID* route);
/* Not supported for any host: 2. */
RM_API RM_STATUS RM_mplCommitRouteToNonvolatileStorage(HBA_NAME host, HBA_NAME port, const _RM_MPL_DEVICE_ID* route);
RM_API RM_STATUS RM_mplRemoveRouteFromNonvolatileStorage(HBA_NAME host, HBA_NAME port, const _RM_MPL_DEVICE_ID* route);

/* ---- How a route uses its paths ---- */

#define MPL_MAX_PATHS 8 /* of one route */

enum RM_MplControlType { MPL_CONTROL_ONE_PATH = 1, MPL_CONTROL_PATH_SET = 2 };

typedef struct mplPrimaryPath {
    mplIdentifier pathId;
    mplIdentifier validationId;
} mplPrimaryPath;

typedef struct mplPathSlot {
    uint32_t slotInUse; /* 1: it holds a path */
    uint32_t reserved;
    mplIdentifier pathId;
    mplIdentifier validationId;
} mplPathSlot;

typedef struct mplPathSet {
    uint32_t pathCount;
    uint32_t reserved;
    mplPathSlot slots[MPL_MAX_PATHS];
} mplPathSet;

/* Only what its type needs is read or written: 160 bytes, 1240, or for other types the first 16. */
typedef struct _RM_MPL_ROUTE_CONTROL {
    uint32_t controlType;
    uint8_t optionBits;
    uint8_t padding[3];
    uint32_t reserved[2]; /* for a new route: the size of the record and the number of paths */
    union {
        mplPrimaryPath primary;
        mplPathSet set;
    };
} _RM_MPL_ROUTE_CONTROL, mplRouteControl;

#define MPL_MAX_CONTROL_TYPES 32

typedef struct _RM_MPL_CONTROL_TYPES {
    uint32_t count;
    uint32_t header[51];
    uint32_t entries[][10];
} _RM_MPL_CONTROL_TYPES;

static_assert(sizeof(_RM_MPL_ROUTE_CONTROL) == 1240 && offsetof(_RM_MPL_ROUTE_CONTROL, primary) == 16 &&
                  sizeof(mplPrimaryPath) == 144 && offsetof(_RM_MPL_CONTROL_TYPES, entries) == 208,
              "travels between hosts");

/* With too little room the first ones are there. */
RM_API RM_STATUS RM_mplGetRouteControlTypes(HBA_NAME host, HBA_NAME port, _RM_MPL_CONTROL_TYPES* types);
/* size: of the caller's record, 16 to 1240. 188 when the route's type needs more. */
RM_API RM_STATUS RM_mplGetRouteControl(HBA_NAME host, HBA_NAME port, const _RM_MPL_DEVICE_ID* route,
                                       _RM_MPL_ROUTE_CONTROL* control, uint32_t size);
RM_API RM_STATUS RM_mplSetRouteControl(HBA_NAME host, HBA_NAME port, const _RM_MPL_DEVICE_ID* route,
                                       const _RM_MPL_ROUTE_CONTROL* control);

/* ---- Paths. Each is in a route, free, or exported: left to the operating system. ---- */

/* Bits of pathFlags. */
#define MPL_PATH_PRIMARY 0x1
#define MPL_PATH_VALID 0x8

typedef struct mplPathEntry {
    mplIdentifier pathId;
    mplIdentifier validationId; /* of the device that it leads to */
    uint32_t pathWord;
    uint32_t pathFlags;
} mplPathEntry;

typedef struct _RM_MPL_PATH_LIST {
    mplIdentifier routeId; /* the route or device that the paths belong to; all zero for none */
    uint32_t pathCount;
    uint32_t reserved;
    mplPathEntry entries[];
} _RM_MPL_PATH_LIST, mplPathList;

static_assert(sizeof(mplPathEntry) == 152 && offsetof(_RM_MPL_PATH_LIST, entries) == 80, "travels between hosts");

RM_API RM_STATUS RM_mplGetPathList(HBA_NAME host, HBA_NAME port, _RM_MPL_PATH_LIST* list); /* of a route */
RM_API RM_STATUS RM_mplGetFreePathListCount(HBA_NAME host, HBA_NAME port, int32_t* count);
RM_API RM_STATUS RM_mplGetFreePathList(HBA_NAME host, HBA_NAME port, _RM_MPL_PATH_LIST* list); /* clears routeId */
RM_API RM_STATUS RM_mplGetExportedPaths(HBA_NAME host, HBA_NAME port, _RM_MPL_PATH_LIST* list);
/* Of one device. selector 0: its exported paths, else its free ones. */
RM_API RM_STATUS RM_mplGetDevicePathListCount(HBA_NAME host, HBA_NAME port, const _RM_MPL_DEVICE_ID* device,
                                              int32_t* count, int32_t selector);
RM_API RM_STATUS RM_mplGetDevicePathList(HBA_NAME host, HBA_NAME port, _RM_MPL_PATH_LIST* list, int32_t selector);
/* 1 to MPL_MAX_PATHS paths, else 188. */
RM_API RM_STATUS RM_mplCreateRoute(HBA_NAME host, HBA_NAME port, const _RM_MPL_PATH_LIST* list,
                                   const _RM_MPL_ROUTE_CONTROL* control);
RM_API RM_STATUS RM_mplAddPathListToRoute(HBA_NAME host, HBA_NAME port, const _RM_MPL_PATH_LIST* list);
RM_API RM_STATUS RM_mplRemovePathListFromRoute(HBA_NAME host, HBA_NAME port, const _RM_MPL_PATH_LIST* list);
/* At most 106 paths, else 188. */
RM_API RM_STATUS RM_mplExportPaths(HBA_NAME host, HBA_NAME port, const _RM_MPL_PATH_LIST* list);
RM_API RM_STATUS RM_mplImportPaths(HBA_NAME host, HBA_NAME port, const _RM_MPL_PATH_LIST* list);

typedef struct _RM_MPL_PATH_STATUS {
    uint32_t size;
    uint32_t item; /* that a write changes: 1 the state; 2, 4, 8 and 16 one of the counters */
    uint32_t state;
    uint32_t counters[4];
    uint32_t values[5];
} _RM_MPL_PATH_STATUS, mplPathStatus;

/* A text of another host may fill its field without an end. */
typedef struct _RM_MPL_PATH_INFO {
    uint32_t size;
    uint32_t values[4];
    uint32_t reserved;
    char shortText[16];
    char middleText[20];
    char longText[80];
} _RM_MPL_PATH_INFO, mplPathInfo;

static_assert(sizeof(_RM_MPL_PATH_STATUS) == 48 && sizeof(_RM_MPL_PATH_INFO) == 140, "travels between hosts");

/* Two identifiers name the path; they reach the driver in this order. */
RM_API RM_STATUS RM_mplGetPathStatus(HBA_NAME host, HBA_NAME port, const _RM_MPL_DEVICE_ID* first,
                                     const _RM_MPL_DEVICE_ID* second, _RM_MPL_PATH_STATUS* status);
RM_API RM_STATUS RM_mplSetPathStatus(HBA_NAME host, HBA_NAME port, const _RM_MPL_DEVICE_ID* first,
                                     const _RM_MPL_DEVICE_ID* second, const _RM_MPL_PATH_STATUS* status);
RM_API RM_STATUS RM_mplGetPathInfo(HBA_NAME host, HBA_NAME port, const _RM_MPL_DEVICE_ID* first,
                                   const _RM_MPL_DEVICE_ID* second, _RM_MPL_PATH_INFO* info);

/* ---- The driver and its host ---- */

typedef struct _RM_MPL_PORT_LIST {
    uint32_t count;
    uint32_t reserved;
    uint32_t entries[][20];
} _RM_MPL_PORT_LIST;

#define MPL_MAX_CFG_PARAMS 9

typedef struct _RM_MPL_CFG_PARAM {
    char name[44];
    uint32_t value;
    uint8_t reserved[84];
} _RM_MPL_CFG_PARAM, mplCfgParamEntry;

static_assert(offsetof(_RM_MPL_PORT_LIST, entries) == 8 && sizeof(_RM_MPL_CFG_PARAM) == 132, "travels between hosts");

/* enabled: the kind of driver, 0 for none. */
RM_API RM_STATUS RM_IsHostRendlowEnabled(HBA_NAME host, HBA_NAME port, int32_t* enabled, char version[256]);
/* 1 with room for more than 203. With too little room the first ones are there. */
RM_API RM_STATUS RM_mplGetPortList(HBA_NAME host, HBA_NAME port, _RM_MPL_PORT_LIST* list);
/* count: 1 to MPL_MAX_CFG_PARAMS, else 1. It stays as it is with 2. */
RM_API RM_STATUS RM_mplGetCfgParam(HBA_NAME host, HBA_NAME port, _RM_MPL_CFG_PARAM* params, uint32_t* count);
/* The two intervals of the heartbeat, each at most 255, else 1. */
RM_API RM_STATUS RM_mplSetCfgParam(HBA_NAME host, HBA_NAME port, uint32_t first, uint32_t second);
/* device: 2 to 31 characters, else 1. */
RM_API RM_STATUS RM_getUdevDeviceName(HBA_NAME host, HBA_NAME port, const char* device, char udevName[256]);
/* The driver's numbers of adapter ports. These two serve this host too, where they are the board numbers. */
RM_API RM_STATUS RM_mplGetAdapterDriverDeviceInstance(HBA_NAME host, HBA_NAME port, int32_t* instance);
RM_API RM_STATUS RM_mplGetAdapterWwn(HBA_NAME host, HBA_NAME port, int32_t instance, HBA_NAME* name);

RM_API RM_STATUS LRM_mplGetAdapterDriverDeviceInstance(HBA_NAME port, int32_t* instance);      /* 3: no such port */
RM_API RM_STATUS LRM_mplGetAdapterWwn(HBA_NAME unused, int32_t instance, HBA_NAME* name);      /* 1: no such board */
RM_API RM_STATUS LRM_IsHostRendlowEnabled(HBA_NAME port, int32_t* enabled, char version[256]); /* 2, and not enabled */

#endif
