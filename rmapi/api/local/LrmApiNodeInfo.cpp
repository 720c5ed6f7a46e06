// Functions that list the targets of local ports.
#include "RmStorage.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/storage/Bindings.h"

RM_STATUS LRM_GetAllNodeInfo(HBA_NAME port, RM_NodeInfo* list)
{
    return LRM_GetAllNodeInfoV2(port, NODES_FCP, list);
}

RM_STATUS LRM_GetAllNodeInfoV2(HBA_NAME port, int targetKind, RM_NodeInfo* list)
{
    if (!list)
        return RM_STATUS_ERROR_NULL_BUFFER;
    if (lacksFeature(port, FEATURE_TARGETMAP))
        return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
    const LocalAdapterHandle adapter(port);
    if (!adapter)
        return RM_STATUS_ERROR_WWN_FORMAT;
    return GetAllNodeInfoV2(port, adapter.handle(), targetKind, list);
}
