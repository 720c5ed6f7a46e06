/* Small services that belong to no larger subject. 4 for a null pointer. */
#ifndef RM_SERVICES_H
#define RM_SERVICES_H

#include "RmParams.h"

/* ---- Users and hosts ---- */

/* Logs a user in, and keeps name and password for secured requests to other hosts. group: 1 local user, 2 user, 3 local
 * administrator, 4 administrator. 183: the user is in none of them; 165, 180, 181, 206 or 1 when the login fails. */
RM_API RM_STATUS RM_AuthenticateUser(const char* user, const char* password, uint32_t* group);
/* Gives the management groups access to the installed files, so that their members can use the library under secure
 * management, or takes it away. Only root can: 179 for others, when the settings that root relies on cannot be noted or
 * put back, and when members were not let in or still are; 701 when the host has no such group. Both can be repeated.
 */
RM_API RM_STATUS AddGroupPrivileges(void);
RM_API RM_STATUS RemoveGroupPrivileges(void);
/* Tells a management host of this one, or that it leaves. port 0: the default. 4 for a port below 1024 or a name that
 * does not resolve. */
RM_API RM_STATUS RM_RegisterMgmtHost(const char* managementHost, uint16_t port, uint8_t unregister);
RM_API RM_STATUS RM_ProviderRefresh(HBA_NAME host); /* of a CIM server: 2 */
RM_API int RM_RunningInVM(void);                    /* 1 when this host is a virtual machine */

typedef struct RM_TestRecord {
    int32_t length;         /* pattern bytes sent */
    uint32_t compareLength; /* of the reply */
    uint32_t patternKind;   /* 0 index words, 1 index bytes, 2 a fixed word */
    uint32_t patternWord;
    int32_t sequence; /* grows with every request */
} RM_TestRecord;

/* Lets a host's agent echo a pattern. 0 when it answered; what differs is only logged. The last three are not used. */
RM_API RM_STATUS RM_Test(HBA_NAME host, HBA_NAME passed, RM_TestRecord* record, uint32_t first, uint32_t second,
                         uint32_t third);

/* ---- A port ---- */

/* Lets the host boot from the port (1) or not. 251: it cannot, 155: the adapter has no boot image. */
RM_API RM_STATUS RM_SetBootBiosState(HBA_NAME host, HBA_NAME port, uint32_t state);
/* Of a converged function, else 251. parameter: null, or for another host at most 15 characters. */
RM_API RM_STATUS RM_SetNetbootParams(HBA_NAME host, HBA_NAME port, uint32_t method, const char* parameter);
/* 248 for all but SLI-4 Fibre Channel adapters. With 376, a switch that knows no levels, and with 351, no link, the
 * driver's value is there all the same. */
RM_API RM_STATUS RM_GetPriorityLevelList(HBA_NAME host, HBA_NAME port, _RM_PRIORITY_LEVEL_LIST* list);

/* ---- A port of this host. 2 for others. ---- */

/* Reads count bytes of the PCI configuration space. 29: the buffer is smaller, 4: a negative count or offset, 251: the
 * port shows no registers, 1: not these. */
RM_API RM_STATUS RM_GetPCIConfigInfo(HBA_NAME host, HBA_NAME port, void* buffer, int32_t size, int32_t offset,
                                     int32_t count);
/* Runs a command of the firmware of a converged adapter. Both texts go to its service; nothing comes back in them. */
RM_API RM_STATUS RM_RunFwCli(HBA_NAME host, HBA_NAME port, const char* command, const char* output);
/* For support: prints a piece of the adapter's memory (command 1) or its configuration regions (2). */
RM_API RM_STATUS RM_SecretCommand(HBA_NAME host, HBA_NAME port, uint32_t command, uint32_t kind, uint32_t id,
                                  uint32_t count);
/* Not supported: 2. */
RM_API RM_STATUS RM_GetQFPAPriorityList(HBA_NAME host, HBA_NAME port, void* list);
RM_API RM_STATUS RM_GetVMIDMapping(HBA_NAME host, HBA_NAME port, void* mapping);
RM_API RM_STATUS RM_UpdateVMIDMapping(HBA_NAME host, HBA_NAME port, void* mapping);
RM_API RM_STATUS RM_UpdateTargetMode(HBA_NAME port); /* does nothing; 122 for a port of another host */

/* ---- The management service of this host's converged adapters ---- */

/* Whatever host is named. module: 'j' in its low byte; level: at most 6; else 4. */
RM_API RM_STATUS RM_SetDebugTraces(HBA_NAME host, uint32_t module, uint32_t level);
RM_API RM_STATUS RM_DizaReport(uint32_t value, void* passed); /* prints how many nodes it has */
/* Its properties and actions by their path. lastStatus: the service's own. */
RM_API RM_STATUS RM_GetDizaPropValFromPath(const char* path, char* value, uint32_t* size, int32_t* lastStatus);
RM_API RM_STATUS RM_SetDizaPropValFromPath(const char* path, const char* value, int32_t length, int32_t* lastStatus);
/* parameters: each "name=value". */
RM_API RM_STATUS RM_DoDizaActionFromPath(const char* path, int32_t count, const char* const* parameters,
                                         int32_t* lastStatus);

/* ---- Helpers ---- */

RM_API RM_STATUS RM_ValidateWwn(const HBA_NAME* name); /* 0 for a name in one of the usual forms, else 5 */
/* Takes one entry out of product data and returns the position behind it; null at their end, or without room for a key
 * of 4 bytes and data of 256. */
RM_API const uint8_t* RM_GetNextVpdEntry(const uint8_t* position, char* key, uint32_t keySize, uint8_t* data,
                                         uint32_t dataSize);

/* The same for this host. */
RM_API RM_STATUS LRM_SetBootBiosState(HBA_NAME port, uint32_t state);
RM_API RM_STATUS LRM_SetNetbootParams(HBA_NAME port, uint32_t method, const char* parameter);
RM_API RM_STATUS LRM_GetPriorityLevelList(HBA_NAME port, _RM_PRIORITY_LEVEL_LIST* list);
RM_API RM_STATUS LRM_GetPCIConfigInfo(HBA_NAME port, void* buffer, int32_t size, int32_t offset, int32_t count);
RM_API RM_STATUS LRM_RunFwCli(HBA_NAME port, const char* command, const char* output);
RM_API RM_STATUS LRM_SecretCommand(HBA_NAME port, uint32_t command, uint32_t kind, uint32_t id, uint32_t count);
RM_API RM_STATUS LRM_GetQFPAPriorityList(HBA_NAME port, void* list);
RM_API RM_STATUS LRM_GetVMIDMapping(HBA_NAME port, void* mapping);
RM_API RM_STATUS LRM_UpdateVMIDMapping(HBA_NAME port, void* mapping);
RM_API RM_STATUS LRM_SetDebugTraces(uint32_t module, uint32_t level);

#endif
