/**
 * @file
 * The converged FCoE chip that one family of Fibre Channel adapters has, and consoles for maintenance. Some records of
 * the chip are declared in RmCna.h.
 *
 * Parameters that the functions share:
 * - `host` is the address of a host (see RmHost.h). All zeros mean this host.
 * - `port` is the WWPN of a port. A port of this host is found by its WWPN alone, whatever `host` is.
 */
#ifndef RM_CHIP_H
#define RM_CHIP_H

#include "RmCna.h"

/* ---- Parameters ---- */

/* Kinds of firmware that the chip can run. */
#define ZOZOVI_FW_OPERATIONAL 0xABCD0001u
#define ZOZOVI_FW_GOLDEN 0xABCD0002u
#define ZOZOVI_FW_DIAGNOSTIC 0xABCD0003u

/* Parameters of the chip and of one port. Fields with "Current" in their name hold the values that are in force. The
 * fields that begin with "Config" hold the stored values. */
typedef struct ZozoviParams {
    uint32_t FwVersion; /* the highest byte is the major number or the letter 'n'; 0 in the first generation */
    uint32_t ResetStatus;
    uint32_t MaintStatus; /* 0 in normal mode, 1 in maintenance mode */
    uint32_t FwType;      /* one of the ZOZOVI_FW constants */
    uint32_t DcxPresent;
    uint32_t LogConfigSize;
    uint32_t PanicLogSize;
    uint32_t FcoeFormatSupported;
    uint32_t ConfigPauseType;   /* 1 is the standard pause; other values pause by priority */
    uint32_t ConfigPPPPriority; /* one bit for each priority */
    uint32_t ConfigFCoEPriority;
    uint32_t ConfigUifPortType; /* 1 is an access port; other values are a trunk port */
    uint32_t FcoeFormat;
    uint32_t CurrentPauseType;
    uint32_t CurrentPPPPriority;
    uint32_t CurrentFCoEPriority;
    uint32_t CurrentUifPortType;
    uint32_t FcoeFormatCurrent;
} ZozoviParams;

static_assert(sizeof(ZozoviParams) == 72, "travels between hosts");

enum RM_ZozoviParam {
    ZOZOVI_PAUSE_TYPE = 1,
    ZOZOVI_PPP_PRIORITY = 2,
    ZOZOVI_FCOE_PRIORITY = 3,
    ZOZOVI_PORT_TYPE = 4,
    ZOZOVI_FCOE_FORMAT = 5,
    ZOZOVI_PFC_FLAG = 6
};

/**
 * Reads the parameters of the FCoE chip.
 *
 * @return RM_STATUS_OK if the parameters have been read;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the adapter does not have the chip;
 *         RM_STATUS_ERROR if the chip reports a failure, or if another operation is using the port;
 *         RM_STATUS_ERROR_INVALID_ARG if `params` is null;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetZozoviParams(HBA_NAME host, HBA_NAME port, ZozoviParams* params);

/** Like RM_GetZozoviParams(), for a port of this host. */
RM_API RM_STATUS LRM_GetZozoviParams(HBA_NAME port, ZozoviParams* params);

/**
 * Changes one parameter of the FCoE chip.
 *
 * @param parameter A value of RM_ZozoviParam.
 * @param value The new value. For its meaning, see the field of ZozoviParams. The library does not check it.
 * @return RM_STATUS_OK if the parameter has been changed;
 *         RM_STATUS_ERROR_PARAM_VALUE if `parameter` is unknown;
 *         RM_STATUS_ERROR_HW_NOT_SUPPORTED if `parameter` is ZOZOVI_PFC_FLAG, and the chip runs firmware of the first
 *         generation;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the adapter does not have the chip;
 *         RM_STATUS_ERROR if the chip reports a failure, or if another operation is using the port;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_SetZozoviParam(HBA_NAME host, HBA_NAME port, uint32_t parameter, uint32_t value);

/** Like RM_SetZozoviParam(), for a port of this host. */
RM_API RM_STATUS LRM_SetZozoviParam(HBA_NAME port, uint32_t parameter, uint32_t value);

/* ---- DCB and FIP. Firmware of the first generation does not support these functions. ---- */

/* The largest capacity of a list of FCoE forwarders. */
#define RM_CHIP_MOST_FCFS 128

/**
 * Reads the PFC flag and the DCBX mode of the FCoE chip.
 *
 * @return RM_STATUS_OK if the values have been read;
 *         RM_STATUS_ERROR_HW_NOT_SUPPORTED if the chip runs firmware of the first generation;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the adapter does not have the chip;
 *         RM_STATUS_ERROR if the chip reports a failure, or if another operation is using the port;
 *         RM_STATUS_ERROR_INVALID_ARG if the pointer to the record is null;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_CEE_GetAddlParams(HBA_NAME host, HBA_NAME port, RM_CEE_ADDL_PARAMS* params);

/** Like RM_CEE_GetAddlParams(), for a port of this host. */
RM_API RM_STATUS LRM_CEE_GetAddlParams(HBA_NAME port, RM_CEE_ADDL_PARAMS* params);

