/**
 * @file
 * Parameters of the firmware and of the driver, trunks, and transceivers.
 *
 * - A firmware parameter is a setting that the adapter stores, for example its topology.
 * - A driver parameter is a setting of the driver. Some can be changed while the driver is loaded, for a single port or
 *   for all ports of the host. The configuration file of the driver contains the values with which it is loaded.
 * - A trunk combines two or four links of an adapter into one port with a higher speed.
 * - A transceiver is the module between the port and its cable. It stores its own data, such as its serial number, and
 *   measures the light of the link.
 *
 * RmHost.h explains the parameters `host` and `port`.
 */
#ifndef RM_PARAMS_H
#define RM_PARAMS_H

#include "RmTypes.h"

/* A firmware parameter. RM_GetFwParams() explains the names. */
typedef struct RM_FwParam {
    char name[24];
    int32_t minimum;
    int32_t maximum;
    int32_t defaultValue;
    int32_t value;
    uint32_t activation; /* what makes a change take effect, a value of RM_ParamActivation */
    int32_t status;      /* only for ports of this host: RM_STATUS_OK if `value` has been read, or else the reason */
    char text[80];       /* not used */
} RM_FwParam;

static_assert(sizeof(RM_FwParam) == 128, "travels between hosts");

/* The type of the driver, as RM_GetDriverType() reports it. Numbers in names are versions of the driver. This host has
 * LINUX_UP_TO_7 or LINUX_FROM_8. Remote hosts can report other types, also ones that are not in this list. */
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

/* A setting of the driver: its limits, its value, and how it can be changed. */
typedef struct RM_DriverParam {
    char name[32];
    uint32_t low;  /* the smallest value that is allowed */
    uint32_t high; /* the largest value that is allowed */
    uint32_t defaultValue;
    /* The present value. But RM_GetDriverParamsGlobal() reads the value that the driver will have when it is loaded the
     * next time. */
    uint32_t current;
    uint16_t flags;      /* flags of RM_ParamFlag */
    uint16_t activation; /* a value of RM_ParamActivation */
    char help[80];       /* a short explanation for users */
} RM_DriverParam;

static_assert(sizeof(RM_DriverParam) == 132, "travels between hosts");

/* Flags of a driver parameter. */
enum RM_ParamFlag {
    PARAM_OFFERED = 0x1,  /* users may change it */
    PARAM_EXCLUDED = 0x2, /* the adapter does not have the parameter */
    PARAM_PER_PORT = 0x4, /* each port has its own value of the parameter */
    PARAM_GLOBAL = 0x8,   /* RM_GetDriverParamsGlobal() lists the parameter */
};

/* What makes a changed parameter of the firmware or of the driver take effect. The functions that read parameters can
 * return the new value before that. So remember after a change what is still needed. */
enum RM_ParamActivation {
    PARAM_ACTIVATION_UNKNOWN = 0,
    PARAM_AT_ONCE = 1,
    PARAM_AFTER_REBOOT = 3, /* after a restart of the host */
    PARAM_AFTER_RELOAD = 4, /* after the driver has been loaded again */
    PARAM_AFTER_RESET = 5,  /* after a reset of the port (see RM_ResetHBA()) */
};

/* Flags of RM_SetDriverParam(). */
enum RM_SetParamFlag {
    SET_PARAM_PERMANENT = 0x1, /* also changes the configuration file of the driver */
    SET_PARAM_GLOBAL = 0x2,    /* changes all ports of the host */
};

/* A capacity that is sufficient for every list of driver parameters. */
#define MAX_DRIVER_PARAMS 160

/* ---- Trunks ---- */

/* How many links a trunk of the adapter has. */
enum RM_TrunkMode { TRUNK_NONE = 0, TRUNK_TWO_LINKS = 1, TRUNK_FOUR_LINKS = 2 };
#define TRUNK_INFO_WITH_LINK_MAP 2 /* a value of the field `version` of RM_TRUNK_INFO */
#define TRUNK_MAX_LINKS 4          /* the largest number of links in a trunk */

