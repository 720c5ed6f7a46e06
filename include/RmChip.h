/**
 * @file
 * The FCoE chip of one family of Fibre Channel adapters, and consoles for maintenance. The chip connects both ports of
 * the adapter to an Ethernet network that also transports Fibre Channel (FCoE).
 *
 * Terms:
 * - PFC (priority flow control) pauses the traffic of single Ethernet priorities. The standard pause stops all traffic.
 * - DCBX is the protocol through which the chip and the switch agree on their settings.
 * - A priority group is a set of Ethernet priorities that share a part of the bandwidth.
 * - FIP is the protocol through which a port searches for FCoE forwarders, the switches that connect it to the Fibre
 *   Channel network. With FPMA, the forwarder assigns the MAC address of the port; with SPMA, the port has its own.
 * - The chip usually runs the operational image of its firmware. The golden image serves to repair it.
 *
 * If a port has no link, the functions for settings put the chip into maintenance mode while they read or write them.
 * This takes both ports of the adapter out of service. If the call fails, or if the program is killed during the call,
 * both can stay out of service. Then call RM_GetPortAttributes() for both ports, which brings them back.
 *
 * Most settings belong to one port. But FcoeFormat, the PFC flag and the priority groups apply to both ports.
 * A port of this host is found by its WWPN alone, whatever `host` is.
 *
 * The records for DCB and FIP are declared in RmCna.h.
 *
 * # Commands of RM_ZozoviTest()
 *
 * Each command has a number. The arguments `address`, `count` and `value1` to `value4` have different meanings for each
 * command. A word has 32 bits.
 *
 * Commands that change the chip:
 * - 1 restarts the chip with its operational image, and 2 with its golden image.
 * - 3 switches to maintenance mode, and 4 to normal mode.
 * - 6 writes `count` words to the memory at `address`, at most 4: `value1` to `value4`.
 * - 7 writes the FRU data, which are two MAC addresses and flags. `address` contains the first two bytes of the first
 *   MAC address, and `count` the other four. `value1` and `value2` contain the second MAC address in the same way.
 *   `value3` contains the flags, whose meaning only the chip defines.
 * - 8 sets the loopback mode of port `address`, 0 or 1, to `count`: 0 for off, 1 for on.
 * - 9 runs the diagnostics `address` times.
 * - 10 makes the firmware crash, for a test.
 *
 * Commands that print data:
 * - 5 prints `count` words of the memory from `address` on, at most 1024.
 * - 21 prints the ASIC counters, 22 the configuration, 23 the diagnostic log, 24 the FRU data (see command 7), and 25
 *   the version and the state of the firmware.
 * - 26 prints the loopback mode (see command 8) of port `address`, 0 or 1.
 * - 27 prints the counters of the logical interface `address`, 0 to 3.
 * - 28 prints the table of logs, 29 the log `address` (99 prints all logs), and 30 the panic log.
 * - 31 prints the counters of port `address`, 0 to 5: 0 to 3 are Ethernet ports, 4 and 5 are Fibre Channel ports.
 * - 32 prints the data of the transceiver.
 */
#ifndef RM_CHIP_H
#define RM_CHIP_H

#include "RmCna.h"

/* ---- Parameters ---- */

/* Kinds of firmware that the chip can run. */
#define ZOZOVI_FW_OPERATIONAL 0xABCD0001u
#define ZOZOVI_FW_GOLDEN 0xABCD0002u
#define ZOZOVI_FW_DIAGNOSTIC 0xABCD0003u

/* Parameters of the chip and of one port. The fields that begin with "Config" hold the stored values. Fields with
 * "Current" in their name hold the values that are in force. These come from the switch if DcxPresent is 1. Otherwise,
 * the chip decides when it begins to use a stored value.
 *
 * FwVersion is the version of the firmware, with one byte for each part. It has two forms, in which letters are ASCII
 * codes: 0x01026103 is version 1.2a3, and 0x6E010203 is version n1.2.3. The golden image has a version of its own, so
 * check FwType before you compare versions. If the highest byte is 0, the firmware belongs to the first generation. */
