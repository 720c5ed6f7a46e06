/**
 * @file
 * Users and hosts, settings for booting, and small services that belong to no other subject.
 *
 * Parameters that the functions share:
 * - `host` is the address of a host (see RmHost.h). All zeros mean this host.
 * - `port` is the WWPN of a port. A port of this host is found by its WWPN alone, whatever `host` is.
 *
 * Secure management is a setting of a host. While it is enabled, most changes from other hosts need a login with
 * RM_AuthenticateUser(), and users other than root can use this library on that host. What a user may do depends on his
 * management group, which is a group of the operating system (see RM_AuthenticateUser()).
 *
 * RM_GetSecureMgmtConfig() reads whether secure management is enabled, and docs/installing.md says how to enable it.
 */
#ifndef RM_SERVICES_H
#define RM_SERVICES_H

#include "RmParams.h"

/* ---- Users and hosts ---- */

/**
 * Logs a user in, and finds his management group on this host.
 *
 * A remote host can demand this login for most changes (see RmHost.h). So call this function before the first change.
 * The process keeps the name and the password, and the library sends them with each request that needs a login. The
 * user must have the same name and password on the remote host, and his group on that host decides what he may change.
 *
 * The login remains until the next successful one, or until the process ends. A refused login does not end it, and
 * neither does RM_ExitLib().
 *
 * @param user Name of the user, at most 31 characters.
 * @param password Password of the user, at most 63 characters.
 * @param group Receives the user's management group, which says what he may do. If he is in several of these groups,
 *        only this one counts, even if another one has more rights:
 *        - 1 (vtmlocaluser) or 2 (vtmuser): read most data, and make the few changes that need no login.
 *        - 3 (vtmlocaladmin) or 4 (vtmadmin): read all data, and make all changes.
 * @return RM_STATUS_OK if the user is logged in;
 *         RM_STATUS_ERROR_NOT_IN_GROUP if the user is logged in, but is in none of these groups on this host. `group`
 *         is then unchanged. The user may still have the right to change remote hosts;
 *         RM_STATUS_ERROR_AUTHENTICATION if the password is wrong, or if the account is closed or has expired. Without
 *         root, a process usually gets this code for all users except its own, even if the password is right;
 *         RM_STATUS_ERROR_UNKNOWN_USER if this host has no user with this name;
 *         RM_STATUS_ERROR_CREDENTIALS if the name or the password is empty or too long;
 *         RM_STATUS_ERROR_INSUFFICIENT_CREDENTIALS if this process does not have the right to check passwords;
 *         RM_STATUS_ERROR_INVALID_ARG if a parameter is null.
 */
RM_API RM_STATUS RM_AuthenticateUser(const char* user, const char* password, uint32_t* group);

/**
 * Gives the management groups access to the installed files. These are the groups vtmlocaluser, vtmuser, vtmlocaladmin
 * and vtmadmin of the operating system.
 *
 * This call is one of the steps by which an administrator enables secure management (see docs/installing.md).
 *
 * Take care: the members of all four groups can then replace files and folders in /opt/dovove/vorevuzad. This library
 * does not run scripts that they have replaced. But if other software runs a program from there as root, a member can
 * become root.
 *
 * Call this function as root, after RM_InitLib(). Afterwards, restart the management agent, the discovery daemon and
 * all other programs that use this library. The host needs the package acl. The call can be repeated, for example after
 * a failure or for a new group. If other processes are changing the access or the settings of this software, the call
 * waits for them, at most a minute.
 *
 * @return RM_STATUS_OK if the groups have access;
 *         RM_STATUS_ERROR_NO_MANAGEMENT_GROUP if this host has none of these groups;
 *         RM_STATUS_ERROR_WRITING_FILE if the caller is not root, or if the access to a file could not be changed.
 */
RM_API RM_STATUS AddGroupPrivileges(void);

