/**
 * @file
 * Users and hosts, settings for booting, and small services that belong to no other subject.
 */
#ifndef RM_SERVICES_H
#define RM_SERVICES_H

#include "RmParams.h"

/* ---- Users and hosts ---- */

/**
 * Logs a user in, and finds his management group on this host.
 *
 * The process keeps the name and the password. While secure management is enabled, it uses them for requests that
 * change remote hosts.
 *
 * @param user Name of the user, at most 31 characters.
 * @param password Password of the user, at most 63 characters.
 * @param group Receives 1 for a local user (group vtmlocaluser), 2 for a user (vtmuser), 3 for a local administrator
 *        (vtmlocaladmin), or 4 for an administrator (vtmadmin).
 * @return RM_STATUS_OK if the user is logged in;
 *         RM_STATUS_ERROR_NOT_IN_GROUP if the user is logged in, but is in none of these groups;
 *         RM_STATUS_ERROR_AUTHENTICATION if the password is wrong, or if the account is closed;
 *         RM_STATUS_ERROR_UNKNOWN_USER if this host does not know the user;
 *         RM_STATUS_ERROR_CREDENTIALS if the name or the password is empty or too long;
 *         RM_STATUS_ERROR_INSUFFICIENT_CREDENTIALS if this process does not have the right to check passwords;
 *         RM_STATUS_ERROR_INVALID_ARG if a parameter is null.
 */
RM_API RM_STATUS RM_AuthenticateUser(const char* user, const char* password, uint32_t* group);

/**
 * Gives the management groups access to the installed files.
 *
 * The members of the groups can then use the library while secure management is enabled. Call RM_InitLib() first. The
 * call can be repeated, for example after a failure or for a new group. It can wait up to a minute for other processes.
 *
 * @return RM_STATUS_OK if the groups have access;
 *         RM_STATUS_ERROR_NO_MANAGEMENT_GROUP if this host has none of the groups vtmlocaluser, vtmuser, vtmlocaladmin
 *         and vtmadmin;
 *         RM_STATUS_ERROR_WRITING_FILE if the caller is not root, or if the access to a file could not be changed.
 */
RM_API RM_STATUS AddGroupPrivileges(void);

/**
 * Removes the access that AddGroupPrivileges() has given.
 *
 * The call can be repeated after a failure. It can wait up to a minute for other processes.
 *
 * @return RM_STATUS_OK if the groups have no access any more;
 *         RM_STATUS_ERROR_NO_MANAGEMENT_GROUP if this host has no management group;
 *         RM_STATUS_ERROR_WRITING_FILE if the caller is not root, or if a group may still have access.
 */
RM_API RM_STATUS RemoveGroupPrivileges(void);

/**
 * Registers this host with a management host, or removes the registration.
 *
 * The management host does not ask for a login, even if secure management is enabled.
 *
 * @param managementHost Name or IP address of the management host.
 * @param port TCP port of its agent, or 0 for the default, DEFAULT_OOB_PORT.
 * @param unregister 0 registers this host, 1 removes the registration.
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
    int32_t length;         /* number of bytes that are sent */
    uint32_t compareLength; /* number of bytes of the reply that are compared */
    uint32_t patternKind;   /* what the bytes contain: 0 for word numbers, 1 for byte numbers, 2 for patternWord */
    uint32_t patternWord;
    int32_t sequence; /* number of the request; each call increases it by 1 */
} RM_TestRecord;

/**
 * Tests the connection to the agent of a remote host: sends data, which the agent sends back.
 *
 * If the data comes back with errors, the call only writes them to the log.
 *
 * @param passed Has no effect.
 * @param record Describes the data.
 * @param first Has no effect. The same holds for `second` and `third`.
 * @return RM_STATUS_OK if the agent has replied;
 *         RM_STATUS_ERROR_INVALID_ARG if `record` is null, or if its length is negative;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_Test(HBA_NAME host, HBA_NAME passed, RM_TestRecord* record, uint32_t first, uint32_t second,
                         uint32_t third);

/* ---- Ports ---- */