typedef struct ZozoviParams {
    uint32_t FwVersion;
    uint32_t ResetStatus;         /* the meaning of the values is not known */
    uint32_t MaintStatus;         /* 0 in normal mode, 1 in maintenance mode. Always 1 if the port has no link */
    uint32_t FwType;              /* one of the ZOZOVI_FW constants */
    uint32_t DcxPresent;          /* 1 if the chip takes its settings from the switch automatically, otherwise 0 */
    uint32_t LogConfigSize;       /* in bytes */
    uint32_t PanicLogSize;        /* in bytes */
    uint32_t FcoeFormatSupported; /* the formats of FCoE frames that the chip supports; the chip defines the values */
    uint32_t ConfigPauseType;     /* 1 for the standard pause, 2 for PFC */
    uint32_t ConfigPPPPriority;   /* the priorities that PFC can pause: bit n stands for priority n */
    uint32_t ConfigFCoEPriority;  /* the priority of FCoE frames, a number from 0 to 7 */
    uint32_t ConfigUifPortType;   /* the type of the Ethernet port: 1 for an access port, 2 for a trunk port */
    uint32_t FcoeFormat;          /* the stored format of FCoE frames; the chip defines the values */
    uint32_t CurrentPauseType;
    uint32_t CurrentPPPPriority;
    uint32_t CurrentFCoEPriority;
    uint32_t CurrentUifPortType;
    uint32_t FcoeFormatCurrent; /* the format of FCoE frames that is in force */
} ZozoviParams;

static_assert(sizeof(ZozoviParams) == 72, "travels between hosts");

/* The parameters that RM_SetZozoviParam() can change, with the fields that show them. */
enum RM_ZozoviParam {
    ZOZOVI_PAUSE_TYPE = 1,    /* ConfigPauseType */
    ZOZOVI_PPP_PRIORITY = 2,  /* ConfigPPPPriority */
    ZOZOVI_FCOE_PRIORITY = 3, /* ConfigFCoEPriority */
    ZOZOVI_PORT_TYPE = 4,     /* ConfigUifPortType */
    ZOZOVI_FCOE_FORMAT = 5,   /* FcoeFormat */
    ZOZOVI_PFC_FLAG = 6       /* the field PfcFlag of RM_CEE_ADDL_PARAMS (see RmCna.h) */
};

/**
 * Reads the parameters of the FCoE chip, which some Fibre Channel adapters have: for example, the version of its
 * firmware and its flow control.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param params Receives the parameters. The caller need not set any field.
 * @return RM_STATUS_OK if the parameters have been read;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the adapter does not have the chip;
 *         RM_STATUS_ERROR if the port is busy or the chip reports a failure. Try again later;
 *         RM_STATUS_ERROR_INVALID_ARG if `params` is null;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetZozoviParams(HBA_NAME host, HBA_NAME port, ZozoviParams* params);

/** Reads the parameters of the FCoE chip, like RM_GetZozoviParams(), for a port of this host. */
RM_API RM_STATUS LRM_GetZozoviParams(HBA_NAME port, ZozoviParams* params);

/**
 * Changes one parameter of the FCoE chip, which some Fibre Channel adapters have.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param parameter Which parameter is changed, a value of RM_ZozoviParam.
 * @param value The new value. The library does not check it. Its meaning depends on `parameter`:
 *        - ZOZOVI_PAUSE_TYPE: 1 for the standard pause of all traffic, 2 for PFC (priority flow control), which pauses
 *          single priorities;
 *        - ZOZOVI_PPP_PRIORITY: the priorities that PFC can pause, as a bitmap: bit 0, the lowest, stands for priority
 *          0, and bit 7 for priority 7;
 *        - ZOZOVI_FCOE_PRIORITY: the priority of FCoE frames, a number from 0 to 7;
 *        - ZOZOVI_PORT_TYPE: 1 for an access port, 2 for a trunk port;
 *        - ZOZOVI_FCOE_FORMAT: the format of FCoE frames. Do not change it, unless the documentation of the adapter
 *          says which value you need;
 *        - ZOZOVI_PFC_FLAG: 1 enables PFC, 0 disables it. This does not change ZOZOVI_PAUSE_TYPE.
 * @return RM_STATUS_OK if the parameter has been changed;
 *         RM_STATUS_ERROR_PARAM_VALUE if `parameter` is unknown;
 *         RM_STATUS_ERROR_HW_NOT_SUPPORTED for ZOZOVI_PFC_FLAG if the firmware is too old or does not reply. Try again;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the adapter does not have the chip;
 *         RM_STATUS_ERROR if the port is busy or the chip reports a failure. Try again later;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_SetZozoviParam(HBA_NAME host, HBA_NAME port, uint32_t parameter, uint32_t value);

/**
 * Changes one parameter of the FCoE chip, like RM_SetZozoviParam(), for a port of this host.
 *
 * @param parameter Which parameter is changed, a value of RM_ZozoviParam, for example ZOZOVI_PAUSE_TYPE.
 * @param value The new value, for example 1 for the standard pause of all traffic. RM_SetZozoviParam() lists the values
 *        of each parameter.
 */