/**
 * Removes the access to the installed files that AddGroupPrivileges() has given to the management groups. Afterwards,
 * only root can use the library.
 *
 * Call this function as root, and before you delete the groups: the system can give the number of a deleted group to a
 * new group, which then has its access. The call can be repeated after a failure. If other processes are changing the
 * access or the settings of this software, the call waits for them, at most a minute.
 *
 * @return RM_STATUS_OK if the groups have no access any more, except to two lock files that contain no data;
 *         RM_STATUS_ERROR_NO_MANAGEMENT_GROUP if this host has none of these groups, and there is no access to remove;
 *         RM_STATUS_ERROR_WRITING_FILE if the caller is not root, or if a group may still have access.
 */
RM_API RM_STATUS RemoveGroupPrivileges(void);

/**
 * Adds this host to the host list of a management host, or removes this host from the list. A management host is a host
 * from which an administrator manages others. Its host list contains the hosts that it manages.
 *
 * This call never needs a login with RM_AuthenticateUser(), unlike most changes on remote hosts.
 *
 * @param managementHost Name or IP address of the management host. If a name has several addresses, the call tries only
 *        one, usually an IPv6 address. To use another one, pass the IP address.
 * @param port TCP port of the management agent on that host, or 0 for the default, DEFAULT_OOB_PORT.
 * @param unregister 0 adds this host to the list, 1 removes it.
 * @return RM_STATUS_OK if the management host has accepted the request;
 *         RM_STATUS_ERROR_INVALID_ARG if the name has no IP address, or if `port` is between 1 and 1023;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_RegisterMgmtHost(const char* managementHost, uint16_t port, uint8_t unregister);

/** Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS RM_ProviderRefresh(HBA_NAME host);

/** Returns 1 if this host is a virtual machine, or else 0. */
RM_API int RM_RunningInVM(void);

/* The data that RM_Test() sends. */
typedef struct RM_TestRecord {
    int32_t length;         /* number of bytes that are sent; at most 65000 */
    uint32_t compareLength; /* number of bytes of the reply that are compared */
    /* Which bytes are sent: 0 for the 32-bit numbers 0, 1, 2 and so on (little-endian), 1 for the bytes 0, 1, 2 and so
     * on (0 follows 255), 2 for `patternWord` again and again. */
    uint32_t patternKind;
    uint32_t patternWord; /* only used if `patternKind` is 2 */
    int32_t sequence;     /* number of the request; each call increases it by 1 */
} RM_TestRecord;

/**
 * Tests the connection to the agent of a remote host: sends data, which the agent sends back with all bits inverted.
 *
 * RM_STATUS_OK only means that the agent has replied. If the data comes back with errors, only the log of this library
 * shows them. docs/installing.md says how to switch this log on.
 *
 * This call can need a login with RM_AuthenticateUser(), although it changes nothing.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param passed Has no effect.
 * @param record Describes the data. Set `length` and `compareLength` to the number of bytes, for example 1024, and the
 *        other fields to 0. To send another pattern of bytes, see RM_TestRecord. The call adds 1 to `sequence`.
 * @param first Has no effect, like `second` and `third`.
 * @return RM_STATUS_OK if the agent has replied;
 *         RM_STATUS_ERROR_INVALID_ARG if `record` is null, or if its length is negative;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if `host` is all zeros, which means this host;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_Test(HBA_NAME host, HBA_NAME passed, RM_TestRecord* record, uint32_t first, uint32_t second,
                         uint32_t third);

/* ---- Ports ---- */

/**
 * Sets whether a host can boot from a port. The setting is used when the host starts the next time.
 *
 * RmBoot.h explains how to choose the disk from which the host boots. A host cannot boot from a port that is out of
 * service (see RM_SetPortEnabled()). After a failure, the setting can have changed. Repeat the call.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param state 1 enables booting from the port, 0 disables it. Do not pass other values.
 * @return RM_STATUS_OK if the port has the new setting;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port has no such setting. Use BootFromSanEnabled (see RmBoot.h);
 *         RM_STATUS_ERROR_NO_BOOT_BIOS if an older adapter (before SLI-4) does not contain a boot image. Download an
 *         .all firmware file that contains one (see RmFirmware.h);
 *         RM_STATUS_ERROR_READ_WAKEUP, RM_STATUS_ERROR_UPDATE_WAKEUP or RM_STATUS_ERROR_DISABLE_BOOT_BIOS if the
 *         setting of an older adapter cannot be read or changed;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_SetBootBiosState(HBA_NAME host, HBA_NAME port, uint32_t state);

/** Sets whether this host can boot from one of its ports, like RM_SetBootBiosState(). */
RM_API RM_STATUS LRM_SetBootBiosState(HBA_NAME port, uint32_t state);

