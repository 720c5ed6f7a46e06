/* Parameters of drivers and firmware, and what a port reports of its trunk. */
#ifndef RM_PARAMS_H
#define RM_PARAMS_H

#include "RmTypes.h"

/* A firmware parameter. */
typedef struct RM_FwParam {
    char name[24];
    int32_t minimum;
    int32_t maximum;
    int32_t defaultValue;
    int32_t value;
    uint32_t activation;
    int32_t status; /* of reading this parameter */
    char text[80];
} RM_FwParam;

static_assert(sizeof(RM_FwParam) == 128, "travels between hosts");

/* A driver parameter. */
typedef struct RM_DriverParam {
    char name[32];
    uint32_t low;
    uint32_t high;
    uint32_t defaultValue;
    uint32_t current;
    uint16_t flags;
    uint16_t activation; /* what makes a change take effect; see RM_ParamActivation */
    char help[80];
} RM_DriverParam;

static_assert(sizeof(RM_DriverParam) == 132, "travels between hosts");

enum RM_ParamFlag {
    PARAM_OFFERED = 0x1,
    PARAM_EXCLUDED = 0x2,
    PARAM_PER_PORT = 0x4,
    PARAM_GLOBAL = 0x8,
};

/* When a change takes effect. */
enum RM_ParamActivation {
    PARAM_ACTIVATION_UNKNOWN = 0,
    PARAM_AT_ONCE = 1,
    PARAM_AFTER_REBOOT = 3,
    PARAM_AFTER_RELOAD = 4, /* of the driver */
    PARAM_AFTER_RESET = 5,  /* of the port */
};

enum RM_SetParamFlag {
    SET_PARAM_PERMANENT = 0x1, /* into the driver's configuration file too */
    SET_PARAM_GLOBAL = 0x2,    /* for all adapters */
};

#define MAX_DRIVER_PARAMS 160

/* The trunk of an adapter's ports. */
typedef struct RM_TrunkEntry {
    uint8_t links;
    uint8_t reserved;
    uint16_t speed;
} RM_TrunkEntry;

typedef struct RM_TRUNK_INFO {
    uint32_t version; /* in: 2 asks for the link map */
    uint32_t portCount;
    uint32_t linkCount;
    uint32_t trunkMode;
    uint32_t configuredTrunkMode;
    uint32_t inSync;
    uint32_t trunkCount;
    RM_TrunkEntry trunks[4];
    uint8_t linkMap[4][4];
    uint8_t reserved[16];
} RM_TRUNK_INFO;

static_assert(sizeof(RM_TRUNK_INFO) == 76, "travels between hosts");

/* Priority levels that the fabric offers. */
typedef struct _RM_PRIORITY_LEVEL_LIST {
    uint32_t driverValue; /* of the driver parameter; 0 without it */
    uint32_t levelCount;
    uint8_t reserved[8];
    uint16_t levels[3];
    uint8_t reserved2[2];
} _RM_PRIORITY_LEVEL_LIST;

static_assert(offsetof(_RM_PRIORITY_LEVEL_LIST, levels) == 16, "travels between hosts");

/* ---- Parameters of the firmware and of the driver ---- */

/* All of a port, at most nine. A value counts only when the status of its record is 0; another host does not send that
 * status, so clear the records first. */
RM_API RM_STATUS RM_GetFwParams(HBA_NAME host, HBA_NAME port, RM_FwParam* params, uint32_t* count);
/* By name and value; tells in the record what activates the change. */
RM_API RM_STATUS RM_SetFwParam(HBA_NAME host, HBA_NAME port, RM_FwParam* param);
/* mode 0 reads the 48 bytes. 2 for another host. */
RM_API RM_STATUS RM_GetCongestStats(HBA_NAME host, HBA_NAME port, void* buffer, uint32_t* size, uint8_t mode);
/* Those of one port, and those of all adapters. */
RM_API RM_STATUS RM_GetDriverParams(HBA_NAME host, HBA_NAME port, RM_DriverParam* params, uint32_t* count);
RM_API RM_STATUS RM_GetDriverParamsGlobal(HBA_NAME host, HBA_NAME port, RM_DriverParam* params, uint32_t* count);
/* request: "name=value"; flags: SET_PARAM_* */
RM_API RM_STATUS RM_SetDriverParam(HBA_NAME host, HBA_NAME port, const char* request, int flags);

/* The same for the ports of this host. */
RM_API RM_STATUS LRM_GetFwParams(HBA_NAME port, RM_FwParam* params, uint32_t* count);
RM_API RM_STATUS LRM_SetFwParam(HBA_NAME port, RM_FwParam* param);
RM_API RM_STATUS LRM_GetCongestStats(HBA_NAME port, void* buffer, uint32_t* size, uint8_t mode);
RM_API RM_STATUS LRM_GetDriverParams(HBA_NAME port, RM_DriverParam* params, uint32_t* count);
RM_API RM_STATUS LRM_GetDriverParamsGlobal(HBA_NAME port, RM_DriverParam* params, uint32_t* count);
RM_API RM_STATUS LRM_SetDriverParam(HBA_NAME port, const char* request, int flags);

#endif
