/**
 * @file
 * Parameters of the firmware and of the driver, trunks, and transceivers.
 *
 * Parameters that the functions share:
 * - `host` is the address of a host (see RmHost.h). All zeros mean this host.
 * - `port` is the WWPN of a port. A port of this host is found by its WWPN alone, whatever `host` is.
 */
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
    int32_t status; /* RM_STATUS_OK if the value could be read, otherwise the reason */
    char text[80];
} RM_FwParam;

static_assert(sizeof(RM_FwParam) == 128, "travels between hosts");

/* The type of the driver, as RM_GetDriverType() reports it. Numbers in names are versions of the driver. Remote hosts
 * can report other types. */
enum RM_DriverType {
    SOLARIS_FRFC = 3,
    LINUX_UP_TO_7 = 4,
    LINUX_FROM_8 = 5,
    SOLARIS_INITIATOR = 6,
    VMWARE_7 = 7,
    VMWARE_8 = 8,
    SOLARIS_TARGET = 9,
    VMWARE_13 = 13,
};

/* A driver parameter. */
typedef struct RM_DriverParam {
    char name[32];
    uint32_t low;
    uint32_t high;
    uint32_t defaultValue;
    uint32_t current;
    uint16_t flags;
    uint16_t activation; /* a value of RM_ParamActivation */
    char help[80];
} RM_DriverParam;

static_assert(sizeof(RM_DriverParam) == 132, "travels between hosts");

/* Flags of a driver parameter. */
enum RM_ParamFlag {
    PARAM_OFFERED = 0x1,  /* users may change it */
    PARAM_EXCLUDED = 0x2, /* the adapter does not have it */
    PARAM_PER_PORT = 0x4, /* can be changed for a single port */
    PARAM_GLOBAL = 0x8,   /* can be changed for all adapters together */
};

/* What makes a changed parameter take effect. */
enum RM_ParamActivation {
    PARAM_ACTIVATION_UNKNOWN = 0,
    PARAM_AT_ONCE = 1,
    PARAM_AFTER_REBOOT = 3,
    PARAM_AFTER_RELOAD = 4, /* after the driver has been loaded again */
    PARAM_AFTER_RESET = 5,  /* after a reset of the port */
};

/* Flags of RM_SetDriverParam(). */
enum RM_SetParamFlag {
    SET_PARAM_PERMANENT = 0x1, /* also changes the configuration file of the driver */
    SET_PARAM_GLOBAL = 0x2,    /* changes all adapters of the host */
};

/* A capacity that is sufficient for every list of driver parameters. */
#define MAX_DRIVER_PARAMS 160

/* ---- Trunks. A trunk combines several links of an adapter into one port. ---- */

enum RM_TrunkMode { TRUNK_NONE = 0, TRUNK_TWO_LINKS = 1, TRUNK_FOUR_LINKS = 2 };
#define TRUNK_INFO_WITH_LINK_MAP 2 /* a value of the field `version` of RM_TRUNK_INFO */
#define TRUNK_MAX_LINKS 4

typedef struct RM_TrunkEntry {
    uint8_t links; /* bits 0 to 3: links that belong to the trunk; bits 4 to 7: which of them are up */
    uint8_t reserved;
    uint16_t speed; /* a code; mapTrunkSpeed() converts it to Gbit/s */
} RM_TrunkEntry;

typedef struct RM_TRUNK_INFO {
    uint32_t version;   /* TRUNK_INFO_WITH_LINK_MAP to read `linkMap` */
    uint32_t portCount; /* of the adapter, like linkCount */
    uint32_t linkCount;
    uint32_t trunkMode;           /* the RM_TrunkMode that is in force */
    uint32_t configuredTrunkMode; /* the RM_TrunkMode after the next reset */
    uint32_t inSync;              /* 1 if both modes are the same */
    uint32_t trunkCount;
    RM_TrunkEntry trunks[4];
    uint8_t linkMap[4][4]; /* for each port: the numbers of its links. 0xFF means no link */
    uint8_t reserved[16];
} RM_TRUNK_INFO;