/**
 * Sets whether a host can boot from a port.
 *
 * @param state 1 enables booting from the port, 0 disables it.
 * @return RM_STATUS_OK if the port has the new setting;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port does not support booting;
 *         RM_STATUS_ERROR_NO_BOOT_BIOS if an older adapter does not contain a boot image;
 *         RM_STATUS_ERROR_READ_WAKEUP, RM_STATUS_ERROR_UPDATE_WAKEUP or RM_STATUS_ERROR_DISABLE_BOOT_BIOS if the
 *         setting of an older adapter cannot be read or changed;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_SetBootBiosState(HBA_NAME host, HBA_NAME port, uint32_t state);

/** Like RM_SetBootBiosState(), for a port of this host. */
RM_API RM_STATUS LRM_SetBootBiosState(HBA_NAME port, uint32_t state);

/**
 * Sets whether a converged adapter boots from the network, and by which method.
 *
 * @param method Despite its name, 1 enables booting from the network, and 0 disables it.
 * @param parameter Name of the boot method, or null. A remote host accepts at most 15 characters.
 * @return RM_STATUS_OK if the adapter has the new setting;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port does not belong to a converged adapter;
 *         RM_STATUS_ERROR_NIC_FUNCTION if the port cannot boot from the network;
 *         RM_STATUS_ERROR_INVALID_ARG if `parameter` is too long;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_SetNetbootParams(HBA_NAME host, HBA_NAME port, uint32_t method, const char* parameter);

/** Like RM_SetNetbootParams(), for a port of this host. */
RM_API RM_STATUS LRM_SetNetbootParams(HBA_NAME port, uint32_t method, const char* parameter);

/**
 * Reads the priority levels that the fabric offers to a port, and the driver's setting for them.
 *
 * @param list Receives the levels. `driverValue` is also valid after RM_STATUS_ERROR_LEVEL_PRIORITY_BY_SWITCH and
 *        RM_STATUS_ERROR_LINK_DOWN.
 * @return RM_STATUS_OK if the levels have been read;
 *         RM_STATUS_ERROR_HW_NOT_SUPPORTED if the port does not belong to an SLI-4 Fibre Channel adapter;
 *         RM_STATUS_ERROR_LEVEL_PRIORITY_BY_SWITCH if the switch does not support priority levels;
 *         RM_STATUS_ERROR_LINK_DOWN if the port has no link;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetPriorityLevelList(HBA_NAME host, HBA_NAME port, _RM_PRIORITY_LEVEL_LIST* list);

/** Like RM_GetPriorityLevelList(), for a port of this host. */
RM_API RM_STATUS LRM_GetPriorityLevelList(HBA_NAME port, _RM_PRIORITY_LEVEL_LIST* list);

/* ---- Ports of this host only. For a port of a remote host, the result is RM_STATUS_ERROR_NOT_SUPPORTED. ---- */

/**
 * Reads bytes from the PCI configuration space of a port.
 *
 * @param size Size of `buffer` in bytes.
 * @param offset Position of the first byte in the configuration space.
 * @param count Number of bytes to read.
 * @return RM_STATUS_OK if the bytes have been read;
 *         RM_STATUS_ERROR_SMALL_BUFFER if `size` is smaller than `count`;
 *         RM_STATUS_ERROR_INVALID_ARG if `offset` or `count` is negative;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the configuration space of the port cannot be read;
 *         RM_STATUS_ERROR if these bytes cannot be read;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetPCIConfigInfo(HBA_NAME host, HBA_NAME port, void* buffer, int32_t size, int32_t offset,
                                     int32_t count);

/** Like RM_GetPCIConfigInfo(), without a host. */
RM_API RM_STATUS LRM_GetPCIConfigInfo(HBA_NAME port, void* buffer, int32_t size, int32_t offset, int32_t count);

/**
 * Runs a command of a converged adapter's firmware.
 *
 * @param output Passed on to the service for converged adapters, together with the command. The call does not write to
 *        it.
 * @return RM_STATUS_OK if the service has run the command;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port does not belong to a converged adapter;
 *         RM_STATUS_ERROR_INVALID_ARG if a text is null or empty;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_RunFwCli(HBA_NAME host, HBA_NAME port, const char* command, const char* output);

/** Like RM_RunFwCli(), without a host. */
RM_API RM_STATUS LRM_RunFwCli(HBA_NAME port, const char* command, const char* output);