/**
 * Sets whether a port of a converged adapter can boot from the network, and by which method. The call works only for
 * remote hosts: for a port of this host, it always fails.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port WWPN or MAC address of the port, as RM_GetAllNodeAddr() lists it.
 * @param method Despite its name, 1 enables booting from the network, and 0 disables it.
 * @param parameter Name of the boot method, for example "PXE" or "iBFT", at most 15 characters. Pass null only to
 *        disable booting. RM_GetHBAAttributes() reads the possible names of a NIC port (NicHbaAttr592), its present
 *        name (NicHbaAttr593), and whether booting is enabled (BootBiosState).
 * @return RM_STATUS_OK if the port has the new setting;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port does not belong to a converged adapter;
 *         RM_STATUS_ERROR_NIC_FUNCTION if the port cannot boot from the network;
 *         RM_STATUS_ERROR_INVALID_ARG if `parameter` is too long;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_SetNetbootParams(HBA_NAME host, HBA_NAME port, uint32_t method, const char* parameter);

/** Not supported: changes nothing, and returns RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED or another failure. */
RM_API RM_STATUS LRM_SetNetbootParams(HBA_NAME port, uint32_t method, const char* parameter);

/**
 * Reads the priority that a port gives to its Fibre Channel frames, and the priority levels that the fabric offers.
 * Each level is a range of priorities. The driver defines which frames get the priority of the port.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param list Receives these values:
 *        - `driverValue` is the priority of the port. It is the value of the driver parameter VOzudPriority, which
 *          RM_SetDriverParam() changes. This field is also valid after RM_STATUS_ERROR_LEVEL_PRIORITY_BY_SWITCH and
 *          RM_STATUS_ERROR_LINK_DOWN.
 *        - `levels` contains the levels, and `levelCount` is their number. The two bytes of a level are the lowest and
 *          the highest priority of its range. Their order is not documented: the smaller byte is the lowest priority.
 *          For example, the level 0x203F contains the priorities from 0x20 to 0x3F.
 * @return RM_STATUS_OK if the levels have been read;
 *         RM_STATUS_ERROR_HW_NOT_SUPPORTED if the port does not belong to a newer Fibre Channel adapter (see RmHost.h);
 *         RM_STATUS_ERROR_LEVEL_PRIORITY_BY_SWITCH if the switch does not support priority levels;
 *         RM_STATUS_ERROR_LINK_DOWN if the port has no link;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetPriorityLevelList(HBA_NAME host, HBA_NAME port, _RM_PRIORITY_LEVEL_LIST* list);

/**
 * Reads the priority that a port of this host gives to its Fibre Channel frames, and the priority levels that the
 * fabric offers, like RM_GetPriorityLevelList().
 *
 * @param list Receives the priority and the levels. No field needs a value before the call.
 */
RM_API RM_STATUS LRM_GetPriorityLevelList(HBA_NAME port, _RM_PRIORITY_LEVEL_LIST* list);

/* ---- Services for ports of this host only ----
 *
 * For a port of a remote host, these functions return RM_STATUS_ERROR_NOT_SUPPORTED. */

