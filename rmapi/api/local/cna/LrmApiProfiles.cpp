// Functions for the profiles, link configurations and personalities of local converged adapters. All three define which
// protocols the ports of an adapter offer.
#include "RmProfiles.h"
#include "common/Log.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/cna/channels/Profiles.h"

RM_STATUS LRM_GetAdapterPortConfig(HBA_NAME port, RM_ADAPTER_CONFIG_INFO* config)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return CRM_GetAdapterPortConfig(port, config);
}

RM_STATUS LRM_SetAdapterPortConfig(HBA_NAME port, RM_ADAPTER_CONFIG_INFO* config)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return CRM_SetAdapterPortConfig(port, config);
}

RM_STATUS LRM_SetAdapterPortConfigDefaults(HBA_NAME port)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return CRM_SetAdapterPortConfigDefaults(port);
}

// Sets how many PCI functions the adapter offers to its host.
RM_STATUS LRM_SetAriFuncs(HBA_NAME port, int32_t count)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return CRM_SetAriFuncs(port, count);
}

// Lists the link configurations of an adapter. They say how it divides its connection into ports.
RM_STATUS LRM_GetPortLinkReConfigInfo(HBA_NAME port, RM_LINK_RECONFIG_INFO* info)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return CRM_GetPortLinkReConfigInfo(port, info);
}

// Selects a link configuration, which says how the adapter divides its connection into ports.
RM_STATUS LRM_SetPortLinkReConfigInfo(HBA_NAME port, uint32_t id, uint8_t factoryDefaults)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return CRM_SetPortLinkReConfigInfo(port, id, factoryDefaults);
}

RM_STATUS LRM_ListProfiles(HBA_NAME port, RM_PROFILE_LIST* list)
{
    return CRM_ListProfiles(port, list);
}

RM_STATUS LRM_SetPortProtocols(HBA_NAME port, const RM_PORT_PROTOCOLS* protocols, uint32_t profileId)
{
    return CRM_SetPortProtocols(port, protocols, profileId);
}

RM_STATUS LRM_GetAdapterPersonalityInfo(HBA_NAME port, RM_PersonalityInfo* info)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return info ? RizCNAGetAdapterPersonalityInfo(port, info) : RM_STATUS_ERROR_INVALID_ARG;
}

RM_STATUS LRM_ChangeAdapterPersonality(HBA_NAME port, const char* name)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return name ? RizCNAChangeAdapterPersonality(port, name) : RM_STATUS_ERROR_INVALID_ARG;
}