RM_API RM_STATUS LRM_SetZozoviParam(HBA_NAME port, uint32_t parameter, uint32_t value);

/* ---- DCB and FIP. Firmware of the first generation does not support these functions. ---- */

/* The largest capacity of a list of FCoE forwarders. */
#define RM_CHIP_MOST_FCFS 128

/**
 * Reads whether priority flow control (PFC) is enabled on the FCoE chip, which some Fibre Channel adapters have. PFC
 * pauses the traffic of single priorities.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param params Receives the settings. `PfcFlag` is 1 if PFC is enabled, and 0 if it is not. Ignore `DcbxMode`, unless
 *        the documentation of the adapter explains its values to you. The caller need not set any field.
 * @return RM_STATUS_OK if the settings have been read;
 *         RM_STATUS_ERROR_HW_NOT_SUPPORTED if the firmware of the chip is too old or does not reply. Try again once;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the adapter does not have the chip;
 *         RM_STATUS_ERROR if the port is busy or the chip reports a failure. Try again later;
 *         RM_STATUS_ERROR_INVALID_ARG if the pointer to the record is null;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_CEE_GetAddlParams(HBA_NAME host, HBA_NAME port, RM_CEE_ADDL_PARAMS* params);

/**
 * Reads whether priority flow control is enabled on the FCoE chip, like RM_CEE_GetAddlParams(), for a port of this
 * host.
 *
 * @param params Receives the settings. `PfcFlag` is 1 if priority flow control is enabled, and 0 if it is not.
 */
RM_API RM_STATUS LRM_CEE_GetAddlParams(HBA_NAME port, RM_CEE_ADDL_PARAMS* params);

/**
 * Reads the priority groups of the FCoE chip, which some Fibre Channel adapters have. A priority group is a set of
 * Ethernet priorities that share a part of the bandwidth.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param info Receives the groups: `operational` contains the groups that are in force, and `configured` the stored
 *        groups. In both records, `PgBitMap` contains the priorities of each group as a bitmap (bit n stands for
 *        priority n), and `PgBandwidth` the share of each group in percent.
 * @return RM_STATUS_OK if the groups have been read;
 *         RM_STATUS_ERROR_HW_NOT_SUPPORTED if the firmware of the chip is too old or does not reply. Try again once;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the adapter does not have the chip;
 *         RM_STATUS_ERROR if the port is busy or the chip reports a failure. Try again later;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetEtsPgInfo(HBA_NAME host, HBA_NAME port, RM_ETS_PG_INFO* info);

/** Reads the priority groups of the FCoE chip, like RM_GetEtsPgInfo(), for a port of this host. */
RM_API RM_STATUS LRM_GetEtsPgInfo(HBA_NAME port, RM_ETS_PG_INFO* info);

/**
 * Changes the priority groups of the FCoE chip, which some Fibre Channel adapters have, for both ports of the adapter.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param groups One record with all groups. `groupCount` must be 3. The first three elements of `PgBandwidth` are the
 *        shares of the groups, and must be 100 percent together. The first three elements of `PgBitMap` say which
 *        priorities belong to each group: bit 0, the lowest, stands for priority 0, and bit 7 for priority 7. Put each
 *        priority into exactly one group, because the call does not check this completely.
 * @return RM_STATUS_OK if the groups have been changed;
 *         RM_STATUS_ERROR_INVALID_ARG if `groups` is null or not valid;
 *         RM_STATUS_ERROR_HW_NOT_SUPPORTED if the firmware of the chip is too old or does not reply. Try again once;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the adapter does not have the chip;
 *         RM_STATUS_ERROR if the port is busy or the chip reports a failure. Try again later;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_SetEtsPgInfo(HBA_NAME host, HBA_NAME port, const RM_ETS_PG* groups);

/**
 * Changes the priority groups of the FCoE chip, like RM_SetEtsPgInfo(), for a port of this host.
 *
 * @param groups One record with all groups. Set `groupCount` to 3, and fill the first three elements of `PgBandwidth`
 *        (in percent, 100 together) and of `PgBitMap` (bit n stands for priority n).
 */
RM_API RM_STATUS LRM_SetEtsPgInfo(HBA_NAME port, const RM_ETS_PG* groups);