/* A trunk: several links of an adapter that work as one port. */
typedef struct RM_TrunkEntry {
    uint8_t links; /* bits 0 to 3: links 0 to 3 belong to the trunk; bits 4 to 7: links 0 to 3 are up */
    uint8_t reserved;
    uint16_t speed; /* a code; mapTrunkSpeed() converts it to Gbit/s */
} RM_TrunkEntry;

/* The trunks of an adapter. */
typedef struct RM_TRUNK_INFO {
    uint32_t version;             /* before the call, set TRUNK_INFO_WITH_LINK_MAP to read `linkMap`, or else 0 */
    uint32_t portCount;           /* number of ports of the adapter */
    uint32_t linkCount;           /* number of links of the adapter */
    uint32_t trunkMode;           /* the RM_TrunkMode that is in force */
    uint32_t configuredTrunkMode; /* the RM_TrunkMode after the next reset */
    uint32_t inSync;              /* 1 if both modes are the same */
    uint32_t trunkCount;          /* number of valid entries in `trunks` */
    RM_TrunkEntry trunks[4];      /* entry 0 is the trunk of the adapter's first port in RM_GetAllNodeAddr() */
    /* The numbers of each trunk's links. They are not always reported, so use the field `links` instead. */
    uint8_t linkMap[4][4];
    uint8_t reserved[16];
} RM_TRUNK_INFO;

static_assert(sizeof(RM_TRUNK_INFO) == 76, "travels between hosts");

/* ---- Transceivers ---- */

/* The most important data of a transceiver, decoded from its pages. SFF-8472 and SFF-8636 explain the codes. */
typedef struct RM_SFF_SUMMARY {
    uint8_t SerialIdValid;    /* 1: the fields from Identifier to Wavelength are filled in */
    uint8_t DiagnosticsValid; /* 1: the fields from Temperature to RxPower are filled in */
    uint8_t VendorValid;      /* 1: the fields from VendorOui to DateCode are filled in */
    uint8_t Qsfp;             /* 1 if the transceiver is a QSFP, which has four lanes */
    uint8_t Identifier;
    uint8_t ExtIdentifier;
    uint8_t Connector;
    uint8_t FcSpeeds;    /* byte 10 of page A0, a bit for each Fibre Channel speed; not filled in for a QSFP */
    uint16_t Wavelength; /* in nm */
    uint8_t reserved[2];
    float Temperature;    /* in degrees Celsius */
    float Vcc;            /* in V */
    float TxBiasCurrent;  /* in mA */
    float TxPower;        /* in mW; not filled in for a QSFP */
    float RxPower;        /* in mW */
    uint8_t VendorOui[3]; /* company id of the manufacturer */
    uint8_t reserved2;
    char VendorName[18];
    char VendorPN[18]; /* part number */
    char VendorRev[6];
    char VendorSN[18]; /* serial number */
    char DateCode[9];  /* date of manufacture: year, month and day, two digits each */
    uint8_t reserved3[259];
} RM_SFF_SUMMARY;

#define SFF_PAGE_SIZE 256
#define SFF_DATA_VERSION 2

/* The data of a transceiver. The pages have the layout of SFF-8472 or SFF-8636 (QSFP), but the wavelength, the
 * thresholds and the measured values are in host byte order. */
