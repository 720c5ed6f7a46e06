// The LRM_ calls for the event logs, ports and virtual functions of local converged adapters.
#include <algorithm>

#include "RmCna.h"
#include "common/Log.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/attributes/AttributeBlocks.h"
#include "rmapi/cna/VirtualFunctions.h"

RM_STATUS LRM_CNA_GetEventLog(HBA_NAME port, _RM_CNA_EVENT_LOG* log)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return log ? RizGetCNAEventLog(port, log) : RM_STATUS_ERROR_NULL_BUFFER;
}

RM_STATUS LRM_CNA_ClearEventLog(HBA_NAME port)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return RizClearCNAEventLog(port);
}

RM_STATUS LRM_SetPhyPortSpeedSettings(HBA_NAME port, const char* speed, RM_PHY_SPEED_MODE mode, int32_t cableLength)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    // The modes begin with 1.
    return mode ? RizCNASetPhyPortSpeed(port, speed, mode, cableLength) : RM_STATUS_ERROR_INVALID_ARG;
}

RM_STATUS LRM_GetPortState(HBA_NAME port, RM_AttributeBlock* block, int32_t size)
{
    constexpr int32_t HEADER_SIZE = sizeof(RM_AttributeBlock);
    if (!block)
        return RM_STATUS_ERROR_INVALID_ARG;
    if (size < HEADER_SIZE)
        return RM_STATUS_ERROR_BUFFER_TOO_SMALL;
    block->count = 0;
    return RizCNAGetPortState(port, block->entries, &block->count, uint16_t(std::min(size - HEADER_SIZE, UINT16_MAX)));
}

// `kind` says what is erased. The last parameter has no effect.
RM_STATUS LRM_EraseAdapterConfig(HBA_NAME port, int32_t kind, uint32_t)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return RizCNAEraseConfig(port, uint32_t(kind));
}

RM_STATUS LRM_GetVirtualFunctionList(HBA_NAME port, RM_VF_LIST* list)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return list ? CRM_GetSriovVfAddrList(port, list) : RM_STATUS_ERROR_INVALID_ARG;
}

RM_STATUS LRM_GetVirtualFunctionProperties(HBA_NAME port, HBA_NAME address, RM_VF_PROPERTIES* properties)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return properties ? CRM_GetSriovVfProps(port, address, properties) : RM_STATUS_ERROR_INVALID_ARG;
}