static_assert(sizeof(RM_TRUNK_INFO) == 76, "travels between hosts");

/* ---- Transceivers ---- */

/* The content of a transceiver's pages, decoded. A field is filled in only if the flag for it is 1. */
typedef struct RM_SFF_SUMMARY {
    uint8_t SerialIdValid;    /* 1: the fields from Identifier to Wavelength are filled in */
    uint8_t DiagnosticsValid; /* 1: the fields from Temperature to RxPower are filled in */
    uint8_t VendorValid;      /* 1: the fields from VendorOui to DateCode are filled in */
    uint8_t Qsfp;
    uint8_t Identifier;
    uint8_t ExtIdentifier;
    uint8_t Connector;
    uint8_t FcSpeeds;    /* not filled in for a QSFP */
    uint16_t Wavelength; /* in nm */
    uint8_t reserved[2];
    float Temperature;   /* in degrees Celsius */
    float Vcc;           /* in V */
    float TxBiasCurrent; /* in mA */
    float TxPower;       /* in mW; not filled in for a QSFP */
    float RxPower;       /* in mW */
    uint8_t VendorOui[3];
    uint8_t reserved2;
    char VendorName[18];
    char VendorPN[18];
    char VendorRev[6];
    char VendorSN[18];
    char DateCode[9];
    uint8_t reserved3[259];
} RM_SFF_SUMMARY;

#define SFF_PAGE_SIZE 256
#define SFF_DATA_VERSION 2

/* The data of a transceiver. The pages have the layout of SFF-8472 or SFF-8636 (QSFP), but the wavelength, the
 * thresholds and the measured values are in host byte order. */
typedef struct RM_SFF_DATA {
    uint32_t version;
    uint32_t reserved;
    uint8_t pageA0[SFF_PAGE_SIZE];
    uint8_t reserved2[32];
    uint8_t pageA2[SFF_PAGE_SIZE];
    uint8_t reserved3[32];
    RM_SFF_SUMMARY summary;
} RM_SFF_DATA;

static_assert(sizeof(RM_SFF_DATA) == 948 && offsetof(RM_SFF_DATA, summary) == 584 &&
                  offsetof(RM_SFF_SUMMARY, DateCode) == 96,
              "travels between hosts");

/* The data of all transceivers of a trunk. */
typedef struct RM_TRUNKED_SFF_DATA {
    uint32_t laneCount;
    RM_SFF_DATA lanes[TRUNK_MAX_LINKS]; /* `laneCount` records are sufficient */
} RM_TRUNKED_SFF_DATA;

/* The priority levels that the fabric offers. */
typedef struct _RM_PRIORITY_LEVEL_LIST {
    uint32_t driverValue; /* the value of the driver parameter, or 0 if there is none */
    uint32_t levelCount;
    uint8_t reserved[8];
    uint16_t levels[3];
    uint8_t reserved2[2];
} _RM_PRIORITY_LEVEL_LIST;

static_assert(offsetof(_RM_PRIORITY_LEVEL_LIST, levels) == 16, "travels between hosts");

/* ---- Firmware parameters ---- */

