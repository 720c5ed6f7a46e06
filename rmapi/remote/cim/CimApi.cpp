#include "rmapi/remote/cim/CimApi.h"

#define CIM_DEFINE(name)                      \
    RM_STATUS name(...)                       \
    {                                         \
        return RM_STATUS_ERROR_NOT_SUPPORTED; \
    }
// Defines a function for each name in the list CIM_CALLS (see CimApi.h). CIM hosts do not support these functions.
CIM_CALLS(CIM_DEFINE)

// RM_GetHBAFeature() calls this function for a CIM host. The function reads no capability, but reports success, because
// existing programs already get this result.
RM_STATUS CIM_GetHbaFeature(...)
{
    return RM_STATUS_OK;
}

// RM_GetHBAFeatureList() calls this function for a CIM host. The function reads no capabilities, and does not change
// the list of the caller. It reports success, because existing programs already get this result.
RM_STATUS CIM_GetHbaFeatureList(...)
{
    return RM_STATUS_OK;
}
