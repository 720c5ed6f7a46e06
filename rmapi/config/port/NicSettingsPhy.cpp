// Changes settings of ports with a 10GBASE-T interface. Unlike other functions, these functions print their traces to
// standard output, and not to the log. It is not known why.
#include "common/Log.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/cna/mal/MalPhy.h"
#include "rmapi/config/port/NicSettings.h"

#define tracePhy(...)               \
    do {                            \
        if (isTracing(TRACE_PHY))   \
            rm_printf(__VA_ARGS__); \
    } while (0)

// Finds the two tags (numbers) by which the management service identifies a port. In spite of its name, the function
// does not check whether the port has a 10GBASE-T interface.
RM_STATUS GetTags_10GBaseT(HBA_NAME port, uint32_t* discovery, uint32_t* configuration)
{
    const RM_STATUS status = RizGetCNAPortDiscoConfigTags(port, discovery, configuration);
    if (status)
        tracePhy("\n%s: RIZ_CNA_GetPortDiscoConfigTags() returned %d", "GetTags_10GBaseT()", int(status));
    return status;
}

// Only checks whether the port exists. The management service has no function that changes the rate.
RM_STATUS CRM_SetAdvertisedLineRate(HBA_NAME port, uint64_t)
{
    tracePhy("\n%s: executing...", "CRM_SetAdvertisedLineRate()");
    uint32_t unusedDiscoveryTag = 0, unusedConfigurationTag = 0;
    return GetTags_10GBaseT(port, &unusedDiscoveryTag, &unusedConfigurationTag);  // fails if the port does not exist
}

// Sets the nominal velocity of propagation (NVP) of the cable.
RM_STATUS CRM_DiagSetNVP(HBA_NAME port, int nvp)
{
    tracePhy("\n%s: executing...", "CRM_DiagSetNVP()");
    uint32_t discovery = 0, configuration = 0;
    if (const RM_STATUS failed = GetTags_10GBaseT(port, &discovery, &configuration))
        return failed;
    const RM_STATUS status = MAL_10GBaseT_SetCableNVP(static_cast<int32_t>(configuration), nvp);
    if (status)
        tracePhy("\n%s: MAL_10GBaseT_SetCableNVP() returned %d", "CRM_DiagSetNVP()", int(status));
    return status;
}