/**
 * Reads the priority groups of the FCoE chip, and the share of the bandwidth that each group has.
 *
 * @return The status codes of RM_CEE_GetAddlParams().
 */
RM_API RM_STATUS RM_GetEtsPgInfo(HBA_NAME host, HBA_NAME port, RM_ETS_PG_INFO* info);

/** Like RM_GetEtsPgInfo(), for a port of this host. */
RM_API RM_STATUS LRM_GetEtsPgInfo(HBA_NAME port, RM_ETS_PG_INFO* info);

/**
 * Changes the priority groups of the FCoE chip.
 *
 * @param groups Must contain three groups. The sum of their bandwidths must be 100 percent, and no priority may belong
 *        to all three groups.
 * @return The status codes of RM_CEE_GetAddlParams(). RM_STATUS_ERROR_INVALID_ARG also means that the groups are not
 *         valid.
 */
RM_API RM_STATUS RM_SetEtsPgInfo(HBA_NAME host, HBA_NAME port, const RM_ETS_PG* groups);

/** Like RM_SetEtsPgInfo(), for a port of this host. */
RM_API RM_STATUS LRM_SetEtsPgInfo(HBA_NAME port, const RM_ETS_PG* groups);

/**
 * Reads the FIP settings of a port of the FCoE chip.
 *
 * @return The status codes of RM_CEE_GetAddlParams().
 */
RM_API RM_STATUS RM_GetFcoeFipParams(HBA_NAME host, HBA_NAME port, RM_CHIP_FIP_PARAMS* params);

/** Like RM_GetFcoeFipParams(), for a port of this host. */
RM_API RM_STATUS LRM_GetFcoeFipParams(HBA_NAME port, RM_CHIP_FIP_PARAMS* params);

/**
 * Changes the FIP settings of a port of the FCoE chip.
 *
 * @param params The new settings. If an addressing mode is 0, the chip uses FPMA. The field `version` is ignored.
 * @return The status codes of RM_CEE_GetAddlParams().
 */
RM_API RM_STATUS RM_SetFcoeFipParams(HBA_NAME host, HBA_NAME port, const RM_CHIP_FIP_PARAMS* params);

/** Like RM_SetFcoeFipParams(), for a port of this host. */
RM_API RM_STATUS LRM_SetFcoeFipParams(HBA_NAME port, const RM_CHIP_FIP_PARAMS* params);

/**
 * Lists the FCoE forwarders that a port of the FCoE chip has found.
 *
 * @param list `count` is the capacity before the call, from 1 to RM_CHIP_MOST_FCFS, and the number of forwarders after
 *        it.
 * @return The status codes of RM_CEE_GetAddlParams(), and also:
 *         RM_STATUS_ERROR_MORE_DATA if the list is too small. `count` is then the capacity that is needed;
 *         RM_STATUS_ERROR_INVALID_ARG if the capacity is outside its limits.
 */
RM_API RM_STATUS RM_GetFcfList(HBA_NAME host, HBA_NAME port, RM_CHIP_FCF_LIST* list);

/** Like RM_GetFcfList(), for a port of this host. The capacity has no limits. */
RM_API RM_STATUS LRM_GetFcfList(HBA_NAME port, RM_CHIP_FCF_LIST* list);

/* ---- Firmware ---- */

/**
 * Downloads firmware to the FCoE chip, and waits until the chip runs it.
 *
 * After the download, the call waits up to 30 seconds for a port of this host, and up to 2 minutes for a port of a
 * remote host.
 *
 * @param file The name of a file in the firmware repository of the port's host (see RmFirmware.h).
 * @param flags 0, or DOWNLOAD_NO_WAIT to return without waiting for the chip.
 * @return RM_STATUS_OK if the chip runs the new firmware;
 *         RM_STATUS_ERROR_CHECKSUM if the file is damaged;
 *         RM_STATUS_ERROR_OPENING_RESOURCE if the file cannot be opened;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the adapter does not have the chip;
 *         RM_STATUS_ERROR after any other failure;
 *         with DOWNLOAD_NO_WAIT, the status codes of RM_ZozoviDownloadUNIX().
 */
RM_API RM_STATUS RM_ZozoviDownloadA(HBA_NAME host, HBA_NAME port, const char* file, uint32_t flags);

/** Like RM_ZozoviDownloadA(). */
RM_API RM_STATUS RM_ZozoviDownloadW(HBA_NAME host, HBA_NAME port, const char* file, uint32_t flags);

/**
 * Downloads firmware to the FCoE chip of a port of this host, and does not wait until the chip runs it.
 *
 * @param path The path of the file, which can be in any directory.
 * @param flags Has no effect.
 * @return RM_STATUS_OK if the firmware has been written, and the chip has been reset;
 *         400 if the file cannot be opened, and 401 to 409 if it is damaged. The names that RmStatus.h gives to these
 *         numbers do not apply here;
 *         RM_STATUS_ERROR_HBA_BUSY if another operation is using a port of the adapter;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the adapter does not have the chip, or if this host does not have the
 *         port;
 *         RM_STATUS_ERROR if the chip reports a failure.
 */
