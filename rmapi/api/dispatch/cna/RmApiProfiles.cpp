// The public functions for profiles, link configurations and personalities of converged adapters. Each function calls
// its implementation for local ports, for remote ports or for CIM hosts (see Dispatch.h).
#include "rmapi/api/dispatch/Call.h"
#include "rmapi/remote/cim/CimApi.h"
#include "rmapi/remote/requests/cna/ProfileRequests.h"

RM_STATUS RM_GetAdapterPortConfig(HBA_NAME host, HBA_NAME port, RM_ADAPTER_CONFIG_INFO* config)
{
    return Call(host, port, config)
        .runLocalRemoteOrCim(LRM_GetAdapterPortConfig, RRM_GetAdapterPortConfig, CIM_GetAdapterPortConfig);
}

RM_STATUS RM_SetAdapterPortConfig(HBA_NAME host, HBA_NAME port, RM_ADAPTER_CONFIG_INFO* config)
{
    return Call(host, port, config)
        .runLocalRemoteOrCim(LRM_SetAdapterPortConfig, RRM_SetAdapterPortConfig, CIM_SetAdapterPortConfig);
}

RM_STATUS RM_SetAdapterPortConfigDefaults(HBA_NAME host, HBA_NAME port)
{
    return Call(host, port)
        .runLocalRemoteOrCim(LRM_SetAdapterPortConfigDefaults, RRM_SetAdapterPortConfigDefaults,
                             CIM_SetAdapterPortConfigDefaults);
}

// Changes how many PCI functions an adapter offers to its host.
RM_STATUS RM_SetAriFuncs(HBA_NAME host, HBA_NAME port, int32_t count)
{
    return Call(host, port, count).runLocalRemoteOrCim(LRM_SetAriFuncs, RRM_SetAriFuncs, CIM_SetAriFuncs);
}

// Lists the ways in which an adapter can divide its connection into ports, for example "2 x 10 Gb".
RM_STATUS RM_GetPortLinkReConfigInfo(HBA_NAME host, HBA_NAME port, RM_LINK_RECONFIG_INFO* info)
{
    return Call(host, port, info)
        .runLocalRemoteOrCim(LRM_GetPortLinkReConfigInfo, RRM_GetPortLinkReConfigInfo, CIM_GetPortLinkReConfigInfo);
}

// Selects how an adapter divides its connection into ports. `id` comes from RM_GetPortLinkReConfigInfo(). If
// factoryDefaults is 1, the adapter returns to its factory setting, and `id` is ignored.
RM_STATUS RM_SetPortLinkReConfigInfo(HBA_NAME host, HBA_NAME port, uint32_t id, uint8_t factoryDefaults)
{
    return Call(host, port, id, factoryDefaults)
        .runLocalRemoteOrCim(LRM_SetPortLinkReConfigInfo, RRM_SetPortLinkReConfigInfo, CIM_SetPortLinkReConfigInfo);
}

// Lists the profiles of an adapter. A profile says how many functions of each protocol the adapter has.
RM_STATUS RM_ListProfiles(HBA_NAME host, HBA_NAME port, RM_PROFILE_LIST* list)
{
    trace(TRACE_ENTRY, "%s", __func__);
    return Call(host, port, list).runLocalRemoteOrCim(LRM_ListProfiles, RRM_ListProfiles, CIM_ListProfiles);
}

RM_STATUS RM_SetPortProtocols(HBA_NAME host, HBA_NAME port, const RM_PORT_PROTOCOLS* mix, uint32_t profileId)
{
    trace(TRACE_ENTRY, "%s", __func__);
    return Call(host, port, mix, profileId)
        .runLocalRemoteOrCim(LRM_SetPortProtocols, RRM_SetPortProtocols, NOT_SUPPORTED_FOR_CIM_HOSTS);
}

RM_STATUS RM_GetAdapterPersonalityInfo(HBA_NAME host, HBA_NAME port, RM_PersonalityInfo* info)
{
    return Call(host, port, info)
        .traceFunctionName()
        .require(info, RM_STATUS_ERROR_INVALID_ARG)
        .runLocalRemoteOrCim(LRM_GetAdapterPersonalityInfo, RRM_GetAdapterPersonalityInfo,
                             CIM_GetAdapterPersonalityInfo);
}

RM_STATUS RM_ChangeAdapterPersonality(HBA_NAME host, HBA_NAME port, const char* name)
{
    return Call(host, port, name)
        .traceFunctionName()
        .require(name, RM_STATUS_ERROR_INVALID_ARG)
        .runLocalRemoteOrCim(LRM_ChangeAdapterPersonality, RRM_ChangeAdapterPersonality, CIM_ChangeAdapterPersonality);
}