/**
 * Reads the FIP settings of a port whose adapter has an FCoE chip. With FIP, a port searches for the forwarders that
 * connect it to the Fibre Channel network.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param params Receives the settings. The caller need not set any field. If `FipMode` is 0, FIP is off, and `off`
 *        contains the other settings. If `FipMode` is 1, FIP is on, and `on` contains the other settings.
 * @return RM_STATUS_OK if the settings have been read;
 *         RM_STATUS_ERROR_HW_NOT_SUPPORTED if the firmware of the chip is too old or does not reply. Try again once;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the adapter does not have the chip;
 *         RM_STATUS_ERROR if the port is busy or the chip reports a failure. Try again later;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetFcoeFipParams(HBA_NAME host, HBA_NAME port, RM_CHIP_FIP_PARAMS* params);

/** Reads the settings with which a port of this host searches for FCoE forwarders, like RM_GetFcoeFipParams(). */
RM_API RM_STATUS LRM_GetFcoeFipParams(HBA_NAME port, RM_CHIP_FIP_PARAMS* params);

/**
 * Changes the FIP settings of a port whose adapter has an FCoE chip. RM_GetFcoeFipParams() explains FIP.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param params The new settings. Read the present ones with RM_GetFcoeFipParams() first.
 *        - To switch FIP off, set `FipMode` to 0, `off.FcMap` to the FC-MAP value of the network, which is usually
 *          0x0EFC00, and `off.value` to the VLAN ID for FCoE.
 *        - To switch FIP on, set `FipMode` to 1, and fill `on`. `on.SwitchName` and `on.FabricName` are the WWNs of the
 *          switch and of the fabric that the port should use. `on.supportedAddressing` says who can assign the MAC
 *          address for FCoE: 1 for the host, 2 for the switch, 3 for both. `on.preferredAddressing` says who should
 *          assign it if both can: 1 or 2. In both fields, 0 means the switch. `on.value` has no effect.
 * @return RM_STATUS_OK if the settings have been changed;
 *         RM_STATUS_ERROR_HW_NOT_SUPPORTED if the firmware of the chip is too old or does not reply. Try again once;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the adapter does not have the chip;
 *         RM_STATUS_ERROR if the port is busy or the chip reports a failure. Try again later;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_SetFcoeFipParams(HBA_NAME host, HBA_NAME port, const RM_CHIP_FIP_PARAMS* params);

/**
 * Changes the settings with which a port of this host searches for FCoE forwarders, like RM_SetFcoeFipParams().
 *
 * @param params The new settings. Read the present ones with LRM_GetFcoeFipParams() first. Set `FipMode` to 1 to switch
 *        FIP on, with the settings in `on`, or to 0 to switch it off, with the settings in `off`. RM_SetFcoeFipParams()
 *        explains these settings.
 */
RM_API RM_STATUS LRM_SetFcoeFipParams(HBA_NAME port, const RM_CHIP_FIP_PARAMS* params);

/**
 * Lists the FCoE forwarders that a port with an FCoE chip has found. Forwarders are the switches that connect the port
 * to the Fibre Channel network.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param list `entries` has no fixed size, so allocate memory for the entries behind the record. `count` is the
 *        capacity before the call, from 1 to RM_CHIP_MOST_FCFS, and the number of forwarders after it. Use only the
 *        field `Mac` of each entry, the MAC address of the forwarder: the meaning of the others is not known.
 * @return RM_STATUS_OK if the list is complete;
 *         RM_STATUS_ERROR_MORE_DATA if the list is too small. `count` is then the capacity that is needed;
 *         RM_STATUS_ERROR_INVALID_ARG if `list` is null, or if the capacity is outside its limits;
 *         RM_STATUS_ERROR_HW_NOT_SUPPORTED if the firmware of the chip is too old or does not reply. Try again once;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the adapter does not have the chip;
 *         RM_STATUS_ERROR if the port is busy or the chip reports a failure. Try again later;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetFcfList(HBA_NAME host, HBA_NAME port, RM_CHIP_FCF_LIST* list);

/**
 * Lists the FCoE forwarders that a port of this host has found, like RM_GetFcfList().
 *
 * @param port WWPN of the port.
 * @param list Like for RM_GetFcfList(), but the capacity in `count` can also be 0 or more than RM_CHIP_MOST_FCFS. With
 *        the capacity 0, the call only counts the forwarders: it stores their number in `count`, and returns
 *        RM_STATUS_ERROR_MORE_DATA if there are any.
 */