RM_API RM_STATUS LRM_ZozoviDownloadW(HBA_NAME port, const char* path, uint32_t flags);

/* ---- Consoles for maintenance. They print to the standard output of the process that runs the command. ---- */

/**
 * Runs a command of the maintenance console of the FCoE chip.
 *
 * A port of a remote host runs the command on that host, which receives only the number of the command. The remote host
 * accepts it without a login, even under secure management.
 *
 * Commands that change the chip:
 * - 1 resets it, and 2 resets it to its golden image.
 * - 3 switches to maintenance mode, and 4 to normal mode.
 * - 6 writes `count` words of memory at `address`, at most 4: `value1` to `value4`.
 * - 7 sets the FRU data. `address` and `count` are the high and the low word of the first MAC address, `value1` and
 *   `value2` those of the second one, and `value3` holds the flags.
 * - 8 sets the loopback mode of port `address` to `count`.
 * - 9 runs the diagnostics `address` times.
 * - 10 causes a panic.
 *
 * Commands that print data:
 * - 5 prints `count` words of memory from `address`, at most 1024.
 * - 21 prints the ASIC counters, 22 the configuration, 23 the diagnostic log, 24 the FRU data, and 25 the initial
 *   values.
 * - 26 prints the loopback mode of port `address`, 0 or 1.
 * - 27 prints the counters of the logical interface `address`, 0 to 3.
 * - 28 prints the table of logs, 29 the log `address` (99 prints all logs), and 30 the panic log.
 * - 31 prints the counters of port `address`, 0 to 5.
 * - 32 prints the data of the transceiver.
 *
 * @param test The number of the command.
 * @return RM_STATUS_OK if the command has succeeded;
 *         RM_STATUS_ERROR_INVALID_ARG if there is no such command;
 *         RM_STATUS_ERROR_INVALID_ARG or RM_STATUS_ERROR_PARAM_VALUE if an argument is outside its limits;
 *         RM_STATUS_ERROR if the chip reports a failure;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_ZozoviTest(HBA_NAME host, HBA_NAME port, uint32_t test, uint32_t address, uint32_t count,
                               uint32_t value1, uint32_t value2, uint32_t value3, uint32_t value4);

/** Like RM_ZozoviTest(), for a port of this host. */
RM_API RM_STATUS LRM_ZozoviTest(HBA_NAME port, uint32_t test, uint32_t address, uint32_t count, uint32_t value1,
                                uint32_t value2, uint32_t value3, uint32_t value4);

/**
 * Runs a command of the maintenance console of converged adapters. The command always runs on this host.
 *
 * @param host Has no effect.
 * @param port Has no effect. The arguments of the command name the adapter.
 * @param command The number of the command.
 * @param t1 The first argument of the command. `t2` to `t6` are the following arguments. Numbers are decimal, or
 *        hexadecimal after "0x". Null is the same as an empty text.
 * @return The status of the command, or RM_STATUS_ERROR_INVALID_ARG if there is no such command.
 */
RM_API RM_STATUS RM_MalTest(HBA_NAME host, HBA_NAME port, uint32_t command, const char* t1, const char* t2,
                            const char* t3, const char* t4, const char* t5, const char* t6);

/** Like RM_MalTest(), without a host. */
RM_API RM_STATUS LRM_MalTest(HBA_NAME port, uint32_t command, const char* t1, const char* t2, const char* t3,
                             const char* t4, const char* t5, const char* t6);

/**
 * Runs a command of the maintenance console of Direzov adapters. The command always runs on this host.
 *
 * - 1 prints the number of objects in the directory `t1` of the flash memory, and 4 lists them.
 * - 2 prints the size of the object `t1`.
 * - 3 lists the sizes and names of objects, and takes no argument.
 * - 5 copies the object `t1` to the file `t2`, and 6 writes the file `t2` to the object `t1`.
 * - 7 deletes the object `t1`.
 * - 8 forces a dump.
 * - 9 sets the diagnostic state of the link to the number `t1`.
 * - 10 starts a D_Port test with the number `t2` as its argument, and 11 prints the results.
 *
 * @param host Has no effect.
 * @param t3 Has no effect, like the parameters after it.
 * @return RM_STATUS_OK if the command has succeeded;
 *         RM_STATUS_ERROR_INVALID_ARG if there is no such command, or if an argument is not valid;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to another family of adapters;
 *         RM_STATUS_ERROR_WWN_FORMAT if this host does not have the port.
 */
RM_API RM_STATUS RM_DirezovTest(HBA_NAME host, HBA_NAME port, uint32_t command, const char* t1, const char* t2,
                                const char* t3, const char* t4, const char* t5, void* unused);

/** Like RM_DirezovTest(), without a host. */
RM_API RM_STATUS LRM_DirezovTest(HBA_NAME port, uint32_t command, const char* t1, const char* t2, const char* t3,
                                 const char* t4, const char* t5, void* unused);

#endif