typedef struct RM_SFF_DATA {
    uint32_t version; /* SFF_DATA_VERSION after the call */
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

/* The data of all transceivers of a trunk. Only the first `laneCount` elements of `lanes` are used. */
typedef struct RM_TRUNKED_SFF_DATA {
    uint32_t laneCount; /* number of links in the trunk; you must set it before RM_GetTrunkedSffData() */
    RM_SFF_DATA lanes[TRUNK_MAX_LINKS];
} RM_TRUNKED_SFF_DATA;

/* The priority of a port, and the priority levels that the fabric offers to it, as RM_GetPriorityLevelList() reads them
 * (see RmServices.h). */
typedef struct _RM_PRIORITY_LEVEL_LIST {
    uint32_t driverValue; /* the priority: the driver parameter VOzudPriority, or 0 if the driver does not have it */
    uint32_t levelCount;  /* number of valid entries in `levels` */
    uint8_t reserved[8];
    uint16_t levels[3]; /* each level is a range of priorities: the two bytes are its limits */
    uint8_t reserved2[2];
} _RM_PRIORITY_LEVEL_LIST;

static_assert(offsetof(_RM_PRIORITY_LEVEL_LIST, levels) == 16, "travels between hosts");

/* ---- Firmware parameters ---- */

/**
 * Reads the firmware parameters of a port. These are settings that the adapter stores. RM_SetFwParam() changes them.
 *
 * The list contains these parameters. The capabilities in brackets show whether a port has them:
 * - FA-PWWN (FEATURE_FA_PWWN_SUPPORTED): 1 if the fabric assigns the WWPN of the port.
 * - 16G-FEC (FEATURE_FEC_ENABLE): 1 if forward error correction is on.
 * - DYNAMIC-DPORT (FEATURE_DYNAMIC_DPORT_SUPPORTED): 1 if the switch controls D_Port tests (see RM_DiagDPortTest()).
 * - CGN-MODE (FEATURE_CONGESTION_PARAM_SUPPORTED): congestion management is off (0), on (1), or only monitors (2).
 * - CGN-DRV-RESPONSE, CGN-ACR, CGN-BS, CGN-BW: details of congestion management. Only the documentation of the adapter
 *   explains them. Without it, do not change them.
 * - TOPOLOGY, only if the port has it: 2 is a loop, 3 is point to point, 0 and 1 let the port choose. The driver
 *   parameter topology has other values (see its `help`). Set both to the same topology, because only the documentation
 *   of the driver says which of them counts.
 *
 * For a remote host, this call can need a login with RM_AuthenticateUser(), although it changes nothing.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param params Receives the parameters. Set the records to zero before the call. For a port of this host, use a value
 *        only if the `status` of its record is RM_STATUS_OK. A remote host does not send `status`, and a value that it
 *        could not read is usually 0. So use a value of a remote port only if RM_GetHBAFeature() reads 1 for the
 *        capability of the parameter. Before you save a 0 to restore it later, read it a second time, and check that
 *        RM_GetHBAAttributes() returns RM_STATUS_OK: an adapter that is too hot does not report its parameters.
 * @param count Before the call, the capacity of `params`, at least 9. After the call, the number of parameters.
 * @return RM_STATUS_OK if the list is complete, also if some or all values could not be read (see `status`);
 *         RM_STATUS_ERROR_BUFFER_TOO_SMALL if the capacity is too small. `count` is then the capacity that is needed;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetFwParams(HBA_NAME host, HBA_NAME port, RM_FwParam* params, uint32_t* count);

/** Reads the firmware parameters of a port of this host, like RM_GetFwParams(). */
RM_API RM_STATUS LRM_GetFwParams(HBA_NAME port, RM_FwParam* params, uint32_t* count);

/**
 * Changes a firmware parameter of a port. Firmware parameters are settings that the adapter stores.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param param Before the call, set `name` and `value`. RM_GetFwParams() lists the names and explains the values. Check
 *        the limits yourself: for FA-PWWN, 16G-FEC and DYNAMIC-DPORT, the call accepts 2 to 255, and sets 1. After the
 *        call, `activation` says what makes the change take effect (see RM_ParamActivation). Only CGN-MODE, the mode of
 *        congestion management, has other values here than RM_GetFwParams() reads. The list shows both:
 *        - 0: off. RM_GetFwParams() also reads 0. CGN-DRV-RESPONSE and CGN-ACR keep their last values.
 *        - 1: the adapter reacts to congestion. RM_GetFwParams() reads 1, and 0 for CGN-DRV-RESPONSE.
 *        - 2, 3 and 4: the driver reacts, too, least with 2 and most with 4. RM_GetFwParams() reads 1, also for
 *          CGN-DRV-RESPONSE, and 0, 1 or 2 for CGN-ACR.
 *        - 5: congestion is only monitored. RM_GetFwParams() reads 2.
 * @return RM_STATUS_OK if the parameter has been changed;
 *         RM_STATUS_ERROR_PARAM_VALUE or RM_STATUS_ERROR_INVALID_ARG if the value is not allowed, or if no parameter
 *         has this name;
 *         RM_STATUS_ERROR_SAME_VALUES, or 122 from a remote host, if DYNAMIC-DPORT already has this value;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port does not have the parameter. CGN-DRV-RESPONSE and CGN-ACR
 *         cannot be changed on any port;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_SetFwParam(HBA_NAME host, HBA_NAME port, RM_FwParam* param);

/**
 * Changes a firmware parameter of a port of this host, like RM_SetFwParam().
 *
 * @param param Before the call, set `name` and `value`. LRM_GetFwParams() lists the names with their limits, and
 *        RM_SetFwParam() explains the values of CGN-MODE. After the call, `activation` says what makes the change take
 *        effect.
 */
RM_API RM_STATUS LRM_SetFwParam(HBA_NAME port, RM_FwParam* param);

/**
 * Reads the statistics of congestion management for a port of this host.
 *
 * @param host Pass all zeros, because only ports of this host are supported.
 * @param port WWPN of the port.
 * @param buffer Receives 48 bytes, which contain four counters. Each counter is a little-endian number of 32 bits.
 *        Their names suggest that they count the notifications that a Fibre Channel fabric sends (FPIN), of these
 *        kinds:
 *        - CGN-STAT-CN at offset 8: congestion.
 *        - CGN-STAT-PN at offset 12: peer congestion.
 *        - CGN-STAT-LI at offset 16: link integrity.
 *        - CGN-STAT-DN at offset 20: delivery.
 * @param size Before the call, the size of `buffer` in bytes, at least 48. After a successful call, it is unchanged.
 * @param mode Pass 0 to read the statistics. Do not use other values: they send requests to the driver whose effect is
 *        not documented.
 * @return RM_STATUS_OK if the statistics have been read;
 *         RM_STATUS_ERROR_BUFFER_TOO_SMALL if the buffer is too small. `size` is then the size that is needed;
 *         RM_STATUS_ERROR_NO_CONGESTION_STATISTICS if the driver does not have these statistics;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port does not support congestion management;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port does not belong to this host;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetCongestStats(HBA_NAME host, HBA_NAME port, void* buffer, uint32_t* size, uint8_t mode);

/** Reads the four counters of congestion management for a port of this host, like RM_GetCongestStats(). */
RM_API RM_STATUS LRM_GetCongestStats(HBA_NAME port, void* buffer, uint32_t* size, uint8_t mode);

/* ---- Driver parameters ---- */

/**
 * Lists the driver parameters of which each port has its own value, and reads the values of this port.
 * RM_SetDriverParam() changes them. If `activation` is PARAM_AFTER_REBOOT or PARAM_AFTER_RELOAD, most drivers can only
 * change the parameter for all ports of the host together.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param params Receives the parameters. For a remote host, enable-auth is missing: no function reads its value.
 * @param count Before the call, the capacity. MAX_DRIVER_PARAMS is always sufficient. After the call, the number of
 *        parameters.
 * @return RM_STATUS_OK if the list is complete;
 *         RM_STATUS_ERROR_BUFFER_TOO_SMALL if the capacity is too small. `count` is then the capacity that is needed;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port does not have driver parameters;
 *         RM_STATUS_ERROR_PARAM_IOCTL_GET if the driver does not report its parameters;
 *         RM_STATUS_ERROR_DRIVER_TYPE if another operation or a diagnostic test is using the port;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetDriverParams(HBA_NAME host, HBA_NAME port, RM_DriverParam* params, uint32_t* count);

/**
 * Lists the driver parameters of a port of this host, and reads their values, like RM_GetDriverParams().
 *
 * @param count Before the call, the capacity of `params`. MAX_DRIVER_PARAMS is always sufficient. After the call, the
 *        number of parameters.
 */
RM_API RM_STATUS LRM_GetDriverParams(HBA_NAME port, RM_DriverParam* params, uint32_t* count);

/**
 * Lists driver parameters that can be changed for all ports of a host together. The values are those with which the
 * driver will be loaded the next time, unless another file in /etc/modprobe.d also sets them.
 *
 * The list can lack the saved values of enable-auth and VOzudPriority. With a Linux driver before version 8, a port can
 * also have a saved value of its own, which replaces the listed one. RM_SetDriverParam() names the file that contains
 * all saved values.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of any port of the host. The list leaves out parameters that the adapter of this port does not have.
 * @param params Receives the parameters.
 * @param count Before the call, the capacity. MAX_DRIVER_PARAMS is always sufficient. After the call, the number of
 *        parameters.
 * @return RM_STATUS_OK if the list is complete;
 *         RM_STATUS_ERROR_BUFFER_TOO_SMALL if the capacity is too small. `count` is then the capacity that is needed;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port does not have driver parameters;
 *         RM_STATUS_ERROR_PARAM_IOCTL_GET if the driver does not report its parameters;
 *         RM_STATUS_ERROR_PARAM_FILE_OPEN if the configuration file of the driver exists, but cannot be read;
 *         RM_STATUS_ERROR_DRIVER_TYPE if another operation or a diagnostic test is using the port;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetDriverParamsGlobal(HBA_NAME host, HBA_NAME port, RM_DriverParam* params, uint32_t* count);

/**
 * Lists the driver parameters that can be changed for all ports of this host together, like RM_GetDriverParamsGlobal().
 * `port` can be any port of this host.
 *
 * @param count Before the call, the capacity of `params`. MAX_DRIVER_PARAMS is always sufficient. After the call, the
 *        number of parameters.
 */
RM_API RM_STATUS LRM_GetDriverParamsGlobal(HBA_NAME port, RM_DriverParam* params, uint32_t* count);

/**
 * Changes a driver parameter of a port, or of all ports of the host.
 *
 * A permanent change is written to a file of the running system. For Linux drivers before version 8, this is
 * /etc/frfc.conf.
 *
 * For drivers from version 8 on, it is /etc/modprobe.d/riz-frfc.conf or /etc/modprobe.conf. The initial ramdisk can
 * contain a copy of this file. So the call also starts a script that builds the ramdisk again, if this script is
 * installed (see docs/installing.md). No function reports its end. If the host restarts earlier, or has no such script,
 * the old value can come back. The file does not contain default values. So if a new version of the driver has another
 * default, set the value again.
 *
 * If a change of all ports fails, some of them can already have the new value.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port. With SET_PARAM_GLOBAL, any port of the host that has the parameter will do.
 * @param request The name and the new value, as in "nodev-tmo=30" or "nodev-tmo=0x1e" (with a small x). Text after the
 *        number is ignored: "nodev-tmo=3O" sets 3. The names and their limits are in the list of RM_GetDriverParams().
 *        With SET_PARAM_GLOBAL, you can also change the parameters in the list of RM_GetDriverParamsGlobal().
 * @param flags Which ports are changed, and for how long:
 *        - 0 changes only `port`, until the driver is loaded again.
 *        - SET_PARAM_GLOBAL changes all ports of the host, until the driver is loaded again.
 *        - SET_PARAM_GLOBAL | SET_PARAM_PERMANENT changes all ports of the host, and keeps the change.
 *        - SET_PARAM_PERMANENT changes only `port`, and keeps the change. Only drivers before version 8 support it.
 * @return RM_STATUS_OK if the parameter has been changed. A permanent change can need a restart: see `activation` in
 *         RM_GetDriverParamsGlobal();
 *         RM_STATUS_ERROR_PARAM_NAME if the port does not have the parameter;
 *         RM_STATUS_ERROR_PARAM_VALUE if `request` is null, or its value does not begin with a 32-bit number;
 *         RM_STATUS_ERROR_PARAM_RANGE if the value is outside its limits;
 *         RM_STATUS_ERROR_PARAM_NOT_DYNAMIC if the parameter cannot be changed while the driver is loaded: its
 *         `activation` is PARAM_AFTER_REBOOT or PARAM_AFTER_RELOAD. Use SET_PARAM_GLOBAL | SET_PARAM_PERMANENT;
 *         RM_STATUS_ERROR_PARAM_IOCTL_SET if the driver refuses the change;
 *         RM_STATUS_ERROR_PARAM_FILE_OPEN or RM_STATUS_ERROR_PARAM_FILE_WRITE if the configuration file of the driver
 *         cannot be changed;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the driver does not support these flags;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port does not have driver parameters;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_SetDriverParam(HBA_NAME host, HBA_NAME port, const char* request, int flags);

/**
 * Changes a driver parameter of one port or of all ports of this host, like RM_SetDriverParam().
 *
 * @param request The name and the new value, as in "nodev-tmo=30".
 * @param flags 0 changes only `port`, and SET_PARAM_GLOBAL all ports, until the driver is loaded again.
 *        SET_PARAM_GLOBAL | SET_PARAM_PERMANENT changes all ports, and keeps the change.
 */
RM_API RM_STATUS LRM_SetDriverParam(HBA_NAME port, const char* request, int flags);

/* ---- Trunks ---- */

/**
 * Changes how the links of an adapter are combined into trunks. Each trunk works as one port. The change takes effect
 * after the next reset of the adapter (see RM_ResetHBA()).
 *
 * This reset can change the links of all ports of the adapter, so first stop the disk traffic of all these ports. With
 * TRUNK_FOUR_LINKS, the first port gets all links, and the other ports have none.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of any port of the adapter.
 * @param mode TRUNK_NONE, TRUNK_TWO_LINKS or TRUNK_FOUR_LINKS: how many links each trunk has.
 * @return RM_STATUS_OK if the adapter has stored the new mode;
 *         RM_STATUS_ERROR_TRUNKING_SAME_MODE, or another code from a remote host, if this mode is already set;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the adapter belongs to a family without trunks;
 *         RM_STATUS_ERROR_FW_NOT_SUPPORTED if the firmware does not support trunks;
 *         RM_STATUS_ERROR_HW_NOT_SUPPORTED if the adapter does not support this mode;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_SetTrunkMode(HBA_NAME host, HBA_NAME port, int mode);

/**
 * Changes how the links of an adapter of this host are combined into trunks, like RM_SetTrunkMode().
 *
 * @param mode TRUNK_NONE, TRUNK_TWO_LINKS or TRUNK_FOUR_LINKS: how many links each trunk has.
 */
RM_API RM_STATUS LRM_SetTrunkMode(HBA_NAME port, int mode);

/**
 * Reads the trunks of an adapter. A trunk combines several links of an adapter into one port.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of any port of the adapter.
 * @param info Receives the trunks. If the adapter has none, `trunkMode` is TRUNK_NONE, and `trunkCount` is 0. Before
 *        the call, set `version` to TRUNK_INFO_WITH_LINK_MAP to read also which links each port has (`linkMap`), or to
 *        0 to read only the other fields.
 * @return RM_STATUS_OK if the trunks have been read, also if the adapter has none;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the adapter belongs to a family without trunks;
 *         RM_STATUS_ERROR_FW_NOT_SUPPORTED if the firmware does not support trunks;
 *         RM_STATUS_ERROR if the state of the links cannot be read;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetTrunkInfo(HBA_NAME host, HBA_NAME port, RM_TRUNK_INFO* info);

/**
 * Reads the trunks of an adapter of this host, like RM_GetTrunkInfo().
 *
 * @param info Receives the trunks. Before the call, set `version` to TRUNK_INFO_WITH_LINK_MAP to read also `linkMap`,
 *        or else to 0.
 */
RM_API RM_STATUS LRM_GetTrunkInfo(HBA_NAME port, RM_TRUNK_INFO* info);

/**
 * Converts the speed of a trunk to Gbit/s.
 *
 * @param code The field `speed` of an RM_TrunkEntry.
 * @return The speed in Gbit/s, or 0 if the code is unknown.
 */
RM_API uint32_t mapTrunkSpeed(uint32_t code);

/* ---- Transceivers ---- */

/**
 * Reads the data of a port's transceiver, for example its serial number and its temperature. The transceiver is the
 * module between the port and its cable.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param data Receives the data. Set the record to zero before the call, because fields whose data cannot be read are
 *        unchanged. The flags `SerialIdValid`, `DiagnosticsValid` and `VendorValid` in `summary` say which data are
 *        valid.
 * @param size The size of `data` in bytes, at least sizeof(RM_SFF_DATA). Set it before each call, because the call can
 *        change it.
 * @return RM_STATUS_OK if data have been read;
 *         RM_STATUS_ERROR_TRUNKING_ENABLED if the port is a trunk. Use RM_GetTrunkedSffData();
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port does not report data of its transceiver;
 *         RM_STATUS_ERROR_SMALL_BUFFER if `size` is too small for a local port;
 *         RM_STATUS_ERROR if the data cannot be read, for example because the port has no transceiver, or because the
 *         remote host does not reply (see RM_QueryHBA());
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetSffData(HBA_NAME host, HBA_NAME port, RM_SFF_DATA* data, uint32_t* size);

/**
 * Reads the data of the transceiver in a port of this host, like RM_GetSffData().
 *
 * @param data Receives the data. Set the record to zero before the call.
 * @param size The size of `data` in bytes, at least sizeof(RM_SFF_DATA). Set it before each call, because the call can
 *        change it.
 */
RM_API RM_STATUS LRM_GetSffData(HBA_NAME port, RM_SFF_DATA* data, uint32_t* size);

/**
 * Reads the data of the transceivers of a port that is a trunk: one for each link. Call this function only if
 * RM_GetSffData() returns RM_STATUS_ERROR_TRUNKING_ENABLED. Otherwise, you can get the data of another port.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param trunk The record that RM_GetTrunkInfo() has filled for this port. It describes all trunks of the adapter, but
 *        the call reads only the trunk of `port`.
 * @param data Receives the data: one record in `lanes` for each link of the trunk. Before the call, set `laneCount` to
 *        the number of these links: 2 if `trunkMode` of `trunk` is TRUNK_TWO_LINKS, and 4 if it is TRUNK_FOUR_LINKS.
 *        The record of a transceiver that does not exist or cannot be read is zero after the call.
 * @param size Before the call, the size of `data` in bytes, which is sizeof(RM_TRUNKED_SFF_DATA). After the call, it
 *        has no meaning.
 * @return RM_STATUS_OK if the data of at least one transceiver have been read;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port does not report data of its transceivers;
 *         RM_STATUS_ERROR if no transceiver can be read, or if the adapter does not report which links belong to the
 *         port;
 *         RM_STATUS_ERROR_INVALID_ARG if `laneCount` is 0 or larger than TRUNK_MAX_LINKS;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetTrunkedSffData(HBA_NAME host, HBA_NAME port, const RM_TRUNK_INFO* trunk,
                                      RM_TRUNKED_SFF_DATA* data, uint32_t* size);

/** Reads the data of the transceivers of a trunk of this host, like RM_GetTrunkedSffData(). */
RM_API RM_STATUS LRM_GetTrunkedSffData(HBA_NAME port, const RM_TRUNK_INFO* trunk, RM_TRUNKED_SFF_DATA* data,
                                       uint32_t* size);

/**
 * Reads which type of flash memory chip an adapter of this host has.
 *
 * @param host Pass all zeros, because only ports of this host are supported.
 * @param port WWPN of the port.
 * @param id Receives the id of the type, from 0 to 255. The manufacturer of the adapter defines the ids.
 * @return RM_STATUS_OK if the id has been read;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port does not belong to this host;
 *         another status code if the adapter does not report the id;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetFlashPart(HBA_NAME host, HBA_NAME port, int32_t* id);

/** Reads which type of flash memory chip an adapter of this host has, like RM_GetFlashPart(). */
RM_API RM_STATUS LRM_GetFlashPart(HBA_NAME port, int32_t* id);

#endif