/**
 * Reads bytes from the PCI configuration space of a port. The call supports only ports of this host.
 *
 * The PCI standard explains the bytes. For example, `offset` 0 and `count` 64 read the header, which begins with the
 * vendor id and the device id.
 *
 * @param host All zeros, for this host.
 * @param port WWPN of the port.
 * @param buffer Receives the bytes.
 * @param size Size of `buffer` in bytes.
 * @param offset Position of the first byte in the configuration space.
 * @param count Number of bytes to read.
 * @return RM_STATUS_OK if the bytes have been read;
 *         RM_STATUS_ERROR_SMALL_BUFFER if `size` is smaller than `count`;
 *         RM_STATUS_ERROR_INVALID_ARG if `offset` or `count` is negative;
 *         RM_STATUS_ERROR if the driver cannot read these bytes, for example because `offset` is too large for this
 *         adapter;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the call does not support this adapter at all;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to a remote host;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetPCIConfigInfo(HBA_NAME host, HBA_NAME port, void* buffer, int32_t size, int32_t offset,
                                     int32_t count);

/** Reads bytes from the PCI configuration space of a port of this host, like RM_GetPCIConfigInfo(). */
RM_API RM_STATUS LRM_GetPCIConfigInfo(HBA_NAME port, void* buffer, int32_t size, int32_t offset, int32_t count);

/**
 * Not supported: runs no command of the adapter's firmware.
 *
 * @return RM_STATUS_ERROR_NOT_SUPPORTED, or RM_STATUS_ERROR_INVALID_ARG if a text is null.
 */
RM_API RM_STATUS RM_RunFwCli(HBA_NAME host, HBA_NAME port, const char* command, const char* output);

/** Not supported: returns RM_STATUS_ERROR_NOT_SUPPORTED, or RM_STATUS_ERROR_INVALID_ARG if a text is null. */
RM_API RM_STATUS LRM_RunFwCli(HBA_NAME port, const char* command, const char* output);

/**
 * Prints internal data of an adapter on standard output, for technical support: its memory, the data of its
 * transceiver, or the configuration regions, which are parts of its flash memory. The call supports only ports of this
 * host.
 *
 * @param host All zeros, for this host.
 * @param port WWPN of the port.
 * @param command 1 prints the data that `kind`, `id` and `count` select. 2 prints all configuration regions, and
 *        ignores `kind`, `id` and `count`.
 * @param kind 1 for memory, 2 for a configuration region, 3 for the data of the transceiver.
 * @param id For kind 1 an address in the memory of the adapter, for kind 2 the number of a configuration region, from 0
 *        to 32. Technical support says which address or region is needed. It has no effect for kind 3.
 * @param count Number of 32-bit words to print: at most 59 for kind 1, and 256 for kind 2.
 * @return RM_STATUS_OK if the data has been printed;
 *         RM_STATUS_ERROR_PARAM_VALUE if `command` is unknown;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if `kind` is unknown, or if the port belongs to a remote host;
 *         RM_STATUS_ERROR_REGION_NOT_INITIALIZED if the adapter has never written the region;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_SecretCommand(HBA_NAME host, HBA_NAME port, uint32_t command, uint32_t kind, uint32_t id,
                                  uint32_t count);

/**
 * Prints internal data of an adapter of this host on standard output, like RM_SecretCommand().
 *
 * @param command 1 prints the data that `kind`, `id` and `count` select. 2 prints all configuration regions, and
 *        ignores `kind`, `id` and `count`.
 * @param kind 1 for memory, 2 for a configuration region, 3 for the data of the transceiver.
 * @param id For kind 1 an address in the memory of the adapter, for kind 2 the number of a region, from 0 to 32.
 * @param count Number of 32-bit words to print: at most 59 for kind 1, and 256 for kind 2.
 */
RM_API RM_STATUS LRM_SecretCommand(HBA_NAME port, uint32_t command, uint32_t kind, uint32_t id, uint32_t count);

/** Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS RM_GetQFPAPriorityList(HBA_NAME host, HBA_NAME port, void* list);
/** Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_GetQFPAPriorityList(HBA_NAME port, void* list);
/** Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS RM_GetVMIDMapping(HBA_NAME host, HBA_NAME port, void* mapping);
/** Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_GetVMIDMapping(HBA_NAME port, void* mapping);
/** Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS RM_UpdateVMIDMapping(HBA_NAME host, HBA_NAME port, void* mapping);
/** Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_UpdateVMIDMapping(HBA_NAME port, void* mapping);

/** Does nothing: returns RM_STATUS_OK for a port of this host, and RM_STATUS_ERROR_LOCAL_ONLY for any other port. */
RM_API RM_STATUS RM_UpdateTargetMode(HBA_NAME port);