RM_API RM_STATUS LRM_GetFcfList(HBA_NAME port, RM_CHIP_FCF_LIST* list);

/* ---- Firmware ---- */

/**
 * Downloads firmware to the FCoE chip, which some Fibre Channel adapters have, and waits until the chip runs it.
 *
 * The chip restarts, so the disks behind all ports of the adapter cannot be reached for a while. After the download,
 * the call waits until the chip replies again: at most 30 seconds on this host, and 2 minutes on a remote host.
 *
 * Do not let the process be killed during a download to an adapter of this host (see RM_DownloadFirmwareA()).
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param file The path of the firmware file on this host. Before the call, pass the same path to RM_ImportHBAFileA(),
 *        which copies the file to the repository of this host (the directory for firmware files). If the port belongs
 *        to a remote host, then also pass the path to RM_SendHBAFileA(), which sends the file to that host.
 * @param flags Pass 0 to wait until the chip runs the firmware. With DOWNLOAD_NO_WAIT, the call does not wait, and
 *        returns the codes of RM_ZozoviDownloadUNIX(): for example, 400 if the file cannot be opened, and 401 to 409 if
 *        it is damaged.
 * @return RM_STATUS_OK if the chip runs the new firmware. On a remote host, the chip can still run the old firmware if
 *         the reply came late. So also check `FwVersion` (see RM_GetZozoviParams());
 *         RM_STATUS_ERROR_CHECKSUM if the file is damaged;
 *         RM_STATUS_ERROR_OPENING_RESOURCE if the file cannot be opened;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the adapter does not have the chip;
 *         RM_STATUS_ERROR after any other failure, for example if the chip does not reply in time. If
 *         RM_GetZozoviParams() then reports the type ZOZOVI_FW_GOLDEN, repeat the download.
 */
RM_API RM_STATUS RM_ZozoviDownloadA(HBA_NAME host, HBA_NAME port, const char* file, uint32_t flags);

/**
 * Downloads firmware to the FCoE chip, exactly like RM_ZozoviDownloadA(). In spite of the W in the name of this
 * function, `file` does not consist of wide characters.
 */
RM_API RM_STATUS RM_ZozoviDownloadW(HBA_NAME host, HBA_NAME port, const char* file, uint32_t flags);

/**
 * Downloads firmware to the FCoE chip of a port of this host, and does not wait until the chip runs it. Like
 * RM_ZozoviDownloadA(), the call restarts the chip.
 *
 * @param port WWPN of the port.
 * @param path The path of the file, which can be in any directory.
 * @param flags Has no effect.
 * @return RM_STATUS_OK if the firmware has been written, and the chip has been reset;
 *         400 if the file cannot be opened, and 401 to 409 if it is damaged. Ignore the names that RmStatus.h gives to
 *         these numbers;
 *         RM_STATUS_ERROR_HBA_BUSY if another operation is using a port of the adapter, or if the process is ending;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the adapter does not have the chip, or if this host does not have the
 *         port;
 *         RM_STATUS_ERROR_MEMORY if the file is larger than 256 MB, or if there is not enough memory;
 *         RM_STATUS_ERROR if the chip reports a failure.
 */
RM_API RM_STATUS LRM_ZozoviDownloadW(HBA_NAME port, const char* path, uint32_t flags);

/* ---- Consoles for maintenance ----
 *
 * They are made for technical support, and print to the standard output of the process that runs the command. The
 * commands do not wait for other operations on the port, and can disturb them. */

/**
 * Runs a command of the maintenance console of the FCoE chip, which some Fibre Channel adapters have. The commands are
 * made for technical support. They restart the chip, change its memory or print its data, for example.
 *
 * For a port of this host, the command prints to the standard output of the calling process. For a port of a remote
 * host, the management agent of that host runs the command and prints there, so the caller does not receive the data.
 *
 * This call never needs a login with RM_AuthenticateUser(), unlike most changes on remote hosts.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param test The number of the command. For example, 22 prints the configuration, 23 the diagnostic log, and 25 the
 *        version of the firmware: these commands have no arguments. The beginning of RmChip.h lists all commands with
 *        their arguments. For a port of a remote host, use only commands without arguments: the call sends only the
 *        number of the command. It refuses command 7, and the commands 6, 8 and 9 unless all arguments are 0.
 * @param address An argument of the command, like the parameters after it. Pass 0 for arguments that the command does
 *        not use.
 * @return RM_STATUS_OK if the command has succeeded;
 *         RM_STATUS_ERROR_INVALID_ARG or RM_STATUS_ERROR_PARAM_VALUE if there is no such command, or if an argument is
 *         outside its limits;
 *         RM_STATUS_ERROR if the chip reports a failure;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_ZozoviTest(HBA_NAME host, HBA_NAME port, uint32_t test, uint32_t address, uint32_t count,
                               uint32_t value1, uint32_t value2, uint32_t value3, uint32_t value4);

/**
 * Runs a command of the maintenance console of the FCoE chip, like RM_ZozoviTest(), for a port of this host.
 *
 * @param test The number of the command, for example 25 to print the version of the firmware. The beginning of RmChip.h
 *        lists all commands with their arguments.
 * @param address An argument of the command, like the parameters after it. Pass 0 for arguments that the command does
 *        not use.
 */
