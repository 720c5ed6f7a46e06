/* Hosts that are managed through a CIM server. */
#ifndef RM_CIM_H
#define RM_CIM_H

#include "RmTypes.h"

typedef struct CIMCredentials {
    char address[64];
    int32_t port;
    char userName[64];
    char nameSpace[64];
    char hostName[64];
    char password[64]; /* scrambled, as in the file of CIM hosts */
} CIMCredentials;

static_assert(sizeof(CIMCredentials) == 324, "a file's format");

/* The table of hosts that are managed through a CIM server, by their address, of which 63 characters count. It is there
 * while the library is up. 1: there is no table, no such host in it, or one already. */
RM_API RM_STATUS RM_InitCimLookupTable(void); /* a new, empty one */
RM_API RM_STATUS RM_DeleteCimLookupTable(void);
RM_API RM_STATUS RM_ClearCimLookupTable(void);
enum RM_CimOperation { CIM_HOST_ADD = 0, CIM_HOST_REMOVE = 1, CIM_HOST_REPLACE = 2 };
RM_API RM_STATUS RM_HandleCimHostEntry(const CIMCredentials* credentials, uint32_t operation);
RM_API RM_STATUS RM_GetCimHostEntry(const char* address, CIMCredentials* credentials);
RM_API RM_STATUS RM_GetCimCount(uint32_t* count);
/* Fills so many records in the order of the addresses; those beyond the last host are cleared. */
RM_API RM_STATUS RM_GetCimEntries(uint32_t count, CIMCredentials** credentials);
RM_API RM_STATUS RM_GetRemoteCimServerHostName(HBA_NAME host, char* name); /* 2 */
RM_API RM_STATUS RM_IsCIMServerRunning(HBA_NAME host);                     /* 1 for a host of another kind, else 2 */
RM_API int IsCimHost(HBA_NAME host);                                       /* 0: it is one */

#endif