/**
 * Reads all firmware parameters of a port.
 *
 * Set the records to zero before the call, because a remote host does not send their `status`.
 *
 * - FA-PWWN: 1 if the fabric assigns the WWPN of the port.
 * - 16G-FEC: 1 if forward error correction is on.
 * - DYNAMIC-DPORT: 1 if the dynamic D_Port mode is on.
 * - CGN-MODE: congestion management is off (0), on (1), or only monitors (2).
 * - CGN-DRV-RESPONSE, CGN-ACR, CGN-BS, CGN-BW: details of congestion management.
 * - TOPOLOGY: 2 is a loop, 3 is point to point. 0 and 1 let the port choose by itself.
 *
 * @param params Receives the parameters. Use a value only if the `status` of its record is RM_STATUS_OK. Otherwise
 *        `status` tells why the parameter could not be read.
 * @param count Before the call: the capacity, at least 9. After it: the number of parameters.
 * @return RM_STATUS_OK if the list is complete;
 *         RM_STATUS_ERROR_BUFFER_TOO_SMALL if the capacity is too small. `count` is then the capacity that is needed;
 *         RM_STATUS_ERROR_INVALID_ARG if a pointer is null;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetFwParams(HBA_NAME host, HBA_NAME port, RM_FwParam* params, uint32_t* count);

/** Like RM_GetFwParams(), for a port of this host. */
RM_API RM_STATUS LRM_GetFwParams(HBA_NAME port, RM_FwParam* params, uint32_t* count);

/**
 * Changes a firmware parameter.
 *
 * @param param Before the call, `name` and `value` hold the name and the new value. The call fills in `activation`.
 *        CGN-MODE takes other values than those that are read: 0 is off, 1 is on without the driver, 2 to 4 are on with
 *        the driver at a rising level, and 5 only monitors.
 * @return RM_STATUS_OK if the parameter has been changed;
 *         RM_STATUS_ERROR_PARAM_VALUE if the value is not allowed;
 *         RM_STATUS_ERROR_INVALID_ARG if there is no such parameter, or if a value for congestion management is not
 *         allowed;
 *         RM_STATUS_ERROR_SAME_VALUES if DYNAMIC-DPORT already has this value;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port does not have the parameter, or if the parameter can only be
 *         read;
 *         RM_STATUS_ERROR_HBA_BUSY if another operation is using the port;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_SetFwParam(HBA_NAME host, HBA_NAME port, RM_FwParam* param);

/** Like RM_SetFwParam(), for a port of this host. */
RM_API RM_STATUS LRM_SetFwParam(HBA_NAME port, RM_FwParam* param);

/**
 * Reads the congestion statistics of a port of this host.
 *
 * @param buffer Receives the statistics, 48 bytes, in the format of the driver.
 * @param size The size of the buffer in bytes.
 * @param mode 0 reads the statistics. Other values are passed on to the driver, which defines their meaning. They do
 *        not need a buffer.
 * @return RM_STATUS_OK if the statistics have been read;
 *         RM_STATUS_ERROR_BUFFER_TOO_SMALL if the buffer is too small. `size` is then the size that is needed;
 *         RM_STATUS_ERROR_NO_CONGESTION_STATISTICS if the driver does not have these statistics;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port does not support congestion management;
 *         RM_STATUS_ERROR_HBA_BUSY if another operation is using the port;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to a remote host;
 *         RM_STATUS_ERROR_INVALID_ARG if a pointer is null.
 */
RM_API RM_STATUS RM_GetCongestStats(HBA_NAME host, HBA_NAME port, void* buffer, uint32_t* size, uint8_t mode);

/** Like RM_GetCongestStats(), without a host. */
RM_API RM_STATUS LRM_GetCongestStats(HBA_NAME port, void* buffer, uint32_t* size, uint8_t mode);

/* ---- Driver parameters ---- */

/**
 * Lists the driver parameters that can be changed for a single port, with their present values.
 *
 * @param params Receives the parameters.
 * @param count Before the call: the capacity. MAX_DRIVER_PARAMS is always sufficient. After it: the number of
 *        parameters.
 * @return RM_STATUS_OK if the list is complete;
 *         RM_STATUS_ERROR_BUFFER_TOO_SMALL if the capacity is too small. `count` is then the capacity that is needed;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port does not have driver parameters;
 *         RM_STATUS_ERROR_PARAM_IOCTL_GET if the driver does not report its parameters;
 *         RM_STATUS_ERROR_INVALID_ARG if a pointer is null;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetDriverParams(HBA_NAME host, HBA_NAME port, RM_DriverParam* params, uint32_t* count);

/** Like RM_GetDriverParams(), for a port of this host. */
RM_API RM_STATUS LRM_GetDriverParams(HBA_NAME port, RM_DriverParam* params, uint32_t* count);