/**
 * Prints internal data of an adapter on standard output, for technical support.
 *
 * @param command 1 prints the data that the other parameters select, 2 prints all configuration regions.
 * @param kind With command 1: 1 for memory, 2 for a configuration region, 3 for the transceiver.
 * @param id Address in the memory, or number of the region.
 * @param count Number of 32-bit words to print.
 * @return RM_STATUS_OK if the data has been printed;
 *         RM_STATUS_ERROR_PARAM_VALUE if `command` is unknown;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if `kind` is unknown;
 *         RM_STATUS_ERROR_REGION_NOT_INITIALIZED if the adapter has never written the region;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_SecretCommand(HBA_NAME host, HBA_NAME port, uint32_t command, uint32_t kind, uint32_t id,
                                  uint32_t count);

/** Like RM_SecretCommand(), without a host. */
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

/* ---- The management service for converged adapters on this host. This platform does not have the service. ---- */

/**
 * Sets how much the service for converged adapters writes to its log.
 *
 * @param host Has no effect, except that CIM hosts are not supported.
 * @param module The letter 'j'.
 * @param level Trace level, 0 to 6.
 * @return RM_STATUS_OK if the level has been set;
 *         RM_STATUS_ERROR_INVALID_ARG if `module` or `level` is not valid;
 *         RM_STATUS_ERROR_MAL if the service is not available on this host;
 *         RM_STATUS_ERROR_HW_NOT_SUPPORTED if the library is not started;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if `host` is a CIM host.
 */
RM_API RM_STATUS RM_SetDebugTraces(HBA_NAME host, uint32_t module, uint32_t level);

/** Like RM_SetDebugTraces(), without a host. */
RM_API RM_STATUS LRM_SetDebugTraces(uint32_t module, uint32_t level);

/** Not supported: prints that the service has 0 nodes, and returns RM_STATUS_OK. The parameters have no effect. */
RM_API RM_STATUS RM_DizaReport(uint32_t value, void* passed);

/**
 * Reads a property of the service.
 *
 * @param path Path of the property from the root of the service's tree, with the names separated by "/".
 * @param value Receives the value as text, with a terminating NUL.
 * @param size Before the call, the size of `value` in bytes. If it is too small, the call sets it to the size that is
 *        needed.
 * @param lastStatus Receives the error code of the service, or 0.
 * @return RM_STATUS_OK if the value has been read;
 *         RM_STATUS_ERROR_MORE_DATA if `value` is too small;
 *         RM_STATUS_ERROR_TARGET_NOT_FOUND if the path does not exist, or if the service is not available on this host;
 *         RM_STATUS_ERROR_INVALID_ARG if the path has an invalid format, if a parameter is null, or if `size` is 0;
 *         another code if the service could not read the value. `lastStatus` can then contain the reason.
 */
RM_API RM_STATUS RM_GetDizaPropValFromPath(const char* path, char* value, uint32_t* size, int32_t* lastStatus);

/**
 * Changes a property of the service.
 *
 * @param path Path of the property, as for RM_GetDizaPropValFromPath().
 * @param length Length of `value` in bytes, at least 1.
 * @param lastStatus Receives the error code of the service, or 0.
 * @return The status codes of RM_GetDizaPropValFromPath(), without RM_STATUS_ERROR_MORE_DATA.
 */
RM_API RM_STATUS RM_SetDizaPropValFromPath(const char* path, const char* value, int32_t length, int32_t* lastStatus);

/**
 * Runs an action of the service.
 *
 * @param path Path of the action, as for RM_GetDizaPropValFromPath().
 * @param count Number of texts in `parameters`.
 * @param parameters The parameters of the action, each as a text "name=value", in any order.
 * @param lastStatus Receives the error code of the action, or 0.
 * @return RM_STATUS_OK if the action has succeeded;
 *         RM_STATUS_ERROR_MAL if the action has failed. `lastStatus` contains the reason;
 *         RM_STATUS_ERROR_TARGET_NOT_FOUND if the path does not exist, or if the service is not available on this host;
 *         RM_STATUS_ERROR_INVALID_ARG if the path or a parameter has an invalid format, or if a pointer is null.
 */
RM_API RM_STATUS RM_DoDizaActionFromPath(const char* path, int32_t count, const char* const* parameters,
                                         int32_t* lastStatus);

/* ---- Helpers ---- */

/**
 * Checks the format of a WWN. A valid WWN begins with the bytes 10:00, or with the hexadecimal digit 2, 3, 5, C, D, E
 * or F.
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
