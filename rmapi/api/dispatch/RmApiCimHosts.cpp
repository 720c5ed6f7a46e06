// The public functions for CIM hosts: remote hosts that have a CIM server and no agent.
#include "RmCim.h"
#include "rmapi/api/dispatch/Dispatch.h"
#include "rmapi/remote/cim/CimApi.h"

// Caution: returns 0 for a CIM host, and 1 for any other host. This exported function must keep its name and its
// result. Inside the library, use isCimHost().
int IsCimHost(HBA_NAME host)
{
    return isCimHost(host) ? 0 : 1;
}

// Not supported: always fails. CIM_IsServerRunning() only returns RM_STATUS_ERROR_NOT_SUPPORTED.
RM_STATUS RM_IsCIMServerRunning(HBA_NAME host)
{
    if (!isCimHost(host))
        return RM_STATUS_ERROR;
    return CIM_IsServerRunning(host);
}

// ---- The table of CIM hosts

RM_STATUS RM_InitCimLookupTable()
{
    return InitCimLookupTable();
}

RM_STATUS RM_DeleteCimLookupTable()
{
    return DeleteCimLookupTable();
}

RM_STATUS RM_ClearCimLookupTable()
{
    return ClearCimLookupTable();
}

// Adds a host to the table of CIM hosts, removes the host, or replaces its credentials.
RM_STATUS RM_HandleCimHostEntry(const CIMCredentials* credentials, uint32_t operation)
{
    return HandleCimHostEntry(credentials, operation);
}

RM_STATUS RM_GetCimHostEntry(const char* address, CIMCredentials* credentials)
{
    return GetCimHostEntry(address, credentials);
}

// Counts the hosts in the table of CIM hosts.
RM_STATUS RM_GetCimCount(uint32_t* count)
{
    return count ? GetCimCount(count) : RM_STATUS_ERROR_INVALID_ARG;
}

// Reads the credentials of all hosts in the table of CIM hosts.
RM_STATUS RM_GetCimEntries(uint32_t count, CIMCredentials** credentials)
{
    return GetCimEntries(count, credentials);
}