/**
 * Like RM_GetDriverParams(), but lists the parameters that can be changed for all adapters of the host together. Their
 * values are those that the driver uses when it is loaded the next time.
 */
RM_API RM_STATUS RM_GetDriverParamsGlobal(HBA_NAME host, HBA_NAME port, RM_DriverParam* params, uint32_t* count);

/** Like RM_GetDriverParamsGlobal(), for a port of this host. */
RM_API RM_STATUS LRM_GetDriverParamsGlobal(HBA_NAME port, RM_DriverParam* params, uint32_t* count);

/**
 * Changes a driver parameter of a port, or of all adapters of the host.
 *
 * A permanent change also starts a rebuild of the host's initial ramdisk, which continues in the background after the
 * call.
 *
 * @param request The name and the new value, as in "lun-queue-depth=30". The value is decimal, or hexadecimal after
 *        "0x".
 * @param flags 0 changes the port until the driver is loaded again. SET_PARAM_GLOBAL changes all adapters until then.
 *        SET_PARAM_GLOBAL | SET_PARAM_PERMANENT also keeps the change. Drivers from version 8 on do not support
 *        SET_PARAM_PERMANENT alone.
 * @return RM_STATUS_OK if the parameter has been changed;
 *         RM_STATUS_ERROR_PARAM_NAME if there is no such parameter;
 *         RM_STATUS_ERROR_PARAM_VALUE if `request` does not contain a number, or is null;
 *         RM_STATUS_ERROR_PARAM_RANGE if the value is outside its limits;
 *         RM_STATUS_ERROR_PARAM_NOT_DYNAMIC if the parameter cannot be changed while the driver is loaded. Change it
 *         permanently;
 *         RM_STATUS_ERROR_PARAM_IOCTL_SET if the driver refuses the change;
 *         RM_STATUS_ERROR_PARAM_FILE_OPEN or RM_STATUS_ERROR_PARAM_FILE_WRITE if the configuration file of the driver
 *         cannot be changed;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the driver does not support these flags;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port does not have driver parameters;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_SetDriverParam(HBA_NAME host, HBA_NAME port, const char* request, int flags);

/** Like RM_SetDriverParam(), for a port of this host. */
RM_API RM_STATUS LRM_SetDriverParam(HBA_NAME port, const char* request, int flags);

/* ---- Trunks ---- */

/**
 * Changes how the links of an adapter are combined into trunks. The change takes effect after the next reset of the
 * adapter.
 *
 * @param mode A value of RM_TrunkMode.
 * @return RM_STATUS_OK if the adapter has stored the new mode;
 *         RM_STATUS_ERROR_TRUNKING_SAME_MODE if this mode is already set;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the adapter belongs to a family without trunks;
 *         RM_STATUS_ERROR_FW_NOT_SUPPORTED if the firmware does not support trunks;
 *         RM_STATUS_ERROR_HW_NOT_SUPPORTED if the adapter does not support this mode;
 *         RM_STATUS_ERROR_HBA_BUSY if another operation is using the port;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_SetTrunkMode(HBA_NAME host, HBA_NAME port, int mode);

/** Like RM_SetTrunkMode(), for a port of this host. */
RM_API RM_STATUS LRM_SetTrunkMode(HBA_NAME port, int mode);

