#include "rmapi/remote/cim/CimApi.h"

#define CIM_DEFINE(name)                      \
    RM_STATUS name(...)                       \
    {                                         \
        return RM_STATUS_ERROR_NOT_SUPPORTED; \
    }
CIM_CALLS(CIM_DEFINE)

// RM_GetHBAFeature() calls this function for a CIM host. No capability is read, so the variable of the caller keeps the
// value that it had before the call.
RM_STATUS CIM_GetHbaFeature(...)
{
    return RM_STATUS_OK;
}

// RM_GetHBAFeatureList() calls this function for a CIM host. No capability is read, so the list of the caller keeps the
// values that it had before the call.
RM_STATUS CIM_GetHbaFeatureList(...)
{
    return RM_STATUS_OK;
}
