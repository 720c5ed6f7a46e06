#include "rmapi/remote/cim/CimApi.h"

#define CIM_DEFINE(name)                      \
    RM_STATUS name(...)                       \
    {                                         \
        return RM_STATUS_ERROR_NOT_SUPPORTED; \
    }
CIM_CALLS(CIM_DEFINE)

RM_STATUS CIM_GetHbaFeature(...)
{
    return RM_STATUS_OK;
}

RM_STATUS CIM_GetHbaFeatureList(...)
{
    return RM_STATUS_OK;
}