RM_API RM_STATUS LRM_ZozoviTest(HBA_NAME port, uint32_t test, uint32_t address, uint32_t count, uint32_t value1,
                                uint32_t value2, uint32_t value3, uint32_t value4);

/**
 * Not supported: does not read or change an adapter, whatever you pass. The function runs commands of the maintenance
 * console for converged adapters, and this platform lacks the service that these commands need.
 *
 * @return RM_STATUS_ERROR_MAL for most commands. Some return RM_STATUS_OK, although they have done nothing.
 */
RM_API RM_STATUS RM_MalTest(HBA_NAME host, HBA_NAME port, uint32_t command, const char* t1, const char* t2,
                            const char* t3, const char* t4, const char* t5, const char* t6);

/**
 * Not supported: the commands of the maintenance console for converged adapters cannot reach an adapter (see
 * RM_MalTest()).
 */
RM_API RM_STATUS LRM_MalTest(HBA_NAME port, uint32_t command, const char* t1, const char* t2, const char* t3,
                             const char* t4, const char* t5, const char* t6);

/**
 * Runs a command of the maintenance console of Direzov adapters. These are Fibre Channel adapters for 16 and 32 Gbit/s,
 * and the FCoE ports of converged adapters. The command prints to the standard output of the calling process.
 *
 * An object is a file in the flash memory of the adapter, such as "/prg/srb.prg". These are the commands:
 * - 1 prints the number of objects in the directory `t1`.
 * - 2 prints the size of the object `t1`.
 * - 3 prints the sizes of the objects that most adapters have.
 * - 4 lists the objects in the directory `t1`. The top directory is "/".
 * - 5 copies the object `t1` to the file `t2`, and 6 the file `t2` to the object `t1`. Both replace the old content.
 * - 7 deletes the object `t1`.
 * - 8 makes the firmware create a dump, which is a copy of its internal state.
 * - 9 takes the port out of service if `t1` is the text "5", and puts it back into service if `t1` is the text "4".
 * - 10 starts a D_Port test if `t2` is the text "0", and stops the test if `t2` is the text "1". Before the test, take
 *   the port out of service with command 9.
 * - 11 prints the results of the D_Port test.
 *
 * @param host Has no effect: the command always runs on this host.
 * @param port WWPN of the port.
 * @param command The number of the command.
 * @param t1 An argument of the command, like `t2`. Pass null if the command does not use it.
 * @param t3 Has no effect, like the parameters after it.
 * @return RM_STATUS_OK if the command has succeeded;
 *         RM_STATUS_ERROR_INVALID_ARG if there is no such command, or if an argument is not valid;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to another family of adapters;
 *         RM_STATUS_ERROR_WWN_FORMAT if this host does not have the port;
 *         or another code if the command has failed.
 */
RM_API RM_STATUS RM_DirezovTest(HBA_NAME host, HBA_NAME port, uint32_t command, const char* t1, const char* t2,
                                const char* t3, const char* t4, const char* t5, void* unused);

/**
 * Runs a command of the maintenance console of Direzov adapters, like RM_DirezovTest() without `host`.
 *
 * @param command The number of the command, for example 3 to print the sizes of the objects that most adapters have.
 *        RM_DirezovTest() lists all commands with their arguments.
 * @param t1 An argument of the command, like `t2`. Pass null if the command does not use it.
 * @param t3 Has no effect, like the parameters after it.
 */
RM_API RM_STATUS LRM_DirezovTest(HBA_NAME port, uint32_t command, const char* t1, const char* t2, const char* t3,
                                 const char* t4, const char* t5, void* unused);

#endif