/* ---- The management service for converged adapters on this host ----
 *
 * This platform does not have the service, so these functions cannot do their work. */

/**
 * Sets how much the management service for converged adapters writes to its log. Not supported: always returns a
 * failure.
 *
 * @param host Has no effect, unless it is a CIM host (see RmCim.h).
 * @return RM_STATUS_ERROR_MAL, because this platform does not have the service;
 *         RM_STATUS_ERROR_INVALID_ARG if `module` is not the letter 'j', or if `level` is more than 6;
 *         RM_STATUS_ERROR_HW_NOT_SUPPORTED if the library has never been started;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if `host` is a CIM host.
 */
RM_API RM_STATUS RM_SetDebugTraces(HBA_NAME host, uint32_t module, uint32_t level);

/** Not supported: always returns a failure, like RM_SetDebugTraces(), and changes no log. */
RM_API RM_STATUS LRM_SetDebugTraces(uint32_t module, uint32_t level);

/**
 * Not supported: prints that the management service for converged adapters has 0 nodes, and returns RM_STATUS_OK. The
 * parameters have no effect.
 */
RM_API RM_STATUS RM_DizaReport(uint32_t value, void* passed);

/**
 * Reads a property of the management service for converged adapters. Not supported: always returns a failure.
 *
 * @return RM_STATUS_ERROR_TARGET_NOT_FOUND, because this platform does not have the service;
 *         RM_STATUS_ERROR_INVALID_ARG if `path` does not begin with "/", if a parameter is null, or if `size` is 0.
 */
RM_API RM_STATUS RM_GetDizaPropValFromPath(const char* path, char* value, uint32_t* size, int32_t* lastStatus);

/**
 * Changes a property of the management service for converged adapters. Not supported: always returns a failure.
 *
 * @return RM_STATUS_ERROR_TARGET_NOT_FOUND, because this platform does not have the service;
 *         RM_STATUS_ERROR_INVALID_ARG if `path` does not begin with "/", if a parameter is null, or if `length` is 0 or
 *         less.
 */
RM_API RM_STATUS RM_SetDizaPropValFromPath(const char* path, const char* value, int32_t length, int32_t* lastStatus);

/**
 * Runs an action of the management service for converged adapters. Not supported: always returns a failure.
 *
 * @return RM_STATUS_ERROR_TARGET_NOT_FOUND, because this platform does not have the service;
 *         RM_STATUS_ERROR_INVALID_ARG if `path` does not begin with "/", if `path` or `lastStatus` is null, or if
 *         `parameters` is null although `count` is more than 0.
 */
RM_API RM_STATUS RM_DoDizaActionFromPath(const char* path, int32_t count, const char* const* parameters,
                                         int32_t* lastStatus);

/* ---- Helpers ---- */

/**
 * Checks the format of a WWN. A valid WWN begins with the bytes 10:00, or with the hexadecimal digit 2, 3, 5, C, D, E
 * or F. The call does not check whether a port with this WWN exists.
 *
 * @return RM_STATUS_OK if the format is valid;
 *         RM_STATUS_ERROR_WWN_FORMAT if it is not valid;
 *         RM_STATUS_ERROR_INVALID_ARG if `name` is null.
 */
RM_API RM_STATUS RM_ValidateWwn(const HBA_NAME* name);

/**
 * Reads one entry of the product data that RM_GetVPD() has returned (see RmProductData.h).
 *
 * @param position Beginning of the entry. For the first entry, this is the beginning of the data.
 * @param key Receives the key of 2 bytes, followed by zeros.
 * @param keySize Size of `key` in bytes, at least 4.
 * @param data Receives the data of the entry, followed by zeros.
 * @param dataSize Size of `data` in bytes, at least 256.
 * @return The beginning of the next entry. Null if there is no entry at `position`, if a buffer is too small, or if a
 *         pointer is null.
 */
RM_API const uint8_t* RM_GetNextVpdEntry(const uint8_t* position, char* key, uint32_t keySize, uint8_t* data,
                                         uint32_t dataSize);

#endif