/**
 * Reads the trunks of an adapter.
 *
 * @param info Before the call, set `version` to TRUNK_INFO_WITH_LINK_MAP to read `linkMap` too, otherwise to 0.
 * @return RM_STATUS_OK if the trunks have been read;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the adapter belongs to a family without trunks;
 *         RM_STATUS_ERROR_FW_NOT_SUPPORTED if the firmware does not support trunks;
 *         RM_STATUS_ERROR if the adapter does not report its trunks;
 *         RM_STATUS_ERROR_INVALID_ARG if `info` is null;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetTrunkInfo(HBA_NAME host, HBA_NAME port, RM_TRUNK_INFO* info);

/** Like RM_GetTrunkInfo(), for a port of this host. */
RM_API RM_STATUS LRM_GetTrunkInfo(HBA_NAME port, RM_TRUNK_INFO* info);

/**
 * Converts the speed in a RM_TrunkEntry to Gbit/s.
 *
 * @return The speed in Gbit/s, or 0 if the code is unknown.
 */
RM_API uint32_t mapTrunkSpeed(uint32_t code);

/* ---- Transceivers ---- */

/**
 * Reads the data of a port's transceiver.
 *
 * @param data Set the record to zero before the call, because pages that cannot be read are left unchanged. The flags
 *        in `summary` tell which data are valid.
 * @param size Before the call: the size of the record in bytes, at least sizeof(RM_SFF_DATA). After it: the number of
 *        bytes that have been read.
 * @return RM_STATUS_OK if at least one page has been read;
 *         RM_STATUS_ERROR_TRUNKING_ENABLED if the port is a trunk. Use RM_GetTrunkedSffData();
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port does not report data of its transceiver;
 *         RM_STATUS_ERROR_SMALL_BUFFER (local port) or RM_STATUS_ERROR (remote port) if `size` is too small;
 *         RM_STATUS_ERROR if the port has no transceiver, or if its data cannot be read;
 *         RM_STATUS_ERROR_INVALID_ARG if a pointer is null;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetSffData(HBA_NAME host, HBA_NAME port, RM_SFF_DATA* data, uint32_t* size);

/** Like RM_GetSffData(), for a port of this host. */
RM_API RM_STATUS LRM_GetSffData(HBA_NAME port, RM_SFF_DATA* data, uint32_t* size);

/**
 * Reads the data of the transceivers of a trunk, one for each link.
 *
 * @param trunk The trunks of the adapter, as RM_GetTrunkInfo() has reported them.
 * @param data Before the call, `laneCount` is the number of links in the trunk of this port, from 1 to TRUNK_MAX_LINKS.
 *        `lanes` needs only as many records. The record of a transceiver that cannot be read is set to zero.
 * @param size Before the call: the size of `data` in bytes. After the call for a local port: the size of one record.
 * @return RM_STATUS_OK if the data of at least one transceiver have been read;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port does not report data of its transceivers;
 *         RM_STATUS_ERROR if no transceiver can be read, if the adapter does not report which links belong to the port,
 *         or if `size` is too small for the data of a remote port;
 *         RM_STATUS_ERROR_INVALID_ARG if `laneCount` is outside its limits, or if a pointer is null;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetTrunkedSffData(HBA_NAME host, HBA_NAME port, const RM_TRUNK_INFO* trunk,
                                      RM_TRUNKED_SFF_DATA* data, uint32_t* size);

/** Like RM_GetTrunkedSffData(), for a port of this host. */
RM_API RM_STATUS LRM_GetTrunkedSffData(HBA_NAME port, const RM_TRUNK_INFO* trunk, RM_TRUNKED_SFF_DATA* data,
                                       uint32_t* size);

/**
 * Reads the ID of the flash memory chip of an adapter of this host.
 *
 * @return RM_STATUS_OK if the ID has been read;
 *         RM_STATUS_ERROR_HBA_BUSY if another operation is using the port;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to a remote host;
 *         another status code if the adapter does not report the ID.
 */
RM_API RM_STATUS RM_GetFlashPart(HBA_NAME host, HBA_NAME port, int32_t* id);

/** Like RM_GetFlashPart(), without a host. */
RM_API RM_STATUS LRM_GetFlashPart(HBA_NAME port, int32_t* id);

#endif
