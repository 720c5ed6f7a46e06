// Attributes and statistics.
#include "LrmApi.h"
#include "rmapi/api/Dispatch.h"
#include "rmapi/remote/CimApi.h"
#include "rmapi/remote/RrmApi.h"

RM_STATUS RM_GetHBAAttributes(HBA_NAME host, HBA_NAME port, RM_AttributeBlock* block, uint32_t* size)
{
    return dispatch(
        host, port, [&] { return LRM_GetHBAAttributes(port, block, size); },
        [&] { return RRM_GetHBAAttributes(host, port, block, size); },
        [&] { return CIM_GetHBAAttributes(host, port, block, size); });
}
