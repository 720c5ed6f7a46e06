/**
 * @file
 * CIM hosts: remote hosts without a management agent, which are managed through a CIM server instead (Common
 * Information Model).
 *
 * This library only keeps a table of CIM hosts, with the credentials for their CIM servers. It does not manage the
 * hosts: most functions return RM_STATUS_ERROR_NOT_SUPPORTED for the address of a CIM host.
 *
 * The table exists only in this process. HBADisc_UpdateCimEntries() fills it from a file.
 */
#ifndef RM_CIM_H
#define RM_CIM_H

#include "RmTypes.h"

/* A CIM host, and the credentials for its CIM server. */
typedef struct CIMCredentials {
    char address[64]; /* the IP address of the host, as text */
    int32_t port;     /* TCP port of the CIM server */
    char userName[64];
    char nameSpace[64];
    char hostName[64];
    char password[64]; /* not as plain text: each character is XORed with 0xFF, except the terminating NUL */
} CIMCredentials;

static_assert(sizeof(CIMCredentials) == 324, "a file's format");

/* ---- The table of CIM hosts. RM_InitLib() creates it, and RM_ExitLib() deletes it. ---- */

/**
 * Creates an empty table of CIM hosts, which are remote hosts that are managed through a CIM server. A table that
 * exists is replaced. RM_InitLib() does this, so programs need not call it.
 *
 * @return Always RM_STATUS_OK.
 */
RM_API RM_STATUS RM_InitCimLookupTable(void);

/**
 * Deletes the table of CIM hosts from the memory of this process. RM_ExitLib() does this, so programs need not call it.
 *
 * To use CIM hosts again, create an empty table with RM_InitCimLookupTable(), and call HBADisc_UpdateCimEntries(). That
 * function reads the hosts from the file of CIM hosts (see hbadisc.h). Hosts that were added only with
 * RM_HandleCimHostEntry() are not in this file, so add them again.
 *
 * @return Always RM_STATUS_OK.
 */
RM_API RM_STATUS RM_DeleteCimLookupTable(void);

/**
 * Removes all hosts from the table of CIM hosts, which are remote hosts that are managed through a CIM server.
 *
 * @return RM_STATUS_OK if the table is empty;
 *         RM_STATUS_ERROR if there is no table, because RM_InitLib() has not been called.
 */
RM_API RM_STATUS RM_ClearCimLookupTable(void);

/* What RM_HandleCimHostEntry() does. */
enum RM_CimOperation { CIM_HOST_ADD = 0, CIM_HOST_REMOVE = 1, CIM_HOST_REPLACE = 2 };

/**
 * Adds a host to the table of CIM hosts, removes it, or replaces its credentials. CIM hosts are remote hosts that are
 * managed through a CIM server.
 *
 * @param credentials The host is identified by `address`, its IP address as text. The library only stores the other
 *        fields, and does not use them, so they can be empty.
 * @param operation CIM_HOST_ADD, CIM_HOST_REMOVE or CIM_HOST_REPLACE. CIM_HOST_REPLACE also adds a host that is not in
 *        the table.
 * @return RM_STATUS_OK if the table has been changed;
 *         RM_STATUS_ERROR if nothing has been changed: a host to add is already in the table, a host to remove is not
 *         in the table, an argument is not valid, or there is no table, because RM_InitLib() has not been called.
 */
RM_API RM_STATUS RM_HandleCimHostEntry(const CIMCredentials* credentials, uint32_t operation);

/**
 * Reads the credentials of a host from the table of CIM hosts, which are remote hosts that are managed through a CIM
 * server.
 *
 * @param address The address with which the host has been added.
 * @param credentials Receives the credentials.
 * @return RM_STATUS_OK if the host has been found;
 *         RM_STATUS_ERROR if the host is not in the table, if a pointer is null, or if there is no table, because
 *         RM_InitLib() has not been called.
 */
RM_API RM_STATUS RM_GetCimHostEntry(const char* address, CIMCredentials* credentials);

/**
 * Counts the hosts in the table of CIM hosts, which are remote hosts that are managed through a CIM server.
 *
 * @param count Receives the number of hosts.
 * @return RM_STATUS_OK if the hosts have been counted;
 *         RM_STATUS_ERROR_INVALID_ARG if `count` is null;
 *         RM_STATUS_ERROR if there is no table, because RM_InitLib() has not been called.
 */
RM_API RM_STATUS RM_GetCimCount(uint32_t* count);

/**
 * Reads the credentials of all hosts in the table of CIM hosts, in the order of their addresses. CIM hosts are remote
 * hosts that are managed through a CIM server.
 *
 * @param count Number of records that `credentials` points to. RM_GetCimCount() reports how many are needed.
 * @param credentials An array of `count` pointers to records, which the caller has allocated. Records for which there
 *        is no host are set to zero. If the table has more hosts than `count`, the last ones are left out.
 * @return RM_STATUS_OK if the records have been filled;
 *         RM_STATUS_ERROR if `count` is 0, if `credentials` is null, if a pointer in it is null although a host needs
 *         it, or if there is no table, because RM_InitLib() has not been called.
 */
RM_API RM_STATUS RM_GetCimEntries(uint32_t count, CIMCredentials** credentials);

/* ---- CIM servers ---- */

/** Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS RM_GetRemoteCimServerHostName(HBA_NAME host, char* name);

/** Not supported: returns RM_STATUS_ERROR_NOT_SUPPORTED for a CIM host, and RM_STATUS_ERROR for any other host. */
RM_API RM_STATUS RM_IsCIMServerRunning(HBA_NAME host);

/**
 * Checks whether an address is of the kind that RM_RemoteCimHostAddr() makes. The call does not search the table of CIM
 * hosts: use RM_GetCimHostEntry() for this.
 *
 * @return 0 if `host` is such an address, and 1 if it is not. So 0 means yes.
 */
RM_API int IsCimHost(HBA_NAME host);

#endif
