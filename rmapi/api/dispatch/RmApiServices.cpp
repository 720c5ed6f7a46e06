// The public functions that concern a whole host and not one port, for example its discovery daemon and its traces.
#include <sys/utsname.h>

#include "RmLibrary.h"
#include "RmServices.h"
#include "rmapi/api/dispatch/Dispatch.h"
#include "rmapi/remote/cim/CimApi.h"
#include "rmapi/remote/requests/RrmApiHosts.h"
#include "rmapi/remote/requests/RrmApiServices.h"

// `valueForAgent` is sent with the request. Only the agent knows its meaning.
RM_STATUS RM_StartDiscoveryDaemon(HBA_NAME host, uint64_t valueForAgent)
{
    return RRM_StartDiscoveryDaemon(host, valueForAgent);
}

// Tests the connection to an agent by sending test data. The last three parameters have no effect.
RM_STATUS RM_Test(HBA_NAME host, HBA_NAME port, RM_TestRecord* record, uint32_t, uint32_t, uint32_t)
{
    return record ? RRM_Test(host, port, record) : RM_STATUS_ERROR_INVALID_ARG;
}

// Adds this host to the host list of a management host, or removes this host from the list if `unregister` is not 0.
RM_STATUS RM_RegisterMgmtHost(const char* managementHost, uint16_t port, uint8_t unregister)
{
    RM_IP_INFO address{};
    if (!managementHost || RM_RemoteOOBHostAddrV2(managementHost, port, &address) != RM_STATUS_OK)
        return RM_STATUS_ERROR_INVALID_ARG;
    utsname system{};
    uname(&system);
    return RRM_RegisterWithManagementHost(system.nodename, unregister, nullptr, address);
}

// Not supported: CIM_ProviderRefresh() also returns RM_STATUS_ERROR_NOT_SUPPORTED.
RM_STATUS RM_ProviderRefresh(HBA_NAME host)
{
    return isCimHost(host) ? CIM_ProviderRefresh(host) : RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS RM_SetDebugTraces(HBA_NAME host, uint32_t module, uint32_t level)
{
    // There is no such request to a remote host. So set the traces of this host, unless `host` is a CIM host.
    return isCimHost(host) ? CIM_SetDebugTraces(host, module, level) : LRM_SetDebugTraces(module, level);
}
